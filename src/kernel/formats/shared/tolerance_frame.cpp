/*
 * Translates tolerance frames between lists of signs and words and rows of data. FrameOf feeds the
 * texts one by one to a FrameReader, and SaidBy goes the other way with the same tables, so the
 * order in which one writes has to suit what the other expects. Writes joins both directions: it
 * reads a row's own text and compares the outcome with the row, and FrameTexts uses this to choose
 * between that text and a newly written one. Apart from that, signs can be had as strokes, and
 * LinkDatums leads the letters in finished frames to the datum markups that they name.
 */
#include "kernel/formats/shared/tolerance_frame.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <unordered_map>

#include "base/text.h"

namespace kvn::kernel {
namespace {

// Used both ways: WordOf writes these signs, and in FrameReader a text equal to one of them begins
// a new row.
constexpr std::pair<std::string_view, GeometricCharacteristic> kCharacteristics[] = {
    {"⏤", GeometricCharacteristic::Straightness},   {"⏥", GeometricCharacteristic::Flatness},
    {"○", GeometricCharacteristic::Circularity},    {"⌭", GeometricCharacteristic::Cylindricity},
    {"⌒", GeometricCharacteristic::LineProfile},    {"⌓", GeometricCharacteristic::SurfaceProfile},
    {"∠", GeometricCharacteristic::Angularity},     {"⟂", GeometricCharacteristic::Perpendicularity},
    {"∥", GeometricCharacteristic::Parallelism},    {"⌖", GeometricCharacteristic::Position},
    {"◎", GeometricCharacteristic::Concentricity},  {"⌯", GeometricCharacteristic::Symmetry},
    {"↗", GeometricCharacteristic::CircularRunout}, {"⌰", GeometricCharacteristic::TotalRunout}};

// None is absent on purpose of the lookup: WordOf then gives an empty text, which the writers
// leave out.
constexpr std::pair<std::string_view, ToleranceModifier> kModifiers[] = {
    {"Ⓜ", ToleranceModifier::MaximumMaterial},  {"Ⓛ", ToleranceModifier::LeastMaterial},
    {"Ⓢ", ToleranceModifier::RegardlessOfSize}, {"Ⓟ", ToleranceModifier::ProjectedZone},
    {"Ⓣ", ToleranceModifier::TangentPlane},     {"Ⓕ", ToleranceModifier::FreeState},
    {"<ST>", ToleranceModifier::Statistical}};
// Signs before numbers: the height of a projected zone, how much of a profile's zone lies outside.
constexpr std::string_view kProjected = "Ⓟ", kUnequal = "Ⓤ";
constexpr std::string_view kMost = "MAX";  // behind a limit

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
                                                                      {"Ⓣ", "o554,37 77,57 53"},
                                                                      {"Ⓕ", "o554,43 47 67,45 65"},
                                                                      {"Ⓤ", "o554,37 34 43 63 74 77"},
                                                                      {"Ⓔ", "o554,63 43 47 67,45 65"},
                                                                      {"⌴", "17 12 92 97"},
                                                                      {"⌵", "18 52 98"},
                                                                      {"↧", "28 88,58 51,34 51 74"}};

// Null when the text isn't in the table; otherwise a pointer into the table itself, which callers
// may keep as long as the table lives.
template <class T, size_t N>
const T* Find(const std::pair<std::string_view, T> (&words)[N], std::string_view text) {
  const auto* const found = std::ranges::find(words, text, &std::pair<std::string_view, T>::first);
  return found == std::end(words) ? nullptr : &found->second;
}

// Empty for values that the table doesn't have, so callers must check before they write the word.
template <class T, size_t N>
std::string WordOf(const std::pair<std::string_view, T> (&words)[N], T value) {
  const auto* const found = std::ranges::find(words, value, &std::pair<std::string_view, T>::second);
  return found == std::end(words) ? "" : std::string(found->first);
}

void AddStroke(std::string_view stroke, std::vector<std::vector<Vec2>>& strokes) {
  constexpr double kGrid = 9;
  // Digits are ninths: "05 95" runs from (0, 5/9) to (1, 5/9).
  const auto digit = [&](size_t at) { return (stroke[at] - '0') / kGrid; };
  std::vector<Vec2>& line = strokes.emplace_back();
  size_t at = 0;
  if (stroke[0] == 'o' || stroke[0] == 'n') {
    constexpr int kPieces = 24;
    const int pieces = stroke[0] == 'o' ? kPieces : kPieces / 2;
    // Both ends are included, so a circle has 25 points, the last back at the first, and a half
    // 13, from the right over the top to the left. For "n534" the middle is (5/9, 3/9) and the
    // radius 4/9, so it starts at (1, 3/9) and ends at (1/9, 3/9).
    for (int i = 0; i <= pieces; ++i) {
      const double angle = 2 * std::numbers::pi * i / kPieces;
      line.push_back(Vec2{digit(1), digit(2)} + Vec2{std::cos(angle), std::sin(angle)} * digit(3));
    }
    // Skips the letter, its three digits and the space. What follows continues the same line: "93"
    // in "n534 93" leads from the left end of the half circle back to (1, 3/9) and closes it.
    at = 5;
  }
  // Two digits and a space make three characters for each point. After a bare "o554" there is
  // nothing left and the loop doesn't run.
  for (; at + 1 < stroke.size(); at += 3) line.push_back({digit(at), digit(at + 1)});
}

// The length of the sign that the text begins with; 0 for none.
size_t SignLengthAt(std::string_view text) {
  // Only signs with strokes are known here, so "<ST>" counts as text. The length is in bytes, of
  // which "⌀" has three in UTF-8.
  for (const auto& [sign, strokes] : kStrokes)
    if (text.starts_with(sign)) return sign.size();
  return 0;
}

}  // namespace

