// Topology through the interface: bodies built from nothing, who holds what, and what is refused.
#include <cmath>
#include <map>

#include "round_trip.h"

namespace kvn::test {
namespace {

constexpr uint8_t kSame = kKVNTopoOrientationSame, kReversed = kKVNTopoOrientationReversed;

class TopologyTest : public RoundTripTest {
 protected:
  // An edge together with the direction in which the loop of a face passes along it.
  struct Use {
    KVNEntityHandle edge;
    uint8_t orientation;
  };

  // D is deduced from the signature of create, so a generic lambda can fill the right structure
  // without naming it. Callers store addresses of their own locals in it, which need to last until
  // create returns. A failure is recorded and yields null, because the fatal ASSERT macros can't
  // be used in a function that returns a value.
  template <class D, class Fill>
  static KVNEntityHandle Create(KVNResultCode (*create)(const D*, KVNEntityHandle*), Fill fill) {
    D data = Prepared<D>();
    fill(data);
    KVNEntityHandle entity = nullptr;
    EXPECT_EQ(create(&data, &entity), KVN_SUCCESS);
    return entity;
  }

  static KVNEntityHandle Vertex(double x, double y, double z) {
    return Create(api.KVNTopoUniqueVertexCreate, [&](auto& data) { data.m_sPoint = Vector(x, y, z); });
  }

  // Expects x and y to be unit vectors at right angles. It sets no third axis, so the order of the
  // two decides which way a plane faces: x cross y.
  static void Place(KVNMiscCartesianTransformationData& place, KVNVector3dData origin, KVNVector3dData x,
                    KVNVector3dData y) {
    place.m_sOrigin = origin, place.m_sXAxis = x, place.m_sYAxis = y, place.m_sScale = Vector(1, 1, 1);
  }

