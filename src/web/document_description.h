// What a PDF document says of itself, its pages and its 3D annotations, for the page that shows it in a browser.
#pragma once

#include <string>
#include <vector>

#include "web/document_scene.h"
#include "web/element.h"

namespace kvn::web {

// A file of the document that lies beside the description.
struct Companion {
  std::string name;  // as users know it
  std::string path;  // in the folder of these files
};

// The pages with their annotations and views. The pictures of pages, one for each if there are any, are paths like
// those of companions.
Element DescribePages(const pdflib::Document& document, const std::vector<Artwork>& artworks,
                      const std::vector<std::string>& pictures);
Element DescribeFiles(const std::vector<Companion>& files);

// What a page needs to know of a description that was written earlier. Throws Refused.
struct PageInformation {
  std::string title{};
  bool has_own_title = false;  // which comes before the one among the entries
  std::vector<std::pair<std::string, std::string>> entries{};
  std::vector<std::string> streams{};  // their numbers
  std::vector<Companion> files{};
};
PageInformation ReadXmlDescription(const std::string& text);
PageInformation ReadJsonDescription(const std::string& text);

}  // namespace kvn::web
