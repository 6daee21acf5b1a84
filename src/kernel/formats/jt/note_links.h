// Points annotations at the faces and edges that they are about, and keeps those of a design group together.
#pragma once

#include "kernel/formats/jt/named_components.h"
#include "kernel/formats/jt/notes.h"
#include "kernel/formats/jt/parts.h"

namespace kvn::kernel::jt {

class NoteLinks {
 public:
  // Of the notes that the occurrence has; its components are there.
  NoteLinks(const Pmi& pmi, const ProductOccurrence& occurrence, PartReader& parts)
      : pmi_(pmi), occurrence_(occurrence), components_(occurrence), parts_(parts) {}

  // The annotations as the occurrence shall have them.
  std::vector<Ref<AnnotationEntity>> Connect(const std::vector<Ref<AnnotationItem>>& items);
  size_t lost() const { return lost_; }  // links to what isn't there

 private:
  Ref<AnnotationSet> SetOf(const DesignGroup& group, std::vector<Ref<AnnotationItem>>& left);
  std::vector<Ref<MarkupLinkedItem>> LinksTo(const std::vector<Piece>& pieces);
  std::vector<Ref<MarkupLinkedItem>> LinksTo(const Piece& piece);  // several where it was cut

  const Pmi& pmi_;
  const ProductOccurrence& occurrence_;
  NamedComponents components_;
  PartReader& parts_;
  size_t lost_ = 0;
};

}  // namespace kvn::kernel::jt
