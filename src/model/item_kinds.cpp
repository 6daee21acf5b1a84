// Get, Create and Edit for each kind of representation item. Create and Edit share one function for each kind, which
// checks the structure and then takes it over.
#include <cstring>

#include <kvnlibs/items.h>

#include "frame/convert.h"
#include "kernel/model/items.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNRiPointSetData>{&KVNRiPointSetData::m_asPoints};
template <>
inline constexpr std::tuple kAllocated<KVNRiSetData>{&KVNRiSetData::m_ppRepItems};

namespace {

using namespace kernel;

void Put(const KVNRiBrepModelData& data, BrepModel& item) {
  item.brep = &Need<BrepData>(data.m_pBrepData, KVN_RI_BREPMODEL_INCONSISTENT_DATA);
  item.solid = data.m_bSolid;
  item.GeometryChanged();
}

void Put(const KVNRiCurveData& data, CurveItem& item) {
  item.body = &Need<SingleWireBody>(data.m_pBody, KVN_RI_CRV_INCONSISTENT_DATA);
  item.GeometryChanged();
}

void Put(const KVNRiPlaneData& data, PlaneItem& item) {
  auto& brep = Need<BrepData>(data.m_pBrepData, KVN_RI_PLANE_INCONSISTENT_DATA);
  Require(IsUnboundedPlane(brep), KVN_RI_PLANE_INCONSISTENT_DATA);
  item.brep = &brep;
}

void Put(const KVNRiDirectionData& data, DirectionItem& item) {
  item.direction = FromHost(data.m_sDirection);
  item.origin.reset();
  if (data.m_bHasOrigin) item.origin = FromHost(data.m_sOrigin);
}

void Put(const KVNRiPointSetData& data, PointSet& item) {
  const auto points = ArrayOf(data.m_asPoints, data.m_uiPointsSize);
  item.points.clear();
  item.points.reserve(points.size());
  for (const KVNVector3dData& point : points) item.points.push_back(FromHost(point));
}

void Put(const KVNRiCoordinateSystemData& data, CoordinateSystem& item) {
  item.transformation = &Need<Transformation>(data.m_pTransformation, KVN_CSYS_INCONSISTENT_EMPTY);
}

void Put(const KVNRiPolyBrepModelData& data, PolyBrepModel& item) { item.closed = data.m_bIsClosed; }

void Put(const KVNRiPolyWireData&, PolyWire&) {}

void Put(const KVNRiSetData& data, ItemSet& set) {
  std::vector<RepresentationItem*> items;
  for (KVNEntityHandle item : ArrayOf(data.m_ppRepItems, data.m_uiRepItemsSize)) {
    if (item) items.push_back(&Need<RepresentationItem>(item));
  }
  Require(set.Assign(items), KVN_INVALID_DATA);
}

template <class Item>
constexpr auto kBuild = [](const auto& data) {
  auto item = Make<Item>();
  Put(data, *item);
  return item;
};
constexpr auto kPut = [](const auto& data, auto& item) { Put(data, item); };

// The block of parsed data: this head and the payload behind it.
struct ParsedDataHead {
  uint32_t code, unused;
  uint64_t payload_size;
  double value;
};
static_assert(sizeof(ParsedDataHead) == 24);

template <class Item>
KVNResultCode GetSupport(KVNEntityHandle item, KVNEntityHandle* support) {
  if (!support) return KVN_ERROR;
  return Enter([&] {
    if (const KVNEntityHandle found = HandleOf(Need<Item>(item).support)) *support = found;
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNRiBrepModelGet(KVNEntityHandle item, KVNRiBrepModelData* data) {
  return Get<kernel::BrepModel>(item, data, [](const kernel::BrepModel& item, KVNRiBrepModelData& data) {
    data.m_bSolid = item.solid;
    data.m_pBrepData = HandleOf(item.brep);
  });
}
KVNResultCode KVNRiBrepModelCreate(const KVNRiBrepModelData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::BrepModel>);
}
KVNResultCode KVNRiBrepModelEdit(const KVNRiBrepModelData* data, KVNEntityHandle item) {
  return Edit<kernel::BrepModel>(data, item, kPut);
}

KVNResultCode KVNRiCurveGet(KVNEntityHandle item, KVNRiCurveData* data) {
  return Get<kernel::CurveItem>(
      item, data, [](const kernel::CurveItem& item, KVNRiCurveData& data) { data.m_pBody = HandleOf(item.body); });
}
KVNResultCode KVNRiCurveCreate(const KVNRiCurveData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::CurveItem>);
}
KVNResultCode KVNRiCurveEdit(const KVNRiCurveData* data, KVNEntityHandle item) {
  return Edit<kernel::CurveItem>(data, item, kPut);
}

KVNResultCode KVNRiPlaneGet(KVNEntityHandle item, KVNRiPlaneData* data) {
  return Get<kernel::PlaneItem>(
      item, data, [](const kernel::PlaneItem& item, KVNRiPlaneData& data) { data.m_pBrepData = HandleOf(item.brep); });
}
KVNResultCode KVNRiPlaneCreate(const KVNRiPlaneData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::PlaneItem>);
}
KVNResultCode KVNRiPlaneEdit(const KVNRiPlaneData* data, KVNEntityHandle item) {
  return Edit<kernel::PlaneItem>(data, item, kPut);
}

KVNResultCode KVNRiDirectionGet(KVNEntityHandle item, KVNRiDirectionData* data) {
  return Get<kernel::DirectionItem>(item, data, [](const kernel::DirectionItem& item, KVNRiDirectionData& data) {
    data.m_bHasOrigin = item.origin.has_value();
    if (item.origin) data.m_sOrigin = ToHost(*item.origin);
    data.m_sDirection = ToHost(item.direction);
  });
}
KVNResultCode KVNRiDirectionCreate(const KVNRiDirectionData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::DirectionItem>);
}
KVNResultCode KVNRiDirectionEdit(const KVNRiDirectionData* data, KVNEntityHandle item) {
  return Edit<kernel::DirectionItem>(data, item, kPut);
}

