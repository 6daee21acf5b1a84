#include "kernel/formats/dgn/file.h"

#include <algorithm>
#include <cmath>
#include <gp_Quaternion.hxx>
#include <numbers>

#include "base/text.h"
#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::dgn {
namespace {

// In millimetres; 0 for other names.
double UnitNamed(std::string name) {
  std::erase(name, '\0');
  name = Trimmed(name);
  for (char& c : name) c = static_cast<char>(c >= 'a' && c <= 'z' ? c - 32 : c);
  constexpr std::pair<std::string_view, double> kUnits[] = {{"MM", 1},    {"CM", 10},    {"DM", 100},     {"M", 1e3},
                                                            {"KM", 1e6},  {"IN", 25.4},  {"\"", 25.4},    {"FT", 304.8},
                                                            {"'", 304.8}, {"YD", 914.4}, {"MI", 1609344}, {"UM", 1e-3}};
  const auto found = std::ranges::find(kUnits, name, &std::pair<std::string_view, double>::first);
  return found == std::end(kUnits) ? 0 : found->second;
}

}  // namespace

std::optional<int> Element::FillColor() const {
  constexpr int kHasLinks = 0x08, kFilling = 0x41;
  if (!(Head(33) & kHasLinks)) return {};
  for (size_t link = 32 + 2 * static_cast<size_t>(Head(30) + 256 * Head(31)); link + 4 <= data.size();) {
    const bool has_length = Head(link + 1) & 0x10;
    if (has_length && Head(link + 2) == kFilling && Head(link + 3) == 0) return Head(link + 8);
    link += has_length ? 2 * static_cast<size_t>(Head(link)) + 2 : 8;
  }
  return {};
}

File::File(std::string_view content, double default_unit) {
  for (size_t at = 0; at + 4 <= content.size();) {
    const auto byte = [&](size_t i) { return static_cast<size_t>(static_cast<unsigned char>(content[at + i])); };
    if (byte(0) == 0xff && byte(1) == 0xff) break;
    const size_t size = 4 + 2 * (byte(2) + 256 * byte(3));
    const Element element{static_cast<int>(byte(1) & 0x7f), static_cast<int>(byte(0) & 0x3f), byte(0) >= 0x80, at,
                          content.substr(at, size)};
    const bool is_deleted = byte(1) >= 0x80;
    if (element.type == Type::Settings && at == 0) ReadSettings(element, default_unit);
    constexpr size_t kColors = 3 * 256;
    if (element.type == Type::GroupData && element.level == 1 && element.data.size() >= 38 + kColors)
      colors_ = element.data.substr(38, kColors);
    if (!is_deleted) elements_.push_back(element);
    at += size;
  }
}

void File::ReadSettings(const Element& element, double default_unit) {
  Values values(*this, element, 1112);
  const double parts = values.Long(), numbers_per_part = values.Long();
  const std::string unit(values.Bytes(2)), part(values.Bytes(2));
  values.Skip(1214 - 1124);
  is_flat_ = !(values.Byte() & 0x40);
  values.Skip(1240 - 1215);
  origin_.SetX(values.Real()), origin_.SetY(values.Real()), origin_.SetZ(values.Real());
  if (is_flat_) origin_.SetZ(0);
  if (!(parts >= 1 && numbers_per_part >= 1)) return;
  double size = UnitNamed(unit) / parts;
  if (size == 0) size = UnitNamed(part);
  has_unit_ = size > 0;
  if (!has_unit_) size = default_unit / parts;
  scale_ = size / numbers_per_part;
}

size_t File::EndOf(size_t element) const {
  const Element& header = elements_[element];
  size_t end = element + 1;
  const auto skip = [&](int type) {
    while (end < elements_.size() && elements_[end].type == type) ++end;
  };
  switch (header.type) {
    case Type::Cell:
    case Type::TextNode:
    case Type::Chain:
    case Type::ComplexShape:
    case Type::Surface:
    case Type::Solid:
    case Type::SharedCell: {
      if (header.data.size() < 38) break;
      Values values(*this, header);
      const size_t last = header.at + 38 + 2 * static_cast<size_t>(values.Short());
      while (end < elements_.size() && elements_[end].is_component && elements_[end].at < last) ++end;
      break;
    }
    case Type::SplineCurve:
    case Type::SplineSurface:
      skip(Type::Knots), skip(Type::Border);
      while (end < elements_.size() && (elements_[end].type == Type::Poles || elements_[end].type == Type::Weights))
        ++end;
      break;
  }
  return end;
}

