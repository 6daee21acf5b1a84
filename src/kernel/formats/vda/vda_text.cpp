#include "kernel/formats/vda/vda_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/fortran_number.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kBetween = " ,\t\r\n";

// Columns 73 to 80 number the lines, in files that have them.
std::string_view WithoutNumber(std::string_view line) {
  constexpr size_t kEnd = 72;
  while (line.ends_with('\r') || line.ends_with(' ')) line.remove_suffix(1);
  const bool has_number =
      line.size() > kEnd && line.size() <= kEnd + 8 && line.substr(kEnd).find_first_not_of("0123456789 ") == line.npos;
  return has_number ? line.substr(0, kEnd) : line;
}

}  // namespace

bool VdaValues::More() {
  text_.remove_prefix(std::min(text_.find_first_not_of(kBetween), text_.size()));
  return !text_.empty();
}

std::string_view VdaValues::Word() {
  if (!More()) throw Unreadable{"too few parameters"};
  const std::string_view word = text_.substr(0, text_.find_first_of(kBetween));
  text_.remove_prefix(word.size());
  return word;
}

double VdaValues::Number() {
  const std::string_view word = Word();
  double number = 0;
  const std::errc error = FromFortran(word.data(), word.data() + word.size(), number).ec;
  if (error == std::errc::invalid_argument || !std::isfinite(number)) throw Unreadable{"a number expected"};
  return number;
}

size_t VdaValues::Count(size_t numbers_each) {
  const double count = Number();
  return CheckedCount(count, (text_.size() / 2 + 1) / numbers_each);  // each number takes a digit and what ends it
}

std::vector<double> VdaValues::Numbers(size_t count) {
  std::vector<double> numbers;
  while (numbers.size() < count) numbers.push_back(Number());
  return numbers;
}

VdaText::VdaText(std::string_view content) {
  text_.reserve(content.size());
  size_t comments = 0;  // lines of the header that are still to come
  while (!content.empty()) {
    const size_t end = std::min(content.find('\n'), content.size());
    std::string_view line = WithoutNumber(content.substr(0, end));
    content.remove_prefix(std::min(end + 1, content.size()));
    if (comments > 0) {
      --comments;
      header_.push_back(line);
      continue;
    }
    line = line.substr(0, line.find("$$"));
    if (const size_t sign = line.find('='); sign != line.npos) {
      const std::string_view rest = line.substr(sign + 1);
      const size_t slash = std::min(rest.find('/'), rest.size());
      elements_.push_back({Trimmed(line.substr(0, sign)), Trimmed(rest.substr(0, slash)), text_.size(), text_.size()});
      line = rest.substr(std::min(slash + 1, rest.size()));
      if (const std::string_view count = Trimmed(line); elements_.back().kind == "HEADER")
        std::from_chars(count.data(), count.data() + count.size(), comments);
    }
    if (elements_.empty()) continue;
    text_ += line, text_ += '\n';
    elements_.back().end = text_.size();
  }
  for (size_t i = 0; i < elements_.size(); ++i) by_name_.try_emplace(elements_[i].name, i);
}

const VdaText::Element* VdaText::Find(std::string_view name) const {
  const auto found = by_name_.find(name);
  return found == by_name_.end() ? nullptr : &elements_[found->second];
}

}  // namespace kvn::kernel
