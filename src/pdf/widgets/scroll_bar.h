// The scroll bar beside a table: an arrow at either end, and a scroller on the track between them.
#pragma once

#include <string>

#include "pdf/document.h"
#include "pdflib/content.h"

namespace kvn::pdf {

struct ScrollBar {
  ScrollBar(const pdflib::Rectangle& table, int width);

  // The fields bear the name of the table with an ending. Each event runs a function of its object in the scripts, in a
  // section of that name.
  void AddButtons(const Page& page, const Layer* layer, const std::string& table, const std::string& object,
                  const char* section) const;
  void Draw(pdflib::Content& content) const;

  const pdflib::Rectangle place;
  const double arrow;  // how high its place is
  const pdflib::Rectangle up, down, track;
};

}  // namespace kvn::pdf
