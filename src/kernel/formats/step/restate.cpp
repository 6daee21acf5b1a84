#include "kernel/formats/step/restate.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <optional>
#include <vector>

#include "base/text.h"

namespace kvn::kernel {
namespace {

// "NAME(parameters)", or several of these for an entity that is several things at once.
struct Part {
  std::string_view name, parameters;
};

// Where a list that is open at the position ends, or the statement; texts may hold any character.
size_t EndOf(std::string_view text, size_t at, char end) {
  int depth = 0;
  for (; at < text.size(); ++at) {
    const char c = text[at];
    if (c == '\'') at = std::min(text.find('\'', at + 1), text.size());
    else if (c == '/' && text.substr(at, 2) == "/*") at = std::min(text.find("*/", at + 2), text.size());
    else if (c == end && depth == 0) return at;
    else if (c == '(') ++depth;
    else if (c == ')') --depth;
  }
  return text.npos;
}

// The elements of a list without its brackets.
std::vector<std::string_view> ElementsOf(std::string_view list) {
  std::vector<std::string_view> elements;
  while (!Trimmed(list).empty()) {
    const size_t end = std::min(EndOf(list, 0, ','), list.size());
    elements.push_back(Trimmed(list.substr(0, end)));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return elements;
}
std::string_view WithoutBrackets(std::string_view list) {
  return list.size() < 2 || list[0] != '(' ? "" : list.substr(1, list.size() - 2);
}

std::vector<Part> PartsOf(std::string_view entity) {
  std::vector<Part> parts;
  if (entity.starts_with('(')) entity = WithoutBrackets(entity);
  for (size_t open; (open = entity.find('(')) != entity.npos;) {
    const size_t end = EndOf(entity, open + 1, ')');
    if (end == entity.npos) break;
    parts.push_back({Trimmed(entity.substr(0, open)), entity.substr(open + 1, end - open - 1)});
    entity.remove_prefix(end + 1);
  }
  return parts;
}

const Part* Find(const std::vector<Part>& parts, std::string_view name) {
  const auto part = std::ranges::find(parts, name, &Part::name);
  return part == parts.end() ? nullptr : &*part;
}

// --- entities that are several things at once

// The one thing that counts, and whose parameters it has when it is only that.
struct Simple {
  std::string_view name;
  std::array<std::string_view, 3> parameters;
};
constexpr Simple kSimple[] = {
    {"TESSELLATED_ANNOTATION_OCCURRENCE", {"REPRESENTATION_ITEM", "STYLED_ITEM"}},
    {"ANNOTATION_CURVE_OCCURRENCE", {"REPRESENTATION_ITEM", "STYLED_ITEM"}},
    {"ANNOTATION_FILL_AREA_OCCURRENCE", {"REPRESENTATION_ITEM", "STYLED_ITEM", "ANNOTATION_FILL_AREA_OCCURRENCE"}},
    {"DRAUGHTING_CALLOUT", {"REPRESENTATION_ITEM", "DRAUGHTING_CALLOUT"}},
    {"DRAUGHTING_MODEL", {"REPRESENTATION"}},
};

// A set that may be moved: "(... REPOSITIONED_TESSELLATED_ITEM(#5) REPRESENTATION_ITEM('name') ...)".
std::optional<std::string> SetOf(const std::vector<Part>& parts) {
  const Part *const set = Find(parts, "TESSELLATED_GEOMETRIC_SET"), *const item = Find(parts, "REPRESENTATION_ITEM"),
                    *const place = Find(parts, "REPOSITIONED_TESSELLATED_ITEM");
  std::string name(item ? Trimmed(item->parameters) : "");
  if (!set || !name.ends_with('\'')) return {};
  if (place) {
    name.pop_back();
    name.append(kPlacedBy).append(Trimmed(place->parameters).substr(1)) += '\'';
  }
  return "TESSELLATED_GEOMETRIC_SET(" + name + ',' + std::string(set->parameters) + ')';
}

std::optional<std::string> Simplified(const std::vector<Part>& parts) {
  for (const Simple& simple : kSimple) {
    if (!Find(parts, simple.name)) continue;
    std::string text = std::string(simple.name) + '(';
    for (const std::string_view name : simple.parameters) {
      if (name.empty()) break;
      const Part* const part = Find(parts, name);
      if (!part) return {};
      if (text.back() != '(') text += ',';
      text += part->parameters;
    }
    return text + ')';
  }
  return SetOf(parts);
}

// --- triangles

std::vector<size_t> NumbersOf(std::string_view list) {
  std::vector<size_t> numbers;
  for (const std::string_view element : ElementsOf(WithoutBrackets(list))) {
    size_t number = 0;
    std::from_chars(element.data(), element.data() + element.size(), number);
    numbers.push_back(number);
  }
  return numbers;
}

// Both kinds of set have a name, points, the count of points, normals and the numbers of the points that are meant,
// then triangles; or strips and fans.
std::optional<std::string> TrianglesOf(const Part& set) {
  const std::vector<std::string_view> parameters = ElementsOf(set.parameters);
  const bool has_strips = set.name.starts_with("COMPLEX");
  if (parameters.size() != (has_strips ? 7 : 6)) return {};
  const std::vector<size_t> points = NumbersOf(parameters[4]);
  std::string text = "TESSELLATED_CURVE_SET('" + std::string(kTriangleSet) + "'," + std::string(parameters[1]) + ",(";
  const auto add = [&](size_t a, size_t b, size_t c) {
    text += '(';
    for (const size_t corner : {a, b, c}) {
      const size_t point = points.empty() ? corner : corner >= 1 && corner <= points.size() ? points[corner - 1] : 0;
      text += std::to_string(point) + ',';
    }
    text.back() = ')';
    text += ',';
  };
  for (size_t list = 5; list < parameters.size(); ++list)
    for (const std::string_view element : ElementsOf(WithoutBrackets(parameters[list]))) {
      const std::vector<size_t> corners = NumbersOf(element);
      for (size_t i = 2; i < corners.size(); ++i) add(corners[list == 6 ? 0 : i - 2], corners[i - 1], corners[i]);
    }
  if (text.back() == '(') text += "(1,1),";  // a set isn't empty
  text.back() = ')';
  return text + ')';
}

std::optional<std::string> Restated(std::string_view entity) {
  const std::vector<Part> parts = PartsOf(entity);
  if (entity.starts_with('(')) return Simplified(parts);
  if (parts.size() != 1) return {};
  if (parts[0].name.ends_with("TRIANGULATED_SURFACE_SET")) return TrianglesOf(parts[0]);
  return "DRAUGHTING_CALLOUT(" + std::string(parts[0].parameters) + ')';
}

// Spares the others a closer look.
bool MayBeUnknown(std::string_view entity) {
  if (entity.starts_with('('))
    return std::ranges::any_of(std::array{"ANNOTATION_", "DRAUGHTING_", "TESSELLATED_GEOMETRIC_SET"},
                               [&](const char* word) { return entity.find(word) != entity.npos; });
  const std::string_view name = Trimmed(entity.substr(0, entity.find('(')));
  return name == "TRIANGULATED_SURFACE_SET" || name == "COMPLEX_TRIANGULATED_SURFACE_SET" ||
         name == "LEADER_DIRECTED_CALLOUT" || name == "PROJECTION_DIRECTED_CALLOUT" ||
         name == "LEADER_DIRECTED_DIMENSION";
}

}  // namespace

std::string_view WithKnownAnnotations(std::string_view content, std::string& buffer) {
  constexpr std::string_view kSign = "ANNOTATION_", kData = "DATA;";
  const size_t data = content.find(kData);
  if (data == content.npos || !memmem(content.data(), content.size(), kSign.data(), kSign.size())) return content;
  std::string text;
  size_t copied = 0;
  for (size_t at = data + kData.size(), end; (end = EndOf(content, at, ';')) != content.npos; at = end + 1) {
    const size_t equals = content.substr(at, end - at).find('=');
    if (equals == content.npos) continue;
    const std::string_view entity = Trimmed(content.substr(at + equals + 1, end - at - equals - 1));
    if (!MayBeUnknown(entity)) continue;
    const std::optional<std::string> known = Restated(entity);
    if (!known) continue;
    const auto start = static_cast<size_t>(entity.data() - content.data());
    text.append(content, copied, start - copied).append(*known);
    copied = start + entity.size();
  }
  if (copied == 0) return content;
  text.append(content, copied);
  return buffer = std::move(text);
}

}  // namespace kvn::kernel
