#include "kernel/formats/jt/numbered_pieces.h"

#include <algorithm>

#include "kernel/formats/shared/topology_links.h"

namespace kvn::kernel::jt {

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
      edges.insert(edges.end(), body.edges.begin(), body.edges.end());
      bodies_.push_back(body.item);
    }
    const auto identifier = [](const auto& piece) { return piece.first; };
    std::ranges::stable_sort(faces, {}, identifier);
    std::ranges::stable_sort(edges, {}, identifier);
    for (auto& [number, face] : faces) faces_.push_back(std::move(face));
    for (auto& [number, edge] : edges) edges_.push_back(std::move(edge));
  }
}

void NumberedPieces::SetFace(uint32_t number, const Face& face) {
  constexpr uint32_t kMost = 1'000'000;  // a damaged file can say any number
  if (number >= kMost) return;
  if (number >= faces_.size()) faces_.resize(number + 1);
  faces_[number] = face;
}

void NumberedPieces::Append(NumberedPieces&& others) {
  std::ranges::move(others.faces_, std::back_inserter(faces_));
  std::ranges::move(others.edges_, std::back_inserter(edges_));
  std::ranges::move(others.bodies_, std::back_inserter(bodies_));
}

Ref<MarkupLinkedItem> NumberedPieces::LinkToFace(uint32_t number) const {
  if (number >= faces_.size() || !faces_[number].item) return nullptr;
  const Face& face = faces_[number];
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

Ref<MarkupLinkedItem> NumberedPieces::LinkToEdge(uint32_t number) {
  if (number >= edges_.size() || edges_[number].IsNull()) return nullptr;
  if (!finder_) {
    finder_ = std::make_unique<PieceFinder>();
    for (const TopoDS_Edge& edge : edges_)
      if (!edge.IsNull()) finder_->Want(edge);
    for (const Ref<RepresentationItem>& item : bodies_)
      if (auto* const body = As<BrepModel>(item.get())) finder_->Search(*body);
  }
  Object* const piece = finder_->At(edges_[number]);
  auto link = Make<MarkupLinkedItem>();
  return piece && link->SetTarget(piece) ? link : nullptr;
}

}  // namespace kvn::kernel::jt
