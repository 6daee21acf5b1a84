// What the interface functions of 3D PDF begin with.
//
//   KVNResultCode KVNPDFTextCreate(KVNPDFDocument document, const KVNPDFTextData* data, KVNPDFText* text) {
//     return CreatePart(document, data, text, [](Document& document, const KVNPDFTextData& data) -> Part& {
//       return document.Add<Text>(...);
//     });
//   }
#pragma once

#include <kvnlibs/pdf_document.h>

#include "frame/convert.h"
#include "pdf/document.h"
#include "pdflib/error.h"

namespace kvn::pdf {

// Failures of the PDF layer as result codes; reports them too.
KVNResultCode CodeOf(const pdflib::Error& error);

// Does what Enter does, with the failures of the PDF layer.
template <class Body>
KVNResultCode Call(Body&& body) noexcept {
  return Enter([&] {
    try {
      return body();
    } catch (const pdflib::Error& error) {
      throw Refused{CodeOf(error)};
    }
  });
}

// Makes something for a document. A failure leaves null in the handle.
template <class D, class Build>
KVNResultCode CreatePart(KVNPDFDocument document, const D* data, KVNEntityHandle* part, Build&& build) noexcept {
  if (part) *part = nullptr;
  return Call([&] {
    Document& owner = Need<Document>(document);
    CheckData(data);
    Require(part, KVN_INVALID_ENTITY_NULL);
    *part = HandleOf(&build(owner, *data));
  });
}

// What is placed on a page must have been made for its document.
template <class T>
T& NeedFor(const Document& document, KVNEntityHandle handle) {
  T& part = Need<T>(handle);
  Require(part.document == &document, KVNPDF_BAD_PARAMETERS);
  return part;
}

using kvn::FromHost;

inline pdflib::Color FromHost(const KVNPDFRgbColorData& color) {
  const auto clamped = [](double channel) { return channel > 0 ? std::min(channel, 1.0) : 0.0; };
  return {clamped(color.m_dRed), clamped(color.m_dGreen), clamped(color.m_dBlue)};
}

inline pdflib::Rectangle FromHost(const KVNPDFRectData& r) {
  return {double(r.m_iLeft), double(r.m_iBottom), double(r.m_iRight), double(r.m_iTop)};
}

// "View1804289383": names that are most unlikely to repeat.
std::string MakeUniqueName(std::string_view prefix);

}  // namespace kvn::pdf
