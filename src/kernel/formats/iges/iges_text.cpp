#include "kernel/formats/iges/iges_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"

namespace kvn::kernel {
namespace {

constexpr size_t kLine = 72, kParameterLine = 64;

int WholeOf(std::string_view text) {
  text = Trimmed(text);
  if (!text.empty() && text.front() == '+') text.remove_prefix(1);
  int value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

// Nothing for a unit that nobody knows.
std::optional<double> UnitOf(int flag, std::string_view name) {
  constexpr double kUnits[] = {1, 25.4, 1, 1, 304.8, 1609344, 1000, 1e6, 0.0254, 1e-3, 10, 2.54e-5};
  if (flag == 3) {
    if (name == "INCH" || name == "IN") return 25.4;
    if (name == "M") return 1000;
    if (name == "CM") return 10;
    if (name == "FT") return 304.8;
    if (name == "MM") return 1;
    return {};
  }
  if (flag < 1 || flag > 11) return {};
  return kUnits[flag];
}

}  // namespace

std::string_view IgesValues::Value() {
  while (at_ < text_.size() && text_[at_] == ' ') ++at_;
  const size_t begin = at_;
  size_t digits = at_;
  while (digits < text_.size() && text_[digits] >= '0' && text_[digits] <= '9') ++digits;
  if (digits > begin && digits < text_.size() && text_[digits] == 'H') {  // a text may hold separators
    const size_t length = WholeOf(text_.substr(begin, digits - begin));
    const std::string_view value = text_.substr(digits + 1, length);
    at_ = std::min(text_.size(), digits + 1 + length);
    while (!AtEnd() && text_[at_] != separator_) ++at_;
    if (!AtEnd()) ++at_;
    return value;
  }
  while (!AtEnd() && text_[at_] != separator_) ++at_;
  const std::string_view value = Trimmed(text_.substr(begin, at_ - begin));
  if (!AtEnd()) ++at_;
  return value;
}

double IgesValues::Number() {
  std::string_view value = Value();
  if (value.empty()) return 0;
  if (value.front() == '+') value.remove_prefix(1);
  char copy[40];
  const size_t length = std::min(value.size(), sizeof copy);
  for (size_t i = 0; i < length; ++i) copy[i] = value[i] == 'D' || value[i] == 'd' ? 'E' : value[i];
  double number = 0;
  const auto [behind, error] = std::from_chars(copy, copy + length, number);
  constexpr double kFarthest = 1e30;
  if (error != std::errc() || behind != copy + length || !(std::abs(number) < kFarthest))
    throw Unreadable{"number expected: " + std::string(value)};
  return number;
}

double IgesValues::Needed() {
  if (AtEnd()) throw Unreadable{"too few numbers"};
  return Number();
}

int IgesValues::Whole() {
  const double number = Number();
  if (std::abs(number) > 1e9) throw Unreadable{"whole number expected"};
  return static_cast<int>(number);
}

int IgesValues::Count(int most) {
  const int count = Whole();
  const int room = static_cast<int>(std::min<size_t>(text_.size() - std::min(at_, text_.size()), most));
  if (count < 0 || count > room) throw Unreadable{"impossible count"};
  return count;
}

void IgesValues::Expect(size_t numbers) const {
  if (at_ + numbers > text_.size()) throw Unreadable{"impossible count"};
}

IgesText::IgesText(std::string_view content) {
  for (size_t at = 0; at < content.size();) {
    const size_t end = std::min(content.find_first_of("\r\n", at), content.size());
    if (end > at) ReadLine(content.substr(at, end - at));
    at = end + 1;
  }
  ReadGlobal();
  const std::string_view directory = directory_;
  entities_.resize(1 + directory.size() / (2 * kLine));
  for (int i = 1; i < Count(); ++i) {
    const std::string_view entry = directory.substr((i - 1) * 2 * kLine, 2 * kLine);
    // Both lines without their sequence numbers: the second one begins with field 10.
    const auto field = [&](int number) { return entry.substr((number - 1) * 8, 8); };
    Entity& entity = entities_[i];
    entity.type = WholeOf(field(1)), entity.first_line = WholeOf(field(2)), entity.matrix = WholeOf(field(7));
    entity.level = WholeOf(field(5));
    const std::string_view status = field(9);
    entity.hidden = status[1] == '1';
    entity.dependent = status[2] == '0' && (status[3] == '1' || status[3] == '3');
    entity.label = Trimmed(field(17));
    entity.color = WholeOf(field(12)), entity.lines = WholeOf(field(13)), entity.form = WholeOf(field(14));
  }
}

void IgesText::ReadLine(std::string_view line) {
  if (line.size() <= kLine) return;
  const auto add = [&](std::string& section, size_t columns) { section.append(line.substr(0, columns)); };
  switch (line[kLine]) {
    case 'G':
      return add(global_, kLine);
    case 'D':
      return add(directory_, kLine);
    case 'P':
      owners_.push_back(WholeOf(line.substr(kParameterLine, kLine - kParameterLine)));
      return add(parameters_, kParameterLine);
    case 'T':
      is_complete_ = true;
  }
}

void IgesText::ReadGlobal() {
  std::string_view text = global_;
  if (text.starts_with("1H") && text.size() > 3) separator_ = text[2];
  const size_t second = text.starts_with("1H") ? 4 : 1;  // either may be left out
  if (text.substr(std::min(second, text.size())).starts_with("1H") && text.size() > second + 2) end_ = text[second + 2];
  IgesValues values(text, separator_, '\0');
  values.Pass(13);
  try {
    const int flag = values.Whole();
    unit_ = UnitOf(flag, values.Value());
  } catch (const Unreadable&) {
    // It states none.
  }
}

int IgesText::Find(int reference) const {
  const int entity = (std::abs(reference) + 1) / 2;
  return reference % 2 != 0 && entity < Count() ? entity : 0;
}

IgesValues IgesText::Values(int entity) const {
  if (entity <= 0) throw Unreadable{"missing entity"};
  const Entity& e = entities_[entity];
  const size_t begin = (std::max(e.first_line, 1) - 1) * kParameterLine;
  if (begin >= parameters_.size() || e.lines < 1) throw Unreadable{"entity without parameters"};
  const size_t first = begin / kParameterLine, last = std::min(first + e.lines, owners_.size());
  for (size_t line = first; line < last; ++line)
    if (owners_[line] && owners_[line] != 2 * entity - 1) throw Unreadable{"parameters of another entity"};
  IgesValues values(std::string_view(parameters_).substr(begin, e.lines * kParameterLine), separator_, end_);
  if (values.Whole() != e.type) throw Unreadable{"parameters of another entity"};
  return values;
}

// They stand at the end of the parameters, behind their number.
std::vector<int> IgesText::PropertiesOf(int entity) const {
  constexpr int kProperty = 406;
  const Entity& e = entities_[entity];
  const size_t begin = (std::max(e.first_line, 1) - 1) * kParameterLine;
  if (begin >= parameters_.size() || e.lines < 1) return {};
  std::string_view text = std::string_view(parameters_).substr(begin, e.lines * kParameterLine);
  text = text.substr(0, text.rfind(end_));
  std::vector<int> properties;
  for (size_t at; (at = text.rfind(separator_)) != text.npos; text = text.substr(0, at)) {
    const int value = WholeOf(text.substr(at + 1));
    const int property = Find(value);
    if (property && entities_[property].type == kProperty) properties.push_back(property);
    else return value == static_cast<int>(properties.size()) ? properties : std::vector<int>();
  }
  return {};
}

}  // namespace kvn::kernel
