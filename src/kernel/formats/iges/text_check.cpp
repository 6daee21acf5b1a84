#include "kernel/formats/iges/text_check.h"

#include <charconv>
#include <string>
#include <vector>

namespace kvn::kernel {
namespace {

constexpr int kVertexList = 502, kEdgeList = 504, kLoop = 508;

// A blank field is 0, and so is one that holds no number.
int NumberIn(std::string_view field) {
  field.remove_prefix(std::min(field.find_first_not_of(" +"), field.size()));
  int number = 0;
  std::from_chars(field.data(), field.data() + field.size(), number);
  return number;
}

struct Sections {
  std::vector<std::string_view> directory, parameters;
  bool is_complete = false;
};

// A line has 80 columns; column 73 names its section.
Sections SectionsOf(std::string_view content) {
  Sections sections;
  while (!content.empty()) {
    const std::string_view line = content.substr(0, content.find_first_of("\r\n"));
    content.remove_prefix(std::min(content.find_first_not_of("\r\n", line.size()), content.size()));
    if (line.size() < 73) continue;
    if (line[72] == 'D') sections.directory.push_back(line);
    else if (line[72] == 'P') sections.parameters.push_back(line);
    else if (line[72] == 'T') sections.is_complete = true;
  }
  return sections;
}

class LoopCheck {
 public:
  explicit LoopCheck(const Sections& sections) : sections_(sections) {}

  bool AreAllSound() const {
    for (size_t i = 0; i + 1 < sections_.directory.size(); i += 2)
      if (TypeAt(i) == kLoop && !IsSound(ParametersOf(i))) return false;
    return true;
  }

 private:
  int TypeAt(size_t line) const { return NumberIn(sections_.directory[line].substr(0, 8)); }

  // Two lines describe an entity: where its parameters begin, and how many lines they take.
  std::vector<int> ParametersOf(size_t line) const {
    const int first = NumberIn(sections_.directory[line].substr(8, 8)) - 1;
    const int count = NumberIn(sections_.directory[line + 1].substr(24, 8));
    std::string text;
    for (int i = 0; i < count && first >= 0 && size_t(first) + i < sections_.parameters.size(); ++i)
      text += sections_.parameters[first + i].substr(0, 64);
    std::vector<int> numbers;
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
      end = std::min(text.find_first_of(",;", start), text.size());
      numbers.push_back(NumberIn(std::string_view(text).substr(start, end - start)));
    }
    return numbers;
  }

  // Type, number of edges; for each: kind, list of edges or vertices, place in it, orientation, number of curves, and
  // two numbers for each of these.
  bool IsSound(const std::vector<int>& loop) const {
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
  return sections.is_complete && LoopCheck(sections).AreAllSound();
}

}  // namespace kvn::kernel
