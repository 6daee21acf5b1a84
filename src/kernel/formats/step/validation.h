// Compares what the source system measured of its shapes and annotations with what was made of them.
#pragma once

#include <TopoDS_Shape.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/formats/step/measures.h"

namespace kvn::kernel {

class Entity;
class Markup;

class StepValidation {
 public:
  StepValidation(const StepText& text, const StepUnits& units, const ValidationThresholds& thresholds);

  // The subject is the record of a product definition or of an annotation. They add an attribute that tells stored and
  // computed values, and answer whether all are near enough; nothing where the file has no such values.
  std::optional<bool> Check(int subject, const TopoDS_Shape& shape, Entity& product) const;
  // The shapes are those that the annotation is about.
  std::optional<bool> Check(int subject, const std::vector<TopoDS_Shape>& affected, Markup& markup) const;

 private:
  struct Stored {
    Validated what;
    double size;  // or a point
    Vec3 point;
  };
  class Measured;

  void ReadItem(int item, bool is_annotation, double unit, std::vector<Stored>& values) const;
  std::optional<bool> Compare(int subject, const Measured& measured, Entity& entity) const;

  const StepEntities entities_;
  const ValidationThresholds& thresholds_;
  std::unordered_map<int, std::vector<Stored>> stored_;  // by subject
};

}  // namespace kvn::kernel
