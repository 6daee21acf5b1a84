// What the modeller of release 11 has written of a part: records with whole numbers and doubles.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

class ExactRecords {
 public:
  // Of the container CGMGeom, which has to outlive them. Newer ones have none.
  explicit ExactRecords(std::string_view modelled);

  struct FaceSurface {
    uint32_t face;
    Handle(Geom_Surface) surface;
  };
  // Of those faces whose surface can be had.
  std::vector<FaceSurface> Surfaces() const;

 private:
  struct Record {
    uint16_t type;
    std::string_view content;
  };

  Handle(Geom_Curve) CurveOf(uint32_t number) const;
  Handle(Geom_Surface) SurfaceOf(uint32_t number) const;
  const Record& At(uint32_t number) const;

  std::unordered_map<uint32_t, Record> records_;
  mutable Allowance allowance_;  // for records that are read again and again
};

}  // namespace kvn::kernel::catia