  static KVNEntityHandle Plane(KVNVector3dData origin, KVNVector3dData x, KVNVector3dData y) {
    return Create(api.KVNSurfPlaneCreate, [&](auto& data) {
      Place(data.m_sTransformation, origin, x, y);
      data.m_sUVParameterization.m_dUCoeffA = data.m_sUVParameterization.m_dVCoeffA = 1;
      // The first value is the size of the structure, which comes before the coordinates. The
      // domain reaches 100 to each side of the origin, and a face built on the plane has to fit
      // into it.
      data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), -100, -100};
      data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 100, 100};
    });
  }

  // The curve may be null, and start and end may be the same vertex, as they are for a full
  // circle.
  static KVNEntityHandle Edge(KVNEntityHandle curve, KVNEntityHandle start, KVNEntityHandle end) {
    return Create(api.KVNTopoEdgeCreate,
                  [&](auto& data) { data.m_pCurve = curve, data.m_pStartVertex = start, data.m_pEndVertex = end; });
  }

  // Builds from the inside out: a coedge for each use, one loop around them in the given order,
  // then the face. With a single loop a face can't have holes. The uses must follow each other
  // head to tail.
  static KVNEntityHandle Face(KVNEntityHandle surface, const std::vector<Use>& uses) {
    std::vector<KVNEntityHandle> coedges;
    for (const Use& use : uses)
      coedges.push_back(Create(api.KVNTopoCoEdgeCreate, [&](auto& data) {
        data.m_pEdge = use.edge, data.m_ucOrientation = data.m_ucUVOrientation = use.orientation;
      }));
    KVNEntityHandle loop = Create(api.KVNTopoLoopCreate, [&](auto& data) {
      data.m_ucOrientation = kSame, data.m_uiCoEdgeSize = coedges.size(), data.m_ppCoEdges = coedges.data();
    });
    return Create(api.KVNTopoFaceCreate,
                  [&](auto& data) { data.m_pSurface = surface, data.m_uiLoopSize = 1, data.m_ppLoops = &loop; });
  }

  // All faces enter the shell with the same orientation, so the surface of each must already face
  // outwards. A plane with its axes swapped would turn its face inwards and spoil the volume.
  static KVNEntityHandle Body(std::vector<KVNEntityHandle> faces) {
    std::vector<uint8_t> orientations(faces.size(), kSame);
    KVNEntityHandle shell = Create(api.KVNTopoShellCreate, [&](auto& data) {
      data.m_bShellFlag = 1, data.m_uiFaceSize = faces.size();
      data.m_ppFaces = faces.data(), data.m_pucOrientations = orientations.data();
    });
    KVNEntityHandle connex =
        Create(api.KVNTopoConnexCreate, [&](auto& data) { data.m_uiShellSize = 1, data.m_ppShells = &shell; });
    return Create(api.KVNTopoBrepDataCreate, [&](auto& data) { data.m_uiConnexSize = 1, data.m_ppConnexes = &connex; });
  }

  // The corners of a box are numbered by the bits of x, y and z.
  static KVNEntityHandle Box(double x, double y, double z) {
    KVNVector3dData points[8];
    KVNEntityHandle vertices[8];
    for (int i = 0; i < 8; ++i) {
      // Corner 5 has bits 1 and 4 set and so lies at (x, 0, z).
      points[i] = Vector(i & 1 ? x : 0, i & 2 ? y : 0, i & 4 ? z : 0);
      vertices[i] = Vertex(points[i].m_dX, points[i].m_dY, points[i].m_dZ);
    }
    // Gives the unit direction and the distance between two corners. They must differ, or the
    // division is by zero, so the box needs a size along all three axes.
    const auto way = [&](int from, int to) {
      const KVNVector3dData &a = points[from], &b = points[to];
      const double length = std::hypot(b.m_dX - a.m_dX, b.m_dY - a.m_dY, b.m_dZ - a.m_dZ);
      return std::pair(Vector((b.m_dX - a.m_dX) / length, (b.m_dY - a.m_dY) / length, (b.m_dZ - a.m_dZ) / length),
                       length);
    };
    // Keyed by the corners in the direction in which the edge was first walked.
    std::map<std::pair<int, int>, KVNEntityHandle> edges;
    // Neighbouring faces walk their common edge in opposite directions, so the second one finds it
    // under the swapped key and uses it reversed. The first face walks 1 to 0 and creates that
    // edge; the third asks for 0 to 1 and gets the same one back. The 24 uses thus share 12 edges.
    // Two faces walking the same way would each make an edge, and the box would come apart.
    const auto use = [&](int from, int to) -> Use {
      if (const auto known = edges.find({to, from}); known != edges.end()) return {known->second, kReversed};
      const auto [direction, length] = way(from, to);
      // The two names come from a structured binding, which lambdas could not capture directly
      // before C++20, hence the copies.
      const KVNEntityHandle line = Create(api.KVNCrvLineCreate, [&, direction = direction,
                                                                 length = length](auto& data) {
        // Shifting the components gives a perpendicular only for directions along an axis: (0, 1,
        // 0) becomes (0, 0, 1). A slanted direction would need another way.
        Place(data.m_sTransformation, points[from], direction, Vector(direction.m_dZ, direction.m_dX, direction.m_dY));
        data.m_sParameterization.m_dCoeffA = 1;
        data.m_sParameterization.m_sInterval = Interval(0, length);
      });
      return {edges[{from, to}] = Edge(line, vertices[from], vertices[to]), kSame};
    };
    // The first corner is the origin of the plane, the second gives its x axis and the fourth its
    // y axis. The order makes x cross y point out of the box: for 0, 2, 3, 1 the axes are +y and
    // +x, so the normal is -z, as it should be for the bottom. A new row has to keep this and walk
    // shared edges against its neighbours.
    const int corners[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    std::vector<KVNEntityHandle> faces;
    for (const auto& c : corners)
      faces.push_back(Face(Plane(points[c[0]], way(c[0], c[1]).first, way(c[0], c[3]).first),
                           {use(c[0], c[1]), use(c[1], c[2]), use(c[2], c[3]), use(c[3], c[0])}));
    return Body(faces);
  }

  // Three faces on three edges: two circles and a seam between them.
  static KVNEntityHandle Cylinder(double radius, double height) {
    const auto circle = [&](double z) {
      return Create(api.KVNCrvCircleCreate, [&](auto& data) {
        Place(data.m_sTransformation, Vector(0, 0, z), Vector(1, 0, 0), Vector(0, 1, 0));
        data.m_sParameterization.m_dCoeffA = 1;
        data.m_sParameterization.m_sInterval = Interval(0, 2 * M_PI);
        data.m_dRadius = radius;
      });
    };
    // The circles start on their x axis, so the vertex of each, and with them the seam, must lie
    // at (radius, 0).
    const KVNEntityHandle low = Vertex(radius, 0, 0), high = Vertex(radius, 0, height);
    const KVNEntityHandle bottom = Edge(circle(0), low, low), top = Edge(circle(height), high, high);
    const KVNEntityHandle line = Create(api.KVNCrvLineCreate, [&](auto& data) {
      Place(data.m_sTransformation, Vector(radius, 0, 0), Vector(0, 0, 1), Vector(1, 0, 0));
      data.m_sParameterization.m_dCoeffA = 1;
      data.m_sParameterization.m_sInterval = Interval(0, height);
    });
    const KVNEntityHandle seam = Edge(line, low, high);
    const KVNEntityHandle side = Create(api.KVNSurfCylinderCreate, [&](auto& data) {
      Place(data.m_sTransformation, Vector(0, 0, 0), Vector(1, 0, 0), Vector(0, 1, 0));
      data.m_sUVParameterization.m_dUCoeffA = data.m_sUVParameterization.m_dVCoeffA = 1;
      // One full turn in u and the height in v, to agree with the intervals of the circles and the
      // seam.
      data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 2 * M_PI, height};
      data.m_dRadius = radius;
    });
    // On the unrolled side the loop goes along the bottom, up the seam, back along the top and
    // down the seam, so this one face uses the seam twice. The caps take the circles the other way
    // round, so each edge is used once in each direction. The bottom plane has its axes swapped to
    // face down.
    return Body({Face(side, {{bottom, kSame}, {seam, kSame}, {top, kReversed}, {seam, kReversed}}),
                 Face(Plane(Vector(0, 0, height), Vector(1, 0, 0), Vector(0, 1, 0)), {{top, kSame}}),
                 Face(Plane(Vector(0, 0, 0), Vector(0, 1, 0), Vector(1, 0, 0)), {{bottom, kReversed}})});
  }

  // Follows the first product occurrence to its own part and takes the first item there. It
  // doesn't look into child occurrences, so it suits files whose first occurrence holds the part
  // directly, with a B-rep as its first item. The body belongs to the model, which has to outlive
  // its use.
  static KVNEntityHandle FirstBody(KVNEntityHandle model) {
    auto file = Prepared<KVNAsmModelFileData>();
    auto occurrence = Prepared<KVNAsmProductOccurrenceData>();
    auto part = Prepared<KVNAsmPartDefinitionData>();
    auto item = Prepared<KVNRiBrepModelData>();
    EXPECT_EQ(api.KVNAsmModelFileGet(model, &file), KVN_SUCCESS);
    EXPECT_EQ(api.KVNAsmProductOccurrenceGet(file.m_ppProductOccurrences[0], &occurrence), KVN_SUCCESS);
    EXPECT_EQ(api.KVNAsmPartDefinitionGet(occurrence.m_pPartDefinition, &part), KVN_SUCCESS);
    EXPECT_EQ(api.KVNRiBrepModelGet(part.m_ppRepItems[0], &item), KVN_SUCCESS);
    api.KVNAsmPartDefinitionGet(nullptr, &part);
    api.KVNAsmProductOccurrenceGet(nullptr, &occurrence);
    api.KVNAsmModelFileGet(nullptr, &file);
    return item.m_pBrepData;
  }

  // Of the mesh that the body gets.
  static double VolumeOf(KVNEntityHandle body) {
    // The mesh is computed from a representation item, so the bare body is wrapped in one first.
    const KVNEntityHandle item =
        Create(api.KVNRiBrepModelCreate, [&](auto& data) { data.m_pBrepData = body, data.m_bSolid = 1; });
    auto mesh = Prepared<KVNMeshData>();
    EXPECT_EQ(api.KVNRiComputeMesh(item, nullptr, &mesh, nullptr), KVN_SUCCESS);
    double volume = 0;
    // Runs on through all faces, as their indexes lie one after another in a single array.
    uint32_t corner = 0;
    for (uint32_t face = 0; face < mesh.m_uiFacesSize; ++face) {
      // The counts are of indexes and not of triangles, so a face with two triangles adds 6.
      for (uint32_t end = corner + mesh.m_puiFaceCounts[face]; corner < end; corner += 3) {
        // The indexes are offsets into the coordinates already and need no factor of three.
        const double *a = mesh.m_pdCoords + mesh.m_puiIndexes[corner],
                     *b = mesh.m_pdCoords + mesh.m_puiIndexes[corner + 1],
                     *c = mesh.m_pdCoords + mesh.m_puiIndexes[corner + 2];
        // Adds the signed volume of the tetrahedron between the triangle and the origin, a · (b ×
        // c) / 6. The unit points on x, y and z give 1/6. Over a closed mesh that faces outwards
        // the parts outside the body cancel, while a gap or a face turned inwards shows up as a
        // wrong sum.
        volume += (a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) +
                   a[2] * (b[0] * c[1] - b[1] * c[0])) /
                  6;
      }
    }
    EXPECT_EQ(api.KVNRiComputeMesh(nullptr, nullptr, &mesh, nullptr), KVN_SUCCESS);
    return volume;
  }
};

