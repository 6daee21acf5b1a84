// What annotations and views refer to, as a file that is being written knows it: pieces of parts by numbers, components
// by names.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/jt/pmi.h"
#include "kernel/model/items.h"
#include "kernel/model/references.h"

namespace kvn::kernel {

class PartDefinition;
class ProductOccurrence;

}  // namespace kvn::kernel

namespace kvn::kernel::jt {

class WrittenPieces {
 public:
  WrittenPieces();
  ~WrittenPieces();

  // The numbers of a body's faces and edges, by their positions in its shape; kNoIndex for those that have none.
  void AddBody(const PartDefinition& part, const BrepData& body, std::vector<uint32_t> faces,
               std::vector<uint32_t> edges);
  // Of an item that has a mesh only; the faces follow each other.
  void AddMesh(const PartDefinition& part, const RepresentationItem& item, uint32_t first_face);

  struct Place {
    const PartDefinition* part;
    Subject subject;
    uint32_t number;
  };
  // Nothing for what isn't in the file, or has no number there.
  std::optional<Place> Find(const MarkupLinkedItem& link) const;

 private:
  struct Body;
  std::unordered_map<const Object*, std::unique_ptr<Body>> bodies_;
};

using ComponentNames = std::unordered_map<const ProductOccurrence*, std::string>;

struct NoteTarget {
  Subject subject;  // a face, an edge or a component
  uint32_t number;
  std::string owner;  // the name of the component; empty for what has the notes
};

// Seen from the part or occurrence that has the notes.
class NoteTargets {
 public:
  NoteTargets(const WrittenPieces& pieces, const PartDefinition& part) : pieces_(pieces), part_(&part) {}
  NoteTargets(const WrittenPieces& pieces, const ComponentNames& names, const ProductOccurrence& occurrence);

  std::optional<NoteTarget> Find(const MarkupLinkedItem& link) const;

 private:
  // An occurrence below, at the first of its places.
  struct Component {
    const ProductOccurrence* occurrence;
    size_t above;
  };
  void FindComponents() const;
  std::string NameAt(size_t component) const;

  const WrittenPieces& pieces_;
  const PartDefinition* const part_;
  const ComponentNames* names_ = nullptr;
  const ProductOccurrence* top_ = nullptr;
  mutable std::vector<Component> components_;
  mutable std::unordered_map<const Object*, size_t> places_;  // of occurrences and parts among them
};

}  // namespace kvn::kernel::jt
