/*
 * Recognises a SolidWorks file by its container or by a configuration stream, and reads from its
 * named streams the year of the program, the time it was saved and the preview picture.
 */
#include <charconv>

#include "kernel/formats/shared/origin.h"
#include "kernel/formats/solidworks/solidworks.h"
#include "kernel/formats/solidworks/streams.h"

namespace kvn::kernel {
namespace {

using namespace solidworks;

// The year of the program that saved it.
std::string VersionOf(const Streams& streams) {
  constexpr std::string_view kVersion = "_MO_VERSION_";
  constexpr int kFirstYear = 5000, kBefore = 2007;  // 5000 is 2012; older ones had several a year
  for (const std::string& name : streams.Names()) {
    int version = 0;
    if (!name.starts_with(kVersion)) continue;
    // Without digits the version stays 0 and the name is passed over; 8000 gives 2007 + 8, so
    // "2015".
    std::from_chars(name.data() + kVersion.size(), name.data() + name.size(), version);
    if (version >= kFirstYear) return std::to_string(kBefore + version / 1000);
  }
  return {};
}

}  // namespace

bool IsSolidWorks(const Source& source) {
  return IsContainer(source.Head()) || HoldsStream(source, "Contents/Config-");
}

FileInformation DescribeSolidWorks(const Source& source) {
  Streams streams(source);
  std::string time = OriginIn(streams.Read("docProps/core.xml").value_or(""), {.time = "modified"}).time;
  // The summary is read only where the XML gives no time.
  if (time.empty()) time = SummaryOf(streams.Read("\5SummaryInformation").value_or("")).time;
  return {"SolidWorks", "SolidWorks", VersionOf(streams), time};
}

std::optional<std::string> SolidWorksPicture(const Source& source) { return Streams(source).Read("PreviewPNG"); }

}  // namespace kvn::kernel
