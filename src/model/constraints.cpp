// Constraints and publications.
#include "kernel/model/constraint.h"

#include <kvnlibs/constraints.h>

#include <unordered_set>

#include "frame/fields.h"
#include "kernel/model/held_components.h"
#include "kernel/model/publication.h"

using namespace kvn;
using kernel::Constraint;
using kernel::ConstraintGroup;
using kernel::ConstraintLinkedItem;
using kernel::ProductOccurrence;
using kernel::Publication;
using kernel::PublicationLinkedItem;
using kernel::PublicationSet;

using ConstraintData = KVNAsmConstraintData;
using ParameterData = KVNAsmConstraintParameterData;

// The one structure serves both kinds of constraint, so the list covers what either Fill overload
// can allocate: the members come from a group, the linked items and parameters from a single
// constraint. An array that a Fill newly allocates has to be named here as well.
template <>
inline constexpr std::tuple kvn::kAllocated<ConstraintData>{
    &ConstraintData::m_ppMembers, &ConstraintData::m_ppLinkedItems, &ConstraintData::m_asParameters};

namespace {

// The record serves twice: as the filler handed to Get in KVNAsmPublicationGet, and as the source
// of the kAllocated list further down. A field added here therefore reaches both places at once.
constexpr Record kPublication{Links{&KVNAsmPublicationData::m_uiLinkedItemsSize,
                                    &KVNAsmPublicationData::m_ppLinkedItems, &Publication::linked_items}};
constexpr Record kPublicationSet{Links{&KVNAsmPublicationSetData::m_uiPublicationsSize,
                                       &KVNAsmPublicationSetData::m_ppPublications, &PublicationSet::publications}};

// The code is an index into the table. Codes 1 and 2 both give type 2, and the last two entries
// are crossed: code 7 gives 8 and code 8 gives 7. A code of 9 or more gives 0, the same as code 0.
// Type 1 never comes from here, because the Fill for groups writes that one.
uint32_t TypeOf(uint32_t code) {
  constexpr uint32_t kTypes[] = {0, 2, 2, 3, 4, 5, 6, 8, 7};
  return code < std::size(kTypes) ? kTypes[code] : 0;
}

// The alternative held by the variant decides the type tag that Fill writes, so an integer must be
// stored as int32_t and not as a double. The name is a bare pointer; ParametersOf gives it string
// literals, which outlive every use.
struct Parameter {
  const char* name;
  std::variant<int32_t, double> value;
};

// The form decides which of the shared integers and numbers are read and what they are called. The
// same slot can mean different things: the orientation is the second integer of a contact, but the
// first of a distance or an orientation. Any other form has no parameters.
std::vector<Parameter> ParametersOf(const Constraint& constraint) {
  const auto& [first, second] = constraint.integers;
  const auto& [value, lower, upper] = constraint.numbers;
  switch (constraint.form) {
    case Constraint::Contact:
      return {{"ContactType", first}, {"Orientation", second}};
    case Constraint::Distance:
      // Limits that both equal the value add nothing and are left out. A distance of 5 with limits
      // 5 and 5 gives two parameters, while limits 4 and 6 give four. The comparison is exact, so
      // even a tiny difference brings the limits back.
      if (value == lower && value == upper) return {{"Value", value}, {"Orientation", first}};
      return {{"Value", value}, {"LowerLimit", lower}, {"UpperLimit", upper}, {"Orientation", first}};
    case Constraint::Orientation:
      return {{"Orientation", first}};
    default:
      return {};
  }
}

// The tag and the union member are set together in each branch, since a reader can only tell from
// the tag which member holds the value. Each parameter carries exactly one value.
void Fill(const Parameter& parameter, ParameterData& data) {
  constexpr uint32_t kInteger = 6, kDouble = 8;
  data.m_pcParameterName = parameter.name;
  data.m_sValue.m_uiValuesSize = 1;
  if (const auto* const integer = std::get_if<int32_t>(&parameter.value)) {
    data.m_sValue.m_eValueType = kInteger;
    data.m_sValue.m_uValue.m_iValue = *integer;
  } else {
    data.m_sValue.m_eValueType = kDouble;
    data.m_sValue.m_uValue.m_dValue = std::get<double>(parameter.value);
  }
}

void Fill(const Constraint& constraint, ConstraintData& data) {
  data.m_eConstraintType = TypeOf(constraint.code);
  data.m_uiConstraintFlags = constraint.state;
  // Raw pointers are enough here, because the constraint keeps the items alive until CopyHandles
  // has run.
  std::vector<ConstraintLinkedItem*> items;  // the first for each occurrence
  std::unordered_set<const kernel::Object*> seen;
  // The set is keyed by the occurrence, not by the item, and insert reports whether the key was
  // new. Items on occurrences A, A, B thus give the first A item and the B item, in their stored
  // order. Items with a null occurrence would count as sharing one.
  for (const auto& item : constraint.linked_items)
    if (seen.insert(item->occurrence.get()).second) items.push_back(item.get());
  CopyHandles(items, data.m_ppLinkedItems, data.m_uiLinkedItemsSize);
  FillArray(ParametersOf(constraint), data.m_asParameters, data.m_uiParametersSize,
            [](const Parameter& parameter, ParameterData& data) { Fill(parameter, data); });
}

// Constraints and inner groups go into one array, constraints first. Inner groups are not
// expanded: a caller gets their handles and asks KVNAsmConstraintGet about each in turn. Only the
// type and the members are written, so the other fields stay as they came.
void Fill(const ConstraintGroup& group, ConstraintData& data) {
  constexpr uint32_t kGroup = 1;
  data.m_eConstraintType = kGroup;
  std::vector<kernel::Entity*> members;
  for (const auto& constraint : group.constraints) members.push_back(constraint.get());
  for (const auto& inner : group.groups) members.push_back(inner.get());
  CopyHandles(members, data.m_ppMembers, data.m_uiMembersSize);
}

// A link that leads nowhere leaves the structure empty.
template <class D>
void FillLink(const kernel::LinkedItem& item, D& data) {
  // The target is tested before anything is written, so an occurrence is never reported without a
  // reference beside it.
  if (!item.target()) return;
  data.m_pTarget = HandleOf(item.occurrence);
  data.m_pReference = HandleOf(item.target());
}

// The arrays that an earlier call allocated.
template <class... Arrays>
void ReleaseArrays(Arrays*... arrays) {
  (FreeAllocated(std::exchange(*arrays, nullptr)), ...);
}

// Carries out both component queries, which differ only in the finder passed in. A null occurrence
// asks for release: the array is freed, its pointer set to null, and the count left as it was.
// Otherwise both outputs are emptied before the handle is checked, so a wrong handle or a finder
// without a result leaves an empty list behind the error.
KVNResultCode GetComponents(KVNEntityHandle occurrence, uint32_t* count, KVNEntityHandle** components,
                            std::optional<kernel::Components> (*find)(const ProductOccurrence&)) {
  return Enter([&] {
    Require(count && components, KVN_INVALID_ENTITY_NULL);
    if (!occurrence) return ReleaseArrays(components);
    *components = nullptr;
    *count = 0;
    const auto found = find(Need<ProductOccurrence>(occurrence));
    Require(found.has_value(), KVN_ERROR);
    CopyHandles(*found, *components, *count);
  });
}

}  // namespace

