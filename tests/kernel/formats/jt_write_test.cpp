// JT files of every version come back as they were written.
#include <gmock/gmock.h>
#include <BRep_Tool.hxx>
#include <Geom_Curve.hxx>
#include <TopoDS.hxx>

#include <cmath>
#include <random>
#include <set>
#include <sstream>

#include "base/files.h"
#include "kernel/formats/jt/meaning.h"
#include "kernel/formats/models.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/scene.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/flat_drawing.h"
#include "kernel/markup/symbols.h"
#include "kernel/markup/view.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr uint32_t kJt = 20;
constexpr JtVersion kVersions[] = {JtVersion::V8_1, JtVersion::V9_5, JtVersion::V10_0};

Ref<ModelFile> Read(const std::string& name) { return Load(Source::File(kModels + name), Everything()).model; }

// Sends a model through a temporary file, written as JT and loaded again. If loading fails, the
// expectation notes it and a new, empty model comes back, so that callers can dereference the
// result without asking.
Ref<ModelFile> Copy(const ModelFile& model, JtVersion version, JtContent content = JtContent::Meshes) {
  WriteOptions options;
  options.jt_version = version, options.jt_content = content;
  const std::string path = TemporaryPath(".jt");
  EXPECT_EQ(Write(model, kJt, path, options), WriteStatus::Written);
  const Ref<ModelFile> copy = Load(Source::File(path), Everything()).model;
  EXPECT_TRUE(copy);
  return copy ? copy : Make<ModelFile>();
}

// What a viewer would show of a model, gathered by SeenOf. Multisets make two models comparable
// whatever the order of their items, faces and triangles, and still count duplicates.
struct Seen {
  Box box;
  std::multiset<std::string> colors;  // of all faces of exact geometry, or of meshes
  double area = 0;
  // Corners from the first one on, in millimetres.
  std::multiset<std::string> triangles;
};

// Writes a triangle so that equal ones give equal texts. The corners are rotated until the
// smallest text stands first, which keeps their direction: a b c and b c a agree, while a c b
// stays different because it looks the other way.
std::string TextOf(const std::array<Vec3, 3>& corners) {
  std::array<std::string, 3> texts;
  for (size_t i = 0; i < 3; ++i) {
    std::ostringstream text;
    // Nine significant digits tell any two floats apart and hide the last digits of doubles, which
    // may differ after matrices and units were applied.
    text.precision(9);
    text << corners[i].x << ' ' << corners[i].y << ' ' << corners[i].z << ", ";
    texts[i] = text.str();
  }
  std::ranges::rotate(texts, std::ranges::min_element(texts));
  return texts[0] + texts[1] + texts[2];
}

// Walks the items with their places and adds up what is visible. Hidden items and those without a
// mesh of triangles leave no trace here, so tests that care for them describe the items
// themselves.
Seen SeenOf(const ModelFile& model) {
  Seen seen;
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
    const auto* const mesh = As<Tessellation3D>(item.tessellation());
    if (!mesh || !place.appearance.IsVisible()) return;
    for (uint32_t i = 0; i < mesh->faces.size(); ++i) {
      const std::vector<uint16_t>& styles = mesh->faces[i].styles;
      const Style style =
          place.appearance.BelowFace(item, i, {.style = styles.empty() ? Graphics::kNone : styles[0]}).style;
      // Parts of a colour are rounded to tenths, so 0.52 and 0.48 both give 5. A face without a
      // known colour adds an empty text and is counted as well.
      std::ostringstream color;
      if (const std::optional<Color> known = ColorOf(style))
        for (const float part : {known->red, known->green, known->blue, style.transparency / 255.f})
          color << std::lround(part * 10) << ' ';
      seen.colors.insert(color.str());
      ForEachTriangle(*mesh, mesh->faces[i], [&](const Triangle& triangle) {
        std::array<Vec3, 3> corners;
        for (size_t j = 0; j < 3; ++j) {
          // The unit comes last because placements are in units of the model. Millimetres are
          // needed since a copy may have another unit.
          corners[j] = place.placement.TransformPoint(mesh->Point(triangle.corners[j].point)) * model.unit;
          seen.box.Extend(corners[j]);
        }
        seen.area += Length(Cross(corners[1] - corners[0], corners[2] - corners[0])) / 2;
        seen.triangles.insert(TextOf(corners));
      });
    }
  });
  return seen;
}

// Forgets how often a text occurs, for comparisons where a copy may spread the same look over
// another number of faces.
template <class Values>
std::set<std::string> Distinct(const Values& values) {
  return {values.begin(), values.end()};
}

