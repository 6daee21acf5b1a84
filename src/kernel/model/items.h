// Representation items: the geometric content of a part, of nine kinds.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/object/entity.h"

namespace kvn::kernel {

class BrepData;
class CoordinateSystem;
class SingleWireBody;
class Tessellation;
class Transformation;
struct MeshOptions;  // kernel/tessellation/mesher.h

class RepresentationItem : public Of<GraphicEntity, Kind::RepresentationItem> {
 public:
  RepresentationItem();
  RepresentationItem(const RepresentationItem& other);  // shares what the other refers to
  ~RepresentationItem() override;

  // Where the item lies in its part; null when it needs no placement.
  CoordinateSystem* coordinate_system() const { return coordinate_system_.get(); }
  // False when it would lead back to this item.
  [[nodiscard]] bool SetCoordinateSystem(CoordinateSystem* system);

  // The tessellation. One that was deferred is made by the first call; it stays deferred when it can't be made.
  Tessellation* tessellation();
  void SetTessellation(Tessellation* tessellation);             // null takes it away
  bool HasTessellation() const { return bool(tessellation_); }  // made already
  // Leaves the tessellation to the first who asks for it. The options are shared by the items of a load.
  void DeferTessellation(std::shared_ptr<const MeshOptions> options);
  // Replaces the tessellation; keeps the old one and answers false when no new one can be made.
  bool Tessellate(const MeshOptions& options);

 protected:
  // Null when the item is of a kind that isn't tessellated, or its geometry has no mesh.
  virtual Ref<Tessellation> MakeTessellation(const MeshOptions& options);

 private:
  Ref<CoordinateSystem> coordinate_system_;
  Ref<Tessellation> tessellation_;
  std::shared_ptr<const MeshOptions> deferred_;
};

class BrepModel final : public Of<RepresentationItem, Kind::BrepModel> {
 public:
  // Its tessellation is deferred, with default options.
  explicit BrepModel(BrepData* brep = nullptr, bool solid = false);
  BrepModel(const BrepModel& other);
  ~BrepModel() override;

  Ref<BrepData> brep;
  bool solid = false;

 protected:
  Ref<Tessellation> MakeTessellation(const MeshOptions& options) override;
};

class CurveItem final : public Of<RepresentationItem, Kind::CurveItem> {
 public:
  explicit CurveItem(SingleWireBody* body = nullptr);
  CurveItem(const CurveItem& other);
  ~CurveItem() override;

  Ref<SingleWireBody> body;

 protected:
  Ref<Tessellation> MakeTessellation(const MeshOptions& options) override;
};

class DirectionItem final : public Of<RepresentationItem, Kind::DirectionItem> {
 public:
  std::optional<Vec3> origin;
  Vec3 direction;
};

// An unbounded plane: one face without loops.
class PlaneItem final : public Of<RepresentationItem, Kind::PlaneItem> {
 public:
  explicit PlaneItem(BrepData* brep = nullptr);
  PlaneItem(const PlaneItem& other);
  ~PlaneItem() override;

  Ref<BrepData> brep;
};

class PointSet final : public Of<RepresentationItem, Kind::PointSet> {
 public:
  std::vector<Vec3> points;
};

// A body that has a tessellation and no exact geometry.
class PolyBrepModel final : public Of<RepresentationItem, Kind::PolyBrepModel> {
 public:
  bool closed = false;
};

class PolyWire final : public Of<RepresentationItem, Kind::PolyWire> {};

class ItemSet final : public Of<RepresentationItem, Kind::ItemSet> {
 public:
  const std::vector<Ref<RepresentationItem>>& items() const { return items_; }
  // Both change nothing and answer false when an item contains or refers to this set.
  [[nodiscard]] bool Add(RepresentationItem* item);
  [[nodiscard]] bool Assign(const std::vector<RepresentationItem*>& items);

 private:
  std::vector<Ref<RepresentationItem>> items_;
};

class CoordinateSystem final : public Of<RepresentationItem, Kind::CoordinateSystem> {
 public:
  explicit CoordinateSystem(Transformation* transformation = nullptr);
  CoordinateSystem(const CoordinateSystem& other);
  ~CoordinateSystem() override;

  Ref<Transformation> transformation;
};

// A free-standing copy that shares nothing with the item.
Ref<RepresentationItem> DeepCopy(const RepresentationItem& item);

}  // namespace kvn::kernel
