#include "kernel/topology/history.h"

#include <NCollection_DataMap.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>

namespace kvn::kernel {
namespace {

void Carry(const TopologyItem& from, TopologyItem& to) {
  if (from.HasDetails() && !to.HasDetails()) to.CopyDetails(from);
}

}  // namespace

History::History(std::vector<BrepData*> before) : before_(std::move(before)) {
  for (const BrepData* body : before_) maps_.push_back(MapOf(*body));
}

History History::OfCopy(BrepData& body, BrepData& copy) {
  History history;
  const auto follow = [&](const auto& items, std::vector<Step>& steps) {
    for (uint32_t i = 0; i < items.size(); ++i) steps.push_back({{&body, i}, {&copy, i}});
  };
  follow(body.Faces(), history.faces_);
  follow(body.Edges(), history.edges_);
  follow(body.Vertices(), history.vertices_);
  return history;
}

void History::Finish(const std::vector<BrepData*>& after, BRepTools_History& steps) {
  NCollection_DataMap<TopoDS_Shape, Place, TopTools_ShapeMapHasher> places;
  for (BrepData* body : after) {
    const auto map = MapOf(*body);
    for (const auto* items : {&map->faces, &map->edges, &map->vertices})
      for (int i = 1; i <= items->Extent(); ++i) places.Bind((*items)(i), {body, static_cast<uint32_t>(i - 1)});
  }

  const auto follow = [&](const TopTools_IndexedMapOfShape& items, BrepData* body, std::vector<Step>& result) {
    for (int i = 1; i <= items.Extent(); ++i) {
      const Place from{body, static_cast<uint32_t>(i - 1)};
      const auto add = [&](const TopoDS_Shape& shape) {
        if (const Place* to = places.Seek(shape)) result.push_back({from, *to});
      };
      const TopTools_ListOfShape& successors = steps.Modified(items(i));
      if (successors.IsEmpty()) add(items(i));  // it stayed, or is gone
      else
        for (const TopoDS_Shape& shape : successors) add(shape);
    }
  };
  for (size_t i = 0; i < before_.size(); ++i) {
    follow(maps_[i]->faces, before_[i], faces_);
    follow(maps_[i]->edges, before_[i], edges_);
    follow(maps_[i]->vertices, before_[i], vertices_);
  }
}

void History::CarryDetails() const {
  for (const auto& [from, to] : faces_) {
    if (from.body->HasGraph()) {
      Carry(*from.body->Faces()[from.position], *to.body->Faces()[to.position]);
    } else if (const Graphics* graphics = from.body->FaceGraphics(from.position)) {
      if (!to.body->FaceGraphics(to.position)) to.body->SetFaceGraphics(to.position, *graphics);
    }
  }
  for (const auto& [from, to] : edges_)
    if (from.body->HasGraph()) Carry(*from.body->Edges()[from.position], *to.body->Edges()[to.position]);
  for (const auto& [from, to] : vertices_)
    if (from.body->HasGraph()) Carry(*from.body->Vertices()[from.position], *to.body->Vertices()[to.position]);
}

}  // namespace kvn::kernel
