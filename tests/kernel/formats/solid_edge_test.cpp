// Parts and assemblies of Solid Edge.
#include "base/packing.h"
#include "kernel/formats/made_files.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

using SolidEdgeTest = MadeFilesTest;

TEST_F(SolidEdgeTest, PartsAndAssemblies) {
  const std::string part = Write("ball.par", CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})}}));
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));

  // What has no colour is drawn in that of a style, which has a number of its own.
  const std::string library =
      BytesOf(1u, 5u, 6u, 7u, 4u) + Wide("Grey") + std::string(32, '\0') + BytesOf(0.5f, 0.25f, 1.f);
  const LoadedModel painted =
      Read(Write("ball.par", CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})},
                                           {"Display/Styles/DefaultStyles", BytesOf(1u, 7u, 8u)},
                                           {"Display/Styles/Library0", BytesOf(0u, 0u) + PackZlib(library)}})));
  EXPECT_EQ(ColorOf(*painted.model->roots.at(0)->part->items.at(0)), (Color{0.5f, 0.25f, 1}));

  const auto use = [](const std::string& name, double x) {
    std::string place;
    for (int i = 0; i < 16; ++i) place += BytesOf(i == 12 ? x : i % 5 == 0 ? 1. : 0.);
    return place + std::string(48, '\0') + Sized(Sized(Wide(name + '\0')));
  };
  const std::string file = std::string(18, '\0') + Sized("C:\\parts\\BALL.PAR\0"s) +
                           BytesOf(uint16_t{}, uint16_t{0xDEAD}) + std::string(20, '\0') + Sized("");
  const std::string attachments = std::string(20, '\0') + BytesOf(1u, 2u) + std::string(20, '\0') + file +
                                  BytesOf(0u, 2u) + std::string(12, '\0') + use("left", 0) + use("right", 0.1);
  const LoadedModel assembly =
      Read(Write("two.asm", CompoundFile({{"Attachments", attachments}, {"PSMroots", "roots"}})));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r10"));
  EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("two", " left", " right"));
}

}  // namespace
}  // namespace kvn::kernel
