/*
 * Redraws a markup with the colours, fonts, digits and unit that a host asks for. Rebuild first
 * sets colours and fonts in place, then a Redrawer takes the drawing apart into items, rewrites
 * the texts, makes room for their new widths and draws it again. Where a drawing has no texts,
 * SayingsOf supplies what its lines may say, so that letters can be read from them. UpdateMeaning
 * runs last and only after a successful redraw, with the statements gathered before the texts
 * changed. CanChangeUnit does just the reading and tries whether the numbers are known.
 */
#include "kernel/markup/rebuild.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "kernel/fonts/font_manager.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/letters.h"
#include "kernel/markup/numbers.h"
#include "kernel/markup/text.h"
#include "kernel/markup/text_room.h"

namespace kvn::kernel {
namespace {

// --- what the letters of a drawing may say

// With as many digits as it takes, or some more.
void AddForms(double value, std::vector<std::string>& forms) {
  // 12.5 is exact with one digit, so it gives forms with one to four. A third isn't exact within
  // five digits, so it gives forms with one to eight.
  constexpr int kMostDigits = 5, kMoreDigits = 3;
  const auto is_exact = [&](int digits) {
    const double scaled = value * std::pow(10, digits);
    return std::abs(scaled - std::round(scaled)) < 1e-5;
  };
  int digits = 0;
  while (digits < kMostDigits && !is_exact(digits)) ++digits;
  const int first = is_exact(digits) ? digits : 1;  // of what is another unit's, it shows some
  for (int i = first; i <= digits + kMoreDigits; ++i) {
    const std::string text = NumberText(value, i);
    forms.push_back(text);
    // A drawing may leave out the zero, so 0.5 is also looked for as .5.
    if (text.starts_with("0.")) forms.push_back(text.substr(1));
  }
}

std::vector<std::string> FormsOf(const Statement& statement) {
  std::vector<std::string> forms;
  for (const StatedNumber& number : statement.numbers) AddForms(number.value, forms);
  return forms;
}

// A row of a frame from left to right: "2.5 0.5 A B-C".
Saying SayingOf(const DrawingRow& row) {
  std::string labels;
  for (const auto& reference : {row.primary, row.secondary, row.tertiary})
    for (const RowDatum* datum = reference.get(); datum; datum = datum->next.get())
      labels += (datum == reference.get() ? " " : "-") + datum->label;
  // The forms multiply with each statement. If each has eight, the needed one gives 8, an optional
  // one makes 72 of them and the next 648; another would need 5184, so it and those after it are
  // left out.
  constexpr size_t kMostForms = 1000;
  // Begins with one empty form, because longer ones are made by appending to those already there.
  Saying saying{{""}, true};
  for (const Statement& statement : StatementsOf(row)) {
    const std::vector<std::string> own = FormsOf(statement);
    if (saying.forms.size() * own.size() > kMostForms) break;
    std::vector<std::string> longer;
    for (const std::string& before : saying.forms)
      for (const std::string& form : own) longer.push_back(before + ' ' + form);
    // Some of what belongs to a tolerance is told elsewhere.
    if (!statement.is_needed) longer.insert(longer.end(), saying.forms.begin(), saying.forms.end());
    saying.forms = std::move(longer);
  }
  for (std::string& form : saying.forms) form += labels;
  return saying;
}

std::vector<Saying> SayingsOf(const Markup& markup) {
  std::vector<Saying> sayings;
  if (const auto* gdt = As<GdtMarkup>(&markup)) {
    // A row is read as a whole, so its statements don't become sayings of their own.
    for (const DrawingRow* row : gdt->Rows()) sayings.push_back(SayingOf(*row));
    return sayings;
  }
  for (const Statement& statement : StatementsOf(markup)) sayings.push_back({FormsOf(statement), statement.is_needed});
  const auto add = [&](const std::string& words, bool is_needed) {
    if (!Trimmed(words).empty()) sayings.push_back({{words}, is_needed, true});
  };
  if (const auto* dimension = As<DimensionMarkup>(&markup)) {
    for (std::string words : {dimension->prefix, dimension->suffix}) {
      std::erase_if(words,
                    [](char c) { return std::string_view("[]()").find(c) != std::string_view::npos; });  // frames
      add(words, false);
    }
  } else if (const auto* datum = As<DatumMarkup>(&markup)) {
    // The numbers in the upper text of a target are among the statements already, so only its
    // lower text is added.
    add(datum->is_target() ? datum->lower_text : datum->upper_text, true);
  } else if (const auto* text = As<TextMarkup>(&markup)) {
    for (const std::string& line : text->texts) add(line, true);
  }
  return sayings;
}

// --- colours

void SetColor(TessellationMarkup& drawing, const GraphicEntity& owner, const PmiOptions& options) {
  bool has_color = false, begins_with_color = false;
  ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
    has_color |= entry.kind == Drawing::Color;
    // The first entry is told by its address: its own codes begin two after the start of the
    // drawing.
    begins_with_color |= entry.kind == Drawing::Color && entry.codes.data() == drawing.codes.data() + 2;
  });
  const bool has_style = owner.graphics() && owner.graphics()->style != Graphics::kNone;
  const bool is_wished = options.color != Color();
  // Unless the colour is forced, one in the drawing or a style of the owner comes first, and a
  // default colour counts as no wish. When forced, even the default one is set.
  if (!options.always_use_color && (has_color || has_style || !is_wished)) return;
  const uint32_t color = Tables().AddColor(options.color);
  SetColors(drawing, color);
  if (begins_with_color) return;
  // Whatever comes before the first colour entry needs a colour too, so one is put in front.
  // Inserting can move the codes, so no view of them may be used afterwards.
  TessellationMarkup beginning;
  MarkupWriter(beginning).SetColor(color);
  drawing.codes.insert(drawing.codes.begin(), beginning.codes.begin(), beginning.codes.end());
}

