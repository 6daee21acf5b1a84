// A model as the document that Open CASCADE's writers of STEP and IGES work from: products, their uses in assemblies,
// and the looks and names of all of them.
//
// Occurrences with the same content share a product. What has no exact geometry is left out, and the host is told.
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
