#include "kernel/formats/iges/text_check.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace kvn::kernel {
namespace {

constexpr int kSplineCurve = 126, kSplineSurface = 128, kVertexList = 502, kEdgeList = 504, kLoop = 508;
constexpr size_t kLongestLine = 98;

// A blank field is 0, and so is one that holds no number.
int NumberIn(std::string_view field) {
  field.remove_prefix(std::min(field.find_first_not_of(" +"), field.size()));
  int number = 0;
  std::from_chars(field.data(), field.data() + field.size(), number);
  return number;
}

// What Open CASCADE takes for a number, blank fields included.
bool IsNumber(std::string_view field) {
  return field.find_first_not_of("0123456789+-.EeDd ") == std::string_view::npos;
}

struct Sections {
  std::vector<std::string_view> directory;
  std::unordered_map<int, std::string> parameters;  // by the directory line that each of their lines names
  bool is_complete = false, is_mixed_up = false;    // mixed up: the parameters of an entity stand in several places
};

// A line has 80 columns; column 73 names its section. Open CASCADE takes what is behind column 98 for another line.
Sections SectionsOf(std::string_view content) {
  Sections sections;
  int owner = -1;
  while (!content.empty()) {
    const std::string_view line = content.substr(0, std::min(content.find_first_of("\r\n"), kLongestLine));
    content.remove_prefix(std::min(content.find_first_not_of("\r\n", line.size()), content.size()));
    if (line.size() < 73) continue;
    if (line[72] == 'D') sections.directory.push_back(line);
    else if (line[72] == 'T') sections.is_complete = true;
    if (line[72] != 'P') continue;
    const int last_owner = std::exchange(owner, NumberIn(line.substr(64, 8)));
    const auto [parameters, is_new] = sections.parameters.try_emplace(owner);
    parameters->second += line.substr(0, 64);
    sections.is_mixed_up |= !is_new && owner != last_owner;
  }
  return sections;
}

class EntityCheck {
 public:
  explicit EntityCheck(const Sections& sections) : sections_(sections) {}

  bool AreAllSound() const {
    for (size_t i = 0; i + 1 < sections_.directory.size(); i += 2) {
      const int type = TypeAt(i);
      if (type != kLoop && type != kSplineCurve && type != kSplineSurface) continue;
      const auto parameters = sections_.parameters.find(static_cast<int>(i) + 1);
      if (parameters == sections_.parameters.end()) continue;
      const std::vector<std::string_view> fields = FieldsOf(parameters->second);
      if (type == kLoop ? !IsSoundLoop(fields) : !IsSoundSpline(fields, type == kSplineCurve ? 1 : 2)) return false;
    }
    return true;
  }

 private:
  int TypeAt(size_t line) const { return NumberIn(sections_.directory[line].substr(0, 8)); }

  static std::vector<std::string_view> FieldsOf(std::string_view text) {
    std::vector<std::string_view> fields;
    text = text.substr(0, text.find(';'));
    for (size_t start = 0, end; start <= text.size(); start = end + 1) {
      end = std::min(text.find(',', start), text.size());
      fields.push_back(text.substr(start, end - start));
    }
    return fields;
  }

  // Type; last index of the poles, then degree, in each direction; flags; then knots, weights and poles, all numbers.
  static bool IsSoundSpline(const std::vector<std::string_view>& fields, size_t directions) {
    if (fields.size() == 1 && !IsNumber(fields[0])) return true;  // the file separates its fields otherwise
    size_t end = directions == 1 ? 7 : 10, poles = 1;
    if (fields.size() < end) return false;
    for (size_t i = 1; i <= directions; ++i) {
      const int last = NumberIn(fields[i]), degree = NumberIn(fields[i + directions]);
      if (degree < 1 || last < degree || static_cast<size_t>(last) > fields.size()) return false;
      end += size_t(last) + degree + 2;
      poles *= size_t(last) + 1;
    }
    end += 4 * poles;
    return fields.size() >= end && std::all_of(fields.begin(), fields.begin() + end, IsNumber);
  }

  // Type, number of edges; for each: kind, list of edges or vertices, place in it, orientation, number of curves, and
  // two numbers for each of these.
  bool IsSoundLoop(const std::vector<std::string_view>& fields) const {
    std::vector<int> loop(fields.size());
    std::transform(fields.begin(), fields.end(), loop.begin(), NumberIn);
    size_t at = 2;
    for (int i = 0; loop.size() > 1 && i < loop[1]; ++i) {
      if (at + 5 > loop.size()) return false;
      const int list = loop[at + 1], curves = loop[at + 4];
      if (list < 1 || static_cast<size_t>(list) > sections_.directory.size() || curves < 0) return false;
      if (const int type = TypeAt(list - 1); type != kEdgeList && type != kVertexList) return false;
      at += 5 + 2 * static_cast<size_t>(curves);
    }
    return true;
  }

  const Sections& sections_;
};

}  // namespace

bool IsSoundIges(std::string_view content) {
  const Sections sections = SectionsOf(content);
  return sections.is_complete && !sections.is_mixed_up && EntityCheck(sections).AreAllSound();
}

}  // namespace kvn::kernel