// --- texts

std::string FamilyOf(const PmiOptions& options) {
  return options.font.empty() ? fonts::kUsualDefaultFont : options.font;
}

void SetFonts(TessellationMarkup& drawing, const std::string& family) {
  ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
    if (entry.kind != Drawing::Font) return;
    const auto key = FontOf(entry);
    // Only the family changes; the other traits come from the old key, or from a default font
    // where that key leads to none.
    fonts::Font font = (key ? fonts::FontOf(*key) : std::nullopt).value_or(fonts::Font());
    font.family = family;
    // Overwrites the codes where they stand, so the new key must not take more of them than the
    // old one. The entry is only a view, hence the place is worked out from its distance to the
    // start.
    if (key) std::ranges::copy(CodesOf(fonts::KeyOf(font)), &drawing.codes[entry.codes.data() - drawing.codes.data()]);
  });
}

// Reads, rewrites and redraws the drawing of one markup. It refers to the markup, the options and
// the writer, so they must outlive it. Its statements are taken at construction and still tell the
// old numbers after the texts have changed.
class Redrawer {
 public:
  Redrawer(const Markup& markup, const PmiOptions& options, const NumberWriter& numbers)
      : markup_(markup), options_(options), numbers_(numbers) {
    // Empty statements can therefore also mean that neither digits nor a unit are wished.
    if (numbers.IsNeeded()) statements_ = StatementsOf(markup);
    font_.family = FamilyOf(options);
  }

  const Statements& statements() const { return statements_; }

  // Whether all numbers of the drawing are known.
  bool Understands(const TessellationMarkup& drawing) const {
    // The check works on items of its own, so the drawing isn't touched.
    std::optional<std::vector<DrawnItem>> items = ItemsOf(drawing);
    if (!items || items->size() > kMostItems || !FindTexts(*items)) return false;
    return std::ranges::all_of(*items, [&](const DrawnItem& item) {
      return item.kind != Drawing::Text || numbers_.Rewritten(item.text, statements_);
    });
  }

  // False when the drawing is to stay as it is.
  bool Redraw(TessellationMarkup& drawing) const {
    std::optional<std::vector<DrawnItem>> items = ItemsOf(drawing);
    if (!items || items->size() > kMostItems || (statements_.empty() && !options_.always_use_font)) return false;
    // Must be asked before FindTexts, which may add texts read from lines; afterwards the two
    // cases look the same.
    const bool has_texts = HasTexts(*items);
    if (!FindTexts(*items)) return false;
    std::vector<NewWidth> widths;
    if (!Rewrite(*items, !has_texts, widths)) return false;
    MakeRoom(widths, *items);
    // The first step here that writes to the drawing, so each return of false above leaves it as
    // it was.
    Draw(*items, drawing);
    return true;
  }

 private:
  static constexpr size_t kMostItems = 5000;  // to look at them in pairs

  static bool HasTexts(const std::vector<DrawnItem>& items) {
    return std::ranges::any_of(items, [](const DrawnItem& item) { return item.kind == Drawing::Text; });
  }
  // Among the lines, where the drawing has none.
  bool FindTexts(std::vector<DrawnItem>& items) const {
    // Lines are read only where there are no texts and the markup has a reading.
    return HasTexts(items) || (markup_.reading && ReadLetters(SayingsOf(markup_), *markup_.reading, font_, items));
  }

  // False when nothing changes, or when a text isn't understood.
  bool Rewrite(std::vector<DrawnItem>& items, bool were_letters, std::vector<NewWidth>& widths) const {
    const bool has_new_font = were_letters || options_.always_use_font;
    bool is_other = options_.always_use_font;
    fonts::Font font;
    for (size_t i = 0; i < items.size(); ++i) {
      DrawnItem& item = items[i];
      // A font holds for the texts after it, so the items are gone through in order.
      if (item.kind == Drawing::Font)
        if (const auto key = FontOf({item.kind, item.codes, 0, 0})) font = fonts::FontOf(*key).value_or(fonts::Font());
      // The first two numbers are the width and height; without them a text can't be measured and
      // is passed over.
      if (item.kind != Drawing::Text || item.numbers.size() < 2) continue;
      const std::optional<std::string> text =
          statements_.empty() ? item.text : numbers_.Rewritten(item.text, statements_);
      // One such text stops the whole redraw, so that old and new units don't mix in a drawing.
      if (!text) return false;
      if (*text == item.text && !has_new_font) continue;
      is_other |= *text != item.text;
      // Comes before the text is replaced, as the old one is measured too. The width is tied to
      // its item by index, so the order of items must hold until MakeRoom has used it.
      if (const double width = WidthOf(*text, item, font, has_new_font); width > 0) widths.push_back({i, width});
      item.text = *text;
    }
    return is_other;
  }

