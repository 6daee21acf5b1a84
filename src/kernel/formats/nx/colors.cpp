/*
 * Finds the colours that a model offers and looks them up by number. ReadPalette prefers a table
 * among the stored objects and otherwise searches the bytes of the model; either way only a full
 * set of 217 colours is accepted, and an empty list means that none was found.
 */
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
    // NaN fails too. The failure also tells ReadPalette that a match in the bytes was none.
    if (!(value >= 0 && value <= 1)) throw ReadFailure{};
    *part = static_cast<float>(value);
  }
  in.Name();
  in.Byte();
  return color;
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
  // Moves on by a single byte, as the real list may begin within a false match.
  for (size_t at = model.find(kList); at != model.npos; at = model.find(kList, at + 1)) try {
      std::vector<Color> palette;
      for (ObjectInput in(model, at + kList.size()); palette.size() < kCount;) palette.push_back(ReadColor(in));
      return palette;
    } catch (const ReadFailure&) {  // something else that looked like it
    }
  return {};
}

// Numbers past the end have no colour.
std::optional<Color> ColorAt(uint32_t number, const std::vector<Color>& palette) {
  return number < palette.size() ? std::optional(palette[number]) : std::nullopt;
}

}  // namespace kvn::kernel::nx
