// Dimensions, tolerances, datums and notes of a STEP file, as markups of its products, and the views that show them.
#pragma once

#include <unordered_map>
#include <vector>

#include "kernel/formats/shape_items.h"
#include "kernel/formats/step/step_file.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {

class ProductOccurrence;

class StepPmi {
 public:
  StepPmi(const StepFile& file, const LoadOptions& options);

  // The subject is a product definition, or the use of one in an assembly; null for what names neither.
  void AddTo(const Standard_Transient* subject, ProductOccurrence& occurrence) const;
  // Lets the markups point at the faces and edges that they are about, once all parts are there.
  void SetLinks(const ModelFile& model) const;

  struct Link {
    Ref<Markup> markup;
    ShapeNotes::Key shape;
  };

 private:
  class Reader;

  struct Content {
    std::vector<Ref<AnnotationEntity>> annotations;
    std::vector<Ref<View>> views;
  };
  std::unordered_map<const Standard_Transient*, Content> contents_;  // by subject
  std::vector<Link> links_;
};

}  // namespace kvn::kernel
