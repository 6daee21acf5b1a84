#include "base/report.h"
#include "kernel/formats/made_files.h"
#include "kernel/tessellation/tessellation.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

// Two cubes on each other, with a named shell on the lid, a beam, a spring, a traced line and a measurement.
constexpr std::string_view kCubes = R"(    -1
   164
         5  mm (milli newton)          2
   1.0000000000000000D+03   1.0000000000000000D+03   1.0000000000000000D+00
    -1
    -1
  2411
         1         1         1        11
   0.0000000000000000D+00   0.0000000000000000D+00   0.0000000000000000D+00
         2         1         1        11
   1.0000000000000000D+00   0.0000000000000000D+00   0.0000000000000000D+00
         3         1         1        11
   1.0000000000000000D+00   1.0000000000000000D+00   0.0000000000000000D+00
         4         1         1        11
   0.0000000000000000D+00   1.0000000000000000D+00   0.0000000000000000D+00
    -1
    -1
    15
         5         1         1        11  0.00000E+00  0.00000E+00  1.00000E+00
         6         1         1        11  1.00000E+00  0.00000E+00  1.00000E+00
         7         1         1        11  1.00000E+00  1.00000E+00  1.00000E+00
         8         1         1        11  0.00000E+00  1.00000E+00  1.00000E+00
         9         1         1        11  0.00000E+00  0.00000E+00  2.00000E+00
        10         1         1        11  1.00000E+00  0.00000E+00  2.00000E+00
        11         1         1        11  1.00000E+00  1.00000E+00  2.00000E+00
        12         1         1        11  0.00000E+00  1.00000E+00  2.00000E+00
        13         1         1        11 -1.00000E+00-1.00000E+00 -1.00000E+00
    -1
    -1
  2412
         1       115         1         1         7         8
         1         2         3         4         5         6         7         8
         2       115         1         1         7         8
         5         6         7         8         9        10        11        12
         3        44         1         1        11         4
        12        11        10         9
         4        21         1         1         7         2
         0         1         1
         1        13
         5       136         1         1         7         2
         1         2
    -1
    -1
  2467
         1         0         0         0         0         0         0         2
lid
         8         3         0         0         7         1         0         0
    -1
    -1
    82
         1         5         8
Trace
         1         2         0         3         4
    -1
    -1
    58
nothing to see
    -1
)";

TEST(IdeasTest, SolidsShowTheirSkinAndGroupsTheirNames) {
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += std::string(text) + "\n"; });
  const LoadedModel loaded = Load(Source::Memory("cubes.unv", std::string(kCubes)), Everything());
  SetReportSink(nullptr);
  ASSERT_EQ(loaded.status, ReadStatus::Read) << said;
  EXPECT_EQ(said,
            "Elements without a shape of their own, such as springs and joints: 1\n"
            "Datasets without a place in a model: 58\n");
  EXPECT_EQ(loaded.model->unit, 1);
  std::map<std::string, size_t> triangles;
  double volume = 0;  // six times that
  size_t lines = 0;
  for (const auto& item : loaded.model->roots.at(0)->part->items) {
    if (const auto* const mesh = As<Tessellation3D>(item->tessellation())) {
      for (const TessellationFace& face : mesh->faces)
        ForEachTriangle(*mesh, face, [&](const Triangle& t) {
          ++triangles[item->name()];
          const auto at = [&](int i) { return mesh->Point(t.corners[i].point); };
          volume += Dot(at(0), Cross(at(1), at(2)));
        });
      EXPECT_EQ(ColorOf(*item), item->name() == "lid" ? (Color{1, 0, 0}) : (Color{0, 1, 0}));
    } else {
      ++lines;
    }
  }
  EXPECT_THAT(triangles, testing::ElementsAre(testing::Pair("", 18), testing::Pair("lid", 2)));
  EXPECT_NEAR(volume, 12, 1e-9) << "the skin is closed and looks outwards";
  EXPECT_EQ(lines, 2u);  // the beam and the trace, in different colours
}

}  // namespace

std::string UnvFile() { return std::string(kCubes); }

}  // namespace kvn::kernel
