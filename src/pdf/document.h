// The objects behind the handles of 3D PDF: a document, its pages, and what else is made for it.
//
// A Part belongs to its document and dies with it:
//
//   Text& text = document.Add<Text>();
//
// What a file has already (pages, layers) gets its Part when somebody asks for it.
#pragma once

#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kernel/object/object.h"
#include "pdf/widgets/data_model.h"
#include "pdflib/document.h"
#include "pdflib/page.h"

namespace kvn::pdf {

using kernel::Kind;
using kernel::Of;
using kernel::Ref;

class Document;

class Part : public kernel::Object {
 public:
  static constexpr Kind kKind = Kind::PdfPart;
  Document* document = nullptr;
};

class Page final : public Of<Part, Kind::PdfPage> {
 public:
  explicit Page(pdflib::Page page) : page(std::move(page)) {}
  const pdflib::Page page;
};

class Layer final : public Of<Part, Kind::PdfLayer> {
 public:
  explicit Layer(pdflib::Object group) : group(std::move(group)) {}
  const pdflib::Object group;
};

struct PendingAttachment {
  std::string path, description;
};

class Document final : public Of<kernel::Object, Kind::PdfDocument> {
 public:
  explicit Document(pdflib::Document file) : file(std::move(file)) {}

  template <class T, class... Args>
  T& Add(Args&&... args) {
    auto part = kernel::Make<T>(std::forward<Args>(args)...);
    part->document = this;
    parts_.push_back(part);
    return *part;
  }

  // What stands for an object of the file, made on first need.
  template <class T, class Value>
  T& PartOf(const Value& value, const pdflib::Object& object) {
    Ref<Part>& part = known_[pdflib::Document::IdOf(object).number];
    if (!part) {
      part = kernel::Make<T>(value);
      part->document = this;
    }
    return static_cast<T&>(*part);
  }
  // From now on this part does.
  void SetPartOf(const pdflib::Object& object, Part& part) { known_[pdflib::Document::IdOf(object).number] = &part; }
  Page& PageOf(const pdflib::Page& page) { return PartOf<Page>(page, page.dictionary()); }
  Layer& LayerOf(const pdflib::Object& group) { return PartOf<Layer>(group, group); }
  // The handles of removed pages name nothing any more.
  void RemovePages(int first, int last);

  pdflib::Document file;
  // Whether fields or scripts change the document at opening, which must not count as a change by the reader.
  bool changes_itself = false;
  std::vector<PendingAttachment> attachments;  // read when the document is saved
  std::set<std::string> embedded_fonts;        // whole, by PostScript name
  DataModel data_model;

 private:
  std::vector<Ref<Part>> parts_;
  std::unordered_map<int, Ref<Part>> known_;  // by object number
};

}  // namespace kvn::pdf