// Panels that share a mesh, one of them mirrored and scaled; a texture, a transparent material.
TEST(JtWriteTest, TreesLooksAndPlaces) {
  const Ref<ModelFile> model = Read("cart.gltf");
  const Seen original = SeenOf(*model);
  for (const JtVersion version : kVersions) {
    const Ref<ModelFile> copy = Copy(*model, version);
    const Seen seen = SeenOf(*copy);
    EXPECT_LT(Distance(seen.box.min, original.box.min) + Distance(seen.box.max, original.box.max), 1e-3);
    EXPECT_EQ(seen.triangles.size(), original.triangles.size());
    EXPECT_EQ(Distinct(seen.colors), Distinct(original.colors));
    const ProductOccurrence& root = *copy->roots.at(0);
    EXPECT_EQ(NamesBelow(root), NamesBelow(*model->roots[0]));
    EXPECT_TRUE(Child(root, 0).prototype());
    // Two panels with one mesh must still hang on one prototype. A mesh for each would look the
    // same and pass the checks above.
    EXPECT_EQ(Child(root, 0).prototype(), Child(root, 1).prototype());
  }
}

// Any triangles: edges with many faces, faces that turn against each other, corners where several surfaces meet, and
// a point with more neighbours than the rest together.
TEST(JtWriteTest, MeshesOfAnyShape) {
  std::mt19937 random(7);
  // The second mesh asks for 12 triangles on 5 points, which have just 10 sets of three, so some
  // must repeat. The third lies ten million units out, where a float can tell whole numbers but no
  // halves.
  for (const auto& [points, triangles, offset] :
       {std::tuple{4, 1, 0.0}, {5, 12, 0.0}, {40, 300, 1e7}, {900, 2000, 0.0}}) {
    std::ostringstream text;
    text.precision(17);
    // A grid of 7 by 11 points with layers half a unit apart: i = 78 lies at 1, 0, 0.5 before the
    // offset. No two values of i give the same place, so points can't merge.
    for (int i = 0; i < points; ++i)
      text << "v " << offset + i % 7 << ' ' << i / 7 % 11 - offset << ' ' << i / 77 * 0.5 << '\n';
    for (int i = 0; i < triangles; ++i) {
      std::set<size_t> corners;
      // A third of the triangles take the first point, 667 of 2000 in the largest mesh, which
      // gives it its many neighbours.
      if (i % 3 == 0) corners.insert(1);
      while (corners.size() < 3) corners.insert(1 + random() % points);
      // The set keeps the three corners different but also sorts them; without the shuffle each
      // triangle would run from low to high numbers.
      std::vector<size_t> order(corners.begin(), corners.end());
      std::ranges::shuffle(order, random);
      text << "f " << order[0] << ' ' << order[1] << ' ' << order[2] << '\n';
    }
    const Ref<ModelFile> model = Load(Source::Memory("any.obj", text.str()), Everything()).model;
    ASSERT_TRUE(model);
    const Seen original = SeenOf(*model);
    for (const JtVersion version : kVersions)
      EXPECT_EQ(SeenOf(*Copy(*model, version)).triangles, original.triangles)
          << points << " points, version " << static_cast<int>(version);
  }
}

// More triangles around one point, and more edges around one hole, than readers take.
TEST(JtWriteTest, LongRings) {
  // More than 65535, the largest number that 16 bits hold.
  constexpr int kCount = 70'000;
  std::ostringstream text;
  text << "v 0 0 5\n";
  for (int i = 0; i < kCount; ++i) text << "v " << i % 300 << ' ' << i / 300 << " 0\n";
  // Point 1 is the tip, and 2 to 70001 are the ring. The remainder closes it: the last triangle
  // has the corners 1, 70001 and 2.
  for (int i = 0; i < kCount; ++i) text << "f 1 " << i + 2 << ' ' << (i + 1) % kCount + 2 << '\n';
  const Ref<ModelFile> model = Load(Source::Memory("fan.obj", text.str()), Everything()).model;
  const Seen original = SeenOf(*model);
  const Seen seen = SeenOf(*Copy(*model, JtVersion::V9_5));
  EXPECT_EQ(seen.triangles.size(), original.triangles.size());
  EXPECT_NEAR(seen.area, original.area, 1e-6 * original.area);
}

TEST(JtWriteTest, ExactGeometry) {
  const Ref<ModelFile> model = Read("assembly.stp");
  const Seen original = SeenOf(*model);
  // Replaces whatever attributes the items had with a single one, which is why exactly one is
  // expected below.
  ForEachItem(*model, [](RepresentationItem& item, const Place&) {
    item.EditAttributes() = {Make<Attribute>("Werkstoff", "Stahl")};
  });
  for (const JtVersion version : kVersions)
    for (const JtContent content : {JtContent::MeshesAndBodies, JtContent::Bodies}) {
      const Ref<ModelFile> copy = Copy(*model, version, content);
      const Seen seen = SeenOf(*copy);
      // Areas may differ by a thousandth, because without meshes in the file the triangles have to
      // be made anew from the bodies.
      EXPECT_NEAR(seen.area, original.area, 1e-3 * original.area);
      if (content == JtContent::MeshesAndBodies) {
        EXPECT_EQ(seen.colors, original.colors);
        ForEachItem(*copy, [&](const RepresentationItem& item, const Place&) {
          // Meshes of version 8 don't number the faces that they show.
          if (version != JtVersion::V8_1) {
            EXPECT_EQ(item.attributes().size(), 1);
          }
        });
      }
      // The items have to come back with exact bodies for both kinds of content. An empty copy
      // would pass this as 0 equals 0, but not the check of the area.
      size_t exact = 0, all = 0;
      ForEachItem(*copy, [&](const RepresentationItem& item, const Place&) {
        const auto* const body = As<BrepModel>(&item);
        ++all, exact += body && body->brep;
      });
      EXPECT_EQ(exact, all);
    }
}

