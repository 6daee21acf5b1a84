// Which faces and edges the annotations of an NX part are about.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "kernel/formats/nx/records.h"

namespace kvn::kernel::nx {

// A piece of a body as both the modeller and the objects of the part know it.
struct StoredPiece {
  enum Kind { Body, Face, Edge };

  Kind kind;
  uint32_t body = 0, number = 0;  // the latter within the body
  StoredLook look = {};

  bool operator==(const StoredPiece& other) const {
    return kind == other.kind && body == other.body && number == other.number;
  }
};
// Nothing for objects that are none.
std::optional<StoredPiece> PieceOf(const ObjectStore& store, size_t object);

class Subjects {
 public:
  explicit Subjects(const ObjectStore& store);

  // What the designer said that it is about; where he said nothing, what is measured, as its association tells. What
  // can't be read is left out.
  std::vector<StoredPiece> Of(size_t annotation, size_t association);
  // How many annotations named something, and nothing of it was found here: in assemblies, components have it.
  size_t lost_count() const { return lost_count_; }

 private:
  void ReadDefinition(size_t definition);
  void AddStated(size_t set);
  void AddMeasured(size_t association, int depth);
  void AddSource(size_t object, int depth);

  const ObjectStore& store_;
  std::unordered_map<size_t, size_t> stated_;  // sets of pieces, by annotation
  std::vector<StoredPiece> found_;
  bool names_any_ = false;
  size_t lost_count_ = 0;
  size_t left_ = 0;  // damaged files lead in circles
};

}  // namespace kvn::kernel::nx
