#include "kernel/formats/catia/documents.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/little_endian.h"

namespace fs = std::filesystem;

namespace kvn::kernel::catia {
namespace {

using std::string_view_literals::operator""sv;

// Who made the file, and where it is.
Document ReadDocument(std::string_view bytes) try {
  constexpr uint8_t kHasIdentifier = 0x11;
  Document document;
  Bytes in(bytes);
  const auto pass_text = [&] { in.Pass(in.Get<uint8_t>()); };
  const bool has_identifier = in.Get<uint8_t>() == kHasIdentifier;
  in.Pass(1);
  if (has_identifier) document.identifier = ReadIdentifier(in.Take(16));
  in.Pass(4);
  pass_text();
  in.Pass(4);
  pass_text();
  in.Pass(3);
  for (int i = 0; i < 2; ++i) pass_text();
  document.path = ToUtf8(in.Take(in.Get<uint16_t>()));
  return document;
} catch (const Unreadable&) {
  return {};
}

// Of the container that makes a file a product or a part: its name and the one it behaves like, then the identifier.
std::optional<Identifier> IdentifierIn(const fs::path& path) {
  constexpr size_t kEnough = 0x10000;
  constexpr std::string_view kName = "\0\0\0CATProdCont\0"sv, kBefore = "\3\0\xF7\0\3\0\0\0"sv;
  std::string head(kEnough, '\0');
  std::ifstream file(path, std::ios::binary);
  file.read(head.data(), kEnough);
  if (!File::IsOne(head)) return {};
  const size_t name = head.find(kName), at = head.find(kBefore, name);
  if (name == head.npos || at == head.npos || head.size() - at < 24) return {};
  return ReadIdentifier(std::string_view(head).substr(at + kBefore.size()));
}

template <class Iterator>
void AddDocuments(const std::string& folder, std::map<Identifier, std::string>& documents) {
  std::error_code error;
  for (Iterator entry(folder, fs::directory_options::skip_permission_denied, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string extension = Lower(entry->path().extension().string());
    std::error_code ignored;
    if ((extension != ".catpart" && extension != ".catproduct") || !entry->is_regular_file(ignored)) continue;
    const auto identifier = IdentifierIn(entry->path());
    if (!identifier) continue;
    std::string& path = documents[*identifier];
    if (path.empty() || entry->path().string() < path) path = entry->path().string();
  }
}

}  // namespace

// Byte by byte, each behind a mark; behind all of them stand their numbers.
std::vector<Document> ReadDocuments(const File& file) {
  constexpr char kSize = 0x22;
  constexpr std::string_view kByte = "\x3B\1";
  constexpr size_t kBeforeNumbers = 23;
  const std::string stream = file.Read("CATIA1/\3CATDocumentProperty").value_or("");
  std::vector<Document> documents;
  size_t end = 0;
  for (size_t at = stream.find(kByte); at != stream.npos; at = stream.find(kByte, std::max(at + 1, end))) {
    const size_t size = at < 5 || stream[at - 5] != kSize ? 0 : LittleEndian<uint32_t>(stream, at - 4);
    if (size == 0 || size > (stream.size() - at) / 3) continue;
    std::string bytes(size, '\0');
    for (size_t i = 0; i < size; ++i) bytes[i] = stream[at + 3 * i + 2];
    documents.push_back(ReadDocument(bytes));
    end = at + 3 * size;
  }
  for (size_t i = 1; i < documents.size(); ++i)
    documents[i].number = LittleEndian<uint32_t>(stream, end + kBeforeNumbers + 5 * (i - 1) + 1);
  return documents;
}

std::map<Identifier, std::string> DocumentsIn(const std::vector<SearchFolder>& folders) {
  std::map<Identifier, std::string> documents;
  for (const auto& [path, name, recursive] : folders) {
    std::map<Identifier, std::string> found;
    if (recursive) AddDocuments<fs::recursive_directory_iterator>(path, found);
    else AddDocuments<fs::directory_iterator>(path, found);
    documents.merge(found);
  }
  return documents;
}

}  // namespace kvn::kernel::catia
