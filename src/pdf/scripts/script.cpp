#include "pdf/scripts/script.h"

#include <cstdio>
#include <optional>

namespace kvn::pdf {
namespace {

// Markers are comments, which end with their line. Names may come from anywhere.
std::string Marker(std::string_view begin, std::string_view name) {
  std::string marker(begin);
  for (size_t i = 0; i < name.size(); ++i) {
    const std::string_view rest = name.substr(i);
    if (rest.starts_with("\u2028") || rest.starts_with("\u2029")) i += 2, marker += ' ';
    else marker += static_cast<unsigned char>(name[i]) < ' ' ? ' ' : name[i];
  }
  return "\n" + marker + ">\n";
}
std::string Opening(std::string_view name) { return Marker("//<", name); }
std::string Closing(std::string_view name) { return Marker("//</", name); }

struct Section {
  size_t begin, content, content_end, end;
};

std::optional<Section> FindSection(std::string_view script, std::string_view name, size_t from = 0) {
  const std::string opening = Opening(name), closing = Closing(name);
  const size_t begin = script.find(opening, from);
  if (begin == script.npos) return {};
  // The line feed before the closing marker may be the one behind the opening one.
  const size_t content = begin + opening.size(), content_end = script.find(closing, content - 1);
  if (content_end == script.npos) return {};
  return Section{begin, content, std::max(content, content_end), content_end + closing.size()};
}

}  // namespace

std::string Quoted(std::string_view utf8) {
  std::string literal = "\"";
  for (size_t i = 0; i < utf8.size(); ++i) {
    const char c = utf8[i];
    if (c == '"' || c == '\\') {
      literal += '\\';
      literal += c;
    } else if (c == '\n') {
      literal += "\\n";
    } else if (c == '\r') {
      literal += "\\r";
    } else if (static_cast<unsigned char>(c) < ' ') {
      char escape[8];
      std::snprintf(escape, sizeof escape, "\\u%04x", c);
      literal += escape;
    } else if (const std::string_view rest = utf8.substr(i); rest.starts_with("\u2028") || rest.starts_with("\u2029")) {
      literal += rest[2] == '\xA8' ? "\\u2028" : "\\u2029";  // they end a line in old scripts
      i += 2;
    } else {
      literal += c;
    }
  }
  return literal + '"';
}

std::string MakeSection(std::string_view name, std::string_view content) {
  return name.empty() ? std::string(content) : Opening(name).append(content).append(Closing(name));
}

bool HasSection(std::string_view script, std::string_view name) { return FindSection(script, name).has_value(); }

std::string SectionOf(std::string_view script, std::string_view name) {
  const auto section = FindSection(script, name);
  return section ? std::string(script.substr(section->content, section->content_end - section->content))
                 : std::string();
}

void SetSection(std::string& script, std::string_view name, std::string_view content) {
  if (name.empty()) return;
  const auto section = FindSection(script, name);
  const std::string text = content.empty() ? std::string() : MakeSection(name, content);
  if (!section) {
    script += text;
    return;
  }
  script.replace(section->begin, section->end - section->begin, text);
  if (content.empty()) return;
  while (const auto repeated = FindSection(script, name, section->begin + text.size()))
    script.erase(repeated->begin, repeated->end - repeated->begin);
}

std::vector<std::string> SectionNames(std::string_view script) {
  constexpr std::string_view kBegin = "//<";
  std::vector<std::string> names;
  for (size_t at = script.find(kBegin); at != script.npos; at = script.find(kBegin, at + 1)) {
    const std::string_view rest = script.substr(at + kBegin.size());
    if (!rest.starts_with('/')) names.emplace_back(rest.substr(0, rest.find(">\n")));
  }
  return names;
}

}  // namespace kvn::pdf
