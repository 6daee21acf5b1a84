/*
 * Splits a neutral file once into lines with level, name and value, then works out where the
 * fields of each line end, so that searches step over whole structures. Numbers are read on
 * request. Names and values are views into the content, which must outlive the object.
 */
#include "kernel/formats/creo/neutral_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "base/whole.h"
#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::creo {

// The room limits repeated numbers, so that a short word such as 1000000000*0 can't fill the
// memory: 1000 bytes of text allow 5000.
Text::Text(std::string_view content) : room_(1000 + 4 * content.size()) {
  lines_.push_back({-1, {}, {}, 0});
  while (!content.empty()) {
    const std::string_view line = Trimmed(content.substr(0, content.find('\n')));
    // A last line without a line break makes find give npos; the limit then removes all that is
    // left, and the loop ends.
    content.remove_prefix(std::min(content.find('\n'), content.size() - 1) + 1);
    int level = 0;
    const char* const end = line.data() + line.size();
    const auto [rest, error] = std::from_chars(line.data(), end, level);
    if (error != std::errc() || level < 0 || rest == end || *rest != ' ') continue;  // a comment
    const std::string_view field(rest + 1, end);
    if (field.find_first_of("-.0123456789") == 0) {  // more numbers for the line before
      // Nameless and one level deeper, it becomes a field of the line it continues, where
      // NumbersAt picks it up.
      lines_.push_back({level + 1, {}, field, 0});
      continue;
    }
    const size_t name_end = std::min(field.find(' '), field.size());
    const std::string_view name = field.substr(0, name_end);
    lines_.push_back({level, name.substr(0, name.find_first_of("[(")), Trimmed(field.substr(name_end)), 0});
  }
  std::vector<size_t> open{0};
  for (size_t i = 1; i < lines_.size(); ++i) {
    for (; lines_[open.back()].level >= lines_[i].level; open.pop_back()) lines_[open.back()].end = i;
    open.push_back(i);
  }
  for (const size_t line : open) lines_[line].end = lines_.size();
}

std::vector<size_t> Text::FieldsOf(size_t line) const {
  std::vector<size_t> fields;
  for (size_t i = line + 1; i < lines_[line].end; i = lines_[i].end) fields.push_back(i);
  return fields;
}

size_t Text::Find(size_t line, std::string_view field) const {
  // The first field of that name decides, even when it is NULL.
  for (size_t i = line + 1; i < lines_[line].end; i = lines_[i].end)
    if (lines_[i].name == field) return lines_[i].value == "NULL" ? 0 : i;
  return 0;
}

std::vector<size_t> Text::All(size_t line, std::string_view field) const {
  std::vector<size_t> all;
  for (const size_t i : FieldsOf(line)) {
    if (lines_[i].name != field) continue;
    if (lines_[i].value.starts_with('[')) {
      for (const size_t element : FieldsOf(i)) all.push_back(element);
    } else {
      all.push_back(i);
    }
  }
  return all;
}

// "0,0.5,3*1": the last one stands for three.
std::vector<double> Text::NumbersAt(size_t field) const {
  std::vector<double> numbers;
  for (size_t i = field; i < lines_[field].end; ++i) {
    std::string_view value = lines_[i].value;
    // The size of an array isn't one of its numbers; those of its elements follow in later lines.
    if (value.starts_with('[')) continue;
    while (!value.empty()) {
      double number = 0;
      size_t count = 1;
      std::string_view word = value.substr(0, value.find(','));
      value.remove_prefix(std::min(word.size() + 1, value.size()));
      if (const size_t star = word.find('*'); star != word.npos) {
        std::from_chars(word.data(), word.data() + star, count);
        word.remove_prefix(star + 1);
      }
      word = Trimmed(word);
      if (std::from_chars(word.data(), word.data() + word.size(), number).ec != std::errc() || !std::isfinite(number))
        continue;
      if (count > room_) throw Unreadable{"too many numbers"};
      // Only repeats use up room, and reading the same field again uses it again.
      room_ -= count > 1 ? count : 0;
      numbers.insert(numbers.end(), count, number);
    }
  }
  return numbers;
}

// With least 0 a missing field gives an empty list; the usual 1 is what lets Number take the
// first.
std::vector<double> Text::Numbers(size_t line, std::string_view field, size_t least) const {
  const size_t found = Find(line, field);
  std::vector<double> numbers = found ? NumbersAt(found) : std::vector<double>();
  if (numbers.size() < least) throw Unreadable{"no " + std::string(field)};
  return numbers;
}

int Text::Whole(size_t line, std::string_view field) const { return ToWhole(Number(line, field)); }

}  // namespace kvn::kernel::creo
