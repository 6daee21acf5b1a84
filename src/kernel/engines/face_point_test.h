// Whether points in the parameters of a surface lie within a face. Remembers the faces it was asked about.
#pragma once

#include <list>
#include <memory>

#include "kernel/engines/engine_object.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {

class FacePointTest final : public EngineObject {
 public:
  explicit FacePointTest(size_t capacity);
  ~FacePointTest() override;

  // The border belongs to the face, and so does what is no farther from it than the tolerance, in parameters. Throws
  // GeometryError when the face has no geometry.
  bool IsInside(Face& face, Vec2 uv, double tolerance);

 private:
  struct Known;

  size_t capacity_;
  std::list<Known> known_;  // the last one that was asked for comes first
};

}  // namespace kvn::kernel
