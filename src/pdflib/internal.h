// For the sources of this layer only: the side that sees qpdf.
#pragma once

#include <qpdf/QPDF.hh>
#include <qpdf/QPDFObjectHandle.hh>

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "pdflib/content.h"
#include "pdflib/document.h"
#include "pdflib/error.h"

namespace kvn::pdflib {

struct Typeface;

struct Access {
  static QPDFObjectHandle& Handle(const Object& object) {
    return *reinterpret_cast<QPDFObjectHandle*>(const_cast<std::byte*>(object.handle_));
  }
  static Object Wrap(const QPDFObjectHandle& handle) {
    Object object;
    Handle(object) = handle;
    return object;
  }
};
inline QPDFObjectHandle& Handle(const Object& object) { return Access::Handle(object); }
inline Object Wrap(const QPDFObjectHandle& handle) { return Access::Wrap(handle); }

// Failures of qpdf become those of this layer; call it within a catch block.
[[noreturn]] void RethrowAsError();

template <class Body>
auto Guarded(Body&& body) {
  try {
    return body();
  } catch (...) {
    RethrowAsError();
  }
}

struct DocumentData {
  std::string file;  // the bytes, of a document read from memory
  QPDF pdf;
  bool is_new = true;
  std::optional<Protection> protection;

  // What is gathered while the document is worked on and written into it at each save.
  std::map<std::string, std::map<std::string, Object>> name_trees;
  std::map<QPDFObjGen, std::unique_ptr<PageContent>> contents;
  std::vector<std::unique_ptr<Typeface>> typefaces;
  void Complete();
};

}  // namespace kvn::pdflib