// Other programs want such parts in pieces: meshes apart from exact bodies, and what is far out at a place near it.
TEST(JtWriteTest, PartsOfAllKindsOfBodiesStayWhole) {
  const Ref<ModelFile> model = Read("part_box.stp");
  std::vector<Ref<RepresentationItem>>& items = model->roots.at(0)->InheritedPart()->items;
  // The Ref keeps the crate's item alive when its model, a temporary, goes at the end of the
  // statement.
  items.push_back(Ref(&FirstItem(Child(*Read("crate.obj")->roots.at(0), 0))));
  // Clones the box, names it and moves it by a coordinate system. The ASSERT_TRUE in here leaves
  // just the lambda, not the test.
  const auto add_copy = [&](const char* name, Vec3 place) {
    items.emplace_back(items[0]->Clone());
    items.back()->set_name(name);
    ASSERT_TRUE(items.back()->SetCoordinateSystem(
        Make<CoordinateSystem>(MakeTransformation(Matrix4x4(Placement{place}))).get()));
  };
  add_copy("hidden", {100, 0, 0}), SetShow(*items.back(), false);
  // Each coordinate stays below a million while both distances from the origin exceed it: the
  // roots of 7² + 8² and 9² + 4.5² are about 10.6 and 10.06, in hundred thousands.
  add_copy("far", {7e5, 8e5, 0}), add_copy("farther", {-9e5, 0, 4.5e5});
  auto line = Make<CurveLine>();
  line->Trim({0, 5});
  auto body = Make<SingleWireBody>();
  body->wire_edge = Make<WireEdge>(line.get());
  items.push_back(Make<CurveItem>(body));
  // Lists the names of the tree and then, for each item, its kind, whether it shows and the lowest
  // corner of its box in hundredths. With the names in the list, pieces of a divided part can't
  // turn up as components unnoticed.
  const auto texts_of = [](const ModelFile& from) {
    std::vector<std::string> texts = NamesBelow(*from.roots.at(0));
    ForEachItem(from, [&](RepresentationItem& item, const Place& place) {
      const auto* const brep = As<BrepModel>(&item);
      std::ostringstream text;
      text << (brep && brep->brep     ? "exact"
               : Is<CurveItem>(&item) ? "curve"
                                      : "mesh")
           << ' ' << place.appearance.IsVisible();
      const Vec3 corner = BoxOf(item).min;
      for (const double value : {corner.x, corner.y, corner.z}) text << ' ' << std::lround(value * 100);
      texts.push_back(text.str());
    });
    return texts;
  };
  const std::vector<std::string> texts = texts_of(*model);
  ASSERT_EQ(std::ranges::count_if(texts, [](const std::string& text) { return text.starts_with("exact"); }), 4);
  for (const JtVersion version : kVersions)
    for (const JtContent content : {JtContent::MeshesAndBodies, JtContent::Bodies})
      EXPECT_THAT(texts_of(*Copy(*model, version, content)), testing::UnorderedElementsAreArray(texts));
}

// Bodies are transmitted without names: the nodes of their meshes have them.
TEST(JtWriteTest, BodiesKeepTheirNames) {
  const Ref<ModelFile> model = Read("part_box.stp");
  std::vector<Ref<RepresentationItem>>& items = model->roots.at(0)->InheritedPart()->items;
  items[0]->set_name("left");
  const auto names_of = [](const ModelFile& from) {
    std::vector<std::string> names;
    ForEachItem(from, [&](const RepresentationItem& item, const Place&) { names.push_back(item.name()); });
    return names;
  };
  // First one item, then two: with two the names also have to go to the right bodies, which
  // ElementsAre checks by their order.
  EXPECT_THAT(names_of(*Copy(*model, JtVersion::V9_5, JtContent::MeshesAndBodies)), testing::ElementsAre("left"));
  items.emplace_back(items[0]->Clone());
  items.back()->set_name("right");
  EXPECT_THAT(names_of(*Copy(*model, JtVersion::V9_5, JtContent::MeshesAndBodies)),
              testing::ElementsAre("left", "right"));
}

