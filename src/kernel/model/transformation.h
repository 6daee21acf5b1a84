// Transformations as entities of a model: they place occurrences, coordinate systems and items.
#pragma once

#include "kernel/geometry/vector.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class Transformation : public Of<Object, Kind::Transformation> {
 public:
  virtual Matrix4x4 ToMatrix() const = 0;
  virtual Transformation* Clone() const = 0;
};

// Axes and scale factors; it mirrors when the scale factors of X and Z have opposite signs.
class CartesianTransformation final : public Of<Transformation, Kind::CartesianTransformation> {
 public:
  CartesianTransformation() = default;
  explicit CartesianTransformation(const Frame& frame) : frame(frame) {}

  Matrix4x4 ToMatrix() const override { return Matrix4x4(frame); }
  CartesianTransformation* Clone() const override { return new CartesianTransformation(*this); }

  Frame frame;
};

class GeneralTransformation final : public Of<Transformation, Kind::GeneralTransformation> {
 public:
  GeneralTransformation() = default;
  explicit GeneralTransformation(const Matrix4x4& matrix) : matrix(matrix) {}

  Matrix4x4 ToMatrix() const override { return matrix; }
  GeneralTransformation* Clone() const override { return new GeneralTransformation(*this); }

  Matrix4x4 matrix;
};

// Cartesian where axes and scale factors can say it, else general.
Ref<Transformation> MakeTransformation(const Matrix4x4& matrix);

}  // namespace kvn::kernel
