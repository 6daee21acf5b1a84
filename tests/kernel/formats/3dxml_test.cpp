/*
 * Packs small XML documents into a zip archive in memory, loads it as a model, and checks both the
 * model and what was reported on the way. The fixture collects the reports in one string, which
 * the tests compare with the expected messages.
 */
#include <sstream>

#include "base/report.h"
#include "kernel/formats/models.h"
#include "kernel/formats/shared/archive.h"
#include "kernel/graphics/scene.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/tessellation.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

class Xml3dTest : public testing::Test {
 protected:
  void SetUp() override {
    // The lambda can do without a capture because said_ is static. For the same reason said_
    // outlives each fixture and has to be cleared in TearDown.
    SetReportSink([](Severity, const char*, const char* text) { said_ += std::string(text) + "\n"; });
  }
  void TearDown() override { SetReportSink(nullptr), said_.clear(); }

  static LoadedModel LoadPackage(const std::vector<std::pair<std::string, std::string>>& files) {
    ZipWriter package;
    for (const auto& [name, content] : files) package.Add(name, content);
    return Load(Source::Memory("model.3dxml", package.Finish()), Everything());
  }

  static inline std::string said_;
};

// Points 0 to 3 are the corners of a unit square at height 0, in turning order, and point 4 lies
// above corner 0. An index of 5 or more names no point.
const std::string kPoints = "<VertexBuffer><Positions>0 0 0,1 0 0,1 1 0,0 1 0,0 0 1</Positions></VertexBuffer>";

