// The bodies of a part: those that were built, those that other systems brought, and how SolidWorks showed them.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/solidworks/displayed.h"
#include "kernel/formats/solidworks/streams.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/references.h"

namespace kvn::kernel::solidworks {

class PartBodies {
 public:
  // The unit is that of the model, in millimetres.
  PartBodies(Streams& streams, double unit, const LoadOptions& options, PartDefinition& part)
      : streams_(streams), unit_(unit), options_(options), part_(part) {}

  // Those of a configuration ("Config-0"), hidden and painted as they were drawn if it's the one that was drawn last.
  // Throws ReadFailure.
  void Read(const std::string& configuration, bool was_drawn);

  // Null where no face has the identifier, or several have.
  Ref<ReferenceOnTopology> FaceWith(uint32_t identifier) const;

  using MadeFaces = std::vector<std::pair<uint32_t, Ref<ReferenceOnTopology>>>;  // by the features that made them
  MadeFaces TakeMadeFaces() { return std::move(made_faces_); }

 private:
  using IsWanted = std::function<bool(const RepresentationItem&)>;
  // False when there are none that can be read.
  bool AddPieces(std::string_view stream, size_t most, const IsWanted& is_wanted = {});
  void AddImported(const std::string& configuration, bool was_drawn);
  void AddForgotten(std::string_view imported);
  void NoteMakers(const TransmittedItem& item);
  void NoteFaces(const TransmittedItem& item);

  void ShowAsDrawn();
  void PaintAsDrawn(const Look& look);
  void ShowThrough(const Look& look);
  std::vector<Vec3> CornersOf(const RepresentationItem& item) const;
  const DrawnBodies& Drawn();

  Streams& streams_;
  const double unit_;
  const LoadOptions& options_;
  PartDefinition& part_;
  std::optional<DrawnBodies> drawn_;
  MadeFaces made_faces_;
  std::unordered_map<uint32_t, std::pair<const BrepModel*, uint32_t>> faces_;  // by their identifiers
};

}  // namespace kvn::kernel::solidworks