TEST_F(TopologyTest, ABodyBuiltFromNothingHasTheRightVolume) {
  // Flat faces are meshed without loss, so the tolerance can be tight.
  EXPECT_NEAR(VolumeOf(Box(2, 3, 4)), 24, 1e-6);
  // The exact volume is pi * 2 * 2 * 5. Flat triangles only approximate the round side, which is
  // why 0.5 is allowed.
  EXPECT_NEAR(VolumeOf(Cylinder(2, 5)), 20 * M_PI, 0.5);
}

TEST_F(TopologyTest, TheBoxOfABodyIsComputedUnlessGiven) {
  const KVNEntityHandle body = Cylinder(2, 5);
  auto data = Prepared<KVNTopoBrepDataData>();
  ASSERT_EQ(api.KVNTopoBrepDataGet(body, &data), KVN_SUCCESS);
  // Both vertices lie at y = 0, so -2 can't come from them and must come from the curved geometry.
  EXPECT_NEAR(data.m_sBoundingBox.m_sMin.m_dY, -2, 1e-6);
  EXPECT_NEAR(data.m_sBoundingBox.m_sMax.m_dZ, 5, 1e-6);
  // A box far larger than the body shows that a given box is taken over and not computed again.
  data.m_sBoundingBox.m_sMax = Vector(7, 7, 7);
  KVNEntityHandle other;
  ASSERT_EQ(api.KVNTopoBrepDataCreate(&data, &other), KVN_SUCCESS);
  // Has to come after the create call, which still reads the arrays that data refers to.
  EXPECT_EQ(api.KVNTopoBrepDataGet(nullptr, &data), KVN_SUCCESS);
  ASSERT_EQ(api.KVNTopoBrepDataGet(other, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_sBoundingBox.m_sMax.m_dX, 7);
  EXPECT_EQ(api.KVNTopoBrepDataGet(nullptr, &data), KVN_SUCCESS);
}

TEST_F(TopologyTest, ItemsAreFoundFromEachOther) {
  const KVNEntityHandle body = Box(1, 1, 1);
  uint32_t face_count = 0, edge_count = 0, count = 0;
  KVNEntityHandle *faces = nullptr, *edges = nullptr, *items = nullptr;
  ASSERT_EQ(api.KVNTopoBrepDataGetFaces(body, &face_count, &faces), KVN_SUCCESS);
  ASSERT_EQ(api.KVNTopoBrepDataGetEdges(body, &edge_count, &edges), KVN_SUCCESS);
  EXPECT_EQ(face_count, 6u);
  EXPECT_EQ(edge_count, 12u);

  // The checks after the loop use the values that its last round leaves in these.
  KVNEntityHandle loop, face, shell;
  for (uint32_t i = 0; i < edge_count; ++i) {
    ASSERT_EQ(api.KVNTopoEdgeGetCoEdges(body, edges[i], &count, &items), KVN_SUCCESS);
    // In a closed box each edge is shared by exactly two faces.
    ASSERT_EQ(count, 2u);
    ASSERT_EQ(api.KVNTopoCoedgeGetLoop(items[1], &loop), KVN_SUCCESS);
    ASSERT_EQ(api.KVNTopoLoopGetFace(body, loop, &face), KVN_SUCCESS);
    // 9 is neither orientation, so the check below fails if the call doesn't write one. Same is
    // what Body gave to all faces.
    uint8_t orientation = 9;
    ASSERT_EQ(api.KVNTopoFaceGetShellAndOrientation(body, face, &shell, &orientation), KVN_SUCCESS);
    EXPECT_EQ(orientation, kSame);
    // A null body ends the use of the list and also resets the pointer. It must happen before
    // items is filled again.
    EXPECT_EQ(api.KVNTopoEdgeGetCoEdges(nullptr, nullptr, nullptr, &items), KVN_SUCCESS);
    EXPECT_EQ(items, nullptr);
    ASSERT_EQ(api.KVNTopoEdgeGetSurfaces(body, edges[i], &count, &items), KVN_SUCCESS);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(api.KVNTopoEdgeGetSurfaces(nullptr, nullptr, nullptr, &items), KVN_SUCCESS);
  }

  // Items of another body, and arguments in the wrong place.
  const KVNEntityHandle other = Box(1, 1, 1);
  // The other box has the same shape, so this shows that items are looked up by identity. An item
  // of the right type that isn't in the body gives the general error, while a wrong type or a null
  // item has a code of its own.
  EXPECT_EQ(api.KVNTopoFaceGetShell(other, faces[0], &shell), KVN_ERROR);
  EXPECT_EQ(api.KVNTopoLoopGetFace(other, loop, &face), KVN_ERROR);
  EXPECT_EQ(api.KVNTopoFaceGetShell(nullptr, faces[0], &shell), KVN_ERROR);
  EXPECT_EQ(api.KVNTopoFaceGetShell(body, edges[0], &shell), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNTopoLoopGetFace(body, nullptr, &face), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNTopoCoedgeGetLoop(loop, &loop), KVN_INVALID_ENTITY_TYPE);
  // Relies on the refused calls above having left shell alone. If one had set it to null, this
  // would be a plain release and return success.
  EXPECT_EQ(api.KVNTopoBrepDataGetFaces(shell, &count, &items), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNTopoBrepDataGetFaces(nullptr, &face_count, &faces), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTopoBrepDataGetEdges(nullptr, &edge_count, &edges), KVN_SUCCESS);
}

// A rod from a file: one edge of its side forgets its curve and gets it back from the parameters of the surface.
TEST_F(TopologyTest, CurvesAreMadeFromUvCurves) {
  const KVNRWParamsLoadData parameters = KVNReadEverything();
  KVNEntityHandle model = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/part_rod.stp", &parameters, &model), KVN_SUCCESS);
  const KVNEntityHandle body = FirstBody(model);
  // Measured before any curve is taken away, as the reference for the end.
  const double volume = VolumeOf(body);
  uint32_t edge_count = 0, count = 0;
  KVNEntityHandle *edges = nullptr, *coedges = nullptr;
  ASSERT_EQ(api.KVNTopoBrepDataGetEdges(body, &edge_count, &edges), KVN_SUCCESS);
  int made = 0;
  for (uint32_t i = 0; i < edge_count; ++i) {
    auto edge = Prepared<KVNTopoEdgeData>();
    ASSERT_EQ(api.KVNTopoEdgeGet(edges[i], &edge), KVN_SUCCESS);
    KVNEntityHandle curve = nullptr, loop = nullptr, face = nullptr;
    ASSERT_EQ(api.KVNTopoEdgeGetOrCompute3DCurve(body, edges[i], &curve), KVN_SUCCESS);
    // As long as the edge has a curve, that very handle must come back and not a new one.
    EXPECT_EQ(curve, edge.m_pCurve);
    // after starts as a copy so that it is prepared like before, with its size set.
    auto before = Prepared<KVNVector3dData>(), after = before;
    ASSERT_EQ(api.KVNCrvEvaluate(curve, (edge.m_sInterval.m_dMin + edge.m_sInterval.m_dMax) / 2, 0, &before),
              KVN_SUCCESS);

    // From here on the curve can come only from the surface and its parameters.
    ASSERT_EQ(api.KVNTopoEdgeSetCurve(edges[i], nullptr), KVN_SUCCESS);
    ASSERT_EQ(api.KVNTopoEdgeGetOrCompute3DCurve(body, edges[i], &curve), KVN_SUCCESS);
    auto base = Prepared<KVNCrvBaseData>();
    ASSERT_EQ(api.KVNCrvBaseGet(curve, &base), KVN_SUCCESS);
    // The new curve has an interval of its own, so its middle is taken from there and not from the
    // interval of the edge. The middle also stays the same point if the curve should run the other
    // way.
    const KVNIntervalData& interval = base.m_sParameterization.m_sInterval;
    ASSERT_EQ(api.KVNCrvEvaluate(curve, (interval.m_dMin + interval.m_dMax) / 2, 0, &after), KVN_SUCCESS);
    EXPECT_NEAR(std::hypot(after.m_dX - before.m_dX, after.m_dY - before.m_dY, after.m_dZ - before.m_dZ), 0, 1e-5);

    ASSERT_EQ(api.KVNTopoEdgeGetCoEdges(body, edges[i], &count, &coedges), KVN_SUCCESS);
    // Lifts the curves on the faces at both sides. The two coedges of the seam lead to the same
    // face, so lifting must also succeed where it has been done before.
    for (uint32_t k = 0; k < count; ++k) {
      ASSERT_EQ(api.KVNTopoCoedgeGetLoop(coedges[k], &loop), KVN_SUCCESS);
      ASSERT_EQ(api.KVNTopoLoopGetFace(body, loop, &face), KVN_SUCCESS);
      EXPECT_EQ(api.KVNTopoFaceLiftCurves(face, 1e-4), KVN_SUCCESS);
    }
    api.KVNTopoEdgeGetCoEdges(nullptr, nullptr, nullptr, &coedges);
    // Read anew, since edge still holds the handle from before the curve was removed.
    ASSERT_EQ(api.KVNTopoEdgeGet(edges[i], &edge), KVN_SUCCESS);
    made += edge.m_pCurve != nullptr;
  }
  EXPECT_EQ(made, 3) << "two circles and the seam";
  api.KVNTopoBrepDataGetEdges(nullptr, nullptr, &edges);
  // The body is now meshed with the remade curves, so a small relative difference is allowed.
  EXPECT_NEAR(VolumeOf(body), volume, 1e-3 * volume);
  // Comes last, because body and its edges belong to the model.
  EXPECT_EQ(api.KVNAsmModelFileDelete(model), KVN_SUCCESS);
}

TEST_F(TopologyTest, WhatIsCreatedComesBack) {
  auto context = Prepared<KVNTopoContextData>();
  using Context = KVNTopoContextData;
  context.m_ucBehaviour = 3, context.m_dPrecision = 1e-5, context.m_dTolerance = 1e-4;
  context.m_bHasSizeLimit = context.m_bHasScale = 1, context.m_dSizeLimit = 5000, context.m_dScale = 25.4;
  ExpectBack(api.KVNTopoContextCreate, api.KVNTopoContextGet, context, &Context::m_ucBehaviour, &Context::m_dPrecision,
             &Context::m_dTolerance, &Context::m_bHasSizeLimit, &Context::m_dSizeLimit, &Context::m_bHasScale,
             &Context::m_dScale);
  // The values 5000 and 25.4 stay in the structure, but with the flags off they must be ignored
  // and come back as the defaults 1e-3 and 1.
  context.m_bHasSizeLimit = context.m_bHasScale = 0;
  KVNEntityHandle entity;
  ASSERT_EQ(api.KVNTopoContextCreate(&context, &entity), KVN_SUCCESS);
  ASSERT_EQ(api.KVNTopoContextGet(entity, &context), KVN_SUCCESS);
  EXPECT_DOUBLE_EQ(context.m_dSizeLimit, 1e-3);
  EXPECT_EQ(context.m_dScale, 1);
  EXPECT_FALSE(context.m_bHasSizeLimit || context.m_bHasScale);

  auto points = Prepared<KVNTopoMultipleVertexData>();
  KVNVector3dData given[] = {Vector(1, 2, 3), Vector(4, 5, 6)};
  points.m_uiPointSize = 2, points.m_pPoints = given;
  ExpectBack(api.KVNTopoMultipleVertexCreate, api.KVNTopoMultipleVertexGet, points,
             &KVNTopoMultipleVertexData::m_uiPointSize);
  ExpectElements(given, points.m_pPoints, 2);

  auto vertex = Prepared<KVNTopoUniqueVertexData>();
  vertex.m_dTolerance = 0.5, vertex.m_sPoint = Vector(1, 2, 3);
  const KVNEntityHandle end = ExpectBack(api.KVNTopoUniqueVertexCreate, api.KVNTopoUniqueVertexGet, vertex,
                                         &KVNTopoUniqueVertexData::m_dTolerance, &KVNTopoUniqueVertexData::m_sPoint);

  auto edge = Prepared<KVNTopoEdgeData>();
  using EdgeData = KVNTopoEdgeData;
  // Start vertex and curve are left null on purpose: an edge is accepted without them, and they
  // must come back null.
  edge.m_pEndVertex = end, edge.m_bHasInterval = 1, edge.m_sInterval = Interval(1, 2), edge.m_dTolerance = 0.25;
  ExpectBack(api.KVNTopoEdgeCreate, api.KVNTopoEdgeGet, edge, &EdgeData::m_pStartVertex, &EdgeData::m_pEndVertex,
             &EdgeData::m_pCurve, &EdgeData::m_bHasInterval, &EdgeData::m_sInterval, &EdgeData::m_dTolerance);

  auto face = Prepared<KVNTopoFaceData>();
  face.m_pSurface = Plane(Vector(0, 0, 0), Vector(1, 0, 0), Vector(0, 1, 0));
  face.m_bHasDomain = 1, face.m_sDomain.m_sMax = {sizeof(KVNVector2dData), 2, 3};
  ASSERT_EQ(api.KVNTopoFaceCreate(&face, &entity), KVN_SUCCESS);
  ASSERT_EQ(api.KVNTopoFaceGet(entity, &face), KVN_SUCCESS);
  EXPECT_TRUE(face.m_bHasDomain);
  EXPECT_EQ(face.m_sDomain.m_sMax.m_dY, 3);
  // The face was given no loops, so there is no outer one to point to, and the index comes back
  // with all bits set.
  EXPECT_EQ(face.m_uiOuterLoopIndex, 0xffffffff);
}

TEST_F(TopologyTest, CreateRefusesWithTheCodeOfTheFirstFault) {
  const KVNEntityHandle vertex = Vertex(0, 0, 0), plane = Plane(Vector(0, 0, 0), Vector(1, 0, 0), Vector(0, 1, 0));
  KVNEntityHandle face = Face(plane, {{Edge(nullptr, vertex, vertex), kSame}}), entity;
  const auto refusal = [&](auto create, auto fill) {
    // The inner lambda exists only to deduce the structure type from the type of create, and hands
    // back a prepared one. fill then spoils it or leaves it as it is.
    auto data = [&]<class D>(KVNResultCode (*)(const D*, KVNEntityHandle*)) { return Prepared<D>(); }(create);
    fill(data);
    return create(&data, &entity);
  };
  uint8_t orientation = 3;
  EXPECT_EQ(refusal(api.KVNTopoSingleWireBodyCreate, [](auto&) {}), KVN_SINGLEWIREBODY_INCONSISTENT_DATA);
  EXPECT_EQ(refusal(api.KVNTopoConnexCreate, [](auto&) {}), KVN_CONNEX_INCONSISTENT_DATA);
  EXPECT_EQ(refusal(api.KVNTopoShellCreate, [](auto&) {}), KVN_SHELL_INCONSISTENT_DATA);
  // Captures by reference, so the changes to orientation and face further down reach the second
  // call.
  const auto fill_shell = [&](auto& data) {
    data.m_uiFaceSize = 1, data.m_ppFaces = &face, data.m_pucOrientations = &orientation;
  };
  EXPECT_EQ(refusal(api.KVNTopoShellCreate, fill_shell), KVN_SHELL_BAD_ORIENTATION_DATA);
  // Now the orientation is valid and the handle has the wrong type, which gives a different code.
  orientation = 0, face = vertex;
  EXPECT_EQ(refusal(api.KVNTopoShellCreate, fill_shell), KVN_SHELL_CANNOT_CREATE);
  EXPECT_EQ(refusal(api.KVNTopoFaceCreate, [](auto&) {}), KVN_FACE_INCONSISTENT_DATA);
  EXPECT_EQ(refusal(api.KVNTopoLoopCreate, [](auto&) {}), KVN_LOOP_INCONSISTENT_DATA);
  // The edge is missing here too, but the orientation is reported, so it is checked first. The
  // next call leaves the orientation alone and gets the code for the missing edge.
  EXPECT_EQ(refusal(api.KVNTopoCoEdgeCreate, [](auto& data) { data.m_ucUVOrientation = 3; }),
            KVN_COEDGE_BAD_ORIENTATION_DATA);
  EXPECT_EQ(refusal(api.KVNTopoCoEdgeCreate, [](auto&) {}), KVN_COEDGE_INCONSISTENT_DATA);
  EXPECT_EQ(
      refusal(api.KVNTopoEdgeCreate, [](auto& data) { data.m_bHasInterval = 1, data.m_sInterval = Interval(2, 1); }),
      KVN_EDGE_BAD_INTERVAL);
  // Unlike a plain edge, a wire edge must have a curve.
  EXPECT_EQ(refusal(api.KVNTopoWireEdgeCreate, [](auto&) {}), KVN_EDGE_INCONSISTENT_DATA);
  const KVNEntityHandle circle = Create(api.KVNCrvCircleCreate, [](auto& data) {
    data.m_dRadius = data.m_sParameterization.m_dCoeffA = data.m_sParameterization.m_sInterval.m_dMax = 1;
  });
  EXPECT_EQ(refusal(api.KVNTopoWireEdgeCreate,
                    [&](auto& data) {
                      // The bounds are in order, but they reach far beyond the interval of the
                      // circle, which ends at 1.
                      data.m_pCurve = circle, data.m_bHasInterval = 1, data.m_sInterval = Interval(0, 1e12);
                    }),
            KVN_EDGE_BAD_INTERVAL);
  EXPECT_EQ(refusal(api.KVNTopoWireEdgeCreate, [&](auto& data) { data.m_pCurve = plane; }), KVN_EDGE_BAD_3DCURVE);
  EXPECT_EQ(refusal(api.KVNTopoMultipleVertexCreate, [](auto&) {}), KVN_TOPO_MULTIPLEVERTEX_INCONSISTENT_DATA);
  // Both were passed where they don't belong, the vertex as a face and the plane as a curve, and
  // the failed calls must not have consumed them.
  EXPECT_TRUE(IsAlive(vertex) && IsAlive(plane)) << "a refusal leaves the host what it has";
}

TEST_F(TopologyTest, SettersChangeWhatIsThere) {
  const KVNEntityHandle vertex = Vertex(0, 0, 0), plane = Plane(Vector(0, 0, 0), Vector(1, 0, 0), Vector(0, 1, 0));
  // One face with an edge that has no curve is enough, as nothing here needs the geometry.
  const KVNEntityHandle body = Body({Face(plane, {{Edge(nullptr, vertex, vertex), kSame}})});
  const KVNEntityHandle context = Create(api.KVNTopoContextCreate, [](auto&) {});
  auto data = Prepared<KVNTopoBodyData>();
  // These three calls all pass null data, so they show the order of the checks: a null handle,
  // then its type, then the data.
  EXPECT_EQ(api.KVNTopoBodySet(nullptr, nullptr), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNTopoBodySet(plane, nullptr), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNTopoBodySet(body, nullptr), KVN_INVALID_DATA_STRUCT_NULL);
  data.m_pContext = context;
  EXPECT_EQ(api.KVNTopoBodySet(body, &data), KVN_SUCCESS);
  // A null context means no change, so the one set before must still be there. As data holds null
  // now, the handle compared below can only come from the Get call.
  data.m_pContext = nullptr;
  EXPECT_EQ(api.KVNTopoBodySet(body, &data), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTopoBodyGet(body, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pContext, context);

  // The face is null as well, but the tolerance of 0 is reported first. With a usable tolerance
  // the next call gets to the face.
  EXPECT_EQ(api.KVNTopoFaceLiftCurves(nullptr, 0), KVN_CRV_NURBS_TOO_TINY_TOLERANCE);
  EXPECT_EQ(api.KVNTopoFaceLiftCurves(nullptr, 1e-3), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNTopoFaceSetSurface(vertex, plane), KVN_INVALID_ENTITY_TYPE);
}

}  // namespace
}  // namespace kvn::test