TEST(JtWriteTest, AssembliesShowThingsThemselves) {
  const Ref<ModelFile> model = Read("assembly.stp");
  ProductOccurrence& root = *model->roots.at(0);
  // The root now has a part of its own beside its components, and the part must not come back as
  // one more component.
  root.part = Read("part_box.stp")->roots.at(0)->InheritedPart();
  root.part->AddAttribute("Coating", "zinc");
  for (const JtVersion version : kVersions) {
    const Ref<ModelFile> copy = Copy(*model, version, JtContent::MeshesAndBodies);
    EXPECT_EQ(NamesBelow(*copy->roots.at(0)), NamesBelow(root));
    const PartDefinition* const part = copy->roots.at(0)->InheritedPart();
    ASSERT_TRUE(part);
    EXPECT_EQ(part->items.size(), 1);
    ASSERT_EQ(part->attributes().size(), 1);
    // Needs its namespace, since the TextOf above, which takes corners, hides the other one here.
    EXPECT_EQ(kernel::TextOf(part->attributes()[0]->title), "Coating");
  }
}

TEST(JtWriteTest, ComponentsOfOneFileShareItsPart) {
  const Ref<ModelFile> model = Read("references.stp");
  ASSERT_EQ(model->roots.at(0)->Components().size(), 3u);
  // Three components with two parts, so parts are shared. A copy that held the part once for each
  // component would have more of them.
  EXPECT_EQ(model->Parts().size(), 2u);
  EXPECT_EQ(Copy(*model, JtVersion::V9_5)->Parts().size(), 2u);
}

TEST(JtWriteTest, NamesOfMissingComponents) {
  const Ref<ModelFile> model = Read("assembly.stp");
  for (const char* const file : {"parts/nut.jt", "washer.SLDPRT"}) {
    auto component = Make<ProductOccurrence>();
    component->set_name("from elsewhere");
    // Stands for a component whose part lies in another file: it has no part here, just the name
    // of that file.
    component->flags = ProductExternalReference;
    component->EditInformation().original_file = file;
    ASSERT_TRUE(model->roots.at(0)->AddChild(component.get()));
  }
  for (const JtVersion version : kVersions) {
    std::vector<std::string> files;
    ForEachOccurrence(*Copy(*model, version), [&](const ProductOccurrence& occurrence, const Place&) {
      // The text is empty for a component that lacks no file, so the two added ones remain, in the
      // order in which they were added.
      if (const std::string file = occurrence.MissingFile(); !file.empty()) files.push_back(file);
      return true;
    });
    EXPECT_THAT(files, testing::ElementsAre("parts/nut.jt", "washer.SLDPRT"));
  }
}

TEST(JtWriteTest, LinesPointsAttributesAndWhatIsHidden) {
  const Ref<ModelFile> model =
      Load(Source::Memory("a.obj", "o lines\nv 0 0 0\nv 1 0 0\nv 1 2 0\nl 1 2 3\no face\nf 1 2 3\n"), Everything())
          .model;
  ProductOccurrence& root = *model->roots.at(0);
  auto points = Make<PointSet>();
  points->points = {{1, 2, 3}, {4, 5, 6}};
  FirstItem(Child(root, 0)).set_name("edge");
  SetLayer(FirstItem(Child(root, 0)), 17);
  // The points join the part of the lines, so one part has to carry two kinds of items, one with a
  // name and a layer and one without.
  Child(root, 0).InheritedPart()->items.push_back(points);
  SetShow(Child(root, 1), false);
  root.AddAttribute("Werkstoff", "Gr\u00fcn");
  root.AddAttribute("Anzahl").values.push_back({{}, int32_t{3}});
  for (const JtVersion version : kVersions) {
    const Ref<ModelFile> copy = Copy(*model, version);
    std::vector<std::string> kinds;
    ForEachItem(*copy, [&](RepresentationItem& item, const Place& place) {
      const uint16_t layer = item.graphics() ? item.graphics()->layer : Graphics::kNone;
      // Gives texts such as "17, edge: lines". The points have neither layer nor name, so theirs
      // begins with the colon.
      kinds.push_back((layer == Graphics::kNone ? "" : std::to_string(layer) + ", ") + item.name() + ": " +
                      std::string(Is<PointSet>(&item)                         ? "points"
                                  : Is<TessellationWire>(item.tessellation()) ? "lines"
                                                                              : "faces") +
                      (place.appearance.IsVisible() ? "" : ", hidden"));
    });
    EXPECT_THAT(kinds, testing::UnorderedElementsAre(": points", "17, edge: lines", "face: faces, hidden"));
    std::vector<std::string> attributes;
    for (const auto& attribute : copy->roots.at(0)->InheritedAttributes()) {
      const AttributeValue& value = attribute->values.at(0);
      const auto* const text = std::get_if<std::string>(&value.value);
      // Texts and 32-bit integers are the two kinds of value that can be shown here; std::get
      // throws on another.
      attributes.push_back(kernel::TextOf(attribute->title) + "=" +
                           (text ? *text : std::to_string(std::get<int32_t>(value.value))));
    }
    EXPECT_THAT(attributes, testing::IsSupersetOf({"Werkstoff=Gr\u00fcn", "Anzahl=3"}));
  }
}