// Strips, fans and triangles of the finest level; what stands in other documents, inside and beside the structure.
TEST_F(Xml3dTest, StructureAndMeshesComeTogether) {
  // The left instance leads to a part in a second 3dxml document, whose shape stands beside its
  // structure. The right one leads to a reference in the main document, whose shape is in a file
  // of its own.
  const LoadedModel loaded = LoadPackage(
      {{"Manifest.xml", "<Manifest><Root>main.3dxml</Root></Manifest>"},
       {"main.3dxml",
        "<Model_3dxml><ProductStructure root='1'><Reference3D id='1' name='top'><V_description>both</V_description>"
        "</Reference3D><Instance3D id='2' name='left'><IsAggregatedBy>1</IsAggregatedBy>"
        "<IsInstanceOf>urn:3DXML:Reference:ext:part.3dxml#1</IsInstanceOf>"
        "<RelativeMatrix>0 1 0 -1 0 0 0 0 1 10 20 30</RelativeMatrix></Instance3D>"
        "<Instance3D id='3' name='right'><IsAggregatedBy>1</IsAggregatedBy><IsInstanceOf>4</IsInstanceOf>"
        "<RelativeMatrix>1 0 0 0 1 0 0 0 1 5 0 0</RelativeMatrix></Instance3D><Reference3D id='4' name='sheet'/>"
        "<ReferenceRep id='5' format='TESSELLATED' associatedFile='urn:3DXML:sheet.3DRep'/><InstanceRep id='6'>"
        "<IsAggregatedBy>4</IsAggregatedBy><IsInstanceOf>5</IsInstanceOf></InstanceRep></ProductStructure>"
        "<DefaultView><Viewpoint xsi:type='ParallelViewpointType' targetDistance='10' visualizedHeight='6'>"
        "<Position>0 0 9</Position><Sight>0 0 -1</Sight><Up>0 1 0</Up></Viewpoint><DefaultViewProperty><OccurenceId>"
        "<id>urn:3DXML:main.3dxml#3</id></OccurenceId><GraphicProperties><GeneralAttributes visible='false'/>"
        "</GraphicProperties></DefaultViewProperty></DefaultView></Model_3dxml>"},
       {"part.3dxml",
        "<Model_3dxml><ProductStructure root='1'><Reference3D id='1' name='part'/><InstanceRep id='2'>"
        "<IsAggregatedBy>1</IsAggregatedBy><IsInstanceOf>urn:3DXML:Reference:loc:3</IsInstanceOf></InstanceRep>"
        "<ReferenceRep id='3'/><RepFormat owner='3' "
        "associatedFile='urn:3DXML:Representation:loc:1'/></ProductStructure>"
        "<GeometricRepresentationSet><Representation id='1'><AssociatedXML xsi:type='BagRepType'>"
        "<Rep xsi:type='PolygonalRepType'><PolygonalLOD accuracy='5'><Faces><Face triangles='0 1 2'/></Faces>"
        "</PolygonalLOD><Faces><Face strips='0 1 3 2 '><SurfaceAttributes>"
        "<Color red='1' green='0' blue='0' alpha='1'/></SurfaceAttributes></Face><Face fans='4 0 1 2,4 2 3 0'/></Faces>"
        "<Edges><Polyline vertices='0 0 0,1 0 0,1 1 0'/></Edges>" +
            kPoints + "</Rep></AssociatedXML></Representation></GeometricRepresentationSet></Model_3dxml>"},
       {"sheet.3DRep",
        "<XMLRepresentation><Root xsi:type='BagRepType'><Rep xsi:type='PolygonalRepType'><Faces>"
        "<Face triangles='0 1 2 0 2 3 0 9 1'/></Faces>" +
            kPoints + "</Rep></Root></XMLRepresentation>"}});
  ASSERT_EQ(loaded.status, ReadStatus::Read) << said_;
  // The sheet lists three triangles, and the last one, 0 9 1, names a missing point. It is counted
  // in a report, and the model is still read.
  EXPECT_EQ(said_, "Triangles that name points which aren't there: 1\n");
  const ProductOccurrence& top = *loaded.model->roots.at(0);
  // The instances appear under their own names; the references they lead to, part and sheet, add
  // no level.
  EXPECT_THAT(NamesBelow(top), testing::ElementsAre("top", " left", " right"));
  EXPECT_EQ(top.InheritedAttributes().size(), 1u);
  EXPECT_TRUE(top.scene_display_parameters.at(0)->camera->is_orthographic);
  // The first three numbers of the matrix are the image of the x axis, and the last three the
  // shift: (0, 1, 0) + (10, 20, 30) gives (10, 21, 30). Taken by rows, the result would be (10,
  // 19, 30).
  EXPECT_EQ(Child(top, 0).location->ToMatrix().TransformPoint({1, 0, 0}), (Vec3{10, 21, 30}));
  // The default view hides the occurrence with id 3, which is the right instance.
  EXPECT_FALSE(Place().Below(Child(top, 1)).appearance.show);

  const auto& mesh = *As<Tessellation3D>(FirstItem(Child(top, 0)).tessellation());
  // One face comes from the strip and one from the fans. The face of the coarser level, with
  // accuracy 5, must not be added to them.
  ASSERT_EQ(mesh.faces.size(), 2u);
  std::vector<double> heights;  // of the normals: the sheet looks up, both its triangles do
  size_t triangles = 0, edges = 0;
  for (const TessellationFace& face : mesh.faces) {
    // The strip 0 1 3 2 gives two triangles, and the second has to be turned round: 1 3 2 as it
    // stands would look down, with height -1. Each of the two fans has four points and so two
    // triangles, which makes six in all.
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      ++triangles;
      if (&face != &mesh.faces[0]) return;
      const Vec3 a = mesh.Point(triangle.corners[0].point), b = mesh.Point(triangle.corners[1].point),
                 c = mesh.Point(triangle.corners[2].point);
      heights.push_back(Cross(b - a, c - a).z);
    });
    // A wire of n points has n - 1 edges. The one polyline has three points, so a sum of 2 also
    // shows that it isn't repeated for each face.
    ForEachEdge(mesh, face, [&](const EdgeWire& edge) { edges += edge.points.size() - 1; });
    EXPECT_LT(face.wire_start, mesh.wire_indexes.size()) << "else hosts can't give it back";
  }
  EXPECT_THAT(heights, testing::ElementsAre(1, 1));
  EXPECT_EQ(triangles, 6u);
  EXPECT_EQ(edges, 2u);
}

TEST_F(Xml3dTest, BinaryShapesAreAnErrorThatSaysSo) {
  const std::string structure =
      "<Model_3dxml><ProductStructure root='1'><Reference3D id='1'/><ReferenceRep id='2' "
      "associatedFile='urn:3DXML:a.3DRep'/><InstanceRep id='3'><IsAggregatedBy>1</IsAggregatedBy>"
      "<IsInstanceOf>2</IsInstanceOf></InstanceRep></ProductStructure></Model_3dxml>";
  // The length is given because the content has zero bytes, at the first of which a plain string
  // would end: 7 letters, 3 zeros and one last byte make 11. The only shape of the model can't be
  // read, so the whole load fails instead of giving an empty model.
  EXPECT_EQ(LoadPackage({{"main.3dxml", structure}, {"a.3DRep", std::string("V5_CFV3\0\0\0\3", 11)}}).status,
            ReadStatus::CannotRead);
  EXPECT_THAT(said_, testing::HasSubstr("Shapes in a binary form that can't be read: 1"));
}

}  // namespace
}  // namespace kvn::kernel
