/*
 * Turns a markup into a flat list of keys and texts, and such a list back into a markup. For
 * nearly all kinds one Members function names the keys and serves both ways: with Output it writes
 * the members, with Input it fills them, so the two cannot drift apart. MeaningOf ends its list
 * with the kind, and this entry does two jobs: MarkupFrom makes the right object from it, and
 * BesideMeaning takes it as the border to properties that are not ours. Lengths are multiplied
 * when written and read as they stand.
 */
#include "kernel/formats/jt/meaning.h"

#include <charconv>

#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/symbols.h"

namespace kvn::kernel::jt {
namespace {

// Tells that the properties before it are ours, and which kind of markup they make.
constexpr std::string_view kKind = "markupKind";

// KeyOf("Text", 1) gives Text[1], and TextKey(1, 0) gives Text[1].Item[0].string.
std::string KeyOf(std::string_view list, size_t number) {
  return std::string(list) + '[' + std::to_string(number) + ']';
}
// Under which the programs of others look for texts.
std::string TextKey(size_t list, size_t item) { return KeyOf("Text", list) + '.' + KeyOf("Item", item) + ".string"; }

// Output and Input are led through the members of a markup by one list: see Members.
class Output {
 public:
  static constexpr bool kReads = false;

  Output(PmiProperties& properties, double factor) : properties_(properties), factor_(factor) {}

  void Add(std::string_view key, std::string text) { properties_.push_back({std::string(key), std::move(text)}); }

  void operator()(std::string_view key, const std::string& text) {
    // Empty texts and, below, zero values are left out; Input leaves a member alone when its key
    // is missing, so it keeps what a new object has.
    if (!text.empty()) Add(key, text);
  }
  template <class T>
  requires std::is_arithmetic_v<T> || std::is_enum_v<T>
  void operator()(std::string_view key, T value) {
    if (value != T()) Add(key, NumberText(static_cast<double>(value)));
  }
  void Length(std::string_view key, double value) { (*this)(key, value * factor_); }
  void Texts(size_t list, const std::vector<std::string>& texts) {
    // Empty texts are written too, unlike single ones: Input stops at the first number that is
    // missing, so a gap would cut off the rest of the list.
    for (size_t i = 0; i < texts.size(); ++i) Add(TextKey(list, i), texts[i]);
  }
  // What may be missing has a property that is always there.
  template <class T>
  bool Has(std::string_view key, const T& part) {
    // Needed because a part whose members are all zero or empty would otherwise leave no trace.
    if (part) Add(key, "1");
    return bool(part);
  }

 private:
  PmiProperties& properties_;
  const double factor_;
};

class Input {
 public:
  static constexpr bool kReads = true;

  explicit Input(const PmiProperties& properties) : properties_(properties) {}

  void operator()(std::string_view key, std::string& text) {
    if (const std::string* const found = Find(properties_, key)) text = *found;
  }
  template <class T>
  requires std::is_arithmetic_v<T> || std::is_enum_v<T>
  void operator()(std::string_view key, T& value) {
    const std::string* const text = Find(properties_, key);
    // Flags, enumerations and whole numbers are all read as unsigned. A text that does not parse
    // leaves the value as it was.
    std::conditional_t<std::is_floating_point_v<T>, double, uint32_t> number = 0;
    if (text && std::from_chars(text->data(), text->data() + text->size(), number).ec == std::errc())
      value = static_cast<T>(number);
  }
  void Length(std::string_view key, double& value) { (*this)(key, value); }
  // They follow each other.
  void Texts(size_t list, std::vector<std::string>& texts) {
    // The list must be empty at the start, since its size tells which number is due next. Items 0
    // and 1 in a row followed by another key give two texts, even if item 2 stands further on.
    auto text = std::ranges::find(properties_, TextKey(list, 0), &PmiProperties::value_type::first);
    for (; text != properties_.end() && text->first == TextKey(list, texts.size()); ++text)
      texts.push_back(text->second);
  }
  template <class T>
  bool Has(std::string_view key, Ref<T>& part) {
    // Makes an empty part, which the caller then fills member by member.
    if (Find(properties_, key)) part = Make<T>();
    return bool(part);
  }
  bool Has(std::string_view key, std::optional<double>& part) {
    if (Find(properties_, key)) part = 0;
    return part.has_value();
  }