std::string_view ToleranceSignAt(char letter) {
  // Indexed by the letter, so the order matters and there must be 26 of them: 'a' gives "∠" and
  // 'n' "⌀". Some, such as "℄", have no entry in kStrokes.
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
    // The last stroke has no comma behind it; without the limit one character too many would be
    // removed.
    rest.remove_prefix(std::min(stroke.size() + 1, rest.size()));
  }
  return strokes;
}

std::vector<std::string> SignsAndTextsIn(std::string_view cell) {
  std::vector<std::string> pieces;
  bool is_in_text = false;
  while (!cell.empty()) {
    const size_t length = SignLengthAt(cell);
    // A sign gets a piece of its own; other bytes share one until the next sign. In "⌀0.01Ⓜ" the
    // "0" opens the second piece, ".01" is added to it, and "Ⓜ" opens the third. Letters of
    // several bytes come together again in their piece, as the bytes are added one after the
    // other.
    if (length || !is_in_text) pieces.emplace_back();
    is_in_text = !length;
    pieces.back() += cell.substr(0, std::max<size_t>(length, 1));
    cell.remove_prefix(std::max<size_t>(length, 1));
  }
  return pieces;
}

namespace {

// --- to texts

std::string TextOf(const NumberOrText& value) {
  const auto* const number = std::get_if<double>(&value);
  return number ? NumberText(*number) : std::get<std::string>(value);
}

using Texts = std::vector<std::string>;

void AddValue(const ToleranceValue& value, Texts& texts) {
  const auto add = [&](std::string text) {
    if (!text.empty()) texts.push_back(std::move(text));
  };
  // A spherical zone is two texts, "S" and "⌀", since it passes the last branch too; FrameReader
  // joins them again.
  if (value.zone_shape == ZoneShape::Spherical) add("S");
  if (value.zone_shape == ZoneShape::Radius) add("R");
  else if (value.zone_shape != ZoneShape::None) add("⌀");
  std::string size = TextOf(value.value);
  // Stays in one text with the size, as in "0.1/25x25", because AddNumber of the reader takes it
  // apart from there.
  if (const TolerancePerUnit* const unit = value.per_unit.get()) {
    size += '/' + NumberText(unit->first_length);
    if (unit->second_length) size += 'x' + NumberText(*unit->second_length);
  }
  add(size);
  if (value.profile_tolerance) add(std::string(kUnequal)), add(TextOf(value.profile_tolerance->value));
  // A projected zone is held back here, so that its sign is written once and stands right before
  // the height: the reader knows that number only by the sign in front of it. With "Ⓜ" and a
  // height of 10 this gives "Ⓜ", "Ⓟ", "10".
  if (value.modifier != ToleranceModifier::ProjectedZone) add(WordOf(kModifiers, value.modifier));
  if (value.is_free_state) add(WordOf(kModifiers, ToleranceModifier::FreeState));
  if (value.is_statistical) add(WordOf(kModifiers, ToleranceModifier::Statistical));
  if (value.projected_zone || value.modifier == ToleranceModifier::ProjectedZone) add(std::string(kProjected));
  if (value.projected_zone) add(TextOf(value.projected_zone->length));
  // The number goes first, as the reader holds it back until "MAX" tells what it was.
  if (value.maximum_bonus) add(TextOf(value.maximum_bonus->value)), add(std::string(kMost));
}

// "A", or "A-B" for a common one; where that has modifiers between, "A", "Ⓜ", "-B".
void AddDatum(const RowDatum& first, Texts& texts) {
  for (const RowDatum* datum = &first; datum; datum = datum->next.get()) {
    // The last text is looked at only from the second datum on, when this loop has written at
    // least one. The first datum thus never joins what stood before it, such as the size.
    const bool goes_on = datum != &first && Find(kModifiers, texts.back()) == nullptr;
    if (!goes_on) texts.emplace_back();
    texts.back() += (datum != &first ? "-" : "") + datum->label;
    if (std::string modifier = WordOf(kModifiers, datum->modifier); !modifier.empty()) texts.push_back(modifier);
  }
}

Texts SaidBy(const DrawingRow& row) {
  Texts texts;
  const std::string characteristic = WordOf(kCharacteristics, row.characteristic);
  // Without a sign for the characteristic nothing is said at all, as a reader would have no place
  // to begin the row.
  if (characteristic.empty()) return texts;
  texts.push_back(characteristic);
  if (row.value) AddValue(*row.value, texts);
  for (const Ref<RowDatum>& datum : {row.primary, row.secondary, row.tertiary})
    if (datum) AddDatum(*datum, texts);
  return texts;
}

// With the first sign of the row before them.
Texts WordsOf(const std::string& text, const DrawingRow& row) {
  Texts words{WordOf(kCharacteristics, row.characteristic)};
  // Cut at single spaces, so "⌀ 0.50 A" gives "⌀", "0.50", "A". Two spaces in a row give an empty
  // word, which FrameReader passes over.
  for (std::string_view rest = text; !rest.empty();) {
    const size_t end = std::min(rest.find(' '), rest.size());
    words.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return words;
}

// --- from texts

std::optional<double> TakeNumber(std::string_view& text) {
  double number = 0;
  // The fixed format takes no exponent, and the point is the only decimal sign it knows. What
  // follows the number stays in the text: "0.1/25" gives 0.1 and leaves "/25". On failure the text
  // is left as it was.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed);
  if (error != std::errc()) return {};
  text.remove_prefix(static_cast<size_t>(end - text.data()));
  return number;
}

// Reads one text at a time and decides by what came before it in the row: whether the size is
// known, which datum was last, and the previous text. Texts must therefore come in the order of
// the frame, and those before the first characteristic are ignored. The frame may be taken once
// all are added.
class FrameReader {
 public:
  void Add(const std::string& text) {
    if (const auto* const characteristic = Find(kCharacteristics, text)) return Begin(*characteristic);
    if (!row_ || text.empty()) return;
    // The sign of the characteristic isn't part of this, as Begin returns before; WordsOf puts it
    // back in front when it reads such a text again.
    row_->text += (row_->text.empty() ? "" : " ") + text;
    const std::string before = std::exchange(last_, text);
    // The order of these cases decides what a text means. Signs of zones count only until the size
    // is read, so in "⌖", "⌀", "0.1", "R" the last is no radius but the primary datum. "MAX" needs
    // a number waiting in limit_, else it is taken as a datum as well. Signs that have strokes but
    // no meaning at this place are ignored, though they stay in the row's text.
    if (const auto* const modifier = Find(kModifiers, text)) Modify(*modifier);
    else if (std::string_view("0123456789.,").find(text[0]) != std::string_view::npos) AddNumber(text, before);
    else if (!has_value_ && SetZone(text, before)) return;
    else if (text == kMost && limit_) SetLimit(row_->value->maximum_bonus, *std::exchange(limit_, {}));
    else if (StrokesOf(text).empty() && text[0] != '<') AddDatum(text);  // "<MOD-X>" is a sign that nobody knows
  }

  Ref<FeatureControlFrame> frame = Make<FeatureControlFrame>();

 private:
  void Begin(GeometricCharacteristic characteristic) {
    row_ = Make<DrawingRow>();
    row_->characteristic = characteristic;
    // Made at once, so that the methods below can use the value without asking whether it is
    // there.
    row_->value = Make<ToleranceValue>();
    frame->rows.push_back(row_);
    // Nothing of the row before may reach into this one: a modifier would still go to its last
    // datum.
    datum_ = nullptr, has_value_ = false, limit_.reset(), last_.clear();
  }

  // Of the last datum, if there is one.
  void Modify(ToleranceModifier modifier) {
    // Free state and statistical have flags of their own and so can stand beside another modifier.
    // "Ⓟ" takes the place of the modifier only while that is free: in "Ⓜ", "Ⓟ", "10" the value
    // keeps "Ⓜ", and AddNumber learns of the zone from the sign before the 10.
    ToleranceValue& value = *row_->value;
    if (datum_) datum_->modifier = modifier;
    else if (modifier == ToleranceModifier::FreeState) value.is_free_state = true;
    else if (modifier == ToleranceModifier::Statistical) value.is_statistical = true;
    else if (modifier != ToleranceModifier::ProjectedZone || value.modifier == ToleranceModifier::None)
      value.modifier = modifier;
  }

  // False for other texts.
  bool SetZone(std::string_view text, std::string_view before) {
    ZoneShape& shape = row_->value->zone_shape;
    // An "S" alone changes nothing yet and only counts as understood; it is the "⌀" behind it that
    // looks back and makes the zone spherical.
    if (text == "⌀") shape = before == "S" ? ZoneShape::Spherical : ZoneShape::Diameter;
    else if (text == "R") shape = ZoneShape::Radius;
    else return text == "S";
    return true;
  }

  static void SetLimit(Ref<FrameValue>& limit, double value) {
    limit = Make<FrameValue>();
    limit->value = value;
  }

  // ".01" in inches, "0.1/25" within a length, "0.1/25x25" within an area.
  void AddNumber(const std::string& text, std::string_view before) {
    ToleranceValue& value = *row_->value;
    std::string plain = text;
    // "0,01" is read as 0.01. The view below points into this copy, which mustn't change from here
    // on.
    std::ranges::replace(plain, ',', '.');
    std::string_view rest = plain;
    const std::optional<double> number = TakeNumber(rest);
    // The first number of a row is its size. Later ones must be plain numbers and get their
    // meaning from the sign before them; without one they wait in limit_ for a "MAX", and are
    // dropped with the next row if none comes.
    if (std::exchange(has_value_, true)) {
      if (!number || !rest.empty()) return;
      if (before == kProjected) value.projected_zone = Make<ProjectedZone>(), value.projected_zone->length = *number;
      else if (before == kUnequal) SetLimit(value.profile_tolerance, *number);
      else limit_ = number;
      return;
    }
    // The text stands in until the whole of it is understood: "0.1/abc" stays as it is. For
    // "0.1/25x25" the steps below leave "/25x25", then "x25", then nothing, so the size becomes
    // 0.1 and the unit 25 by 25.
    value.value = text;
    if (number && rest.starts_with('/')) {
      rest.remove_prefix(1);
      auto unit = Make<TolerancePerUnit>();
      const std::optional<double> length = TakeNumber(rest);
      if (length && !rest.empty() && (rest[0] == 'x' || rest[0] == 'X')) {
        rest.remove_prefix(1);
        unit->second_length = TakeNumber(rest);
      }
      if (length && rest.empty()) unit->first_length = *length, value.per_unit = unit;
    }
    if (number && rest.empty()) value.value = *number;
  }

  // "A-B" is a common one, which "-C" adds to.
  void AddDatum(std::string_view text) {
    // The link that the next datum goes into: behind the last datum for "-C", else the first free
    // one of the three places. With all three taken it stays null and the text is dropped.
    Ref<RowDatum>* place = nullptr;
    if (text.starts_with('-') && datum_) place = &datum_->next, text.remove_prefix(1);
    for (Ref<RowDatum>* const next : {&row_->primary, &row_->secondary, &row_->tertiary})
      if (!place && !*next) place = next;
    while (place && !text.empty()) {
      // The search starts at 1, so each label has at least one character and the loop moves on.
      // "A-B" gives "A", then "B" in its next link; datum_ ends at "B", which gets a modifier that
      // follows.
      const size_t end = std::min(text.find('-', 1), text.size());
      *place = Make<RowDatum>();
      datum_ = place->get();
      datum_->label = text.substr(0, end);
      place = &datum_->next;
      text.remove_prefix(std::min(end + 1, text.size()));
    }
  }

  Ref<DrawingRow> row_;
  // Not owned; the row keeps the chain of datums alive.
  RowDatum* datum_ = nullptr;
  bool has_value_ = false;
  std::optional<double> limit_;  // a further number, until it is known what it limits
  // The text before the current one in this row; empty right behind the characteristic.
  std::string last_;
};

// One link serves all rows that name the datum.
Ref<MarkupLinkedItem> LinkFrom(GdtMarkup& gdt, DatumMarkup& datum) {
  const auto known = std::ranges::find(gdt.linked_items, static_cast<Object*>(&datum),
                                       [](const Ref<MarkupLinkedItem>& link) { return link->target(); });
  if (known != gdt.linked_items.end()) return *known;
  auto link = Make<MarkupLinkedItem>();
  link->tags = LinkDatumReference;
  // The link joins the markup's items only once it has a target. On failure the null goes back to
  // the caller and the datum stays without a link.
  if (!link->SetTarget(&datum)) return nullptr;
  gdt.linked_items.push_back(link);
  return link;
}

}  // namespace

bool SayAll(const std::vector<const DrawingRow*>& rows) {
  // These are the parts of a value for which AddValue writes no text. Rows without a value pass,
  // and so does an empty list.
  return std::ranges::none_of(rows, [](const DrawingRow* row) {
    const ToleranceValue* const value = row->value.get();
    return value && (value->additional || (value->per_unit && value->per_unit->refinement_zone) ||
                     (value->projected_zone && value->projected_zone->position));
  });
}

bool Writes(const std::string& text, const DrawingRow& row) {
  const Ref<FeatureControlFrame> frame = text.empty() ? nullptr : FrameOf(WordsOf(text, row));
  // Compares what both rows say and not how it is spelt, so "0.50" fits a value of 0.5. A text
  // with a second characteristic in it makes two rows and is refused.
  return frame && frame->rows.size() == 1 && SaidBy(*frame->rows[0]->Semantic()) == SaidBy(row);
}

std::vector<std::string> FrameTexts(const std::vector<const DrawingRow*>& rows) {
  std::vector<std::string> texts;
  // The row's own text goes first because it keeps its spelling, such as "0.50"; once it no longer
  // agrees with the data, the data are written anew.
  for (const DrawingRow* const row : rows)
    for (std::string& text : Writes(row->text, *row) ? WordsOf(row->text, *row) : SaidBy(*row))
      texts.push_back(std::move(text));
  return texts;
}

Ref<FeatureControlFrame> FrameOf(const std::vector<std::string>& texts) {
  FrameReader reader;
  for (const std::string& text : texts) reader.Add(text);
  // Null and not an empty frame, so callers need only one check.
  return reader.frame->rows.empty() ? nullptr : reader.frame;
}

void LinkDatums(const std::vector<Ref<AnnotationEntity>>& annotations) {
  // The keys are views of the texts in the markups, so these mustn't change or go away before the
  // end.
  std::unordered_map<std::string_view, DatumMarkup*> datums;
  std::vector<GdtMarkup*> frames;
  // Collects from nested sets as well; the lambda gets itself as an argument to be able to call
  // itself. All datums have to be known before linking starts, since a frame may stand before the
  // datum that it names.
  const auto collect = [&](const auto& self, const std::vector<Ref<AnnotationEntity>>& entities) -> void {
    for (const Ref<AnnotationEntity>& entity : entities) {
      if (const auto* const set = As<AnnotationSet>(entity.get())) self(self, set->annotations());
      const auto* const item = As<AnnotationItem>(entity.get());
      if (!item) continue;
      if (auto* const gdt = As<GdtMarkup>(item->markup.get())) frames.push_back(gdt);
      auto* const datum = As<DatumMarkup>(item->markup.get());
      // Where several datums have the same letter, the first one stays.
      if (datum && !datum->is_target()) datums.try_emplace(datum->upper_text, datum);
    }
  };
  collect(collect, annotations);
  for (GdtMarkup* const gdt : frames)
    for (const auto& tolerance : gdt->tolerances) {
      const auto* const frame = As<FeatureControlFrame>(tolerance.get());
      // Tolerances that are no such frames skip the loop. In each row the chains are followed to
      // their ends, so both letters of "A-B" get a link, and links that exist already are kept.
      for (size_t i = 0; frame && i < frame->rows.size(); ++i)
        if (const auto* const row = As<DrawingRow>(frame->rows[i].get()))
          for (const Ref<RowDatum>& first : {row->primary, row->secondary, row->tertiary})
            for (RowDatum* datum = first.get(); datum; datum = datum->next.get())
              if (const auto known = datums.find(datum->label); known != datums.end() && !datum->linked_item)
                datum->linked_item = LinkFrom(*gdt, *known->second);
    }
}

}  // namespace kvn::kernel