KVNResultCode KVNRiCoordinateSystemGet(KVNEntityHandle item, KVNRiCoordinateSystemData* data) {
  return Get<kernel::CoordinateSystem>(item, data,
                                       [](const kernel::CoordinateSystem& item, KVNRiCoordinateSystemData& data) {
                                         data.m_pTransformation = HandleOf(item.transformation);
                                       });
}
KVNResultCode KVNRiCoordinateSystemCreate(const KVNRiCoordinateSystemData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::CoordinateSystem>);
}
KVNResultCode KVNRiCoordinateSystemEdit(const KVNRiCoordinateSystemData* data, KVNEntityHandle item) {
  return Edit<kernel::CoordinateSystem>(data, item, kPut);
}

KVNResultCode KVNRiPolyBrepModelGet(KVNEntityHandle item, KVNRiPolyBrepModelData* data) {
  return Get<kernel::PolyBrepModel>(item, data, [](const kernel::PolyBrepModel& item, KVNRiPolyBrepModelData& data) {
    data.m_bIsClosed = item.closed;
  });
}
KVNResultCode KVNRiPolyBrepModelCreate(const KVNRiPolyBrepModelData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::PolyBrepModel>);
}
KVNResultCode KVNRiPolyBrepModelEdit(const KVNRiPolyBrepModelData* data, KVNEntityHandle item) {
  return Edit<kernel::PolyBrepModel>(data, item, kPut);
}

KVNResultCode KVNRiPolyWireGet(KVNEntityHandle item, KVNRiPolyWireData* data) {
  return Get<kernel::PolyWire>(item, data, [](const kernel::PolyWire&, KVNRiPolyWireData&) {});
}
KVNResultCode KVNRiPolyWireCreate(const KVNRiPolyWireData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::PolyWire>);
}

