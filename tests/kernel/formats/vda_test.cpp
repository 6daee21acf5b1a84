#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>

#include "base/report.h"
#include "kernel/formats/made_files.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

double AreaOf(const RepresentationItem& item) {
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(ShapeOf(*As<BrepModel>(&item)->brep), properties);
  return properties.Mass();
}

// A square of 2 x 2 pieces, of which a face shows the middle: two of its borders run back, one has no curve in space.
constexpr std::string_view kSquare = R"(TEST = HEADER / 2
PROJECT NAME : X5                                                       00000002
REMARK = not an element                                                 00000003
S = SURF / 2, 2, 0., 1., 2., 0., 1., 2.,                                00000004
2, 2, 0., 1., 0., 0., 0., 0., 1., 0., 0., 0., 0., 0.,                   00000005
2, 2, 1., 1., 0., 0., 0., 0., 1., 0., 0., 0., 0., 0.,                   00000006
2, 2, 0., 1., 0., 0., 1., 0., 1., 0., 0., 0., 0., 0.,                   00000007
2, 2, 1., 1., 0., 0., 1.D0, 0., +1.0E+0, 0., 0., 0., 0., 0.
L1 = CURVE / 1, 0., 2., 2, 0., 2., .5, 0., 0., 0.
L2 = CURVE / 1, 0., 1., 2, 1.5, 0., 1.5, -1., 0., 0.
L3 = CURVE / 1, 0., 1., 2, .5, 1., 1.5, 0., 0., 0.
C1 = CONS / S, L1, 0., 2., 1, 0., 2., 2, 0., 2., .5, 0.
C2 = CONS / S, L2, 0., 1., 1, 0., 1., 2, 1.5, 0., 1.5, -1.
C3 = CONS / S, L3, 0., 1., 1, 0., 1., 2, .5, 1., 1.5, 0.
C4 = CONS / S, NONE, 0., 1., 1, 0., 1., 2, .5, 0., 1.5, -1.
F = FACE / S, 1, 4, C1, .5, 1.5, C2, 1., 0., C3, 1., 0., C4, 0., 1.
$$ a comment = no element
RIM = BEGINSET
ARC = CIRCLE / 1., 1., 0., 3., 1., 0., 0., 0., 1., 0., 90., 180.
P = PSET / 2, 0., 0., 7., 1., 1., 8.
RIM = ENDSET
BAD = CURVE / 99999999, 0.
TEST = END
)";

TEST(VdaTest, FacesCurvesAndPoints) {
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  const LoadedModel loaded = Load(Source::Memory("test.vda", std::string(kSquare)), Everything());
  SetReportSink(nullptr);
  ASSERT_EQ(loaded.status, ReadStatus::Read) << said;
  EXPECT_EQ(said, "Elements that can't be read: 1 (BAD: a list ends too early)");
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  EXPECT_EQ(root.attributes().size(), 1u);
  RepresentationItem *face = nullptr, *arc = nullptr, *points = nullptr;
  for (const auto& item : root.part->items) {
    if (Is<BrepModel>(item.get())) face = item.get();
    if (Is<CurveItem>(item.get())) arc = item.get();
    if (Is<PointSet>(item.get())) points = item.get();
  }
  ASSERT_TRUE(root.part->items.size() == 3 && face && arc && points);
  EXPECT_NEAR(AreaOf(*face), 1, 1e-9);
  EXPECT_EQ(arc->name(), "ARC");
  const Box box = BoxOf(*arc);
  EXPECT_NEAR(Distance(box.min, {-2, 1, 0}) + Distance(box.max, {1, 4, 0}), 0, 1e-5) << "angles are in degrees";
}

}  // namespace

std::string VdaFile() { return std::string(kSquare); }

}  // namespace kvn::kernel
