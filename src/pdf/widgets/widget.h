// Widgets: what shows data on a page and lets users choose. Bound to columns of a data table, they show its rows and
// react to what is chosen in each other. Scripts in the document do that; resources/js/data_model/ has their classes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pdf/document.h"
#include "pdflib/shapes.h"

namespace kvn::pdf {

class DataTable;

class Widget : public Part {
 public:
  static constexpr Kind kKind = Kind::PdfWidget;

  virtual int32_t type() const = 0;  // KVNPDFWidgetType
  virtual std::string name() const = 0;
  virtual pdflib::Rectangle rectangle() const = 0;
  virtual std::string layer() const { return {}; }  // its name
  // By which it goes with its page; null for widgets whose names no other will ever bear.
  virtual pdflib::Object field() const { return {}; }

  // Shows these columns from now on. A list starts with the default text when it has one.
  virtual void BindTo(DataTable& table, std::vector<uint32_t> columns, std::string default_text = {});
  // What happens here when something is chosen in the source; null stands for any. A KVNPDFBehaviour.
  void ReactTo(const Widget* source, uint32_t behaviour) { reactions_.push_back({source, behaviour}); }
  bool ReactsTo(const Widget& source, uint32_t behaviour) const;
  // Has a part in the data model, also when it isn't bound.
  void Register();

  // --- the scripts that a document gets when it is saved; they are written anew each time

  // The statements that make the object that acts for the widget.
  virtual std::string InstanceScript() const;
  std::string ControlInScript() const;  // where others find it
  // Tells the fields or scenes what to do when users choose something.
  virtual void WriteEventScripts() const {}
  // Shows what the scripts begin with, for paper and viewers without scripts.
  virtual void ShowFirstRows() const {}
  // Keeps what it has until something is chosen elsewhere that it follows. A data filter is there at once.
  bool StartsEmpty() const;

 protected:
  struct ScriptClass {
    std::string_view name{};          // none: the widget has no object
    std::string arguments{};          // of the constructor behind document, name and layer: ", 1, 2"
    std::string binding_arguments{};  // behind the columns: ", []"
  };
  virtual ScriptClass script_class() const { return {}; }
  // Makes the object in the variable "control"; empty for widgets without one.
  std::string ControlScript() const;
  virtual std::string FillScript() const;
  // Has the object do something at a click: "select(event.targetName)".
  std::string ClickScript(std::string_view call) const;

  // What stands there at the beginning.
  std::string FirstText(size_t row, size_t bound_column) const;

  const DataTable* table_ = nullptr;
  std::string default_text_;

 private:
  struct Reaction {
    const Widget* source;
    uint32_t behaviour;
  };
  std::vector<uint32_t> columns_;
  std::vector<Reaction> reactions_;
};

}  // namespace kvn::pdf
