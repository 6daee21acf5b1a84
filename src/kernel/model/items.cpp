#include "kernel/model/items.h"

#include <unordered_set>

#include "base/progress.h"

namespace kvn::kernel {
namespace {

// Whether a way leads from any of the items to another, through members of sets and coordinate systems.
bool LeadTo(std::vector<const RepresentationItem*> items, const RepresentationItem& target) {
  std::unordered_set<const RepresentationItem*> visited;
  while (!items.empty()) {
    const RepresentationItem* const item = items.back();
    items.pop_back();
    if (item == &target) return true;
    const RepresentationItem* const system = item->coordinate_system();
    const auto* const set = As<ItemSet>(item);
    if ((!system && !set) || !visited.insert(item).second) continue;
    if (system) items.push_back(system);
    if (set)
      for (const auto& member : set->items()) items.push_back(member.get());
  }
  return false;
}

}  // namespace

RepresentationItem::RepresentationItem() = default;
RepresentationItem::RepresentationItem(const RepresentationItem& other) = default;
RepresentationItem::~RepresentationItem() = default;

void RepresentationItem::TakeAfter(const RepresentationItem& source) {
  CopyDetails(source);
  if (tessellation_) return;
  if (source.origin_ == Origin::LeftOut) DropTessellation(source.deferred_);
  else DeferTessellation(source.deferred_);
}

bool RepresentationItem::SetCoordinateSystem(CoordinateSystem* system) {
  if (system && LeadTo({system}, *this)) return false;
  coordinate_system_ = system;
  return true;
}

void RepresentationItem::DeferTessellation(std::shared_ptr<const MeshParameters> parameters) {
  static const auto defaults = std::make_shared<const MeshParameters>();
  deferred_ = parameters ? std::move(parameters) : defaults;
  if (origin_ == Origin::LeftOut) origin_ = Origin::Given;
}

Tessellation* RepresentationItem::tessellation() {
  if (tessellation_) {
    if (origin_ == Origin::Geometry) UpdateLooks(*tessellation_);
  } else if (deferred_ && origin_ != Origin::LeftOut && !Tessellate(*deferred_) && IsBreakRequested()) {
    throw Interrupted{};
  }
  return tessellation_.get();
}

bool RepresentationItem::Tessellate(const MeshParameters& parameters) {
  Ref<Tessellation> made = MakeTessellation(parameters);
  if (!made) return false;
  tessellation_ = std::move(made);
  if (deferred_.get() != &parameters) deferred_ = std::make_shared<const MeshParameters>(parameters);
  origin_ = Origin::Geometry;
  return true;
}

void RepresentationItem::GeometryChanged() {
  if (origin_ != Origin::Geometry) return;
  tessellation_ = nullptr;
  origin_ = Origin::Given;
}

bool ItemSet::Add(RepresentationItem* item) {
  if (LeadTo({item}, *this)) return false;
  items_.emplace_back(item);
  return true;
}

bool ItemSet::Assign(const std::vector<RepresentationItem*>& items) {
  if (LeadTo({items.begin(), items.end()}, *this)) return false;
  items_ = {items.begin(), items.end()};
  return true;
}

}  // namespace kvn::kernel
