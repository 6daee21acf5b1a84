// Leads a visitor through a model: from the file through occurrences, parts and items down to the vertices.
//
//   ModelWalk(visitor, {.breps = true}).Visit(model);
//
// Geometry is read when the walk comes to it. Where that fails, the walk passes by it: the visitor enters and leaves
// the item as always, and finds nothing inside.
#pragma once

#include <unordered_set>

#include "traversal/visitor.h"

namespace kvn {

struct WalkOptions {
  bool tessellations = false;
  bool breps = false;  // the topology of bodies and curves
  bool annotations = false;
  bool views = false;
  // Parts are visited where they are found first; or for every occurrence that shows them.
  bool every_instance = false;
  // An occurrence is visited with what it borrows; or as it is stored, with its prototype and external data, each once,
  // as occurrences below it.
  bool as_stored = false;
  // Annotations come first; or in the order of drawing, after what they are written on, those of the nearest prototype
  // only.
  bool for_drawing = false;
};

class ModelWalk {
 public:
  explicit ModelWalk(Visitor& visitor, const WalkOptions& options = {}) : visitor_(visitor), options_(options) {}

  // A walk that goes on with a second model remembers the parts of the first.
  void Visit(kernel::ModelFile& model, const kernel::Place& root = {});
  void Visit(kernel::ProductOccurrence& occurrence, const Where& where);
  void Visit(kernel::PartDefinition& part, const Where& where);
  void Visit(kernel::RepresentationItem& item, const Where& where);
  void Visit(kernel::BrepData& brep, const Where& where);

 private:
  // Goes inside, if the visitor wants to.
  template <class T, class Contents>
  void Within(T& entity, const Where& where, Contents&& contents) {
    if (!visitor_.Enter(entity, where)) return;
    contents();
    visitor_.Leave(entity, where);
  }
  template <class T>
  void VisitBelow(T& entity, const Where& where) {
    Visit(entity, Where{where.place.Below(entity), where.occurrence});
  }

  void VisitStored(kernel::ProductOccurrence* occurrence, const Where& where);
  void VisitAnnotations(kernel::ProductOccurrence& occurrence, const Where& where);
  void VisitAnnotations(kernel::PartDefinition& part, const Where& where);
  void Visit(kernel::View& view, const Where& where);
  void Visit(kernel::AnnotationEntity& annotation, const Where& where);
  void Visit(kernel::Markup& markup, const Where& where);
  void VisitTessellation(kernel::RepresentationItem& item, const Where& where);
  void Visit(kernel::SingleWireBody& body, const Where& where);
  void Visit(kernel::Face& face, const Where& where);
  void Visit(kernel::Edge& edge, const Where& where);

  Visitor& visitor_;
  WalkOptions options_;
  std::unordered_set<const kernel::Object*> seen_;  // parts and, as they are stored, occurrences
  kernel::BrepData* brep_ = nullptr;
  std::vector<bool> seen_edges_;  // of this body, by position
};

}  // namespace kvn
