/*
 * Links annotations to faces, edges and each other, then sorts them into the sets of their design
 * groups. Items and sketches share their indexes, and null items are passed over. Connect first
 * fills the links of the markups, then lets the groups take their items, and returns what no group
 * took, followed by the sets.
 */
#include "kernel/formats/jt/note_links.h"

#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::jt {

std::vector<Ref<AnnotationEntity>> NoteLinks::Connect(const std::vector<Ref<AnnotationItem>>& items) {
  for (size_t i = 0; i < items.size(); ++i) {
    if (!items[i]) continue;
    Markup& markup = *items[i]->markup;
    markup.linked_items = LinksTo(pmi_.sketches[i].pieces);
    for (const size_t other : pmi_.sketches[i].others) {
      if (!items[other] || other == i) continue;
      auto link = Make<MarkupLinkedItem>();
      if (markup.type() == MarkupType::Gdt) link->tags = LinkDatumReference;
      if (markup.type() == MarkupType::Datum) link->tags = LinkDatumOwner;
      if (link->SetTarget(items[other]->markup.get())) markup.linked_items.push_back(link);
    }
  }
  // A copy that the groups empty as they go: of two groups with 0, 1 and 1, 2 the second gets only
  // 2.
  std::vector<Ref<AnnotationItem>> left = items;
  std::vector<Ref<AnnotationEntity>> sets, all;
  for (const DesignGroup& group : pmi_.groups)
    if (const Ref<AnnotationSet> set = SetOf(group, left)) sets.push_back(set);
  for (const Ref<AnnotationItem>& item : left)
    if (item) all.push_back(item);
  all.insert(all.end(), sets.begin(), sets.end());
  return all;
}

// Null for a group of nothing but views. An annotation has one place: the first group that it belongs to.
Ref<AnnotationSet> NoteLinks::SetOf(const DesignGroup& group, std::vector<Ref<AnnotationItem>>& left) {
  auto set = Make<AnnotationSet>();
  set->set_name(pmi_.WordsAt(group.name));
  for (const size_t sketch : group.sketches)
    if (const Ref<AnnotationItem> item = std::exchange(left[sketch], nullptr)) set->Add(item.get());
  // The faces and edges of a group hang on an annotation of their own, added only if some were
  // found.
  auto pieces = Make<AnnotationReference>();
  pieces->linked_items = LinksTo(group.pieces);
  if (!pieces->linked_items.empty()) set->Add(pieces.get());
  return set->annotations().empty() ? nullptr : set;
}

std::vector<Ref<MarkupLinkedItem>> NoteLinks::LinksTo(const std::vector<Piece>& pieces) {
  std::vector<Ref<MarkupLinkedItem>> links;
  for (const Piece& piece : pieces) {
    const std::vector<Ref<MarkupLinkedItem>> own = LinksTo(piece);
    links.insert(links.end(), own.begin(), own.end());
    // Counts pieces, not links: three pieces with 1, 2 and 0 links give three links and one lost.
    lost_ += own.empty();
  }
  return links;
}

std::vector<Ref<MarkupLinkedItem>> NoteLinks::LinksTo(const Piece& piece) {
  ProductOccurrence* component = nullptr;  // null for what the occurrence itself shows
  // A name that isn't found, or that is the top's own, leaves the piece to the part of the
  // occurrence.
  if (piece.owner >= 0)
    if (const auto path = components_.Find(pmi_.WordsAt(piece.owner)); path && !path->empty()) component = path->back();
  const PartDefinition* const part = (component ? *component : occurrence_).InheritedPart();
  if (!part) return {};
  NumberedPieces& pieces = parts_.PiecesOf(*part);
  const std::vector<Ref<MarkupLinkedItem>> links =
      piece.is_edge ? pieces.LinksToEdge(piece.number) : pieces.LinksToFace(piece.number);
  // A part may stand in several places, so the link says in which.
  for (const Ref<MarkupLinkedItem>& link : links) link->occurrence = component;
  return links;
}

}  // namespace kvn::kernel::jt