 private:
  const PmiProperties& properties_;
};

template <class Io, class T, size_t N>
void Each(Io& io, const std::string& key, std::array<T, N>& values) {
  // Each value is looked up by its own key, so empty ones may be missing in between without harm
  // to those after them.
  for (size_t i = 0; i < N; ++i) io(KeyOf(key, i), values[i]);
}

template <class Io>
void Point(Io& io, const std::string& key, Vec3& point) {
  // A point at 0, 5, 0 leaves just the y key, as zeros are not written.
  io.Length(key + ".x", point.x), io.Length(key + ".y", point.y), io.Length(key + ".z", point.z);
}

// --- members

template <class Io>
void Members(Io& io, TextMarkup& text) {
  io.Texts(0, text.texts), io.Texts(1, text.more_texts);
  io("frame", text.frame), io("alignment", text.alignment);
  io.Length("textValue", text.value);
}

template <class Io>
void Members(Io& io, RichTextMarkup& text) {
  io("richText", text.rtf);
  io.Texts(0, text.texts);
  io("frame", text.frame), io("alignment", text.alignment);
}

template <class Io>
void ValueMembers(Io& io, const std::string& which, Ref<DimensionValue>& part, bool is_angle) {
  // When reading, Has is also what makes the part, so it must run before the part is used.
  if (!io.Has(which, part)) return;
  DimensionValue& value = *part;
  const auto size = [&](const char* key, double& number) {
    // Angles do not change with the unit of length, so they go past the factor.
    if (is_angle) io(which + key, number);
    else io.Length(which + key, number);
  };
  size(".value", value.value), size(".upperTolerance", value.upper_tolerance);
  size(".lowerTolerance", value.lower_tolerance);
  // Has puts a 0 into the optional when reading, so that there is a number to refer to.
  if (io.Has(which + ".hasOther", value.second_value)) size(".other", *value.second_value);
  Each(io, which + ".text", value.texts);
  if (io.Has(which + ".format", value.format))
    io(which + ".kindOfValue", value.format->kind_of_value), io(which + ".unit", value.format->unit);
}

template <class Io>
void Members(Io& io, DimensionMarkup& dimension) {
  // The type goes first, because it decides whether the values after it are angles or lengths.
  io("dimensionType", dimension.dimension_type);
  // A number from a file may lie past the last known type; it then counts as type zero.
  if (dimension.dimension_type > DimensionType::Slope) dimension.dimension_type = {};
  const bool is_angle = dimension.dimension_type == DimensionType::Angle;
  if (is_angle) io("value", dimension.value);
  else io.Length("value", dimension.value);
  ValueMembers(io, "firstValue", dimension.first_value, is_angle);
  ValueMembers(io, "secondValue", dimension.second_value, is_angle);
  io("dimensionSymbol", dimension.symbol), io("additionalSymbol", dimension.additional_symbol);
  io("prefix", dimension.prefix), io("suffix", dimension.suffix);
}

template <class Io>
void Members(Io& io, DatumMarkup& datum) {
  // The datum gives these through functions, so copies are led through io, and when reading
  // MakeTarget passes them on.
  bool is_target = datum.is_target(), has_diameter = datum.has_diameter();
  io("isTarget", is_target), io("hasDiameter", has_diameter);
  if (Io::kReads && is_target) datum.MakeTarget(has_diameter);
  io(TextKey(0, 0), datum.upper_text), io(TextKey(0, 1), datum.lower_text);
  io("isIndividual", datum.is_individual);
  Each(io, "moreText", datum.more_texts);
}

void Members(Output& io, GdtMarkup& gdt) {
  for (size_t i = 0; i < gdt.tolerances.size(); ++i) {
    const std::vector<const DrawingRow*> rows = RowsOf(*gdt.tolerances[i]);
    io.Texts(i, FrameTexts(rows));
    // Remembers whether a row had a text of its own, which the list of texts alone does not tell
    // the reader.
    io(KeyOf("hasRowTexts", i), std::ranges::any_of(rows, [](const DrawingRow* row) { return !row->text.empty(); }));
  }
  Each(io, "moreText", gdt.texts);
}
// Each list of texts is one frame, and the count of frames so far is the number of the next list.
// Reading ends at the first list that FrameOf makes nothing of.
void Members(Input& io, GdtMarkup& gdt) {
  constexpr size_t kMost = 100;  // in one annotation, whatever a damaged file says
  while (gdt.tolerances.size() < kMost) {
    std::vector<std::string> texts;
    io.Texts(gdt.tolerances.size(), texts);
    const Ref<FeatureControlFrame> frame = FrameOf(texts);
    if (!frame) break;
    bool has_texts = false;
    io(KeyOf("hasRowTexts", gdt.tolerances.size()), has_texts);
    // Without the flag, texts that FrameOf gave the rows are emptied again, so that writing and
    // reading add none.
    if (!has_texts)
      for (const auto& row : frame->rows) As<DrawingRow>(row.get())->text.clear();
    gdt.tolerances.push_back(frame);
  }
  Each(io, "moreText", gdt.texts);
}

template <class Io>
void Members(Io& io, RoughnessMarkup& roughness) {
  io("roughnessType", roughness.roughness_type);
  Each(io, "code", roughness.codes), Each(io, "moreText", roughness.texts);
}

template <class Io>
void Members(Io& io, BalloonMarkup& balloon) {
  Each(io, "moreText", balloon.texts);
  io.Texts(0, balloon.more_texts);
  io("code", balloon.code), io("size", balloon.value);
}

template <class Io>
void Members(Io& io, LineWeldingMarkup& weld) {
  io("code", weld.code);
  Each(io, "upperCode", weld.codes1), Each(io, "lowerCode", weld.codes2);
  Each(io, "upperText", weld.texts1), Each(io, "lowerText", weld.texts2);
  io.Texts(0, weld.text_list1), io.Texts(1, weld.text_list2);
}

template <class Io>
void Members(Io& io, SpotWeldingMarkup& weld) {
  Each(io, "code", weld.codes), Each(io, "moreText", weld.texts);
  io.Texts(0, weld.more_texts);
}

template <class Io>
void Members(Io& io, MeasurementPointMarkup& point) {
  io(TextKey(0, 0), point.text);
  io("code", point.code);
}

template <class Io>
void Members(Io& io, LocatorMarkup& locator) {
  Each(io, "code", locator.codes), Each(io, "moreText", locator.texts);
}

template <class Io>
void Members(Io& io, CoordinateMarkup& coordinate) {
  Point(io, "coordinate", coordinate.coordinate);
  io("is3D", coordinate.is_3d);
}

// The kinds that have members to write. A new one needs a Members function and a place in
// AllKinds; without the place it is read back as a plain markup.
template <class... Markups>
struct Kinds {
  static Ref<Markup> Make(std::string_view name) {
    Ref<Markup> markup;
    (void)((name == InfoOf(Markups::kKind).name && (markup = kernel::Make<Markups>(), true)) || ...);
    // A name that no kind has gives a plain markup, so the result is never null.
    return markup ? markup : kernel::Make<Markup>();
  }
  template <class Io>
  static void Visit(Io& io, Markup& markup) {
    (void)((Is<Markups>(&markup) && (Members(io, *As<Markups>(&markup)), true)) || ...);
  }
};
using AllKinds =
    Kinds<TextMarkup, RichTextMarkup, DimensionMarkup, DatumMarkup, GdtMarkup, RoughnessMarkup, BalloonMarkup,
          LineWeldingMarkup, SpotWeldingMarkup, MeasurementPointMarkup, LocatorMarkup, CoordinateMarkup>;

}  // namespace

PmiProperties MeaningOf(const Markup& markup, double factor) {
  PmiProperties properties;
  Output output(properties, factor);
  output("markupType", markup.type()), output("markupSubtype", markup.subtype());
  if (const auto* const position = As<MarkupPosition3D>(markup.position.get())) {
    Vec3 point = position->point;
    // Says that there is a position even at 0, 0, 0, where no coordinate is written.
    output.Add("hasPosition", "1"), Point(output, "position", point);
  }
  AllKinds::Visit(output, const_cast<Markup&>(markup));  // which only Input changes
  // Must stay the last entry, since BesideMeaning takes all that follows it for the properties of
  // others.
  output.Add(kKind, InfoOf(markup.kind()).name);
  return properties;
}

Ref<Markup> MarkupFrom(const PmiProperties& properties) {
  const std::string* const kind = Find(properties, kKind);
  // Without this key the properties do not come from MeaningOf, and there is nothing to make.
  if (!kind) return nullptr;
  const Ref<Markup> markup = AllKinds::Make(*kind);
  Input input(properties);
  // Type and subtype are read for plain markups alone, which includes those whose kind was not
  // known.
  if (markup->kind() == Kind::Markup) {
    MarkupType type = {};
    uint32_t subtype = 0;
    input("markupType", type), input("markupSubtype", subtype);
    markup->SetType(type, subtype);
  }
  if (Find(properties, "hasPosition")) {
    auto position = Make<MarkupPosition3D>();
    Point(input, "position", position->point);
    markup->position = position;
  }
  AllKinds::Visit(input, *markup);
  return markup;
}

std::span<const PmiProperties::value_type> BesideMeaning(const PmiProperties& properties) {
  const auto kind = std::ranges::find(properties, kKind, &PmiProperties::value_type::first);
  // With ten properties and the kind in the eighth, the last two come back; without a kind, all
  // ten do. The span points into the list it was given, which must outlive it.
  return {kind == properties.end() ? properties.begin() : std::next(kind), properties.end()};
}

// Goes by the form of the keys alone, so it also finds texts in properties without our kind. They
// come in the order of the list, without the empty ones.
std::vector<std::string> StatedTexts(const PmiProperties& properties) {
  std::vector<std::string> texts;
  for (const auto& [key, value] : properties)
    if (key.starts_with("Text[") && key.ends_with("].string") && !value.empty()) texts.push_back(value);
  return texts;
}

}  // namespace kvn::kernel::jt
