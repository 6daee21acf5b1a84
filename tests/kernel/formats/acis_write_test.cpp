// What other programs count on in ACIS text: records that refer to the right kinds, loops that close, edges that lie on
// their surfaces.
#include "kernel/formats/acis/acis.h"

#include <gmock/gmock.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <GProp_GProps.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>

#include <cmath>
#include <gp_Circ.hxx>
#include <map>
#include <sstream>

#include "base/files.h"
#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/acis/geometry.h"
#include "kernel/formats/models.h"
#include "kernel/formats/write.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using Tokens = std::vector<std::string>;

class Sat {
 public:
  explicit Sat(const std::string& text) {
    std::istringstream lines(text);
    std::string line;
    for (int i = 0; std::getline(lines, line) && line != "End-of-ACIS-data"; ++i) {
      std::istringstream words(line);
      if (i >= 3)
        records_.emplace_back(std::istream_iterator<std::string>(words), std::istream_iterator<std::string>());
    }
    EXPECT_EQ(line, "End-of-ACIS-data");
  }

  const Tokens& At(const std::string& pointer) const { return records_.at(std::stoi(pointer.substr(1))); }
  const std::vector<Tokens>& records() const { return records_; }
  size_t Count(const std::string& type) const {
    return std::count_if(records_.begin(), records_.end(), [&](const Tokens& record) { return record[0] == type; });
  }

  void Check() const {
    const std::map<std::string, Tokens> kinds = {{"body", {"attrib", "lump", "", ""}},
                                                 {"lump", {"attrib", "lump", "shell", "body"}},
                                                 {"shell", {"attrib", "shell", "", "face", "wire", "lump"}},
                                                 {"wire", {"attrib", "wire", "coedge", "shell", ""}},
                                                 {"face", {"attrib", "face", "loop", "shell", "", "surface"}},
                                                 {"loop", {"attrib", "loop", "coedge", "face"}},
                                                 {"coedge", {"attrib", "coedge", "coedge", "coedge", "edge"}},
                                                 {"edge", {"attrib", "vertex", "vertex", "coedge", "curve"}},
                                                 {"vertex", {"attrib", "edge", "point"}}};
    for (const Tokens& record : records_) {
      EXPECT_EQ(record.back(), "#");
      const auto expected = kinds.find(record[0]);
      for (size_t i = 0; expected != kinds.end() && i < expected->second.size(); ++i) {
        const std::string &pointer = record[i + 1], &kind = expected->second[i];
        if (pointer == "$-1") continue;
        EXPECT_TRUE(!kind.empty() && At(pointer)[0].ends_with(kind)) << record[0] << " " << i << ": " << At(pointer)[0];
      }
      if (record[0] == "coedge") CheckCoEdge(record);
    }
  }

 private:
  std::pair<std::string, std::string> Ends(const Tokens& coedge) const {
    const Tokens& edge = At(coedge[5]);
    return coedge[6] == "forward" ? std::pair(edge[2], edge[3]) : std::pair(edge[3], edge[2]);
  }

  void CheckCoEdge(const Tokens& coedge) const {
    if (At(coedge[7])[0] == "wire") return;
    EXPECT_EQ(Ends(coedge).second, Ends(At(coedge[2])).first) << "the loop is broken";
    EXPECT_EQ(At(At(coedge[2])[3]), coedge);
    if (coedge[4] != "$-1") {
      const Tokens& partner = At(coedge[4]);
      EXPECT_EQ(partner[5], coedge[5]);
      EXPECT_NE(partner[6], coedge[6]) << "neighbours in a solid run against each other";
    }
    const Tokens& point = At(At(Ends(coedge).first)[3]);
    const Tokens& surface = At(At(At(coedge[7])[4])[6]);
    EXPECT_NEAR(DistanceFrom(surface, VectorAt(point, 2)), 0, 1e-9) << surface[0];
  }

  static Vec3 VectorAt(const Tokens& record, size_t i) {
    return {std::stod(record[i]), std::stod(record[i + 1]), std::stod(record[i + 2])};
  }
  static double DistanceFrom(const Tokens& surface, Vec3 point) {
    if (surface[0] == "spline-surface") return 0;
    const Vec3 from = point - VectorAt(surface, 2);
    if (surface[0] == "sphere-surface") return Length(from) - std::stod(surface[5]);
    const Vec3 axis = VectorAt(surface, 5);
    const double height = Dot(from, axis), radius = Length(from - axis * height);
    if (surface[0] == "plane-surface") return height;
    if (surface[0] == "torus-surface")
      return std::hypot(radius - std::stod(surface[8]), height) - std::stod(surface[9]);
    const double sine = std::stod(surface[14]), cosine = std::stod(surface[15]);
    return (radius - Length(VectorAt(surface, 8))) * cosine - height * sine;
  }

  std::vector<Tokens> records_;
};

Sat Written(const TopoDS_Shape& shape, double scale = 1) {
  return Sat(ToAcis(*Make<BrepModel>(FromShape(shape), true), scale));
}

