#include "kernel/formats/shared/tolerance_frame.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>

#include "base/text.h"

namespace kvn::kernel {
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

// Lines as the places of their points in a grid of nine by nine; "o" is a circle with a middle and a radius, "n" the
// upper half of one.
constexpr std::pair<std::string_view, std::string_view> kStrokes[] = {{"⏤", "05 95"},
                                                                      {"⏥", "02 72 97 27 02"},
                                                                      {"○", "o554"},
                                                                      {"⌭", "o553,01 39,61 99"},
                                                                      {"⌒", "n534"},
                                                                      {"⌓", "n534 93"},
                                                                      {"∠", "91 01 88"},
                                                                      {"⟂", "01 91,51 59"},
                                                                      {"∥", "11 49,51 89"},
                                                                      {"⌖", "o553,05 95,50 59"},
                                                                      {"◎", "o554,o552"},
                                                                      {"⌯", "27 77,05 95,23 73"},
                                                                      {"↗", "11 88 58,88 85"},
                                                                      {"⌰", "01 41,01 57,27 57 54,41 97,67 97 94"},
                                                                      {"⌀", "o554,11 99"},
                                                                      {"□", "11 91 99 19 11"},
                                                                      {"Ⓜ", "o554,33 37 55 77 73"},
                                                                      {"Ⓛ", "o554,47 43 73"},
                                                                      {"Ⓢ", "o554,67 47 45 65 63 43"},
                                                                      {"Ⓟ", "o554,43 47 67 65 45"},
                                                                      {"⌴", "17 12 92 97"},
                                                                      {"⌵", "18 52 98"},
                                                                      {"↧", "28 88,58 51,34 51 74"}};

template <class T, size_t N>
const T* Find(const std::pair<std::string_view, T> (&words)[N], std::string_view text) {
  const auto* const found = std::ranges::find(words, text, &std::pair<std::string_view, T>::first);
  return found == std::end(words) ? nullptr : &found->second;
}

template <class T, size_t N>
std::string WordOf(const std::pair<std::string_view, T> (&words)[N], T value) {
  const auto* const found = std::ranges::find(words, value, &std::pair<std::string_view, T>::second);
  return found == std::end(words) ? "" : std::string(found->first);
}

void AddStroke(std::string_view stroke, std::vector<std::vector<Vec2>>& strokes) {
  constexpr double kGrid = 9;
  const auto digit = [&](size_t at) { return (stroke[at] - '0') / kGrid; };
  std::vector<Vec2>& line = strokes.emplace_back();
  size_t at = 0;
  if (stroke[0] == 'o' || stroke[0] == 'n') {
    constexpr int kPieces = 24;
    const int pieces = stroke[0] == 'o' ? kPieces : kPieces / 2;
    for (int i = 0; i <= pieces; ++i) {
      const double angle = 2 * std::numbers::pi * i / kPieces;
      line.push_back(Vec2{digit(1), digit(2)} + Vec2{std::cos(angle), std::sin(angle)} * digit(3));
    }
    at = 5;
  }
  for (; at + 1 < stroke.size(); at += 3) line.push_back({digit(at), digit(at + 1)});
}

// The length of the sign that the text begins with; 0 for none.
size_t SignLengthAt(std::string_view text) {
  for (const auto& [sign, strokes] : kStrokes)
    if (text.starts_with(sign)) return sign.size();
  return 0;
}

}  // namespace

std::string_view ToleranceSignAt(char letter) {
  constexpr std::string_view kSigns[] = {"∠", "⟂", "⏥", "⌓", "○", "∥", "⌭", "↗", "⌯", "⌖", "⌒", "Ⓛ", "Ⓜ",
                                         "⌀", "□", "Ⓟ", "℄", "◎", "Ⓢ", "⌰", "⏤", "⌴", "⌵", "↧", "⌲", "⌳"};
  return letter >= 'a' && letter <= 'z' ? kSigns[letter - 'a'] : std::string_view();
}

std::vector<std::vector<Vec2>> StrokesOf(std::string_view sign) {
  std::vector<std::vector<Vec2>> strokes;
  const std::string_view* const found = Find(kStrokes, sign);
  for (std::string_view rest = found ? *found : ""; !rest.empty();) {
    const std::string_view stroke = rest.substr(0, rest.find(','));
    AddStroke(stroke, strokes);
    rest.remove_prefix(std::min(stroke.size() + 1, rest.size()));
  }
  return strokes;
}

std::vector<std::string> SignsAndTextsIn(std::string_view cell) {
  std::vector<std::string> pieces;
  bool is_in_text = false;
  while (!cell.empty()) {
    const size_t length = SignLengthAt(cell);
    if (length || !is_in_text) pieces.emplace_back();
    is_in_text = !length;
    pieces.back() += cell.substr(0, std::max<size_t>(length, 1));
    cell.remove_prefix(std::max<size_t>(length, 1));
  }
  return pieces;
}

std::vector<std::string> FrameTexts(const std::vector<const DrawingRow*>& rows) {
  std::vector<std::string> texts;
  const auto add = [&](std::string text) {
    if (!text.empty()) texts.push_back(std::move(text));
  };
  for (const DrawingRow* row : rows) {
    const std::string characteristic = WordOf(kCharacteristics, row->characteristic);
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
      for (const RowDatum* next = datum->next.get(); next; next = next->next.get()) label += '-' + next->label;
      add(label), add(WordOf(kModifiers, datum->modifier));
    }
  }
  return texts;
}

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
    } else if (std::string_view("0123456789.,").find(text[0]) != std::string_view::npos) {  // ".01" in inches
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

}  // namespace kvn::kernel
