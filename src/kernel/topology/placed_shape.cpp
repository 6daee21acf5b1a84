#include "kernel/topology/placed_shape.h"

#include <Standard_Failure.hxx>
#include <cmath>

#include "kernel/geometry/error.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/scaled_shape.h"

namespace kvn::kernel {

bool IsRigid(const Matrix4x4& matrix) { return matrix.UniformScale() && std::abs(matrix.Determinant() - 1) < 1e-9; }

gp_Trsf TrsfOf(const Matrix4x4& m) {
  gp_Trsf trsf;
  trsf.SetValues(m.m[0], m.m[4], m.m[8], m.m[12], m.m[1], m.m[5], m.m[9], m.m[13], m.m[2], m.m[6], m.m[10], m.m[14]);
  if (IsRigid(m)) trsf.SetScaleFactor(1);  // locations take no rounding errors
  return trsf;
}

TopoDS_Shape Placed(const TopoDS_Shape& shape, const Matrix4x4& matrix) try {
  if (shape.IsNull() || matrix.IsIdentity()) return shape;
  if (IsRigid(matrix)) return shape.Moved(TopLoc_Location(TrsfOf(matrix)));
  return Scaled(shape, matrix);
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