// Also where they have the same name, or none.
TEST(JtWriteTest, ItemsOfAPartStayApart) {
  const Ref<ModelFile> model =
      Load(Source::Memory("a.obj", "v 0 0 0\nv 1 0 0\nv 1 2 0\no a\nf 1 2 3\n"), Everything()).model;
  std::vector<Ref<RepresentationItem>>& items = model->roots.at(0)->InheritedPart()->items;
  ASSERT_EQ(items.size(), 1);
  // Clones of the first item, which has no number, get 2 to 5 as their attribute. So items of the
  // same name still differ, and a swap or a merge shows.
  for (const char* name : {"", "", "pipe", "pipe"}) {
    items.emplace_back(items[0]->Clone());
    items.back()->set_name(name);
    items.back()->AddAttribute("Number", std::to_string(items.size()));
  }
  const auto texts_of = [](const ModelFile& from) {
    std::vector<std::string> texts;
    ForEachItem(from, [&](const RepresentationItem& item, const Place&) {
      std::string& text = texts.emplace_back(item.name());
      for (const auto& attribute : item.attributes())
        text += ' ' + kernel::TextOf(attribute->title) + ' ' + std::get<std::string>(attribute->values.at(0).value);
    });
    return texts;
  };
  // Holds texts such as "pipe Number 4". The lists are compared with their order, which the copies
  // have to keep.
  const std::vector<std::string> texts = texts_of(*model);
  for (const JtVersion version : kVersions) EXPECT_EQ(texts_of(*Copy(*model, version)), texts);
}

// The middle of a face or edge that a markup is about.
std::string SpotOf(const ModelFile& model, const MarkupLinkedItem& link) {
  if (const auto* const other = As<Markup>(link.target())) return other->name();
  std::ostringstream spot;
  const auto* const piece = As<ReferenceOnTopology>(link.target());
  ForEachItem(model, [&](RepresentationItem& item, const Place&) {
    const auto* const body = As<BrepModel>(&item);
    // A target is either a face or an edge, found by the body that it belongs to, or an item
    // itself, with the face's index in the link.
    const bool is_it = piece ? body && body->brep.get() == piece->brep.get() : &item == link.target();
    // An item that is used in several places is met several times, so the first hit counts.
    if (!is_it || spot.tellp() > 0) return;
    const std::vector<uint32_t>& at = piece ? piece->indices : link.indices;
    Vec3 middle;
    if (piece && piece->item_kind == Kind::Edge) {
      // Halfway through the curve's parameters, which for a line or a circle is also halfway along
      // it.
      const TopoDS_Edge edge = TopoDS::Edge(ShapeAt(FacesOf(*body->brep), *piece));
      double first, last;
      const gp_Pnt point = BRep_Tool::Curve(edge, first, last)->Value((first + last) / 2);
      middle = {point.X(), point.Y(), point.Z()};
    } else {
      Box box;
      const auto& mesh = *As<Tessellation3D>(item.tessellation());
      ForEachTriangle(mesh, mesh.faces.at(at.at(0)), [&](const Triangle& triangle) {
        for (const Corner& corner : triangle.corners) box.Extend(mesh.Point(corner.point));
      });
      middle = (box.min + box.max) * 0.5;
    }
    // Tenths of a millimetre, in the part's own coordinates, as the item's place is not applied. A
    // target that isn't found gives an empty text.
    for (const double value : {middle.x, middle.y, middle.z}) spot << std::lround(value * model.unit * 10) << ' ';
  });
  return spot.str();
}

