#include "kernel/formats/component_cache.h"

#include <algorithm>
#include <filesystem>

#include "base/files.h"

namespace fs = std::filesystem;

namespace kvn::kernel {
namespace {

// Each folder is followed by those in it. Links could lead round in circles.
void AddFoldersIn(const fs::path& folder, std::vector<std::string>& folders) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    if (!fs::is_directory(entry->symlink_status(ignored))) continue;
    folders.push_back(entry->path().string());
    AddFoldersIn(entry->path(), folders);
  }
}

bool LeadsOut(const fs::path& path) { return std::find(path.begin(), path.end(), "..") != path.end(); }

}  // namespace

ComponentCache::ComponentCache(std::string root, const std::vector<SearchFolder>& folders) : root_(std::move(root)) {
  if (root_.empty()) return;
  for (const SearchFolder& folder : folders) {
    std::vector<std::string> all{folder.path};
    if (folder.recursive) AddFoldersIn(folder.path, all);
    for (const std::string& each : all) folders_.push_back(MirrorOf(each));
  }
}

std::string ComponentCache::MirrorOf(const std::string& path) const {
  constexpr std::string_view kNamedFolder = "\x01\x02";  // begins references to folders that have a logical name
  const std::string mirror = WithSlashes(root_) + "/cgr";
  const std::string slashed = WithSlashes(path);
  if (slashed.starts_with(kNamedFolder)) return mirror + "/CATDLNAMES" + slashed.substr(kNamedFolder.size());
  if (slashed.size() < 2 || slashed[1] != ':') return mirror + '/' + slashed;
  const char letter = slashed[0];
  const int drive = (letter >= 'a' && letter <= 'z' ? letter - 'a' : letter - 'A') & 0xff;
  constexpr char kDigits[] = "0123456789abcdef";
  const std::string number =
      drive < 16 ? std::string{kDigits[drive]} : std::string{kDigits[drive >> 4], kDigits[drive & 15]};
  return mirror + "/#" + number + '/' + slashed.substr(2);
}

const std::set<std::string>& ComponentCache::FilesIn(const std::string& folder) {
  const auto [known, is_new] = files_.try_emplace(folder);
  std::error_code error, ignored;
  if (is_new)
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
      if (entry->is_regular_file(ignored)) known->second.insert(entry->path().filename().string());
  return known->second;
}

std::optional<std::string> ComponentCache::Find(const std::string& reference) {
  constexpr size_t kMarkLength = 24;
  if (root_.empty()) return {};
  const fs::path mirror = MirrorOf(reference);
  const std::string name = mirror.filename().string();
  if (name.empty() || LeadsOut(mirror)) return {};  // a file mustn't lead out of the cache
  std::vector<std::string> folders{mirror.parent_path().string()};
  folders.insert(folders.end(), folders_.begin(), folders_.end());
  for (const std::string& folder : folders) {
    const std::set<std::string>& files = FilesIn(folder);
    for (auto file = files.lower_bound(name); file != files.end() && file->starts_with(name); ++file)
      if (file->size() == name.size() + kMarkLength) return folder + '/' + *file;
  }
  return {};
}

}  // namespace kvn::kernel
