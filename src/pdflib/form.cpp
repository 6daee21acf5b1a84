#include "pdflib/form.h"

#include <algorithm>
#include <charconv>

#include "pdflib/annotation.h"
#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

constexpr int kMaxDepth = 100;  // of fields within fields; foreign files may hold circles

struct KindEntry {
  const char* type;
  uint32_t flags;
};
constexpr KindEntry kKinds[] = {{"Tx", 0},  {"Btn", kPushButton}, {"Ch", kCombo}, {"Ch", 0},
                                {"Btn", 0}, {"Btn", kRadio},      {"Sig", 0}};

size_t IndexIn(const Object& array, const Object& item) {
  size_t i = 0;
  while (i < array.size() && !(array[i] == item)) ++i;
  return i;
}

std::string_view StandardName(std::string_view resource_name) {
  if (resource_name == "Helv") return "Helvetica";
  if (resource_name == "ZaDb") return "ZapfDingbats";
  return resource_name;
}

}  // namespace

Object MakeField(const Document& document, const Field& field) {
  const KindEntry& kind = kKinds[static_cast<int>(field.kind)];
  Object widget = MakeAnnotation(document, "Widget", field.rectangle);
  widget.Set("FT", Name(kind.type));
  widget.Set("T", Text(field.name));
  if (!field.tooltip.empty()) widget.Set("TU", Text(field.tooltip));
  widget.Set("F", field.annotation_flags);
  widget.Set("Ff", kind.flags | field.flags);

  Object look = Dictionary();
  if (field.rotation != 0) look.Set("R", field.rotation);
  if (field.border) {
    look.Set("BC", ArrayOf(field.border->color));
    Object style = Dictionary({{"W", field.border->width}});
    if (field.border->style != 'S') style.Set("S", Name(std::string_view(&field.border->style, 1)));
    widget.Set("BS", style);
  }
  if (field.fill) look.Set("BG", ArrayOf(*field.fill));
  widget.Set("MK", look);
  widget.Set("DA", Text(DefaultAppearance(field.font, field.font_size, field.text_color)));
  FormFont(document, field.font);
  if (field.kind == FieldKind::CheckBox || field.kind == FieldKind::RadioButton) FormFont(document, "ZaDb");  // signs
  return widget;
}

Object Form(const Document& document) {
  const Object form = document.DictionaryIn(document.catalog(), "AcroForm");
  if (!form["Fields"].IsArray()) Object(form).Set("Fields", Array());
  return form;
}

void AddField(const Page& page, const Object& field) {
  page.Append(field);
  const Document document = page.document();
  Object form = Form(document);
  if (const auto& known = document.data().form) known->addFormField(Qpdf(field));
  else form["Fields"].Append(field);
  if (!field["AP"]) form.Set("NeedAppearances", true);
}

void RemoveField(const Document& document, const Object& widget) {
  if (!widget["Subtype"].IsName("Widget")) return;
  document.data().form = nullptr;
  Object node = widget;
  for (int depth = 0; depth < kMaxDepth; ++depth) {
    const Object parent = node["Parent"];
    Object siblings = parent ? parent["Kids"] : document.catalog()["AcroForm"]["Fields"];
    siblings.RemoveAt(IndexIn(siblings, node));
    if (!parent || siblings.size() > 0) return;
    node = parent;  // left without kids
  }
}

void AddFormFont(const Document& document, std::string_view resource_name, const Font& font) {
  document.data().form_fonts.insert_or_assign(std::string(resource_name), font);
  document.DictionaryIn(document.DictionaryIn(Form(document), "DR"), "Font").Set(resource_name, font.dictionary());
}

Font FormFont(const Document& document, std::string_view resource_name) {
  const auto& fonts = document.data().form_fonts;
  if (const auto font = fonts.find(resource_name); font != fonts.end()) return font->second;
  const std::string_view standard = StandardName(resource_name);
  const Font font = Font::Standard(document, standard);
  // A font of the file itself is the viewer's to use; here Helvetica stands in for it.
  if (Font::IsStandard(standard) && !Form(document)["DR"]["Font"][resource_name])
    AddFormFont(document, resource_name, font);
  return font;
}

std::string DefaultAppearance(std::string_view font, int size, const Color& color) {
  std::string text = "/";
  std::copy_if(font.begin(), font.end(), std::back_inserter(text), [](char c) { return c != ' '; });
  if (text.size() == 1) text += "Helv";
  text += size < 10 ? "  " : " ";  // as wide as two digits
  text += std::to_string(size) + " Tf";
  for (const double channel : {color.red, color.green, color.blue}) {
    char number[32];
    text += " ";
    text.append(number, std::to_chars(number, std::end(number), channel, std::chars_format::fixed, 3).ptr);
  }
  return text + " rg";
}

std::optional<FieldKind> KindOf(const Object& widget) {
  const std::string type = Inherited(widget, "FT").Name();
  const auto flags = static_cast<uint32_t>(Inherited(widget, "Ff").Integer());
  if (type == "Tx") return FieldKind::Text;
  if (type == "Sig") return FieldKind::Signature;
  if (type == "Ch") return flags & kCombo ? FieldKind::DropDownList : FieldKind::ListBox;
  if (type != "Btn") return {};
  return flags & kPushButton ? FieldKind::Button : flags & kRadio ? FieldKind::RadioButton : FieldKind::CheckBox;
}

std::string FullName(const Object& widget) {
  std::string name = widget["T"].Text();
  const Object parent = widget["Parent"];
  if (parent && name.empty()) {
    if (const size_t index = IndexIn(parent["Kids"], widget); index < parent["Kids"].size())
      name = std::to_string(index);
  }
  Object node = parent;
  for (int depth = 0; node && depth < kMaxDepth; ++depth, node = node["Parent"])
    if (const Object own = node["T"]; own.IsString()) name = own.Text() + (name.empty() ? "" : "." + name);
  return name;
}

Object FindWidget(const Page& page, std::string_view full_name) {
  const auto is_meant = [&](const Object& widget) {
    return widget["Subtype"].IsName("Widget") && FullName(widget) == full_name;
  };
  const auto is_here = [&](const Object& widget) { return widget["P"] == page.dictionary() || page.Has(widget); };
  // qpdf keeps a table of names, but not of widgets without one, nor of names that changed since.
  std::unique_ptr<QPDFAcroFormDocumentHelper>& form = page.document().data().form;
  const Object known = Guarded([&] {
    if (!form) form = std::make_unique<QPDFAcroFormDocumentHelper>(page.document().data().pdf);
    for (const QPDFObjGen& field : form->getFieldsWithQualifiedName(std::string(full_name)))
      if (const Object widget = Wrap(page.document().data().pdf.getObject(field)); is_meant(widget) && is_here(widget))
        return widget;
    return Object();
  });
  if (known) return known;
  const std::vector<Object> all = page.Annotations();
  const auto found = std::ranges::find_if(all, is_meant);
  return found == all.end() ? Object() : *found;
}

Object Inherited(const Object& widget, std::string_view key) {
  Object node = widget;
  for (int depth = 0; node && depth < kMaxDepth; ++depth, node = node["Parent"])
    if (Object value = node[key]) return value;
  return {};
}

void AppendListItem(Object widget, std::string_view shown, std::string_view exported) {
  if (!widget["Opt"].IsArray()) {
    widget.Set("Opt", Array());
    if (KindOf(widget) == FieldKind::DropDownList) widget.Set("V", Text(shown));
  }
  widget["Opt"].Append(exported.empty() ? Text(shown) : Array({Text(exported), Text(shown)}));
}

}  // namespace kvn::pdflib
