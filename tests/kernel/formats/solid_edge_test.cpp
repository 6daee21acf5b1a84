// Parts and assemblies of Solid Edge.
#include "base/packing.h"
#include "kernel/formats/made_files.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

using SolidEdgeTest = MadeFilesTest;

TEST_F(SolidEdgeTest, PartsAndAssemblies) {
  // Radii are metres in the file and millimetres in what Seen tells: 0.01 becomes r10.
  const std::string part = Write("ball.par", CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})}}));
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));

  const std::string whole =
      CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})}, {"Other", std::string(9000, ' ')}});
  // Just the first half is written, so the container ends too early and has to be refused.
  EXPECT_EQ(Read(Write("cut.par", whole.substr(0, whole.size() / 2))).status, ReadStatus::CannotRead);

  // What has no colour is drawn in that of a style, which has a number of its own: the one that its designer chose for it
  // or a face, or that of all parts.
  const auto style = [](uint32_t number, const std::string& name, Color color) {
    // The last number is how much shines through, while the model keeps how much doesn't, up to
    // 255: 0.25 gives 255 × 0.75 = 191.25, the 191 expected below.
    return BytesOf(5u, 6u, number, 4u) + Wide(name) + std::string(32, '\0') +
           BytesOf(color.red, color.green, color.blue) + std::string(56, '\0') + BytesOf(0.25f);
  };
  const Color grey{0.5f, 0.25f, 1}, blue{0, 0, 1};
  const std::string library = BytesOf(1u) + style(7, "Grey", grey) + style(9, "Blue", blue);
  const auto painted = [&](const std::string& ball) {
    return Read(Write("ball.par", CompoundFile({{"PARASOLID/STREAM0.X_B", ball},
                                                {"Display/Styles/DefaultStyles", BytesOf(1u, 7u, 8u)},
                                                {"Display/Styles/Library0", BytesOf(0u, 0u) + PackZlib(library)}})));
  };
  const auto item_of = [](const LoadedModel& model) { return model.model->roots.at(0)->part->items.at(0).get(); };
  // All three files have 7 as the default. The second has style 9 for the whole body, the third
  // for the face, by the order of the last two numbers, "9 0" and "0 9".
  const LoadedModel plain = painted(Balls({"0.01"})),
                    whole_body = painted(BallWith("SolidEdge/Styles", "11 0 0", "82 3 11 2 9 0", true)),
                    face = painted(BallWith("SolidEdge/Styles", "11 0 0", "82 3 11 2 0 9"));
  EXPECT_EQ(ColorOf(*item_of(plain)), grey);
  EXPECT_EQ(Tables().StyleAt(item_of(plain)->graphics()->style)->transparency, 191);
  EXPECT_EQ(ColorOf(*item_of(whole_body)), blue);
  const Graphics* const of_face = As<BrepModel>(item_of(face))->brep->FaceGraphics(0);
  ASSERT_TRUE(of_face);
  EXPECT_EQ(ColorOf(*Tables().StyleAt(of_face->style)), blue);

  // Files of components, each with its uses: a name, a number and a place along x.
  struct Use {
    const char* name;
    uint32_t number;
    double x;
  };
  const auto attachments = [](const std::string& path, const std::vector<Use>& uses) {
    const auto count = static_cast<uint32_t>(uses.size());
    std::string bytes = std::string(20, '\0') + BytesOf(1u, count) + std::string(38, '\0') + Sized(path + '\0') +
                        BytesOf(uint16_t{}, uint16_t{0xDEAD}) + std::string(20, '\0') + Sized("") + BytesOf(0u, count) +
                        std::string(12, '\0');
    for (const auto& [name, number, x] : uses) {
      // A matrix by columns: ones at 0, 5, 10 and 15, and at 12, where the last column begins, the
      // way along x.
      for (int i = 0; i < 16; ++i) bytes += BytesOf(i == 12 ? x : i % 5 == 0 ? 1. : 0.);
      const std::string layer = BytesOf(2u) + Sized(Wide("References"));
      // The s keeps the zero behind the name: a plain "\0" would count as empty and add nothing.
      bytes += std::string(48, '\0') + Sized(Sized(Wide(name + "\0"s)) + layer + BytesOf(4u, number));
    }
    return bytes;
  };
  // What is shown: 2 hides, the highest bits tell assemblies from parts.
  constexpr uint32_t kAssembly = 0x80000000, kWithSettings = 0x90000000, kPart = 0x40000000, kHidden = 0x40000002;
  const std::string top = BytesOf(2u, kWithSettings, 0u, 0u, 1u, 36u, 4u, 0u);
  const auto write = [&](const std::string& name, const std::string& components, const std::string& shown) {
    return Read(
        Write(name, CompoundFile({{"Attachments", components}, {"IOT/Default", shown}, {"PSMroots", "roots"}})));
  };
  // Neither folder nor case of the path fits the file that was written, ball.par beside the
  // assembly. It has to be found all the same.
  const std::string two = attachments("C:\\parts\\BALL.PAR", {{"left", 7, 0}, {"right", 8, 0.1}});
  // Without a word on what is shown, both uses are.
  const LoadedModel assembly = write("two.asm", two, "");
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r10"));
  EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("two", " left", " right"));

  // Two entries, each with its bits, a zero and the number of a use: 7 is shown, 8 hidden.
  const std::string only_left = top + BytesOf(2u, kPart, 0u, 7u, kHidden, 0u, 8u);
  EXPECT_THAT(Seen(write("two.asm", two, only_left)), testing::ElementsAre("0 0 0 r10"));
  // An assembly above has the last word, for each use.
  const std::string around = attachments("C:\\TWO.ASM", {{"a", 1, 0}, {"b", 2, 1}});
  // For use 1 it hides 7 and shows 8, for use 2 it shows both. So a, at 0, leaves the ball at 100,
  // and b, one metre along x, has those at 1000 and 1100. That two.asm itself hides 8 no longer
  // counts.
  const std::string other_way = top + BytesOf(2u, kAssembly, 0u, 1u, 2u, kHidden, 0u, 7u, kPart, 0u, 8u, kAssembly, 0u,
                                              2u, 2u, kPart, 0u, 7u, kPart, 0u, 8u);
  EXPECT_THAT(Seen(write("around.asm", around, other_way)),
              testing::ElementsAre("100 0 0 r10", "1000 0 0 r10", "1100 0 0 r10"));
}

}  // namespace
}  // namespace kvn::kernel
