/*
 * Translates between tolerance frames as data and the row of short texts that shows them.
 * FrameTexts writes a characteristic, its value and then its datums, with modifiers right behind
 * what they belong to. FrameOf depends on that order: a characteristic opens a row, and each
 * further text is assigned by what has come before it. Both directions use the same two tables.
 */
#include "kernel/formats/jt/tolerance_frame.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"

namespace kvn::kernel::jt {
namespace {

constexpr std::pair<std::string_view, GeometricCharacteristic> kCharacteristics[] = {
    {"⏤", GeometricCharacteristic::Straightness},   {"⏥", GeometricCharacteristic::Flatness},
    {"○", GeometricCharacteristic::Circularity},    {"⌭", GeometricCharacteristic::Cylindricity},
    {"⌒", GeometricCharacteristic::LineProfile},    {"⌓", GeometricCharacteristic::SurfaceProfile},
    {"∠", GeometricCharacteristic::Angularity},     {"⟂", GeometricCharacteristic::Perpendicularity},
    {"∥", GeometricCharacteristic::Parallelism},    {"⌖", GeometricCharacteristic::Position},
    {"◎", GeometricCharacteristic::Concentricity},  {"⌯", GeometricCharacteristic::Symmetry},
    {"↗", GeometricCharacteristic::CircularRunout}, {"⌰", GeometricCharacteristic::TotalRunout}};

constexpr std::pair<std::string_view, ToleranceModifier> kModifiers[] = {{"Ⓜ", ToleranceModifier::MaximumMaterial},
                                                                         {"Ⓛ", ToleranceModifier::LeastMaterial},
                                                                         {"Ⓢ", ToleranceModifier::RegardlessOfSize},
                                                                         {"Ⓟ", ToleranceModifier::ProjectedZone}};

// Compares whole texts, as the signs are several bytes long. The result points into the table and
// is null for unknown words.
template <class T, size_t N>
const T* Find(const std::pair<std::string_view, T> (&words)[N], std::string_view text) {
  const auto* const found = std::ranges::find(words, text, &std::pair<std::string_view, T>::first);
  return found == std::end(words) ? nullptr : &found->second;
}

// The way back through the same table; a value that isn't in it gives an empty text, which
// FrameTexts leaves out.
template <class T, size_t N>
std::string WordOf(const std::pair<std::string_view, T> (&words)[N], T value) {
  const auto* const found = std::ranges::find(words, value, &std::pair<std::string_view, T>::second);
  return found == std::end(words) ? "" : std::string(found->first);
}

}  // namespace

std::vector<std::string> FrameTexts(const std::vector<const DrawingRow*>& rows) {
  std::vector<std::string> texts;
  const auto add = [&](std::string text) {
    if (!text.empty()) texts.push_back(std::move(text));
  };
  for (const DrawingRow* row : rows) {
    const std::string characteristic = WordOf(kCharacteristics, row->characteristic);
    // A row whose characteristic has no sign is left out with its value and datums.
    if (characteristic.empty()) continue;
    add(characteristic);
    if (const ToleranceValue* const value = row->value.get()) {
      if (value->zone_shape == ZoneShape::Diameter) add("⌀");
      const auto* const number = std::get_if<double>(&value->value);
      add(number ? NumberText(*number) : std::get<std::string>(value->value));
      add(WordOf(kModifiers, value->modifier));
    }
    for (const Ref<RowDatum>& datum : {row->primary, row->secondary, row->tertiary}) {
      if (!datum) continue;
      std::string label = datum->label;
      // Datums that are chained form one text such as "A-B". FrameOf keeps such a text as the
      // label of a single datum.
      for (const RowDatum* next = datum->next.get(); next; next = next->next.get()) label += '-' + next->label;
      add(label), add(WordOf(kModifiers, datum->modifier));
    }
  }
  return texts;
}

// For "⌖", "⌀", "0,01", "Ⓜ", "A" this gives one row: a position with a diameter zone, the value
// 0.01 with maximum material, and the primary datum A.
Ref<FeatureControlFrame> FrameOf(const std::vector<std::string>& texts) {
  auto frame = Make<FeatureControlFrame>();
  Ref<DrawingRow> row;
  RowDatum* datum = nullptr;  // the last, which modifiers behind it are for
  for (const std::string& text : texts) {
    if (const auto* const characteristic = Find(kCharacteristics, text)) {
      row = Make<DrawingRow>();
      row->characteristic = *characteristic;
      row->value = Make<ToleranceValue>();
      // The row joins the frame while still empty, and the texts that follow fill it through the
      // shared reference.
      frame->rows.push_back(row);
      // Modifiers ahead of the first datum in the new row belong to its value again.
      datum = nullptr;
      continue;
    }
    // Texts in front of the first characteristic have no row to go to and are dropped.
    if (!row || text.empty()) continue;
    row->text += (row->text.empty() ? "" : " ") + text;
    if (const auto* const modifier = Find(kModifiers, text)) {
      (datum ? datum->modifier : row->value->modifier) = *modifier;
    } else if (text == "⌀") {
      row->value->zone_shape = ZoneShape::Diameter;
    } else if (text[0] >= '0' && text[0] <= '9') {
      std::string number = text;
      // from_chars reads a point and no comma, whatever the locale.
      std::ranges::replace(number, ',', '.');
      double value = 0;
      const char* const end = number.data() + number.size();
      // It counts as a number only if it is read to the end: "0,01" becomes 0.01, while "0,2/100"
      // stops at the slash and is kept as text.
      if (std::from_chars(number.data(), end, value).ptr == end) row->value->value = value;
      else row->value->value = text;
    } else {
      // Takes the first free place of the three. A fourth label stays in the row's text only, and
      // datum still points to the third.
      for (Ref<RowDatum>* const place : {&row->primary, &row->secondary, &row->tertiary}) {
        if (*place) continue;
        *place = Make<RowDatum>();
        datum = place->get();
        datum->label = text;
        break;
      }
    }
  }
  return frame->rows.empty() ? nullptr : frame;
}

}  // namespace kvn::kernel::jt
