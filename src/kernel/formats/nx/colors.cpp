#include "kernel/formats/nx/colors.h"

#include <algorithm>

#include "kernel/formats/nx/objects.h"
#include "kernel/formats/nx/records.h"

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

std::vector<Color> ReadPalette(std::string_view model, const ObjectStore* objects) {
  constexpr size_t kCount = 217;
  for (size_t i = 0; objects && i < objects->objects().size(); ++i) try {
      if (objects->objects()[i].kind != "COLOR_table") continue;
      StoredInput in(*objects, i);
      if (Record record = ReadRecord(in); record.colors.size() == kCount) return std::move(record.colors);
    } catch (const ReadFailure&) {  // older models have it in the same way, newer ones elsewhere too
    }
  constexpr std::string_view kList = "\x01\x80\xD9";
  for (size_t at = model.find(kList); at != model.npos; at = model.find(kList, at + 1)) try {
      std::vector<Color> palette;
      for (ObjectInput in(model, at + kList.size()); palette.size() < kCount;) palette.push_back(ReadColor(in));
      return palette;
    } catch (const ReadFailure&) {  // something else that looked like it
    }
  return {};
}

std::optional<Color> ColorAt(uint32_t number, const std::vector<Color>& palette) {
  return number < palette.size() ? std::optional(palette[number]) : std::nullopt;
}

BodyColors::BodyColors(const std::vector<Color>& palette, std::string_view objects) : palette_(palette) {
  try {
    const std::vector<ObjectPlace> places = ObjectsIn(objects);
    for (size_t i = 0; i < places.size(); ++i) {
      const size_t end = i + 1 < places.size() ? places[i + 1].at : objects.size();
      objects_.emplace(places[i].number, objects.substr(places[i].at, end - places[i].at));
    }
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
  return ColorAt(color - 1, palette_);
} catch (const ReadFailure&) {
  return {};
}

}  // namespace kvn::kernel::nx
