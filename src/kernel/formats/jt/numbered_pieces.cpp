/*
 * Turns the face and edge numbers of a JT part into markup links. A number is a position in faces_
 * or edges_, and the entry there holds the pieces that share it. Add, SetFace and Append fill
 * these lists, LinksToFace and LinksToEdge read them. The first LinksToEdge that finds its number
 * builds finder_ from the edges and bodies present then, so filling has to come before it.
 */
#include "kernel/formats/jt/numbered_pieces.h"

#include <algorithm>

#include "kernel/formats/shared/topology_links.h"

namespace kvn::kernel::jt {

// These stand here because destroying finder_ needs the complete PieceFinder, which the header
// only declares.
NumberedPieces::NumberedPieces() = default;
NumberedPieces::NumberedPieces(NumberedPieces&&) noexcept = default;
NumberedPieces& NumberedPieces::operator=(NumberedPieces&&) noexcept = default;
NumberedPieces::~NumberedPieces() = default;

void NumberedPieces::Add(const std::vector<TransmittedItem>& bodies) {
  for (size_t first = 0, end; first < bodies.size(); first = end) {
    // Items that one body fell into.
    std::vector<std::pair<uint32_t, Face>> faces;
    std::vector<std::pair<uint32_t, TopoDS_Edge>> edges;
    for (end = first; end < bodies.size() && bodies[end].body == bodies[first].body; ++end) {
      const TransmittedItem& body = bodies[end];
      for (uint32_t i = 0; i < body.faces.size(); ++i) faces.push_back({body.faces[i], {body.item, i}});
      // A lost face keeps its place with an empty item, else the numbers of the faces behind it
      // would shift. LinksToFace passes over it.
      for (const uint32_t lost : body.lost_faces) faces.push_back({lost, {}});
      edges.insert(edges.end(), body.edges.begin(), body.edges.end());
      bodies_.push_back(body.item);
    }
    // Only the order of identifiers counts, not their gaps: faces with 5, 7, 7 and 9 give three
    // entries, the second with two pieces.
    const auto identifier = [](const auto& piece) { return piece.first; };
    std::ranges::stable_sort(faces, {}, identifier);
    std::ranges::stable_sort(edges, {}, identifier);
    // Faces that healing added have no number, unless the file has none at all.
    if (!faces.empty() && faces.back().first) std::erase_if(faces, [](const auto& face) { return !face.first; });
    // Pieces of one that was cut share its number.
    const auto add = [](const auto& sorted, auto& numbered) {
      for (size_t i = 0; i < sorted.size(); ++i) {
        if (i == 0 || sorted[i].first != sorted[i - 1].first || !sorted[i].first) numbered.emplace_back();
        numbered.back().push_back(sorted[i].second);
      }
    };
    add(faces, faces_), add(edges, edges_);
  }
}

void NumberedPieces::SetFace(uint32_t number, const Face& face) {
  constexpr uint32_t kMost = 1'000'000;  // a damaged file can say any number
  if (number >= kMost) return;
  if (number >= faces_.size()) faces_.resize(number + 1);
  faces_[number] = {face};
}

// The others' numbers shift by as many entries as stand here already. Their bodies come along
// because edges are searched for in them.
void NumberedPieces::Append(NumberedPieces&& others) {
  std::ranges::move(others.faces_, std::back_inserter(faces_));
  std::ranges::move(others.edges_, std::back_inserter(edges_));
  std::ranges::move(others.bodies_, std::back_inserter(bodies_));
}

std::vector<Ref<MarkupLinkedItem>> NumberedPieces::LinksToFace(uint32_t number) const {
  std::vector<Ref<MarkupLinkedItem>> links;
  if (number >= faces_.size()) return links;
  for (const Face& face : faces_[number])
    if (Ref<MarkupLinkedItem> link = face.item ? LinkTo(face) : nullptr) links.push_back(std::move(link));
  return links;
}

// The item must not be null. A face of a BrepModel is reached through a ReferenceOnTopology,
// another by its index in the link itself. Null if SetTarget refuses.
Ref<MarkupLinkedItem> NumberedPieces::LinkTo(const Face& face) {
  auto link = Make<MarkupLinkedItem>();
  if (const auto* const body = As<BrepModel>(face.item.get())) {
    auto piece = Make<ReferenceOnTopology>();
    piece->brep = body->brep.get();
    piece->item_kind = Kind::Face;
    piece->indices = {face.index};
    return link->SetTarget(piece.get()) ? link : nullptr;
  }
  link->mesh_piece = MarkupLinkedItem::Face;
  link->indices = {face.index};
  return link->SetTarget(face.item.get()) ? link : nullptr;
}

std::vector<Ref<MarkupLinkedItem>> NumberedPieces::LinksToEdge(uint32_t number) {
  std::vector<Ref<MarkupLinkedItem>> links;
  if (number >= edges_.size()) return links;
  // Built once for all edges, not just the one asked for, so that later calls only look up. Each
  // edge is wanted before the first body is searched.
  if (!finder_) {
    finder_ = std::make_unique<PieceFinder>();
    for (const std::vector<TopoDS_Edge>& pieces : edges_)
      for (const TopoDS_Edge& piece : pieces) finder_->Want(piece);
    for (const Ref<RepresentationItem>& item : bodies_)
      if (auto* const body = As<BrepModel>(item.get())) finder_->Search(*body);
  }
  for (const TopoDS_Edge& edge : edges_[number]) {
    Object* const piece = finder_->At(edge);
    auto link = Make<MarkupLinkedItem>();
    if (piece && link->SetTarget(piece)) links.push_back(link);
  }
  return links;
}

}  // namespace kvn::kernel::jt
