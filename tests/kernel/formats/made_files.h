// Small files of CAD systems, put together as the systems do it. Where they show anything, it is balls.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "kernel/features/feature.h"
#include "kernel/formats/models.h"

namespace kvn::kernel {

// Numbers as they lie in files, all of one type or each of its own; texts are bytes already.
template <class Number = void, class... T>
std::string BytesOf(const T&... values) {
  std::string bytes;
  const auto add = [&](const auto& value) {
    if constexpr (std::is_convertible_v<decltype(value), std::string_view>) {
      bytes += value;
    } else {
      const std::conditional_t<std::is_void_v<Number>, std::decay_t<decltype(value)>, Number> number = value;
      bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
  };
  (add(values), ...);
  return bytes;
}
std::string Wide(std::string_view text);    // two bytes for each letter
std::string Sized(std::string_view bytes);  // with their size in front
std::string HighFirst(uint32_t value);      // the highest byte before the others

using Streams = std::vector<std::pair<std::string, std::string>>;  // by their paths

// Many files in one, in one folder or none each.
std::string CompoundFile(const Streams& streams);
// Properties by their numbers, as bytes with their type in front.
std::string PropertySet(const std::vector<std::pair<uint32_t, std::string>>& properties);

// Solid balls around the origin, as Parasolid transmits them: the radii are in metres.
std::string Balls(const std::vector<std::string>& radii);
// One whose face, or the body itself, has an attribute of three fields; the values are those of one.
std::string BallWith(const std::string& name, const std::string& fields, const std::string& values,
                     bool is_of_body = false);

std::string SolidWorksFile(const Streams& streams);
std::string SolidWorksStream(std::string_view bodies);  // as Parasolid transmits them
std::string SolidWorksBalls(const std::vector<std::string>& radii);

std::string NxFile(const Streams& streams);
std::string NxBodies(const std::vector<std::string>& transmitted);  // of a model, each in a section of its own
std::string NxBalls(const std::vector<std::string>& radii);
std::string NxObjects(const std::vector<std::pair<uint32_t, std::string>>& objects);  // by their numbers

// Streams in folders of any depth.
std::string CatiaFile(const Streams& streams);
// Containers by their names, with identifiers that end in 1, 2, 3, and further streams in their paths.
std::string CatiaDocument(const Streams& containers, Streams streams = {});

// Of other formats: each is made beside the tests that say what it holds.
std::string CatiaPart();
std::string CatiaHiddenPart();
std::string CatiaProduct();
std::string OldCatiaProduct();  // from before 2008
std::string CatiaProductThatRepeats();
std::string CatiaPartWithSharedSurface();
std::string CreoPart();
std::string CreoPartWithLongBorders();
std::string DgnFile();
std::string DwgFile();
std::string InventorFile();
std::string JtFile();
std::string RhinoFile();
std::string RhinoHatchFile();
std::string UnvFile();
std::string VdaFile();

// A small one, whatever made it, for each reader that there is.
struct SoundFile {
  const char* name;
  std::string (*content)();
};
std::span<const SoundFile> SoundFiles();

// The design history of a part or occurrence: " Slot type9 cut suppressed D1=3.000", with a blank for each level.
std::vector<std::string> FeaturesOf(const std::vector<Ref<FeatureTree>>& trees);

// Tests with a folder for such files, in which assemblies find their parts.
class MadeFilesTest : public testing::Test {
 protected:
  void SetUp() override;
  void TearDown() override;

  std::string Write(const std::string& name, const std::string& content) const;  // its path
  LoadedModel Read(const std::string& path) const { return Load(Source::File(path), options_); }

  // Where balls stand and how big they are, in millimetres: "100 0 0 r10".
  static std::vector<std::string> Seen(const LoadedModel& loaded);

  LoadOptions options_;
  const std::string folder_ = TemporaryPath("") + "/";
};

}  // namespace kvn::kernel
