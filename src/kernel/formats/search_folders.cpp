/*
 * Turns a text file that lists folders into SearchFolder records, one for each line that isn't
 * empty and doesn't begin with "#". ReadSearchFolders decodes the whole file first and then cuts
 * it into lines, and ParseFolder fills a record from the first three fields of a line. A field is
 * tried as a keyword before its position counts, so both ways of writing can be mixed in one line.
 */
#include "kernel/formats/search_folders.h"

#include <charconv>
#include <optional>
#include <string_view>

#include "base/files.h"
#include "base/report.h"
#include "base/stored_text.h"
#include "base/text.h"

namespace kvn::kernel {
namespace {

// Fields are separated by commas. Quotes keep the blanks and commas between them; other blanks don't count.
std::vector<std::string> FieldsOf(std::string_view line) {
  // One field is there from the start, so back() has something to add to, and empty fields keep
  // their place: "a,,b" gives "a", "", "b".
  std::vector<std::string> fields(1);
  bool quoted = false;
  for (const char c : line) {
    if (c == '"') quoted = !quoted;
    else if (c == ',' && !quoted) fields.emplace_back();
    else if (c != ' ' || quoted) fields.back() += c;
  }
  return fields;
}

std::optional<int> NumberAtStart(const std::string& text) {
  int number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return {};
  return number;
}

// True means that the field is used up. "subst" is accepted without effect, while an unknown word
// before the sign gives false, so a folder called "a=b" is still taken as a path.
bool ApplyKeyword(const std::string& field, SearchFolder& folder) {
  const size_t sign = field.find('=');
  if (sign == std::string::npos) return false;
  const std::string keyword = field.substr(0, sign);
  std::string value = field.substr(sign);
  std::erase_if(value, [](char c) { return c == ' ' || c == '='; });
  if (keyword == "logical" || keyword == "LOGICAL") folder.logical_name = value;
  else if (keyword == "recursive" || keyword == "RECURSIVE") folder.recursive = NumberAtStart(value) == 1;
  else return keyword == "subst" || keyword == "SUBST";
  return true;
}

SearchFolder ParseFolder(std::string_view line) {
  SearchFolder folder;
  const std::vector<std::string> fields = FieldsOf(line);
  for (size_t i = 0; i < fields.size() && i < 3; ++i) {
    const std::string& field = fields[i];
    if (field.empty() || ApplyKeyword(field, folder)) continue;
    // The flag may be left out: in "lib, LIB1" the second field has no number, so it becomes the
    // logical name.
    const std::optional<int> flag = i == 1 ? NumberAtStart(field) : std::nullopt;
    if (i == 0) folder.path = WithSlashes(field);
    else if (flag == 0 || flag == 1) folder.recursive = flag == 1;
    else if (folder.logical_name.empty()) folder.logical_name = field;
    else if (i == 2) Report(Severity::Warning, "Unknown keyword '" + field + "' in configuration file \n");
  }
  return folder;
}

std::string DecodedText(std::string_view bytes) {
  // Paths begin with Latin letters or slashes, so a zero in second place tells what has no mark.
  const bool has_mark = bytes.starts_with("\xFF\xFE"), is_wide = has_mark || (bytes.size() > 1 && !bytes[1]);
  if (!is_wide) return ToUtf8(bytes.starts_with("\xEF\xBB\xBF") ? bytes.substr(3) : bytes);
  return FromUtf16(bytes.substr(has_mark ? 2 : 0));
}

}  // namespace

std::vector<SearchFolder> ReadSearchFolders(const std::string& path) {
  std::vector<SearchFolder> folders;
  const std::string text = DecodedText(ReadFile(path).value_or(""));
  for (size_t start = 0, end; start < text.size(); start = end + 1) {
    // A "\r\n" leaves an empty line between its two characters, which is skipped below.
    end = std::min(text.find_first_of("\r\n", start), text.size());
    const std::string_view line = std::string_view(text).substr(start, end - start);
    if (!line.empty() && line[0] != '#') folders.push_back(ParseFolder(line));
  }
  return folders;
}

}  // namespace kvn::kernel