bool File::IsPlan() const {
  Box box;
  for (const Element& element : elements_) {
    if (!element.IsShown() || element.is_component || element.data.size() < 28) continue;
    Values values(*this, element, 4);
    for (int i = 0; i < 2; ++i) {  // the lowest and the highest corner, counted from the lowest number
      const auto number = [&] {
        return static_cast<double>(static_cast<uint32_t>(static_cast<int64_t>(values.Long())));
      };
      const double x = number(), y = number();
      box.Extend(Vec3{x, y, number()});
    }
  }
  return is_flat_ || box.IsEmpty() || box.max.z - box.min.z < 1e-4 * box.Diagonal();
}

// The usual colours are eight hues that get darker and darker; the first ones have others among them.
Color File::ColorAt(int number) const {
  number &= 0xff;
  if (!colors_.empty()) {
    const size_t at = 3 * (static_cast<size_t>(number) + 1) % colors_.size();
    const auto part = [&](size_t i) { return static_cast<float>(static_cast<unsigned char>(colors_[at + i])) / 255; };
    return {part(0), part(1), part(2)};
  }
  static constexpr Color kOthers[] = {{0.25f, 0.25f, 0.25f}, {0.75f, 0.75f, 0.75f}, {1, 0, 0.38f},
                                      {0.63f, 0.88f, 0},     {0, 1, 0.63f},         {0.5f, 0, 0.63f},
                                      {0.69f, 0.69f, 0.69f}};
  static constexpr Color kHues[] = {{1, 1, 1}, {0, 0, 1}, {0, 1, 0},    {1, 0, 0},
                                    {1, 1, 0}, {1, 0, 1}, {1, 0.5f, 0}, {0, 1, 1}};
  if (number >= 8 && number < 15) return kOthers[number - 8];
  const float light = 1 - static_cast<float>((number + 1) / 16) / 17;
  const Color hue = kHues[number % 8];
  return {light * hue.red, light * hue.green, light * hue.blue};
}

// --- values

std::string_view Values::Bytes(size_t count) {
  if (at_ > data_.size() || count > data_.size() - at_) throw Unreadable{"element is too short"};
  at_ += count;
  return data_.substr(at_ - count, count);
}

int Values::Byte() { return static_cast<unsigned char>(Bytes(1)[0]); }

int Values::Short() {
  const int low = Byte();
  return low + 256 * Byte();
}

double Values::Long() {
  const auto high = static_cast<uint32_t>(Short());
  return static_cast<int32_t>(high << 16 | static_cast<uint32_t>(Short()));
}

double Values::Real() {
  const auto first = static_cast<uint64_t>(Short());
  uint64_t digits = (first & 0x7f) | 0x80;  // the highest one is never written
  for (int i = 0; i < 3; ++i) digits = digits << 16 | static_cast<uint64_t>(Short());
  const int exponent = static_cast<int>(first >> 7 & 0xff);
  if (exponent == 0) return 0;
  const double size = std::ldexp(static_cast<double>(digits), exponent - 128 - 56);
  return first & 0x8000 ? -size : size;
}

gp_Pnt Values::Point() {
  const double x = Long(), y = Long();
  return Placed({x, y, file_.is_flat_ ? 0 : Long()});
}

gp_Pnt Values::RealPoint() {
  const double x = Real(), y = Real();
  return Placed({x, y, file_.is_flat_ ? 0 : Real()});
}

gp_Ax2 Values::Axes() {
  gp_Ax2 axes;
  if (file_.is_flat_) {
    axes.Rotate(gp::OZ(), Long() / 360000 * std::numbers::pi / 180);
    return axes;
  }
  const double w = Long(), x = Long(), y = Long(), z = Long();
  if (w == 0 && x == 0 && y == 0 && z == 0) return axes;
  gp_Trsf turn;
  turn.SetRotation(gp_Quaternion(-x, -y, -z, w).Normalized());
  return axes.Transformed(turn);
}

}  // namespace kvn::kernel::dgn
