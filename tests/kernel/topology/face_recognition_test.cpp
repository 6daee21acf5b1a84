#include "kernel/topology/face_recognition.h"

#include <gtest/gtest.h>

namespace kvn::kernel {
namespace {

// 10 x 10, flat but for the corner at (10, 10).
Ref<SurfaceNurbs> Bent() {
  auto nurbs = Make<SurfaceNurbs>();
  nurbs->u_degree = nurbs->v_degree = 1;
  nurbs->u_knots = nurbs->v_knots = {0, 0, 5, 10, 10};
  for (double u : {0, 5, 10}) {
    for (double v : {0, 5, 10}) nurbs->control_points.push_back({u, v, u + v == 20 ? 3.0 : 0.0});
  }
  nurbs->TrimToDefinition();
  return nurbs;
}

// A face in the corners of a polygon, given by UV curves or by edges in space.
Ref<Face> FaceIn(Ref<Surface> surface, const std::vector<Vec3>& corners, bool in_space) {
  auto loop = Make<Loop>();
  for (size_t i = 0; i < corners.size(); ++i) {
    auto side = Make<CurvePolyline>();
    side->points = {corners[i], corners[(i + 1) % corners.size()]};
    side->TrimToDefinition();
    auto edge = Make<Edge>(in_space ? side.get() : nullptr, kUntrimmed, nullptr, nullptr);
    auto coedge = Make<CoEdge>(edge.get());
    if (!in_space) coedge->SetUvCurve(side.get());
    loop->Add(coedge.get());
  }
  auto face = Make<Face>(surface.get());
  face->Add(loop.get());
  return face;
}

TEST(FaceRecognition, HeedsTheFaceOnly) {
  const std::vector<Vec3> flat = {{1, 1, 0}, {9, 1, 0}, {1, 9, 0}}, bent = {{1, 1, 0}, {9, 1, 0}, {9, 9, 0}};
  for (bool in_space : {false, true}) {
    const Ref<Surface> found = RecognizeAnalytic(*FaceIn(Bent(), flat, in_space), 1e-3);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->kind(), Kind::SurfacePlane);
  }
  EXPECT_FALSE(RecognizeAnalytic(*FaceIn(Bent(), bent, false), 1e-3));
  EXPECT_FALSE(RecognizeAnalytic(*Make<Face>(Bent().get()), 1e-3));
  EXPECT_TRUE(RecognizeAnalytic(*Make<Face>(Bent().get(), Domain{{0, 5}, {0, 10}}), 1e-3));
}

TEST(FaceRecognition, ReachesTheBorders) {
  const std::vector<Vec3> corners = {{1, 1, 0}, {4, 1, 0}, {4, 9, 0}, {1, 9, 0}};
  const Ref<Surface> found = RecognizeAnalytic(*FaceIn(Bent(), corners, false), 1e-3);
  ASSERT_TRUE(found);
  for (const Vec3& corner : corners) EXPECT_LT(Project(*found, corner)[0].distance, 1e-9);
}

}  // namespace
}  // namespace kvn::kernel