  // Letters of a font that stays are as narrow as they were. 0 without any font.
  static double WidthOf(const std::string& text, const DrawnItem& old, const fonts::Font& font, bool is_new_font) {
    // The placement may scale, so each size is multiplied by the length of its transformed axis.
    const double width = old.numbers[0] * Length(old.placement.TransformVector({1, 0, 0}));
    const double height = old.numbers[1] * Length(old.placement.TransformVector({0, 1, 0}));
    const double own = fonts::WidthOf(text, font), before = fonts::WidthOf(old.text, font);
    // With the old font the width changes in proportion: 20 wide, measured as 4 before and 5 now,
    // gives 25. With a new font, or without a usable old width, it follows from the height.
    return is_new_font || !(width > 0 && before > 0) ? own * height : width * own / before;
  }

  const Markup& markup_;
  const PmiOptions& options_;
  const NumberWriter& numbers_;
  Statements statements_;
  fonts::Font font_;
};

// What hosts read of the markup says the same as its drawing.
void UpdateMeaning(Markup& markup, const Redrawer& drawer, const PmiOptions& options, const NumberWriter& numbers,
                   double model_unit) {
  // A text that can't be rewritten keeps its words.
  const auto rewrite = [&](std::string& text) { text = numbers.Rewritten(text, drawer.statements()).value_or(text); };
  if (drawer.statements().empty()) return;
  if (auto* text = As<TextMarkup>(&markup)) {
    std::ranges::for_each(text->texts, rewrite);
    std::string& label = text->tessellation->label;
    // Compared before the label changes, so that a name follows only if it repeated the label.
    const bool is_named_so = text->name() == label;
    rewrite(label);
    if (is_named_so) text->set_name(label);
  } else if (auto* datum = As<DatumMarkup>(&markup)) {
    rewrite(datum->upper_text);
  } else if (auto* gdt = As<GdtMarkup>(&markup)) {
    // Where a frame has a semantic one, the rows of that one are rewritten instead of its own.
    for (const auto& tolerance : gdt->tolerances)
      if (const auto* const frame = As<FeatureControlFrame>(tolerance.get()))
        for (const auto& row : (frame->semantic ? frame->semantic.get() : frame)->rows)
          if (auto* const drawn = As<DrawingRow>(row.get())) rewrite(drawn->text);
  } else if (auto* dimension = As<DimensionMarkup>(&markup)) {
    rewrite(dimension->prefix), rewrite(dimension->suffix);
    if (!options.unit || model_unit != 1) return;
    constexpr double kInch = 25.4;
    using Format = DimensionValueFormat;
    // first_value is set here: without it AddDimension states nothing, and empty statements have
    // returned above.
    Ref<Format>& format = dimension->first_value->format;
    // The first number is the value of the dimension; an angle gets no unit of length.
    if (!drawer.statements()[0].numbers[0].is_length) return;
    if (*options.unit != 1 && *options.unit != kInch) return;  // formats know no others
    // Changes a copy, so that whatever else refers to the old format keeps it.
    format = format ? Make<Format>(*format) : Make<Format>();
    format->kind_of_value = Format::kLength;
    format->unit = *options.unit == 1 ? Format::kMillimetres : Format::kInches;
  }
}

}  // namespace

bool CanChangeUnit(const Markup& markup, const PmiOptions& options, double model_unit) {
  const NumberWriter numbers(options, model_unit);
  const Redrawer drawer(markup, options, numbers);
  const auto has_length = [](const Statement& statement) {
    return std::ranges::any_of(statement.numbers, &StatedNumber::is_length);
  };
  // Without a drawing or without lengths, nothing could stay in the old unit.
  return !markup.tessellation || std::ranges::none_of(drawer.statements(), has_length) ||
         drawer.Understands(*markup.tessellation);
}

void Rebuild(Markup& markup, const PmiOptions& options, double model_unit) {
  // Leaders have drawings of their own and get their colour even where the markup itself has none.
  for (const auto& leader : markup.leaders)
    if (leader->tessellation) SetColor(*leader->tessellation, *leader, options);
  if (!markup.tessellation) return;
  SetColor(*markup.tessellation, markup, options);
  // Comes before Redraw, so that the items read there name the new family already and are measured
  // with it. The new family stays even where Redraw returns false.
  if (options.always_use_font) SetFonts(*markup.tessellation, FamilyOf(options));
  const NumberWriter numbers(options, model_unit);
  const Redrawer drawer(markup, options, numbers);
  if (drawer.Redraw(*markup.tessellation)) UpdateMeaning(markup, drawer, options, numbers, model_unit);
}

}  // namespace kvn::kernel