template <>
inline constexpr std::tuple kvn::kAllocated<KVNAsmPublicationData> = kPublication.Allocated();
template <>
inline constexpr std::tuple kvn::kAllocated<KVNAsmPublicationSetData> = kPublicationSet.Allocated();

KVNResultCode KVNAsmConstraintGet(KVNEntityHandle constraint, ConstraintData* data) {
  // Asks for a plain Entity because the handle may stand for a group or for a single constraint.
  // The callback sorts out which, and returns a code of its own so that any other entity is
  // refused as a wrong type.
  return Get<kernel::Entity>(constraint, data, [](const kernel::Entity& entity, ConstraintData& data) {
    if (const auto* const group = kernel::As<ConstraintGroup>(&entity)) Fill(*group, data);
    else if (const auto* const single = kernel::As<Constraint>(&entity)) Fill(*single, data);
    else return KVN_INVALID_ENTITY_TYPE;
    return KVN_SUCCESS;
  });
}

KVNResultCode KVNMiscConstraintLinkedItemGet(KVNEntityHandle linked_item, KVNMiscConstraintLinkedItemData* data) {
  return Get<ConstraintLinkedItem>(linked_item, data, [](const ConstraintLinkedItem& item, auto& data) {
    constexpr uint32_t kFirst = 8, kSecond = 16;
    FillLink(item, data);
    // The first flag wins when both are set: flags 8 or 24 give 1, flags 16 give 2, and flags with
    // neither bit give 0. Without a target the qualifier is not written, in line with FillLink.
    if (item.target()) data.m_uiQualifier = item.flags & kFirst ? 1 : item.flags & kSecond ? 2 : 0;
  });
}

KVNResultCode KVNAsmGetFixedComponents(KVNEntityHandle occurrence, uint32_t* count, KVNEntityHandle** components) {
  return GetComponents(occurrence, count, components, kernel::FixedComponents);
}

KVNResultCode KVNAsmGetFlexibleComponents(KVNEntityHandle occurrence, uint32_t* count, KVNEntityHandle** components) {
  return GetComponents(occurrence, count, components, kernel::FlexibleComponents);
}

KVNResultCode KVNAsmGetFixedTogetherComponents(KVNEntityHandle occurrence, uint32_t* group_count,
                                               uint32_t** group_sizes, KVNEntityHandle** components) {
  return Enter([&] {
    Require(group_count && group_sizes && components, KVN_INVALID_ENTITY_NULL);
    if (!occurrence) return ReleaseArrays(group_sizes, components);
    // The handle is resolved before the outputs are emptied, so here a wrong handle leaves them as
    // they were, unlike in GetComponents.
    const auto& object = Need<ProductOccurrence>(occurrence);
    *group_count = 0;
    *group_sizes = nullptr;
    *components = nullptr;
    const auto groups = kernel::ComponentsFixedTogether(object);
    Require(groups.has_value(), KVN_ERROR);
    uint32_t component_count;
    // The components of all groups lie in one flat array. Their total stays in this local variable
    // and is not returned; the caller has the group sizes to go by.
    CopyHandles(groups->components, *components, component_count);
    // Two arrays are allocated one after the other. If the second copy throws, the first is freed
    // and its pointer nulled before the error goes on, so the caller is not left with components
    // that have no sizes.
    try {
      CopyArray(groups->sizes, *group_sizes, *group_count);
    } catch (...) {
      ReleaseArrays(components);
      throw;
    }
  });
}

KVNResultCode KVNAsmPublicationSetGet(KVNEntityHandle set, KVNAsmPublicationSetData* data) {
  return Get<PublicationSet>(set, data, kPublicationSet);
}

KVNResultCode KVNAsmPublicationGet(KVNEntityHandle publication, KVNAsmPublicationData* data) {
  return Get<Publication>(publication, data, kPublication);
}

KVNResultCode KVNAsmPublicationLinkedItemGet(KVNEntityHandle linked_item, KVNAsmPublicationLinkedItemData* data) {
  return Get<PublicationLinkedItem>(linked_item, data,
                                    [](const PublicationLinkedItem& item, auto& data) { FillLink(item, data); });
}
