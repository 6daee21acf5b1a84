#include "kernel/topology/history.h"

#include <gtest/gtest.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>

namespace kvn::kernel {
namespace {

// A corner is cut off a box: three faces shrink, and three new ones have no past.
class HistoryTest : public testing::Test {
 protected:
  Ref<BrepData> Cut(BrepData& body) {
    History history({&body});
    BRepAlgoAPI_Cut cut(ShapeOf(body), BRepPrimAPI_MakeBox(gp_Pnt(2, 2, 2), gp_Pnt(5, 5, 5)).Shape());
    auto result = FromShape(cut.Shape());
    history.Finish({result.get()}, *cut.History());
    EXPECT_EQ(history.faces().size(), 6u);
    EXPECT_EQ(history.vertices().size(), 7u);
    history.CarryDetails();
    return result;
  }
  Ref<BrepData> box_ = FromShape(BRepPrimAPI_MakeBox(4, 4, 4).Shape());
};

TEST_F(HistoryTest, CarriesColoursWithoutMakingAGraph) {
  for (uint16_t i = 0; i < 6; ++i) box_->SetFaceGraphics(i, {.style = i});
  const auto result = Cut(*box_);
  EXPECT_FALSE(box_->HasGraph());
  EXPECT_FALSE(result->HasGraph());
  int coloured = 0;
  for (uint32_t i = 0; i < 9; ++i) coloured += result->FaceGraphics(i) != nullptr;
  EXPECT_EQ(coloured, 6);
  int in_graph = 0;
  for (const Face* face : result->Faces()) in_graph += face->graphics() != nullptr;
  EXPECT_EQ(in_graph, 6);
}

TEST_F(HistoryTest, CarriesNames) {
  for (Face* face : box_->Faces()) face->set_name("side");
  box_->Vertices()[0]->set_name("corner");
  const auto result = Cut(*box_);
  EXPECT_EQ(std::ranges::count(result->Faces(), "side", [](const Face* face) { return face->name(); }), 6);
  EXPECT_EQ(std::ranges::count(result->Vertices(), "corner", [](const Vertex* v) { return v->name(); }), 1);
}

}  // namespace
}  // namespace kvn::kernel
