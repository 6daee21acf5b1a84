// Views, the tree of annotations, and the markups in it with their links.
#include <kvnlibs/markup.h>

#include "frame/fields.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/view.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMkpAnnotationSetData>{&KVNMkpAnnotationSetData::m_ppAnnotations};
template <>
inline constexpr std::tuple kAllocated<KVNMkpAnnotationReferenceData>{&KVNMkpAnnotationReferenceData::m_ppLinkedItems};
template <>
inline constexpr std::tuple kAllocated<KVNMkpViewData>{
    &KVNMkpViewData::m_ppAnnotations, &KVNMkpViewData::m_ppLinkedItems, &KVNMkpViewData::m_ppDisplayFilters};
template <>
inline constexpr std::tuple kAllocated<KVNMkpMarkupData>{&KVNMkpMarkupData::m_ppLeaders,
                                                         &KVNMkpMarkupData::m_ppLinkedItems};

namespace {

using kernel::AnnotationEntity;
using kernel::AnnotationItem;
using kernel::AnnotationReference;
using kernel::AnnotationSet;
using kernel::Leader;
using kernel::Markup;
using kernel::MarkupLinkedItem;
using kernel::Ref;
using kernel::View;

// The reference of a linked item came after version 2.1 of the interface.
constexpr int32_t kBeforeReferences = 20001;

constexpr Record kAnnotationReference{Links{&KVNMkpAnnotationReferenceData::m_uiLinkedItemsSize,
                                            &KVNMkpAnnotationReferenceData::m_ppLinkedItems,
                                            &AnnotationReference::linked_items}};

constexpr Record kView{
    Links{&KVNMkpViewData::m_uiAnnotationsSize, &KVNMkpViewData::m_ppAnnotations, &View::annotations},
    Links{&KVNMkpViewData::m_uiLinkedItemsSize, &KVNMkpViewData::m_ppLinkedItems, &View::linked_items},
    Links{&KVNMkpViewData::m_uiDisplayFiltersSize, &KVNMkpViewData::m_ppDisplayFilters, &View::display_filters},
    Link{&KVNMkpViewData::m_pPlane, &View::plane},
    Link{&KVNMkpViewData::m_pSceneDisplayParameters, &View::scene_display_parameters},
    Value{&KVNMkpViewData::m_bIsAnnotationView, &View::is_annotation_view},
    Value{&KVNMkpViewData::m_bIsDefaultView, &View::is_default_view}};

constexpr Record kMarkup{
    Links{&KVNMkpMarkupData::m_uiLeadersSize, &KVNMkpMarkupData::m_ppLeaders, &Markup::leaders},
    Links{&KVNMkpMarkupData::m_uiLinkedItemsSize, &KVNMkpMarkupData::m_ppLinkedItems, &Markup::linked_items},
    Link{&KVNMkpMarkupData::m_pTessellation, &Markup::tessellation}};

template <class T>
void RemoveDuplicates(std::vector<Ref<T>>& objects) {
  std::vector<Ref<T>> unique;
  for (Ref<T>& object : objects)
    if (std::find(unique.begin(), unique.end(), object) == unique.end()) unique.push_back(std::move(object));
  objects = std::move(unique);
}

// A link may lead to an entity of the model, or to an object that names a part of one.
kernel::Object* NeedLinkTarget(KVNEntityHandle handle) {
  auto* const object = NeedOrNull<kernel::Object>(handle);
  Require(!object || kernel::Is<kernel::Entity>(object) || kernel::Is<kernel::ReferenceOnTopology>(object) ||
              kernel::Is<kernel::ReferenceOnCsysItem>(object),
          KVN_INVALID_ENTITY_TYPE);
  return object;
}

KVNResultCode GetLinksWithTag(KVNEntityHandle markup, kernel::LinkTag tag, uint32_t* count, KVNEntityHandle** items) {
  return Enter([&] {
    Require(items, KVN_ERROR);
    if (!markup) {
      FreeAllocated(std::exchange(*items, nullptr));
      return;
    }
    Require(count, KVN_ERROR);
    *count = 0;
    *items = nullptr;
    std::vector<MarkupLinkedItem*> tagged;
    for (const auto& item : Need<Markup>(markup).linked_items)
      if (item->tags & tag) tagged.push_back(item.get());
    CopyHandles(tagged, *items, *count);
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

// --- the annotation tree

KVNResultCode KVNMkpAnnotationItemGet(KVNEntityHandle item, KVNMkpAnnotationItemData* data) {
  return Get<AnnotationItem>(item, data, [](const AnnotationItem& item, KVNMkpAnnotationItemData& data) {
    data.m_pMarkup = HandleOf(item.markup);
  });
}

KVNResultCode KVNMkpAnnotationItemCreate(const KVNMkpAnnotationItemData* data, KVNEntityHandle* item) {
  return Create(data, item, [](const KVNMkpAnnotationItemData& data) {
    auto& markup = Need<Markup>(data.m_pMarkup);
    auto item = kernel::Make<AnnotationItem>();
    item->markup = &markup;
    return item;
  });
}

KVNResultCode KVNMkpAnnotationSetGet(KVNEntityHandle set, KVNMkpAnnotationSetData* data) {
  return Get<AnnotationSet>(set, data, [](const AnnotationSet& set, KVNMkpAnnotationSetData& data) {
    CopyHandles(set.annotations(), data.m_ppAnnotations, data.m_uiAnnotationsSize);
  });
}

KVNResultCode KVNMkpAnnotationSetCreate(const KVNMkpAnnotationSetData* data, KVNEntityHandle* set) {
  bool has_null = false;
  const KVNResultCode code = Create(data, set, [&](const KVNMkpAnnotationSetData& data) {
    const auto annotations = PresentObjectsOf<AnnotationEntity>(data.m_ppAnnotations, data.m_uiAnnotationsSize);
    has_null = annotations.size() != data.m_uiAnnotationsSize;
    auto set = kernel::Make<AnnotationSet>();
    for (AnnotationEntity* annotation : annotations) set->Add(annotation);
    return set;
  });
  return code == KVN_SUCCESS && has_null ? KVN_ANNOTATIONSET_WITH_NULL_ELEMENT : code;
}

KVNResultCode KVNMkpAnnotationSetInsertAnnotationEntity(KVNEntityHandle set, KVNEntityHandle annotation) {
  return Enter([&] {
    auto& object = Need<AnnotationSet>(set);
    Require(object.Add(&Need<AnnotationEntity>(annotation)), KVN_INVALID_DATA);  // it holds this set
  });
}

KVNResultCode KVNMkpAnnotationReferenceGet(KVNEntityHandle reference, KVNMkpAnnotationReferenceData* data) {
  return Get<AnnotationReference>(reference, data, kAnnotationReference);
}

KVNResultCode KVNMkpAnnotationReferenceCreate(const KVNMkpAnnotationReferenceData* data, KVNEntityHandle* reference) {
  return Create(data, reference, kAnnotationReference.Builds<AnnotationReference>());
}

// --- views

KVNResultCode KVNMkpViewGet(KVNEntityHandle view, KVNMkpViewData* data) { return Get<View>(view, data, kView); }

KVNResultCode KVNMkpViewCreate(const KVNMkpViewData* data, KVNEntityHandle* view) {
  return Create(data, view, [](const KVNMkpViewData& data) {
    Ref<View> view = kView.Builds<View>()(data);
    RemoveDuplicates(view->display_filters);
    return view;
  });
}

KVNResultCode KVNMkpViewGetFlags(KVNEntityHandle view, KVNMkpViewFlagsData* flags) {
  return Enter([&] {
    Require(flags, KVN_INVALID_DATA_STRUCT_NULL);
    *flags = {flags->m_usDataSize, true, true, true, true, true, true};
    const View& object = Need<View>(view);
    *flags = {flags->m_usDataSize, object.has_camera,     object.has_visibility, object.has_colors,
              object.has_section,  object.has_placements, object.has_rest};
  });
}

// --- links

KVNResultCode KVNMiscMarkupLinkedItemGet(KVNEntityHandle item, KVNMiscMarkupLinkedItemData* data) {
  return Get<MarkupLinkedItem>(item, data, [](const MarkupLinkedItem& item, KVNMiscMarkupLinkedItemData& data) {
    data.m_bLinkFlag1 = (item.flags & 1) != 0;
    data.m_bLinkFlag2 = (item.flags & 2) != 0;
    data.m_bLinkFlag3 = (item.flags & 4) != 0;
    data.m_bLinkFlag4 = (item.flags & 8) != 0;
    data.m_pTarget = HandleOf(item.occurrence);
    if (GetCallerInterfaceVersion() > kBeforeReferences) data.m_pReference = HandleOf(item.target());
  });
}

KVNResultCode KVNMiscMarkupLinkedItemCreate(const KVNMiscMarkupLinkedItemData* data, KVNEntityHandle* item) {
  return Create(data, item, [](const KVNMiscMarkupLinkedItemData& data) {
    auto* const occurrence = NeedOrNull<kernel::Entity>(data.m_pTarget);
    auto* const target = GetCallerInterfaceVersion() > kBeforeReferences ? NeedLinkTarget(data.m_pReference) : nullptr;
    auto item = kernel::Make<MarkupLinkedItem>();
    item->flags = static_cast<uint8_t>((data.m_bLinkFlag1 != 0) | (data.m_bLinkFlag2 != 0) << 1 |
                                       (data.m_bLinkFlag3 != 0) << 2 | (data.m_bLinkFlag4 != 0) << 3);
    item->occurrence = occurrence;
    Require(item->SetTarget(target), KVN_INVALID_ENTITY_TYPE);
    return item;
  });
}

KVNResultCode KVNMkpLinkForMarkupReferenceGet(KVNEntityHandle markup, uint32_t* count, KVNEntityHandle** items) {
  return GetLinksWithTag(markup, kernel::LinkMarkupReference, count, items);
}

KVNResultCode KVNMkpLinkForAdditionalMarkupReferenceGet(KVNEntityHandle markup, uint32_t* count,
                                                        KVNEntityHandle** items) {
  return GetLinksWithTag(markup, kernel::LinkAdditionalMarkupReference, count, items);
}

KVNResultCode KVNMkpAddMarkupLinkedItemTag(KVNEntityHandle item, uint8_t markup_reference) {
  return Enter([&] {
    Need<MarkupLinkedItem>(item).tags |=
        markup_reference ? kernel::LinkMarkupReference : kernel::LinkAdditionalMarkupReference;
  });
}

KVNResultCode KVNMkpDatumTargetSetDatumOwner(KVNEntityHandle datum_target, KVNEntityHandle datum) {
  return Enter([&] {
    Require(datum_target && datum, KVN_INVALID_ENTITY_NULL);
    Require(datum_target != datum, KVN_INVALID_DATA);
    auto& target = Need<Markup>(datum_target);
    auto& owner = Need<Markup>(datum);
    auto link = kernel::Make<MarkupLinkedItem>();
    link->tags = kernel::LinkDatumOwner;
    Require(link->SetTarget(&owner), KVN_INVALID_DATA);
    target.linked_items.push_back(std::move(link));
  });
}

// --- markups

KVNResultCode KVNMkpMarkupGet(KVNEntityHandle markup, KVNMkpMarkupData* data) {
  return Get<Markup>(markup, data, [](const Markup& markup, KVNMkpMarkupData& data) {
    data.m_eType = static_cast<uint32_t>(markup.type());
    data.m_eSubType = markup.subtype();
    kMarkup(markup, data);
  });
}

KVNResultCode KVNMkpMarkupCreate(const KVNMkpMarkupData* data, KVNEntityHandle* markup) {
  return Create(data, markup, [](const KVNMkpMarkupData& data) {
    Ref<Markup> markup = kMarkup.Builds<Markup>()(data);
    markup->SetType(static_cast<kernel::MarkupType>(data.m_eType), data.m_eSubType);
    return markup;
  });
}

KVNResultCode KVNMkpMarkupSet(KVNEntityHandle markup, const KVNMkpMarkupData* data) {
  return Enter([&] {
    auto& object = Need<Markup>(markup);
    CheckData(data);
    const auto leaders = ObjectsOf<Leader>(data->m_ppLeaders, data->m_uiLeadersSize);
    const auto items = ObjectsOf<MarkupLinkedItem>(data->m_ppLinkedItems, data->m_uiLinkedItemsSize);
    auto* const tessellation = NeedOrNull<kernel::TessellationMarkup>(data->m_pTessellation);
    object.leaders.insert(object.leaders.end(), leaders.begin(), leaders.end());
    object.linked_items.insert(object.linked_items.end(), items.begin(), items.end());
    if (tessellation) object.tessellation = tessellation;
  });
}
