#include "kernel/formats/jt/tolerance_frame.h"

#include <algorithm>
#include <charconv>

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

template <class T, size_t N>
const T* Find(const std::pair<std::string_view, T> (&words)[N], std::string_view text) {
  const auto* const found = std::ranges::find(words, text, &std::pair<std::string_view, T>::first);
  return found == std::end(words) ? nullptr : &found->second;
}

}  // namespace

Ref<FeatureControlFrame> FrameOf(const std::vector<std::string>& texts) {
  auto frame = Make<FeatureControlFrame>();
  Ref<DrawingRow> row;
  RowDatum* datum = nullptr;  // the last, which modifiers behind it are for
  for (const std::string& text : texts) {
    if (const auto* const characteristic = Find(kCharacteristics, text)) {
      row = Make<DrawingRow>();
      row->characteristic = *characteristic;
      row->value = Make<ToleranceValue>();
      frame->rows.push_back(row);
      datum = nullptr;
      continue;
    }
    if (!row || text.empty()) continue;
    row->text += (row->text.empty() ? "" : " ") + text;
    if (const auto* const modifier = Find(kModifiers, text)) {
      (datum ? datum->modifier : row->value->modifier) = *modifier;
    } else if (text == "⌀") {
      row->value->zone_shape = ZoneShape::Diameter;
    } else if (text[0] >= '0' && text[0] <= '9') {
      std::string number = text;
      std::ranges::replace(number, ',', '.');
      double value = 0;
      const char* const end = number.data() + number.size();
      if (std::from_chars(number.data(), end, value).ptr == end) row->value->value = value;
      else row->value->value = text;
    } else {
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
