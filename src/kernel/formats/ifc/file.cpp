#include "kernel/formats/ifc/file.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/object/object.h"

namespace kvn::kernel {
namespace {

// Past the text that begins here; its quotes are doubled inside, but for the one of "\S\'", which stands for §.
size_t EndOfText(std::string_view text, size_t start) {
  for (size_t at = start + 1; (at = text.find('\'', at)) != std::string_view::npos;) {
    if (text.substr(start, at - start).ends_with("\\S\\")) ++at;
    else if (text.substr(at + 1).starts_with('\'')) at += 2;
    else return at + 1;
  }
  return text.size();
}

// Cuts at the commas that stand in no brackets and no text.
std::vector<IfcValue> Split(std::string_view list) {
  std::vector<IfcValue> values;
  size_t start = 0;
  int depth = 0;
  for (size_t at = 0; at < list.size();) {
    const char c = list[at];
    if (c == '\'') {
      at = EndOfText(list, at);
      continue;
    }
    depth += c == '(' ? 1 : c == ')' ? -1 : 0;
    if (c == ',' && depth == 0) {
      values.emplace_back(Trimmed(list.substr(start, at - start)));
      start = at + 1;
    }
    ++at;
  }
  if (const std::string_view last = Trimmed(list.substr(start)); !last.empty() || !values.empty())
    values.emplace_back(last);
  return values;
}

std::optional<uint32_t> Hex(std::string_view digits) {
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
  if (error != std::errc() || end != digits.data() + digits.size()) return {};
  return value;
}

void AppendUnits(std::u16string& text, uint32_t code) {
  if (code >= 0x10000)
    text += {static_cast<char16_t>(0xD7C0 + (code >> 10)), static_cast<char16_t>(0xDC00 | (code & 0x3FF))};
  else text += static_cast<char16_t>(code);
}

// "\X2\00FC\X0\", "\X4\0001F600\X0\", "\X\FC" and "\S\|" stand for characters outside of ASCII.
size_t AppendEscape(std::string_view rest, std::string& text) {
  const auto append = [&](const std::u16string& units) { text += Utf16ToUtf8(units).value_or("?"); };
  if (rest.starts_with("\\X2\\") || rest.starts_with("\\X4\\")) {
    const size_t digits = rest[2] == '2' ? 4 : 8, end = rest.find("\\X0\\");
    if (end == std::string_view::npos) return 0;
    std::u16string units;
    for (size_t at = 4; at + digits <= end; at += digits)
      AppendUnits(units, Hex(rest.substr(at, digits)).value_or('?'));
    append(units);
    return end + 4;
  }
  if (rest.starts_with("\\X\\") && rest.size() >= 5) {
    append({static_cast<char16_t>(Hex(rest.substr(3, 2)).value_or('?'))});
    return 5;
  }
  if (rest.starts_with("\\S\\") && rest.size() >= 4) {
    append({static_cast<char16_t>(static_cast<uint8_t>(rest[3]) | 0x80)});
    return 4;
  }
  return 0;
}

}  // namespace

// --- values

uint32_t IfcValue::Reference() const {
  uint32_t id = 0;
  if (text_.starts_with('#')) std::from_chars(text_.data() + 1, text_.data() + text_.size(), id);
  return id;
}

double IfcValue::Number(double otherwise) const {
  if (text_.ends_with(')')) return Inner().Number(otherwise);
  double value = 0;
  const std::string_view text = text_.substr(text_.starts_with('+'));
  const bool is_read = std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
  return is_read && std::isfinite(value) ? value : otherwise;
}

std::string IfcValue::Text() const {
  if (!text_.starts_with('\'')) {
    if (IsNull()) return {};
    return std::string(text_.starts_with('.') ? text_.substr(1, std::max<size_t>(text_.size(), 2) - 2) : text_);
  }
  std::string text;
  for (std::string_view rest = text_.substr(1, std::max<size_t>(text_.size(), 2) - 2); !rest.empty();) {
    size_t used = rest[0] == '\\' ? AppendEscape(rest, text) : 0;
    if (used == 0) {
      text += rest[0];
      used = rest.starts_with("''") || rest.starts_with("\\\\") ? 2 : 1;
    }
    rest.remove_prefix(used);
  }
  return ToUtf8(text);
}

bool IfcValue::Is(std::string_view word) const {
  return text_.size() == word.size() + 2 && text_.front() == '.' && text_.substr(1, word.size()) == word;
}

std::vector<IfcValue> IfcValue::List() const {
  return text_.starts_with('(') && text_.ends_with(')') ? Split(text_.substr(1, text_.size() - 2))
                                                        : std::vector<IfcValue>();
}

std::vector<double> IfcValue::Numbers() const {
  std::vector<double> numbers;
  for (const IfcValue& value : List()) numbers.push_back(value.Number());
  return numbers;
}

std::string_view IfcValue::Type() const {
  const bool is_typed = !text_.empty() && text_[0] >= 'A' && text_[0] <= 'Z' && text_.ends_with(')');
  return is_typed ? Trimmed(text_.substr(0, text_.find('('))) : std::string_view();
}

IfcValue IfcValue::Inner() const {
  const size_t start = text_.find('(');
  if (start == std::string_view::npos || !text_.ends_with(')')) return {};
  return IfcValue(Trimmed(text_.substr(start + 1, text_.size() - start - 2)));
}

// --- entities

const IfcValue& IfcEntity::operator[](size_t i) const {
  static const IfcValue kNull;
  return i < arguments.size() ? arguments[i] : kNull;
}

IfcFile::IfcFile(std::string text) : text_(std::move(text)) {
  const std::string_view all = text_;
  const size_t start = all.find("DATA;");
  if (start == std::string_view::npos) throw ReadFailure{};
  bool is_whole = false;
  const size_t most = 1'000'000 + all.size() / 30;  // tiny ones take far more room than their text
  // "#12 = IFCWALL('...', #5);" and comments between.
  for (size_t at = start + 5; (at = all.find_first_of("#/E", at)) != std::string_view::npos;) {
    if (all[at] == 'E') {  // ENDSEC
      is_whole = true;
      break;
    }
    if (all[at] == '/') {
      const size_t end = all.find("*/", at);
      if (end == std::string_view::npos) break;
      at = end + 2;
      continue;
    }
    const size_t sign = all.find('=', at), open = all.find('(', sign);
    if (open == std::string_view::npos) break;
    size_t end = open;
    while (end < all.size() && all[end] != ';') {
      end = all[end] == '\'' ? EndOfText(all, end) : end + 1;
      end = std::min(all.find_first_of("';", end), all.size());
    }
    if (end == all.size()) break;
    const std::string_view arguments = Trimmed(all.substr(open, end - open));
    records_.push_back({IfcValue(all.substr(at, sign - at)).Reference(), Trimmed(all.substr(sign + 1, open - sign - 1)),
                        arguments.substr(1, std::max<size_t>(arguments.size(), 2) - 2)});
    if (records_.size() > most) throw ReadFailure{ReadStatus::TooBig};
    if (records_.size() % 10'000 == 0 && IsBreakRequested()) throw ReadFailure{};
    at = end + 1;
  }
  if (!is_whole) Report(Severity::Warning, "The file ends too early");
  const auto by_id = [](const Record& a, const Record& b) { return a.id < b.id; };
  if (!std::is_sorted(records_.begin(), records_.end(), by_id))
    std::stable_sort(records_.begin(), records_.end(), by_id);
  if (records_.empty() || records_.back().id > 8 * records_.size() + 1'000'000) return;
  positions_.assign(records_.back().id + 1, kNoIndex);
  for (uint32_t i = 0; i < records_.size(); ++i) positions_[records_[i].id] = i;
}

const IfcFile::Record* IfcFile::Find(uint32_t id) const {
  if (!positions_.empty())
    return id < positions_.size() && positions_[id] != kNoIndex ? &records_[positions_[id]] : nullptr;
  const auto found =
      std::lower_bound(records_.begin(), records_.end(), id, [](const Record& r, uint32_t id) { return r.id < id; });
  return found != records_.end() && found->id == id ? &*found : nullptr;
}

IfcEntity IfcFile::At(uint32_t id) const {
  // Entities that use each other twice, again and again, would keep a reader busy for ever.
  if (++reads_ > 200'000 + 200 * records_.size()) throw ReadFailure{};
  const Record* const record = Find(id);
  if (!record) return {};
  return {id, record->type, Split(record->arguments)};
}

std::string_view IfcFile::TypeOf(uint32_t id) const {
  const Record* const record = Find(id);
  return record ? record->type : std::string_view();
}

}  // namespace kvn::kernel
