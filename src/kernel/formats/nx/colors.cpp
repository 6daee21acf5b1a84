#include "kernel/formats/nx/colors.h"

#include <algorithm>

#include "kernel/formats/nx/objects.h"

namespace kvn::kernel::nx {
namespace {

using std::string_view_literals::operator""sv;

Color ReadColor(ObjectInput& in) {
  in.Whole();
  Color color;
  for (float* const part : {&color.red, &color.green, &color.blue}) {
    const double value = in.Number();
    if (!(value >= 0 && value <= 1)) throw ReadFailure{};
    *part = static_cast<float>(value);
  }
  in.Name();
  in.Byte();
  return color;
}

// Behind the body's own colour come its faces and theirs: a single one, or one for each face.
uint32_t ColorOfFaces(ObjectInput in, uint32_t body_color) try {
  for (int i = 0; i < 10; ++i) in.Whole();  // its layer, and how it is drawn
  in.List(&ObjectInput::Whole);
  std::vector<uint32_t> colors;
  for (const bool is_used : {false, true, false})
    if (auto list = in.List(&ObjectInput::Whole); is_used) colors = std::move(list);
  if (colors.empty()) colors = in.List(&ObjectInput::Whole);
  const bool is_single = !colors.empty() && std::ranges::count(colors, colors.front()) == std::ssize(colors);
  return is_single ? colors.front() : body_color;
} catch (const ReadFailure&) {
  return body_color;
}

}  // namespace

std::vector<Color> ReadPalette(std::string_view model) {
  constexpr std::string_view kList = "\x01\x80\xD9";
  constexpr size_t kCount = 217;
  for (size_t at = model.find(kList); at != model.npos; at = model.find(kList, at + 1)) try {
      std::vector<Color> palette;
      for (ObjectInput in(model, at + kList.size()); palette.size() < kCount;) palette.push_back(ReadColor(in));
      return palette;
    } catch (const ReadFailure&) {  // something else that looked like it
    }
  return {};
}

BodyColors::BodyColors(std::string_view model, std::string_view objects) {
  try {
    const std::vector<ObjectPlace> places = ObjectsIn(objects);
    for (size_t i = 0; i < places.size(); ++i) {
      const size_t end = i + 1 < places.size() ? places[i + 1].at : objects.size();
      objects_.emplace(places[i].number, objects.substr(places[i].at, end - places[i].at));
    }
    palette_ = ReadPalette(model);
  } catch (const ReadFailure&) {  // the bodies are worth having without colours too
  }
}

std::optional<Color> BodyColors::Of(uint32_t body) const try {
  // A part of the record that all bodies have alike; one byte of it and three behind it differ.
  constexpr std::string_view kStart = "\x80\x8B\x04"sv, kMiddle = "\x01\xC0"sv;
  const auto object = objects_.find(body);
  if (object == objects_.end()) return {};
  const std::string_view record = object->second;
  const size_t start = record.find(kStart), middle = start + kStart.size() + 1;
  if (start == record.npos || !record.substr(std::min(middle, record.size())).starts_with(kMiddle)) return {};
  ObjectInput in(record, middle + kMiddle.size() + 3);
  const uint32_t own = in.Whole(), color = ColorOfFaces(in, own);
  if (color < 1 || color > palette_.size()) return {};
  return palette_[color - 1];
} catch (const ReadFailure&) {
  return {};
}

}  // namespace kvn::kernel::nx
