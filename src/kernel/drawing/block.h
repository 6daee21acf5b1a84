// What is drawn on a sheet: blocks of curves, filled areas, pictures, points and markups, and of further blocks.
//
// Coordinates are those of the sheet, or of the view that shows the block; a block with a coordinate system lies within
// what holds it as that says, so that many can show the same content.
#pragma once

#include <vector>

#include "kernel/geometry/curve.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

class DrawingView;
class Markup;
class MarkupWriter;
class SurfacePlane;

class DrawingEntity : public Of<GraphicEntity, Kind::DrawingEntity> {
 public:
  // Draws the entity as one shape, whatever its style.
  virtual void Draw(MarkupWriter& writer, const MeshParameters& parameters) const = 0;
};

class DrawingCurve final : public Of<DrawingEntity, Kind::DrawingCurve> {
 public:
  DrawingCurve();
  explicit DrawingCurve(Ref<Curve> curve);
  ~DrawingCurve() override;
  void Draw(MarkupWriter& writer, const MeshParameters& parameters) const override;

  Ref<Curve> curve;  // 2D; 3D when there is a plane
  Interval interval;
  Ref<SurfacePlane> plane;  // null for the plane of the sheet
};

// How areas are filled whose boundaries lie within each other.
enum class FillMode : uint32_t { EvenOdd, Outermost, All };

class FilledArea final : public Of<DrawingEntity, Kind::FilledArea> {
 public:
  void Draw(MarkupWriter& writer, const MeshParameters& parameters) const override;

  std::vector<Ref<Curve>> boundaries;  // closed
  FillMode mode = FillMode::EvenOdd;
  uint32_t pattern = 0;  // place in the table of fill patterns
  bool flag = false;
};

class DrawingPicture final : public Of<DrawingEntity, Kind::DrawingPicture> {
 public:
  void Draw(MarkupWriter& writer, const MeshParameters& parameters) const override;

  uint32_t picture = 0;  // place in the table of pictures
  Vec2 corner, size;     // the lower left one
};

class DrawingVertices final : public Of<DrawingEntity, Kind::DrawingVertices> {
 public:
  void Draw(MarkupWriter& writer, const MeshParameters& parameters) const override;

  std::vector<Vec2> points;
};

// Its tessellation shows its own entities, one shape for each and in their order.
class DrawingBlock : public Of<RepresentationItem, Kind::DrawingBlock> {
 public:
  DrawingBlock();
  DrawingBlock(const DrawingBlock& other);
  ~DrawingBlock() override;
  RepresentationItem* Clone() const override { return new DrawingBlock(*this); }

  std::vector<Ref<DrawingEntity>> entities;
  std::vector<Ref<Markup>> markups;
  std::vector<Ref<DrawingBlock>> blocks;

 protected:
  Ref<Tessellation> MakeTessellation(const MeshParameters& parameters) const override;
};

// A block that does something to a view, such as to cut a part of it out.
class OperatorBlock final : public Of<DrawingBlock, Kind::OperatorBlock> {
 public:
  OperatorBlock();
  OperatorBlock(const OperatorBlock& other);
  ~OperatorBlock() override;
  RepresentationItem* Clone() const override { return new OperatorBlock(*this); }

  int32_t type = -1;  // -1 for none
  Ref<DrawingView> view;
};

// Whether the definition of the curve goes that far.
bool Reaches(const Curve& curve, Interval interval);

// Whether a curve, or the pieces that it is made of, end where they begin.
bool IsClosed(const Curve& curve);

// Lays a curve that is parallel to the plane of the sheet into that.
Ref<Curve> Flattened(const Curve& curve);

}  // namespace kvn::kernel
