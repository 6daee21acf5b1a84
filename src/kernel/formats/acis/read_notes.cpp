#include "kernel/formats/acis/read_notes.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/formats/acis/own_names.h"
#include "kernel/formats/shared/numbered_colors.h"

namespace kvn::kernel::acis {
namespace {

std::optional<Color> ColorFrom(const std::vector<double>& numbers) {
  if (numbers.size() < 3) return {};
  const auto part = [&](size_t i) { return static_cast<float>(std::clamp(numbers[i], 0., 1.)); };
  return Color{part(0), part(1), part(2)};
}

std::vector<double> NumbersOf(Values& values) {
  std::vector<double> numbers;
  for (; values.Ahead(); values.Pass())
    if (values.Ahead()->type == Token::Number) numbers.push_back(values.Ahead()->number);
  return numbers;
}

void ReadColor(const File& file, Values& values, Look& look) {
  std::vector<double> numbers = NumbersOf(values);
  // Red, green and blue come last, but for the opacity that some add.
  const bool has_alpha = file.is_asm() && numbers.size() == 4;
  if (has_alpha) look.alpha = static_cast<float>(std::clamp(numbers.back(), 0., 1.)), numbers.pop_back();
  if (numbers.size() > 3) numbers.erase(numbers.begin(), numbers.end() - 3);
  if (const std::optional<Color> color = ColorFrom(numbers)) look.color = color;
}

// A named text or number. What is to become of it when its owner changes stands before the name.
void ReadNamedValue(std::string_view kind, int version, Values& values, Notes& notes) {
  if (version < 200) values.Pass(3);
  const Token::Type name = version < 700 ? Token::Number : Token::Text;
  while (values.Ahead() && values.Ahead()->type != name) values.Pass();
  const std::string title = ToUtf8(values.Text());
  std::string text;
  if (kind.starts_with("string_attrib") || kind.starts_with("wstring_attrib")) {
    text = ToUtf8(values.Text());
  } else {
    for (const double number : NumbersOf(values)) text += (text.empty() ? "" : " ") + NumberText(number);
  }
  if (text.empty()) return;
  if (title == "ATTRIB_XACIS_NAME" || title == "name" || title == "Name") notes.name = text;
  else notes.attributes.push_back(Make<Attribute>(title, text));
}

void ReadAttribute(const File& file, std::string_view type, Values& values, Notes& notes) {
  if (type == "rgb_color-st-attrib") return ReadColor(file, values, notes.look);
  if (type.ends_with("name_attrib-gen-attrib")) return ReadNamedValue(type, file.version(), values, notes);
  if (type == kNameAttribute && values.Ahead()) notes.name = NameFrom(values.Ahead()->text);
  if (type == "truecolor-adesk-attrib" || type == "color-adesk-attrib") {
    const auto number = static_cast<int64_t>(std::clamp(values.Number(), -1e18, 1e18));
    if (type.starts_with("truecolor")) notes.look.color = FullColor(static_cast<int>(number & 0xffffff));
    else if (number > 0 && number < 256) notes.look.color = NumberedColor(static_cast<int>(number));
  }
}

// With what each says of the record. They are a list; in damaged files it goes round, or belongs to others too.
std::vector<std::pair<int, Values>> AttributesOf(const File& file, int record) {
  std::vector<std::pair<int, Values>> attributes;
  int attribute = file.FirstAttributeOf(record), last = -1;
  try {
    while (attribute >= 0) {
      Values values = file.OpenAttribute(attribute);
      const int next = values.Link(), before = values.Link(), owner = values.Link();
      if (before != last || owner != record) break;
      attributes.emplace_back(attribute, std::move(values));
      last = std::exchange(attribute, next);
    }
  } catch (const Unreadable&) {  // nothing tells what follows
  }
  return attributes;
}

}  // namespace

Notes NotesOf(const File& file, int record) {
  Notes notes;
  for (auto& [attribute, values] : AttributesOf(file, record)) try {
      ReadAttribute(file, file.TypeOf(attribute), values, notes);
    } catch (const Unreadable&) {
      // Each system has its own, and the others are still there.
    }
  return notes;
}

}  // namespace kvn::kernel::acis
