#include "kernel/formats/jt/meaning.h"

#include <charconv>

#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/symbols.h"

namespace kvn::kernel::jt {
namespace {

constexpr std::string_view kUpper = "upperTolerance", kLower = "lowerTolerance", kType = "dimensionType",
                           kSymbol = "dimensionSymbol", kPrefix = "prefix", kSuffix = "suffix";

template <class Texts>
void Append(const Texts& from, std::vector<std::string>& to) {
  for (const std::string& text : from)
    if (!text.empty()) to.push_back(text);
}

std::vector<std::string> TextsOf(const Markup& markup) {
  std::vector<std::string> texts;
  if (const auto* const text = As<TextMarkup>(&markup)) Append(text->texts, texts);
  if (const auto* const text = As<RichTextMarkup>(&markup)) Append(text->texts, texts);
  if (const auto* const datum = As<DatumMarkup>(&markup))
    Append(std::array{datum->upper_text, datum->lower_text}, texts);
  if (const auto* const gdt = As<GdtMarkup>(&markup)) {
    texts = FrameTexts(gdt->Rows());
    if (texts.empty()) Append(gdt->texts, texts);
  }
  if (const auto* const roughness = As<RoughnessMarkup>(&markup)) Append(roughness->texts, texts);
  if (const auto* const locator = As<LocatorMarkup>(&markup)) Append(locator->texts, texts);
  if (const auto* const point = As<MeasurementPointMarkup>(&markup)) Append(std::array{point->text}, texts);
  if (const auto* const weld = As<LineWeldingMarkup>(&markup)) Append(weld->text_list1, texts);
  if (const auto* const weld = As<SpotWeldingMarkup>(&markup)) Append(weld->more_texts, texts);
  return texts;
}

template <class T>
void Read(const PmiProperties& properties, std::string_view key, T& value) {
  const std::string* const text = Find(properties, key);
  if (!text) return;
  if constexpr (std::is_same_v<T, std::string>) value = *text;
  else std::from_chars(text->data(), text->data() + text->size(), value);
}

}  // namespace

PmiProperties MeaningOf(const Markup& markup) {
  PmiProperties properties;
  const std::vector<std::string> texts = TextsOf(markup);
  for (size_t i = 0; i < texts.size(); ++i)
    properties.push_back({"Text[0].Item[" + std::to_string(i) + "].string", texts[i]});
  const auto* const dimension = As<DimensionMarkup>(&markup);
  if (!dimension) return properties;
  const auto add = [&](std::string_view key, std::string text) { properties.push_back({std::string(key), text}); };
  const DimensionValue* const value = dimension->first_value.get();
  add(kStatedValue, value || dimension->value != 0 ? NumberText(value ? value->value : dimension->value) : "");
  if (value && (value->upper_tolerance != 0 || value->lower_tolerance != 0))
    add(kUpper, NumberText(value->upper_tolerance)), add(kLower, NumberText(value->lower_tolerance));
  add(kType, std::to_string(static_cast<uint32_t>(dimension->dimension_type)));
  if (dimension->symbol) add(kSymbol, std::to_string(dimension->symbol));
  add(kPrefix, dimension->prefix), add(kSuffix, dimension->suffix);
  return properties;
}

std::vector<std::string> StatedTexts(const PmiProperties& properties) {
  std::vector<std::string> texts;
  for (const auto& [key, value] : properties)
    if (key.starts_with("Text[") && key.ends_with("].string") && !value.empty()) texts.push_back(value);
  return texts;
}

void AddMeaning(const PmiProperties& properties, Markup& markup) {
  auto* const dimension = As<DimensionMarkup>(&markup);
  if (!dimension) return;
  if (DimensionValue* const value = dimension->first_value.get())
    Read(properties, kUpper, value->upper_tolerance), Read(properties, kLower, value->lower_tolerance);
  uint32_t type = kNoIndex;
  Read(properties, kType, type);
  if (type > static_cast<uint32_t>(DimensionType::Slope)) return;
  dimension->dimension_type = static_cast<DimensionType>(type);
  dimension->symbol = 0;
  Read(properties, kSymbol, dimension->symbol);
  Read(properties, kPrefix, dimension->prefix), Read(properties, kSuffix, dimension->suffix);
}

}  // namespace kvn::kernel::jt