KVNResultCode KVNRiSetGet(KVNEntityHandle item, KVNRiSetData* data) {
  return Get<kernel::ItemSet>(item, data, [](const kernel::ItemSet& item, KVNRiSetData& data) {
    CopyHandles(item.items(), data.m_ppRepItems, data.m_uiRepItemsSize);
  });
}
KVNResultCode KVNRiSetCreate(const KVNRiSetData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::ItemSet>);
}
KVNResultCode KVNRiSetEdit(const KVNRiSetData* data, KVNEntityHandle item) {
  return Edit<kernel::ItemSet>(data, item, kPut);
}

// Walks over a model ask every item for its points.
KVNResultCode KVNRiPointSetGet(KVNEntityHandle item, KVNRiPointSetData* data) {
  return Get<kernel::RepresentationItem>(item, data, [](const kernel::RepresentationItem& item, auto& data) {
    if (const auto* set = kernel::As<kernel::PointSet>(&item)) {
      CopyArray(set->points, data.m_asPoints, data.m_uiPointsSize, [](kernel::Vec3 point) { return ToHost(point); });
    }
  });
}
KVNResultCode KVNRiPointSetCreate(const KVNRiPointSetData* data, KVNEntityHandle* item) {
  return Create(data, item, kBuild<kernel::PointSet>);
}
KVNResultCode KVNRiPointSetEdit(const KVNRiPointSetData* data, KVNEntityHandle item) {
  return Edit<kernel::PointSet>(data, item, kPut);
}

KVNResultCode KVNRiPointSetInsertPoint(const KVNVector3dData* point, KVNEntityHandle item) {
  return Edit<kernel::PointSet>(
      point, item, [](const KVNVector3dData& point, kernel::PointSet& set) { set.points.push_back(FromHost(point)); });
}

KVNResultCode KVNRiSetInsertRepresentationItem(KVNEntityHandle set, KVNEntityHandle item) {
  return Enter([&] {
    auto& items = Need<kernel::ItemSet>(set);
    Require(items.Add(&Need<kernel::RepresentationItem>(item)), KVN_INVALID_DATA);
  });
}

KVNResultCode KVNRiCurveSupportGet(KVNEntityHandle item, KVNEntityHandle* support) {
  return GetSupport<kernel::CurveItem>(item, support);
}
KVNResultCode KVNRiPlaneSupportGet(KVNEntityHandle item, KVNEntityHandle* support) {
  return GetSupport<kernel::PlaneItem>(item, support);
}

KVNResultCode KVNRiGetParsedData(KVNEntityHandle item, uint32_t* size, uint8_t** block) {
  if (size) *size = 0;
  if (block) *block = nullptr;
  return Enter([&] {
    Require(size && block, KVN_INVALID_ENTITY_NULL);
    const auto* model = Find<kernel::BrepModel>(item);
    if (!model || !model->brep || !model->brep->parsed_data) return;
    const kernel::ParsedData& parsed = *model->brep->parsed_data;
    const ParsedDataHead head{parsed.code, 0, parsed.payload.size(), parsed.value};
    *block = AllocateArray<uint8_t>(sizeof head + parsed.payload.size());
    std::memcpy(*block, &head, sizeof head);
    std::memcpy(*block + sizeof head, parsed.payload.data(), parsed.payload.size());
    *size = static_cast<uint32_t>(sizeof head + parsed.payload.size());
  });
}

KVNResultCode KVNRiSetParsedData(KVNEntityHandle item, uint32_t size, const uint8_t* block) {
  return Enter([&] {
    auto* model = Find<kernel::BrepModel>(item);
    ParsedDataHead head;
    Require(model && model->brep && block && size >= sizeof head, KVN_ERROR);
    std::memcpy(&head, block, sizeof head);
    Require(head.payload_size <= size - sizeof head, KVN_ERROR);
    const auto* payload = reinterpret_cast<const char*>(block + sizeof head);
    model->brep->parsed_data = {head.code, head.value, std::string(payload, head.payload_size)};
  });
}
