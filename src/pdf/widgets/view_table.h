// The views of a 3D annotation as a data table, with their pictures: what carousels and lists of views show.
#pragma once

#include <string>
#include <vector>

#include "pdf/scene/artwork.h"
#include "pdf/widgets/data_table.h"

namespace kvn::pdf {

struct ListedView {
  const View* view;
  int32_t position;  // in the scene, which scripts go by
  std::string text{};
  pdflib::Object poster{};  // a picture as icons want it; null for none
  std::vector<std::string> extra{};
};

class ViewTable final : public Of<DataTable, Kind::PdfViewTable> {
 public:
  enum Column : int32_t { kPosition, kName, kText, kIcon, kExtra };
  explicit ViewTable(const std::vector<ListedView>& views);

  // Makes the pictures icons of the document, which the table names from now on.
  void AddIcons(const std::string& prefix);
  const std::vector<pdflib::Object>& posters() const { return posters_; }

 private:
  std::vector<pdflib::Object> posters_;
};

// "Carousel_v0", "Carousel_v1": icons of the document, white where there is no picture.
void AddPosterIcons(const Document& document, const std::string& prefix, const std::vector<pdflib::Object>& posters);
// What the view shows of the model; null for a view without camera.
pdflib::Object PosterOf(const Document& document, const kernel::ModelFile& model, const View& view);

}  // namespace kvn::pdf
