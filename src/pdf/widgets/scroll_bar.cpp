#include "pdf/widgets/scroll_bar.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "pdf/scripts/script_store.h"
#include "pdf/widgets/fields.h"

namespace kvn::pdf {

using pdflib::Path;
using pdflib::Rectangle;

namespace {

constexpr pdflib::Color Grey(double level) { return {level, level, level}; }

}  // namespace

ScrollBar::ScrollBar(const Rectangle& table, int width)
    : place{table.right + 1, table.bottom, table.right + width, table.top},
      arrow(std::min(15.0, place.height() / 3)),
      up{place.left, place.top - arrow, place.right, place.top},
      down{place.left, place.bottom, place.right, place.bottom + arrow},
      track{place.left, down.top, place.right, up.bottom} {}

void ScrollBar::Draw(pdflib::Content& content) const {
  Path boxes, arrows;
  for (const Rectangle& box : {place, up, down}) boxes.AddRectangle(box);
  content.Draw(boxes, {.stroke = Grey(0), .fill = Grey(0.95), .line_width = 0});
  const double third = place.width() / 3, step = arrow / 3;
  const auto add_arrow = [&](double base, double tip) {
    arrows.MoveTo(place.left + third, base).LineTo(place.left + 1.5 * third, tip);
    arrows.LineTo(place.right - third, base).Close();
  };
  add_arrow(up.bottom + step, up.top - step);
  add_arrow(down.top - step, down.bottom + step);
  content.Draw(arrows, {.fill = Grey(0)});
}

void ScrollBar::AddButtons(const Page& page, const Layer* layer, const std::string& table, const std::string& object,
                           const char* section) const {
  struct Button {
    const char* name;
    Rectangle place;
    const char* highlight;
    std::vector<std::pair<const char*, const char*>> events;
    std::optional<pdflib::Color> fill{};
  };
  const Button buttons[] = {{"ButScrollBarArrowUp", up, "O", {{"U", "butScrollArrowUpFunc"}}},
                            {"ButScrollBarArrowDown", down, "O", {{"D", "butScrollArrowDownFunc"}}},
                            {"ButScrollbar", track, "N", {{"U", "mouseUpOnScrollBar"}, {"D", "mouseDownOnScrollBar"}}},
                            {"ButScroller",
                             track,
                             "N",
                             {{"D", "mouseDownOnScroller"}, {"U", "mouseUpOnScroller"}, {"X", "mouseExitOfScroller"}},
                             Grey(0.8)}};
  for (const auto& [name, place, highlight, events, fill] : buttons) {
    pdflib::Object widget = AddField(
        page, layer, {.kind = pdflib::FieldKind::Button, .name = table + name, .rectangle = place, .fill = fill});
    widget.Set("H", pdflib::Name(highlight));
    for (const auto& [event, function] : events)
      SetFieldSection(*page.document, widget, event, section, object + "." + function + "();\n");
  }
}

}  // namespace kvn::pdf