TEST(AcisWriteTest, Solids) {
  const struct {
    const char* what;
    TopoDS_Shape shape;
    size_t faces, loops, edges;
  } cases[] = {{"box", BRepPrimAPI_MakeBox(1, 2, 3).Shape(), 6, 6, 12},
               {"cylinder", BRepPrimAPI_MakeCylinder(1, 2).Shape(), 3, 4, 2},
               {"half a cylinder", BRepPrimAPI_MakeCylinder(1, 2, M_PI).Shape(), 5, 5, 9},
               {"truncated cone", BRepPrimAPI_MakeCone(1, 2, 2).Shape(), 3, 4, 2},
               {"cone", BRepPrimAPI_MakeCone(0, 2, 2).Shape(), 2, 3, 2},
               {"sphere", BRepPrimAPI_MakeSphere(1).Shape(), 1, 0, 0},
               {"half a sphere", BRepPrimAPI_MakeSphere(1, 0, M_PI / 2).Shape(), 2, 2, 1},
               {"a slice of a cone", BRepPrimAPI_MakeCone(0, 2, 2, 1).Shape(), 4, 4, 6},
               {"a slice of a sphere", BRepPrimAPI_MakeSphere(1, 1).Shape(), 3, 3, 3},
               {"torus", BRepPrimAPI_MakeTorus(3, 1).Shape(), 1, 0, 0}};
  for (const auto& [what, shape, faces, loops, edges] : cases) {
    SCOPED_TRACE(what);
    const Sat sat = Written(shape);
    sat.Check();
    EXPECT_EQ(sat.Count("face"), faces);
    EXPECT_EQ(sat.Count("loop"), loops);
    EXPECT_EQ(sat.Count("edge"), edges);
    const Sat splines = Written(BRepBuilderAPI_NurbsConvert(shape).Shape());
    splines.Check();
    EXPECT_EQ(splines.Count("spline-surface"), faces);
  }
}

TEST(AcisWriteTest, SplinesHaveTheirKnotsAndPoles) {
  const Sat sat = Written(BRepBuilderAPI_NurbsConvert(BRepPrimAPI_MakeCylinder(1, 2, M_PI / 2).Shape()).Shape());
  for (const Tokens& record : sat.records()) {
    if (record[0] != "spline-surface") continue;
    ASSERT_EQ(record[4], "exactsur");
    const bool rational = record[5] == "nurbs";
    size_t at = rational ? 13 : 12;  // behind degrees, closures and singularities
    const int degrees[] = {std::stoi(record[6]), std::stoi(record[7])};
    const int counts[] = {std::stoi(record[at]), std::stoi(record[at + 1])};
    at += 2;
    size_t poles = 1;
    for (int direction = 0; direction < 2; ++direction) {
      int multiplicities = 0;
      for (int i = 0; i < counts[direction]; ++i, at += 2) multiplicities += std::stoi(record[at + 1]);
      poles *= multiplicities - degrees[direction] + 1;
    }
    EXPECT_EQ(record.size(), at + poles * (rational ? 4 : 3) + 7 + 1 + 4 + 1);
  }
}

TEST(AcisWriteTest, ModelsBecomeBodiesAtTheirPlaces) {
  const auto model = Load(Source::File(kModels + "assembly.stp"), Everything()).model;
  ASSERT_TRUE(model);
  const std::string text = ToAcis(*model, {});
  const Sat sat(text);
  EXPECT_TRUE(text.starts_with("400 0 5 0\n"));
  EXPECT_EQ(sat.Count("body"), 5u);  // the hidden one stays away
  for (int i = 0; i < 5; ++i) EXPECT_EQ(sat.records()[i][0], "body");
  EXPECT_THAT(text, testing::HasSubstr("rgb_color-st-attrib $-1 $-1 $-1 $"));
  EXPECT_THROW(ToAcis(*Make<ModelFile>(), {}), WriteFailure);
}

