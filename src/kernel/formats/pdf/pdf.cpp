#include "kernel/formats/pdf/pdf.h"

#include <algorithm>
#include <charconv>

#include "base/packing.h"
#include "base/report.h"

namespace kvn::kernel {
namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view kWhiteSpace = " \t\n\r\f\v", kDelimiters = " \t\n\r\f\v/<>[]()";

// The last dictionary of the text without those inside it. Nothing when there is none, or it has no beginning.
std::optional<std::string> LastDictionary(std::string_view text) {
  const size_t end = text.rfind(">>");
  std::string entries;  // from the last character to the first
  int depth = 1;
  for (size_t at = end == npos ? 0 : end; at >= 2;) {
    const std::string_view marker = text.substr(at - 2, 2);
    const bool opens = marker == "<<", closes = marker == ">>";
    if (opens || closes) {
      depth += closes ? 1 : -1;
      if (depth == 0) return std::string(entries.rbegin(), entries.rend());
      at -= 2;
    } else {
      if (depth == 1) entries += text[at - 1];
      --at;
    }
  }
  return {};
}

// What stands behind a key: up to the next delimiter, or a whole array.
std::string_view ValueOf(std::string_view dictionary, std::string_view key) {
  for (size_t at = dictionary.find(key); at != npos; at = dictionary.find(key, at + 1)) {
    std::string_view rest = dictionary.substr(at + key.size());
    if (!rest.empty() && kDelimiters.find(rest[0]) == npos) continue;  // a longer key
    rest.remove_prefix(std::min(rest.find_first_not_of(kWhiteSpace), rest.size()));
    if (rest.starts_with('[')) return rest.substr(0, rest.find(']'));
    return rest.substr(0, rest.find_first_of(kDelimiters, 1));
  }
  return {};
}

bool IsDeflated(std::string_view dictionary) {
  constexpr std::string_view kFilter = "/FlateDecode";
  const std::string_view filters = ValueOf(dictionary, "/Filter");
  const size_t at = filters.find(kFilter), end = at + kFilter.size();
  return at != npos && (end == filters.size() || kDelimiters.find(filters[end]) != npos);
}

// The data that begins the text. A length that leads to the end of the stream is trusted, since packed data may hold
// any text; else the data ends where a line begins with the keyword.
std::string_view StreamData(std::string_view text, std::string_view dictionary) {
  constexpr std::string_view kEnd = "endstream";
  const std::string_view given = ValueOf(dictionary, "/Length");
  size_t length = 0;
  const char* const last = std::from_chars(given.data(), given.data() + given.size(), length).ptr;
  if (!given.empty() && last == given.data() + given.size() && length < text.size()) {
    const size_t next = text.find_first_not_of("\r\n", length);
    if (next != npos && next <= length + 2 && text.substr(next).starts_with(kEnd)) return text.substr(0, length);
  }
  if (text.starts_with(kEnd)) return {};
  const size_t end = text.find("\nendstream");
  if (end == npos) return text;
  return text.substr(0, end > 0 && text[end - 1] == '\r' ? end - 1 : end);
}

// The key stands in the trailer, which is never encrypted itself.
bool IsEncrypted(std::string_view pdf) { return !ValueOf(pdf, "/Encrypt").empty(); }

}  // namespace

std::optional<std::vector<Pdf3DStream>> Find3DStreams(const Source& source) {
  const std::string_view pdf = source.Content();
  if (IsEncrypted(pdf)) return {};
  std::vector<Pdf3DStream> streams;
  size_t begin = 0;  // behind the stream before
  for (size_t line = 0; line < pdf.size();) {
    const size_t line_end = pdf.find('\n', line);
    if (line_end == npos) break;
    std::string_view text = pdf.substr(line, line_end - line);
    line = line_end + 1;
    if (text.ends_with('\r')) text.remove_suffix(1);
    if (!text.ends_with("stream") || text.ends_with("endstream")) continue;

    const auto dictionary = LastDictionary(pdf.substr(begin, line - begin));
    if (!dictionary) return {};
    const std::string_view data = StreamData(pdf.substr(line), *dictionary);
    const std::string_view subtype = ValueOf(*dictionary, "/Subtype");
    if (subtype == "/PRC" || subtype == "/U3D") {
      Pdf3DStream& stream = streams.emplace_back(Pdf3DStream{subtype == "/PRC", {}});
      if (IsDeflated(*dictionary)) {
        auto unpacked = UnpackZlib(data, source.budget().unpacked);
        if (!unpacked) return {};
        stream.data = std::move(*unpacked);
      } else {
        stream.data = data;
      }
    }
    line += data.size();
    // The rest of this line is the keyword that ends the stream.
    begin = line = std::min(pdf.find("endstream", line), pdf.size());
  }
  return streams;
}

bool IsPdf(const Source& source) { return source.Head().starts_with("%PDF-"); }

void ReadPdf(const Source& source, const LoadOptions& options, ModelFile& model) {
  if (IsEncrypted(source.Content())) throw ReadFailure{ReadStatus::PasswordProtected};
  auto streams = Find3DStreams(source);
  if (!streams) throw ReadFailure{};
  if (streams->size() != 1) {
    Report(Severity::Warning, "Only PDF files with one 3D model can be loaded");
    throw ReadFailure{ReadStatus::UnknownFormat};
  }
  Pdf3DStream& stream = streams->front();
  const Source carried = source.Piece(stream.is_prc ? ".prc" : ".u3d", std::move(stream.data));
  const Format* const format = FindFormat(carried);
  if (!format || !format->read || format->read == ReadPdf) throw ReadFailure{ReadStatus::NoReader};
  format->read(carried, options, model);
}

}  // namespace kvn::kernel
