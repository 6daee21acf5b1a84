// Buttons that show the views of a 3D annotation in turn. Unlike those of view_carousel.h they need no data table:
// their scripts know the views.
#pragma once

#include <string>
#include <vector>

#include "pdf/widgets/placed_widget.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

struct SceneCarousel {
  struct View {
    std::string name;
    int32_t position = -1;    // in the scene, which scripts go by; -1 for a view that it hasn't got
    pdflib::Object poster{};  // a picture as icons want it; null for none
  };

  // Throws a Refused, and changes nothing, when the page hasn't got one of the buttons.
  void PlaceOn(const Page& page, const pdflib::Object& annotation) const;

  std::string name;
  std::vector<std::string> buttons{};  // fields of the page, as the next two
  std::string previous{}, next{};
  int increment = 1;  // views that one step scrolls
  bool has_transitions = false;
  std::vector<View> views{};
};

// From a layout description, with its buttons. Gives the name.
std::string PlaceCarousel(const Page& page, const pugi::xml_node& view_carousel);

// The other way round: the views of a carousel as its description has them, in columns from top to bottom, or in rows.
struct ViewRecord {
  int32_t position;
  std::string uid, name, poster_png;
};
void WriteViews(const std::vector<ViewRecord>& views, bool in_columns, int length, pugi::xml_node view_carousel);

}  // namespace kvn::pdf
