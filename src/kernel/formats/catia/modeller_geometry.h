// The geometry among the modeller's objects, each of which is read once.
#pragma once

#include <map>

#include "kernel/formats/catia/modeller_curves.h"

namespace kvn::kernel::catia {

class ModellerGeometry {
 public:
  // The objects have to outlive it.
  explicit ModellerGeometry(const ModellerObjects& objects) : objects_(objects) {}

  // All throw Unreadable.
  const MeasuredSurface& SurfaceAt(uint32_t number);
  MeasuredSurface SurfaceOfFace(uint32_t face);        // its own, that others don't share
  EdgeCurve CurveBetween(uint32_t from, uint32_t to);  // two points on the curve of an edge

 private:
  // An object while it is read: ends endless nesting.
  class Nesting {
   public:
    explicit Nesting(int& depth);
    ~Nesting() { --depth_; }
    Nesting(const Nesting&) = delete;

   private:
    int& depth_;
  };

  MeasuredSurface ReadSurfaceAt(const ModellerObject& object);
  MeasuredSurface ReadSwept(const ModellerObject& object);
  MeasuredSurface ReadStretched(const ModellerObject& object);
  const Trace& TraceAt(uint32_t number);
  Trace ReadEdgeCurve(const ModellerObject& object);
  double ParameterOf(const ModellerObject& point);
  double ReadParameter(ObjectReader& in, uint32_t curve, bool has_piece);

  const ModellerObjects& objects_;
  std::map<uint32_t, MeasuredSurface> surfaces_;
  std::map<uint32_t, Trace> traces_;
  int depth_ = 0;
};

}  // namespace kvn::kernel::catia