// One body after the other goes into the file; hosts that want a buffer get the same.
TEST(AcisWriteTest, CurvesPointsAndNamesComeBack) {
  static std::string told;
  auto model = Make<ModelFile>();
  model->roots = {Make<ProductOccurrence>()};
  model->roots[0]->part = Make<PartDefinition>();
  const auto add = [&](const Ref<RepresentationItem>& item, const char* name, float alpha = 1) {
    item->set_name(name);
    SetColor(*item, {0, 0, 1}, alpha);
    model->roots[0]->part->items.push_back(item);
  };
  const TopoDS_Shape circle = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(gp_Pnt(1, 2, 3), gp::DX()), 4)).Edge();
  const TopoDS_Shape line = BRepBuilderAPI_MakeEdge(gp_Pnt(1, 2, 3), gp_Pnt(1, 2, 8)).Edge();
  auto points = Make<PointSet>();
  points->points = {{1, 2, 3}, {4, 5, 6}};
  add(Make<BrepModel>(FromShape(BRepPrimAPI_MakeBox(1, 2, 3).Shape()), true), "12 # \xC3\xA4%2F", 0.5f);
  add(Make<CurveItem>(WiresFromShape(circle).at(0)), "Ring");
  add(Make<CurveItem>(WiresFromShape(line).at(0)), "$5");
  add(points, "Holes");

  SetReportSink([](Severity, const char*, const char* text) { told += text; });
  const std::string path = TemporaryPath(".sat");
  EXPECT_EQ(Write(*model, format::Acis, path), WriteStatus::Written);
  SetReportSink(nullptr);
  EXPECT_EQ(told, "The format has no transparency: all is opaque");
  const std::string text = ReadFile(path).value_or("");
  EXPECT_EQ(text, ToAcis(*model, {}));
  Sat(text).Check();

  const Ref<ModelFile> copy = Load(Source::File(path), {}).model;
  ASSERT_TRUE(copy);
  const auto& items = copy->roots.at(0)->part->items;
  ASSERT_EQ(items.size(), 4u);
  for (size_t i = 0; i < items.size(); ++i) {
    const RepresentationItem& given = *model->roots[0]->part->items[i];
    EXPECT_EQ(items[i]->name(), given.name());
    EXPECT_EQ(ColorOf(*items[i]), (Color{0, 0, 1}));
    EXPECT_EQ(items[i]->kind(), given.kind());
    const Box there = BoxOf(*items[i]), here = BoxOf(const_cast<RepresentationItem&>(given));
    EXPECT_NEAR(Distance(there.min, here.min) + Distance(there.max, here.max), 0, 1e-3);
  }
}

// As the parameters of faces are found, they may go round and a hair further.
TEST(AcisWriteTest, OffsetRingsGoRoundOnce) {
  const gp_Ax2 beside(gp_Pnt(10, 0, 0), gp_Dir(0, 1, 0));
  const Handle(Geom_Surface) ring = new Geom_SurfaceOfRevolution(new Geom_Ellipse(beside, 3, 2), gp_Ax1());
  EXPECT_NO_THROW(acis::RecordOf(new Geom_OffsetSurface(ring, 0.5), {{0, 2 * M_PI + 2e-8}, {0.1, 0.5}}));
}

// A barrel is the core of a torus that crosses itself: in such files its major radius is negative, its normal points
// outwards.
TEST(AcisWriteTest, BarrelsStay) {
  const Handle(Geom_Surface) torus = new Geom_ToroidalSurface(gp_Ax3(), 3, 5);
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(torus, 0, 2 * M_PI, M_PI - 0.5, M_PI + 0.5, 1e-7).Face();
  const TopoDS_Shape barrel = face.Reversed();
  const auto volume = [](const TopoDS_Shape& shape) {
    GProp_GProps properties;
    BRepGProp::VolumeProperties(shape, properties);
    return properties.Mass();
  };
  ASSERT_GT(volume(barrel), 1);
  const std::string text = ToAcis(*Make<BrepModel>(FromShape(barrel), false), 1);
  const Sat sat(text);
  sat.Check();
  for (const Tokens& record : sat.records()) {
    const bool is_surface = record[0] == "torus-surface", is_face = record[0] == "face";
    EXPECT_TRUE(!is_surface || record[8] == "-3");
    EXPECT_TRUE(!is_face || record[7] == "forward");
  }
  const Ref<ModelFile> copy = Load(Source::Memory("barrel.sat", text), {}).model;
  ASSERT_TRUE(copy);
  const auto read = As<BrepModel>(copy->roots.at(0)->part->items.at(0).get());
  ASSERT_TRUE(read);
  EXPECT_NEAR(volume(ShapeOf(*read->brep)), volume(barrel), 1e-6);
}

// A face on a surface of an unknown kind is filled between its borders, and the body stays closed.
TEST(AcisWriteTest, UnknownSurfacesLeaveNoHoles) {
  std::string text = ToAcis(*Make<BrepModel>(FromShape(BRepPrimAPI_MakeBox(1, 2, 3).Shape()), false), 1);
  const size_t known = text.find("plane-surface");
  text.replace(known, text.find('#', known) - known, "spline-surface $-1 forward { VBL_SURF } I I I I ");
  const Ref<ModelFile> model = Load(Source::Memory("box.sat", text), {}).model;
  ASSERT_TRUE(model);
  const auto box = As<BrepModel>(model->roots.at(0)->part->items.at(0).get());
  ASSERT_TRUE(box && box->solid);
  EXPECT_NEAR(PropertiesOf(*box->brep).volume.mass, 6, 1e-6);
}

TEST(AcisWriteTest, ItemsAreScaled) {
  const Sat sat = Written(BRepPrimAPI_MakeBox(1, 2, 3).Shape(), 10);
  sat.Check();
  double farthest = 0;
  for (const Tokens& record : sat.records())
    if (record[0] == "point") farthest = std::max(farthest, std::stod(record[4]));
  EXPECT_NEAR(farthest, 30, 1e-9);
}

}  // namespace
}  // namespace kvn::kernel
