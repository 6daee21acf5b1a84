// Form fields. A field and its widget are one dictionary, an annotation of its page.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pdflib/document.h"
#include "pdflib/font.h"
#include "pdflib/object.h"
#include "pdflib/shapes.h"

namespace kvn::pdflib {

enum class FieldKind { Text, Button, DropDownList, ListBox, CheckBox, RadioButton, Signature };

// Flags of fields.
inline constexpr uint32_t kReadOnly = 1, kRequired = 2, kMultiline = 0x1000, kRadio = 0x8000, kPushButton = 0x10000,
                          kCombo = 0x20000, kEditable = 0x40000, kMultiSelect = 0x200000, kNoSpellCheck = 0x400000,
                          kNoScroll = 0x800000, kRadiosInUnison = 0x2000000, kRichText = 0x2000000,
                          kCommitAtOnce = 0x4000000;
// Flags of all annotations.
inline constexpr uint32_t kHidden = 2, kPrinted = 4, kNotViewed = 32, kLocked = 128;

struct Field {
  FieldKind kind = FieldKind::Text;
  std::string name{}, tooltip{};
  Rectangle rectangle{};
  uint32_t annotation_flags = kPrinted;
  uint32_t flags = 0;  // those that make the kind come by themselves
  int rotation = 0;
  struct Border {
    Color color{};
    int width = 1;
    char style = 'S';  // S solid, D dashed, B beveled, I inset, U underlined
  };
  std::optional<Border> border{};
  std::optional<Color> fill{};
  std::string font = "Helv";  // resource name, see AddFormFont
  int font_size = 12;
  Color text_color{};
};
// The entries that all kinds have; a kind's own (V, MK, Q, Opt ...) are the caller's to set.
Object MakeField(const Page& page, const Field& field);

// Puts the field on its page and into the document's form. Viewers draw fields that have no appearance.
void AddField(const Page& page, const Object& field);
// Takes the fields of these annotations out of the form. Page::Remove does it too.
void RemoveFields(const Document& document, const std::vector<Object>& annotations);

Object Form(const Document& document);  // "AcroForm", made when there is none
// Makes the font known to fields under a resource name. The standard ones come by themselves: Helv, ZaDb and the
// PostScript names.
void AddFormFont(const Document& document, std::string_view resource_name, const Font& font);
Font FormFont(const Document& document, std::string_view resource_name);
std::string DefaultAppearance(std::string_view font, int size, const Color& color);

// Of fields that may have come from any file.
std::optional<FieldKind> KindOf(const Object& widget);
std::string FieldName(const Object& widget);  // of the field that it shows, which may stand at several places
std::string FullName(const Object& widget);   // the parents' names and its own (its number when it has none), with dots
Object Inherited(const Object& widget, std::string_view key);     // from the widget or the fields above it
Object FindWidget(const Page& page, std::string_view full_name);  // null when there is none
void AppendListItem(Object widget, std::string_view shown, std::string_view exported);

// An XFA part describes pages and fields once more: it fits as long as these are as they were in the file.
bool HasXfa(const Document& document);
bool IsFormChanged(const Document& document);
bool IsSigned(const Document& document);

// Whether it is drawn already. Scribus draws the signs of check boxes in a font that it doesn't name.
bool HasAppearance(const Object& widget);
// Draws the widget as its entries say, for viewers that don't do it themselves.
void DrawAppearance(const Document& document, Object widget);

// A text whose parts look different; what they leave open is as the field's own.
struct Paragraph {
  struct Part {
    std::string text;
    std::optional<Font> font{};
    double size = 0;
    std::optional<Color> color{};
  };
  std::vector<Part> parts;
  int alignment = 0;  // left, centred, right
};
void DrawAppearance(const Document& document, Object widget, const std::vector<Paragraph>& text);

}  // namespace kvn::pdflib
