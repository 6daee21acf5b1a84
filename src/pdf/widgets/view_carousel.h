// Buttons that show some views of a 3D annotation and scroll through all of them.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pdf/widgets/widget.h"

namespace kvn::pdf {

class ViewCarousel final : public Of<Widget, Kind::PdfViewCarousel> {
 public:
  // The buttons are fields that a page has already, given by their names.
  struct Layout {
    std::vector<std::string> buttons{};
    std::string previous, next;
    int increment;  // views that one step scrolls
    bool has_transitions;
  };
  explicit ViewCarousel(Layout layout);

  int32_t type() const override;
  std::string name() const override { return name_; }
  pdflib::Rectangle rectangle() const override { return place_; }
  void BindTo(DataTable& table, std::vector<uint32_t> columns, std::string default_text) override;
  void WriteEventScripts() const override;
  void ShowFirstRows() const override;

  void PlaceOn(const Page& page);

 protected:
  ScriptClass script_class() const override;

 private:
  void ForEachButton(const std::function<void(const pdflib::Object&, const std::string&)>& act) const;

  const Layout layout_;
  const std::string name_;
  kernel::Weak<const Page> page_;
  pdflib::Rectangle place_{};
};

}  // namespace kvn::pdf
