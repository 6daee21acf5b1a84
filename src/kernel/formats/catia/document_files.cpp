/*
 * Finds out from the files themselves which of them is the document that an assembly means. MayBe
 * checks one given file, while Find searches folders for the identifier and then decides by name
 * or time. Both rest on answers that are read when first needed and then kept, so a file that
 * changes on disk later is still judged by what was read first.
 */
#include "kernel/formats/catia/document_files.h"

#include <filesystem>
#include <fstream>

#include "base/lower_case.h"
#include "base/report.h"
#include "kernel/formats/catia/documents.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/formats/formats.h"

namespace fs = std::filesystem;

namespace kvn::kernel::catia {
namespace {

using std::string_view_literals::operator""sv;

// Of the container that makes a file a product or a part: its name and the one it behaves like, then the identifier.
std::optional<Identifier> ReadIdentifierIn(const std::string& path) {
  constexpr size_t kEnough = 0x10000;
  // The suffix sv keeps the zeros within the patterns; without it the name would end at its first
  // byte and be empty.
  constexpr std::string_view kName = "\0\0\0CATProdCont\0"sv, kBefore = "\3\0\xF7\0\3\0\0\0"sv;
  std::string head(kEnough, '\0');
  std::ifstream file(path, std::ios::binary);
  file.read(head.data(), kEnough);
  if (!File::IsOne(head)) return {};
  const size_t name = head.find(kName), at = head.find(kBefore, name);
  // The 24 bytes are the 8 of the mark and the 16 of the identifier. Where the name isn't found,
  // the second search starts at npos and finds nothing either.
  if (name == head.npos || at == head.npos || head.size() - at < 24) return {};
  return ReadIdentifier(std::string_view(head).substr(at + kBefore.size()));
}

// 0 where it isn't told.
uint32_t ReadTimeIn(const std::string& path) try {
  const Source source = Source::File(path);
  const auto container = File(source.Content()).ReadContainer(kProduct);
  if (!container) return 0;
  const std::vector<Object> objects = ReadObjects(*container);
  const Object* const product = Find(objects, kItself);
  return product ? product->own_time : 0;
} catch (const ReadFailure&) {
  return 0;
}

}  // namespace

const std::optional<Identifier>& DocumentFiles::IdentifierOf(const std::string& path) {
  const auto [known, is_new] = identifiers_.try_emplace(path);
  // A file without an identifier is remembered too, as an empty one, and not opened again.
  if (is_new) known->second = ReadIdentifierIn(path);
  return known->second;
}

bool DocumentFiles::MayBe(const std::string& path, const UsedDocument& document) {
  if (document.identifier == Identifier{}) return true;
  const std::optional<Identifier>& identifier = IdentifierOf(path);
  if (!identifier || *identifier == document.identifier) return true;
  if (others_.insert(path).second)
    Report(Severity::Message, path + " isn't the component of that name, but another document");
  return false;
}

template <class Iterator>
void DocumentFiles::AddDocuments(const std::string& folder, Documents& documents) {
  std::error_code error;
  // An error ends the walk without an exception, and what was found until then stays.
  for (Iterator entry(folder, fs::directory_options::skip_permission_denied, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string path = entry->path().string(), extension = Lower(entry->path().extension().string());
    std::error_code ignored;
    if ((extension != ".catpart" && extension != ".catproduct") || !entry->is_regular_file(ignored)) continue;
    if (const auto& identifier = IdentifierOf(path)) documents[*identifier].insert(path);
  }
}

const DocumentFiles::Documents& DocumentFiles::DocumentsIn(const SearchFolder& folder) {
  const auto [known, is_new] = folders_.try_emplace({folder.path, folder.recursive});
  if (!is_new) return known->second;
  const std::string path = folder.path.empty() ? "." : folder.path;
  if (folder.recursive) AddDocuments<fs::recursive_directory_iterator>(path, known->second);
  else AddDocuments<fs::directory_iterator>(path, known->second);
  return known->second;
}

uint32_t DocumentFiles::TimeOf(const std::string& path) {
  const auto [known, is_new] = times_.try_emplace(path);
  if (is_new) known->second = ReadTimeIn(path);
  return known->second;
}

std::optional<std::string> DocumentFiles::Find(const UsedDocument& document, const std::string& name,
                                               const std::vector<SearchFolder>& folders) {
  if (document.identifier == Identifier{}) return {};
  // The first folder with a match wins, and within a folder the first path in sorted order.
  for (const SearchFolder& folder : folders) {
    const Documents& documents = DocumentsIn(folder);
    const auto found = documents.find(document.identifier);
    if (found == documents.end()) continue;
    for (const std::string& path : found->second) {
      const bool is_called_so = Lower(fs::path(path).filename().string()) == Lower(name);
      // A time of 0 means unknown on both sides. Without the check for it, a renamed file whose
      // time can't be read would match a document that has none. The time comes last because it
      // takes reading the product's objects.
      if (is_called_so || (document.time && TimeOf(path) == document.time)) return path;
    }
  }
  return {};
}

}  // namespace kvn::kernel::catia
