// What buttons and links do: each action is one script, or a web address.
#pragma once

#include <string>

#include "pdf/document.h"

namespace kvn::pdf {

class Action final : public Of<Part, Kind::PdfAction> {
 public:
  Action(std::string script, std::string url) : script(std::move(script)), url(std::move(url)) {}

  const std::string script, url;  // one of them is empty
};

// Sets the main action of a link or button. It needs the document's scene lookup for scripts.
void SetAction(const Document& document, pdflib::Object annotation, const Action& action);

}  // namespace kvn::pdf
