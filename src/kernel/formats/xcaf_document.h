// A model as the document that Open CASCADE's writers of STEP and IGES work from: products, their uses in assemblies,
// and the looks and names of all of them.
//
// Occurrences with the same content share a product. What has no exact geometry is left out, and the host is told.
#pragma once

#include <TDF_Label.hxx>
#include <TDocStd_Document.hxx>
#include <vector>

namespace kvn::kernel {

class Entity;
class ModelFile;

class XcafDocument {
 public:
  explicit XcafDocument(const ModelFile& model);
  ~XcafDocument();
  XcafDocument(const XcafDocument&) = delete;
  XcafDocument& operator=(const XcafDocument&) = delete;

  const Handle(TDocStd_Document)& get() const { return document_; }

  // The document has no room for attributes: whose they are, for the products that have some.
  struct Product {
    TDF_Label label;
    const Entity* entity;
  };
  const std::vector<Product>& products_with_attributes() const { return products_with_attributes_; }

 private:
  Handle(TDocStd_Document) document_;
  std::vector<Product> products_with_attributes_;
};

}  // namespace kvn::kernel
