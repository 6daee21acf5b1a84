// A model as the document that Open CASCADE's writer of IGES works from.
#pragma once

#include <TDocStd_Document.hxx>

namespace kvn::kernel {

class ModelFile;

class XcafDocument {
 public:
  explicit XcafDocument(const ModelFile& model);
  ~XcafDocument();
  XcafDocument(const XcafDocument&) = delete;
  XcafDocument& operator=(const XcafDocument&) = delete;

  const Handle(TDocStd_Document)& get() const { return document_; }

 private:
  Handle(TDocStd_Document) document_;
};

}  // namespace kvn::kernel
