/*
 * Finds the file in a display cache that belongs to a part. The constructor turns the search
 * folders into their places within the cache; Find tries the place of the part's own path first,
 * then these in order. Listings of folders are kept, so files that are added later aren't seen.
 */
#include "kernel/formats/catia/displayed_files.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <filesystem>

#include "base/files.h"
#include "base/lower_case.h"

namespace fs = std::filesystem;

namespace kvn::kernel::catia {
namespace {

// An error ends the walk but keeps the folders found so far. Sorting makes the order of the search
// independent of the file system.
std::vector<std::string> FoldersBelow(const std::string& folder) {
  std::vector<std::string> folders;
  std::error_code error, ignored;
  for (fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error), end;
       !error && entry != end; entry.increment(error))
    if (entry->is_directory(ignored)) folders.push_back(entry->path().string());
  std::ranges::sort(folders);
  return folders;
}

}  // namespace

DisplayedFiles::DisplayedFiles(std::string folder, const std::vector<SearchFolder>& parts)
    : folder_(std::move(folder)) {
  if (folder_.empty()) return;
  for (const SearchFolder& part : parts) {
    places_.push_back(PlaceOf(part.path));
    if (!part.recursive) continue;
    for (const std::string& below : FoldersBelow(part.path)) places_.push_back(PlaceOf(below));
  }
}

// Drives are numbers.
std::string DisplayedFiles::PlaceOf(const std::string& path) const {
  constexpr std::string_view kLogical = "\1\2";
  const std::string slashed = WithSlashes(path), displayed = folder_ + "/cgr";
  if (slashed.starts_with(kLogical)) return displayed + "/CATDLNAMES" + slashed.substr(kLogical.size());
  // A path without a drive is appended whole.
  if (slashed.size() < 2 || slashed[1] != ':') return displayed + slashed;
  // Zeroed, because to_chars doesn't end the text itself. "D:/parts/a" becomes "/#3/parts/a" below
  // the cgr folder.
  std::array<char, 8> number{};
  std::to_chars(number.begin(), number.end(), Lower(slashed[0]) - 'a', 16);
  return displayed + "/#" + number.data() + slashed.substr(2);
}

const std::vector<std::string>& DisplayedFiles::NamesIn(const std::string& folder) {
  // A folder that can't be listed is kept as an empty one and isn't tried again.
  const auto [known, is_new] = names_.try_emplace(folder);
  if (!is_new) return known->second;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    known->second.push_back(entry->path().filename().string());
  std::ranges::sort(known->second);
  return known->second;
}

std::optional<std::string> DisplayedFiles::Find(const std::string& part) {
  constexpr size_t kMomentAndExtension = 24;
  if (folder_.empty()) return {};
  const fs::path place = PlaceOf(part);
  const std::string name = place.filename().string();
  std::vector<std::string> places{place.parent_path().string()};
  places.insert(places.end(), places_.begin(), places_.end());
  for (const std::string& folder : places)
    for (const std::string& displayed : NamesIn(folder))
      if (displayed.size() == name.size() + kMomentAndExtension && displayed.starts_with(name))
        return folder + "/" + displayed;
  return {};
}

}  // namespace kvn::kernel::catia