// Names, what is drawn in which colours, and from where it is seen.
std::vector<std::string> NotesOf(const ModelFile& model) {
  std::vector<std::string> notes;
  // Sums up a markup instead of listing its drawing, because a copy may cut the same lines and
  // triangles into other pieces. The box, the filled area and the numbers of texts and colours
  // stay the same then.
  const auto add_markup = [&](const Markup& markup) {
    Box box;
    double filled = 0;
    size_t texts = 0;
    std::set<uint32_t> colors;
    const std::vector<DrawnItem> items =
        markup.tessellation ? ItemsOf(*markup.tessellation).value() : std::vector<DrawnItem>();
    for (const DrawnItem& item : items) {
      for (const Vec3& point : item.points) box.Extend(point * model.unit);
      // Three points in a row make a triangle, and leftovers are skipped. The cross product isn't
      // halved, so this is twice the area, on both sides of a comparison alike.
      for (size_t i = 0; i + 3 <= item.points.size() && item.kind == Drawing::Triangles; i += 3)
        filled += Length(Cross(item.points[i + 1] - item.points[i], item.points[i + 2] - item.points[i]));
      texts += item.kind == Drawing::Text;
      // Codes are places in a table and may differ after reading, so the note says how many there
      // are and not which.
      if (item.kind == Drawing::Color) colors.insert(item.codes.at(0));
    }
    std::ostringstream text;
    text << markup.name() << ", " << static_cast<int>(markup.type()) << ", " << texts << " texts, " << colors.size()
         << " colours";
    if (!items.empty())
      for (const Vec3& v : {box.min, box.max}) text << ", " << v.x << ' ' << v.y << ' ' << v.z;
    text << ", " << std::lround(filled * 100) << " filled";
    for (const auto& [key, value] : jt::MeaningOf(markup)) text << ", " << key << ' ' << value;
    std::multiset<std::string> spots;
    for (const auto& link : markup.linked_items) spots.insert(SpotOf(model, *link));
    for (const std::string& spot : spots) text << "; " << spot;
    notes.push_back(text.str());
  };
  const auto add = [&](const auto& holder) {
    for (const Markup* markup : MarkupsOf(holder.annotations)) add_markup(*markup);
    for (const auto& view : holder.views) {
      if (!view->scene_display_parameters || !view->scene_display_parameters->camera) continue;
      const Camera& camera = *view->scene_display_parameters->camera;
      // The point that the camera looks at becomes a direction, so its distance isn't compared.
      const Vec3 sight = Normalized(camera.look_at - camera.location);
      // Takes the share along the line of sight out of up. With sight (0, 0, -1), up (0, 1, 1)
      // becomes (0, 1, 0), so cameras that show the same picture give the same note.
      const Vec3 up = Normalized(camera.up - sight * Dot(sight, camera.up));
      std::ostringstream text;
      text << view->name() << " with " << MarkupsOf(view->annotations).size()
           << (view->HidesOtherMarkups() ? " alone, " : ", ") << camera.is_orthographic;
      for (const double value : {camera.location.x, camera.location.y, camera.location.z, sight.x, sight.y, sight.z,
                                 up.x, up.y, up.z, camera.x_fov, camera.y_fov})
        text << ' ' << std::lround(value * 100);
      if (view->plane) text << " on a plane at " << view->plane->frame().placement.origin.x << view->is_annotation_view;
      notes.push_back(text.str());
    }
  };
  // Covers the roots and their own parts; annotations on components further down get no note.
  for (const auto& root : model.roots) {
    add(*root);
    if (const PartDefinition* const part = root->InheritedPart()) add(*part);
  }
  return notes;
}

TEST(JtWriteTest, AnnotationsAndViews) {
  const Ref<ModelFile> model = Read("pmi.stp");
  const auto bare = Make<View>();  // shows no annotation
  bare->set_name("bare");
  bare->scene_display_parameters.Reset(new SceneDisplayParameters);
  Camera& camera = *(bare->scene_display_parameters->camera = Make<Camera>());
  camera.location = {0, 0, 9}, camera.up = {0, 1, 0}, camera.is_orthographic = true;
  camera.x_fov = 8, camera.y_fov = 5;
  model->roots.at(0)->InheritedPart()->views.push_back(bare);
  const std::vector<std::string> notes = NotesOf(*model);
  ASSERT_FALSE(notes.empty());
  for (const JtVersion version : kVersions)
    EXPECT_THAT(NotesOf(*Copy(*model, version, JtContent::MeshesAndBodies)), testing::UnorderedElementsAreArray(notes));
  // The faces of a mesh have numbers since version 9.
  EXPECT_THAT(NotesOf(*Copy(*model, JtVersion::V10_0)), testing::UnorderedElementsAreArray(notes));
}

