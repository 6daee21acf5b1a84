#include "kernel/model/references.h"

#include "kernel/model/items.h"

namespace kvn::kernel {

Target::Target(Object* object) : object_(object) {
  if (Is<ReferenceOnTopology>(object) || Is<ReferenceOnCsysItem>(object) || Is<EntityReference>(object))
    pointer_ = object;
}

EntityReference::EntityReference() = default;
EntityReference::~EntityReference() = default;
EntityReference* EntityReference::Clone() const { return new EntityReference(*this); }
MarkupLinkedItem* MarkupLinkedItem::Clone() const { return new MarkupLinkedItem(*this); }

template <Kind K>
LinkedItemOf<K>* LinkedItemOf<K>::Clone() const {
  return new LinkedItemOf(*this);
}
template class LinkedItemOf<Kind::ConstraintLinkedItem>;
template class LinkedItemOf<Kind::PublicationLinkedItem>;
template class LinkedItemOf<Kind::FeatureLinkedItem>;

bool EntityReference::SetTarget(Object* target) {
  for (const auto* next = As<EntityReference>(target); next; next = As<EntityReference>(next->target()))
    if (next == this) return false;
  target_ = target;
  return true;
}

}  // namespace kvn::kernel