// What hosts make of each kind, in three colours.
TEST(JtWriteTest, AnnotationsKeepTheirMeaningAndTheirColors) {
  const Ref<ModelFile> model = Read("pmi.stp");
  PartDefinition& part = *model->Parts().at(0);
  part.annotations.clear(), part.views.clear();
  const auto add = [&](const Ref<Markup>& markup) {
    markup->tessellation = Make<TessellationMarkup>();
    MarkupWriter writer(*markup->tessellation);
    // The y of the drawing is the red of its colour. So a point alone tells in which colour it has
    // to be drawn, and the loop at the end of the test compares the two.
    for (const float red : {0.f, 0.4f, 1.f}) {
      writer.SetColor(Tables().AddColor({red, 0, 0}));
      for (const double x : {0., 50.}) writer.AddPoint(Drawing::Polyline, {x, red, 0});
      writer.EndShape();
      for (const Vec3& corner : {Vec3{0, red, 0}, {1, red, 0}, {0, red, 1}})
        writer.AddPoint(Drawing::Triangles, corner);
      writer.EndShape();
    }
    auto item = Make<AnnotationItem>();
    item->markup = markup;
    part.annotations.push_back(item);
  };
  auto dimension = Make<DimensionMarkup>();
  // A value of 0 has to be told from a missing one, and the lone text at place 6 has to stay at
  // that place.
  dimension->value = 0, dimension->first_value = Make<DimensionValue>(),
  dimension->second_value = Make<DimensionValue>();
  dimension->first_value->second_value = 0;
  dimension->second_value->value = 7, dimension->second_value->texts[6] = "x";
  add(dimension);
  auto target = Make<DatumMarkup>();
  target->MakeTarget(true);
  target->upper_text = "5", target->lower_text = "A1";
  auto position = Make<MarkupPosition3D>();
  position->point = {1, 0, 3};
  target->position = position;
  add(target);
  auto gdt = Make<GdtMarkup>();
  // Empty texts hold places: "2 SURFACES" must come back as the third of four.
  gdt->texts = {"ALL AROUND", "", "2 SURFACES", ""};
  gdt->tolerances = {FrameOf({"⌖", "⌀", "0.50", "A"}), FrameOf({"⏥", "0.1"})};
  add(gdt);
  auto balloon = Make<BalloonMarkup>();
  balloon->texts = {"12", ""};
  add(balloon);
  auto note = Make<TextMarkup>();
  note->texts = {"first", "", "third"};
  add(note);
  auto table = Make<Markup>();
  table->SetType(MarkupType::Table);
  add(table);
  auto view = Make<View>();
  view->scene_display_parameters.Reset(new SceneDisplayParameters);
  Camera& camera = *(view->scene_display_parameters->camera = Make<Camera>());
  camera.location = {0, 0, 9}, camera.up = {0, 1, 0}, camera.x_fov = 0.8, camera.y_fov = 0.5;
  view->plane = Make<SurfacePlane>();
  view->plane->set_frame({{{4, 0, 0}}});
  view->is_annotation_view = true;
  part.views = {view};

  const std::vector<std::string> notes = NotesOf(*model);
  ASSERT_EQ(notes.size(), 7u);
  for (const JtVersion version : kVersions) {
    const Ref<ModelFile> copy = Copy(*model, version, JtContent::MeshesAndBodies);
    EXPECT_THAT(NotesOf(*copy), testing::UnorderedElementsAreArray(notes));
    EXPECT_EQ(As<GdtMarkup>(MarkupsOf(copy->Parts().at(0)->annotations).at(2))->tolerances.size(), 2u);
    // Points that come before a colour would be compared with -1 and fail.
    double red = -1;
    const Markup& first = *MarkupsOf(copy->Parts().at(0)->annotations).at(0);
    const std::vector<DrawnItem> items = ItemsOf(*first.tessellation).value();
    for (const DrawnItem& item : items) {
      if (item.kind == Drawing::Color) red = Tables().ColorAt(item.codes.at(0))->red;
      if (!item.points.empty()) {
        EXPECT_NEAR(item.points[0].y, red, 1e-6);
      }
    }
  }
}

TEST(JtWriteTest, DimensionsThatAreOnlyDrawnMeasureNothing) {
  const Ref<ModelFile> model = Read("pmi.stp");
  PartDefinition& part = *model->Parts().at(0);
  auto dimension = Make<DimensionMarkup>();
  dimension->dimension_type = DimensionType::Diameter;
  // Borrows the drawing of an annotation from the file, so the dimension has something to show but
  // no values. This has to happen before the annotations are replaced below.
  dimension->tessellation = MarkupsOf(part.annotations).at(0)->tessellation;
  auto item = Make<AnnotationItem>();
  item->markup = dimension;
  part.annotations = {item};
  const Ref<ModelFile> copy = Copy(*model, JtVersion::V9_5, JtContent::MeshesAndBodies);
  const auto* const again = As<DimensionMarkup>(MarkupsOf(copy->Parts().at(0)->annotations).at(0));
  ASSERT_TRUE(again);
  EXPECT_EQ(again->dimension_type, DimensionType::Diameter);
  EXPECT_FALSE(again->first_value);
}

TEST(JtWriteTest, TextsStandBesideLines) {
  const Ref<ModelFile> model = Read("pmi.stp");
  PartDefinition& part = *model->Parts().at(0);
  auto dimension = Make<DimensionMarkup>();
  dimension->tessellation = Make<TessellationMarkup>();
  MarkupWriter writer(*dimension->tessellation);
  for (const double x : {0., 50.}) writer.AddPoint(Drawing::Polyline, {x, -1, 0});
  writer.AddText("50", 4, 2);
  auto item = Make<AnnotationItem>();
  item->markup = dimension;
  part.annotations = {item};
  for (const JtVersion version : {JtVersion::V9_5, JtVersion::V10_0}) {
    const Ref<ModelFile> copy = Copy(*model, version, JtContent::MeshesAndBodies);
    EXPECT_EQ(MarkupsOf(copy->Parts().at(0)->annotations).at(0)->tessellation->texts.size(), 1);
  }
}

// As viewers of JT turn them.
TEST(JtWriteTest, TextsFaceTheViewThatShowsThem) {
  const Ref<ModelFile> model = Read("pmi.stp");
  PartDefinition& part = *model->Parts().at(0);
  // Four ways to put down the text: as it reads from the camera, mirrored along either axis, and
  // turned by half a circle.
  for (const Vec3 x : {Vec3{1, 0, 0}, {-1, 0, 0}})
    for (const Vec3 y : {Vec3{0, 1, 0}, {0, -1, 0}}) {
      auto note = Make<DimensionMarkup>();
      note->tessellation = Make<TessellationMarkup>();
      MarkupWriter(*note->tessellation).AddTextAt("50", 4, {7, 8, 0}, x, y);
      auto item = Make<AnnotationItem>();
      item->markup = note;
      part.annotations = {item};
      auto view = Make<View>();
      view->annotations = {item};
      view->scene_display_parameters.Reset(new SceneDisplayParameters);
      Camera& camera = *(view->scene_display_parameters->camera = Make<Camera>());
      camera.location = {0, 0, 9}, camera.up = {0, 1, 0}, camera.is_orthographic = true;
      part.views = {view};
      const Ref<ModelFile> copy = Copy(*model, JtVersion::V9_5, JtContent::MeshesAndBodies);
      const Markup& read = *MarkupsOf(copy->Parts().at(0)->annotations).at(0);
      const auto items = ItemsOf(*read.tessellation).value();
      const auto text = std::ranges::find(items, Drawing::Text, &DrawnItem::kind);
      ASSERT_NE(text, items.end());
      // Seen from above with y up, x runs to the right, so a readable text has the plain axes in
      // all four cases.
      EXPECT_NEAR(text->placement.TransformVector({1, 0, 0}).x, 1, 1e-6);
      EXPECT_NEAR(text->placement.TransformVector({0, 1, 0}).y, 1, 1e-6);
      // The text takes 4 by 1 and is turned within that rectangle, so its new origin is the lowest
      // corner. With both axes reversed this is (7 - 4, 8 - 1) = (3, 7).
      const Vec3 corner{std::min(7., 7 + 4 * x.x), std::min(8., 8 + y.y), 0};  // it stays where it is
      EXPECT_NEAR(Distance(text->placement.TransformPoint({}), corner), 0, 1e-4);
    }
}

// A group of annotations and faces of several parts, and a view that hides a component.
TEST(JtWriteTest, AnnotationsOfAssemblies) {
  const Ref<ModelFile> model = Read("assembly.stp");
  ProductOccurrence& root = *model->roots.at(0);
  auto group = Make<AnnotationSet>();
  group->set_name("machined");
  auto faces = Make<AnnotationReference>();
  // Collects the components that have a part; the view below hides just the last of them.
  std::vector<const ProductOccurrence*> hidden;
  ForEachOccurrence(*model, [&](ProductOccurrence& occurrence, const Place&) {
    if (!occurrence.InheritedPart()) return true;
    auto piece = Make<ReferenceOnTopology>();
    piece->brep = As<BrepModel>(&FirstItem(occurrence))->brep.get();
    piece->item_kind = Kind::Face;
    // Index 1 is the second face, as SpotOf looks it up in the mesh's list of faces.
    piece->indices = {1};
    faces->linked_items.push_back(Make<MarkupLinkedItem>());
    EXPECT_TRUE(faces->linked_items.back()->SetTarget(piece.get()));
    // Components may share a body, so the face alone doesn't say which of them is meant.
    faces->linked_items.back()->occurrence = &occurrence;
    hidden.push_back(&occurrence);
    return true;
  });
  ASSERT_GT(hidden.size(), 1);
  ASSERT_TRUE(group->Add(faces.get()));
  root.annotations.push_back(group);
  auto view = Make<View>();
  view->scene_display_parameters.Reset(new SceneDisplayParameters);
  view->scene_display_parameters->camera = Make<Camera>();
  auto link = Make<MarkupLinkedItem>();
  SetShow(*link, false);
  ASSERT_TRUE(link->SetTarget(const_cast<ProductOccurrence*>(hidden.back())));
  view->linked_items.push_back(link);
  root.views.push_back(view);

  // Writes one text for each face in a group, with the group's name, the spot and the component,
  // and one for each component that a view links to. Spots are in the part's coordinates, so the
  // component's name is what tells equal parts apart.
  const auto texts_of = [](const ModelFile& from) {
    std::vector<std::string> texts;
    for (const ProductOccurrence* occurrence : from.Occurrences()) {
      for (const auto& annotation : occurrence->annotations)
        if (const auto* const set = As<AnnotationSet>(annotation.get()))
          for (const auto& member : set->annotations())
            for (const auto& face : As<AnnotationReference>(member.get())->linked_items)
              texts.push_back(set->name() + ' ' + SpotOf(from, *face) +
                              As<ProductOccurrence>(face->occurrence.get())->ShownName());
      for (const auto& shown : occurrence->views)
        for (const auto& component : shown->linked_items)
          texts.push_back("hides " + As<ProductOccurrence>(component->target())->ShownName());
    }
    return texts;
  };
  const std::vector<std::string> texts = texts_of(*model);
  for (const JtVersion version : kVersions)
    EXPECT_THAT(texts_of(*Copy(*model, version, JtContent::MeshesAndBodies)),
                testing::UnorderedElementsAreArray(texts));
}

}  // namespace
}  // namespace kvn::kernel
