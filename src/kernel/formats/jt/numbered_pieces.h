// The faces and edges of a part by the numbers that the file has for them: its meshes name faces so, its annotations
// both.
#pragma once

#include <TopoDS_Edge.hxx>
#include <memory>
#include <vector>

#include "kernel/formats/parasolid/streams.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel {

class PieceFinder;

}  // namespace kvn::kernel

namespace kvn::kernel::jt {

class NumberedPieces {
 public:
  struct Face {
    Ref<RepresentationItem> item;  // null for numbers that no face has
    uint32_t index = 0;            // in the item
  };

  NumberedPieces();
  NumberedPieces(NumberedPieces&&) noexcept;
  NumberedPieces& operator=(NumberedPieces&&) noexcept;
  ~NumberedPieces();

  // They go on behind those that are there: all bodies, one after the other, by the order of their identifiers in each.
  void Add(const std::vector<TransmittedItem>& bodies);
  // Of a mesh.
  void SetFace(uint32_t number, const Face& face);
  void Append(NumberedPieces&& others);

  const std::vector<Face>& faces() const { return faces_; }
  // Null for a piece that isn't there.
  Ref<MarkupLinkedItem> LinkToFace(uint32_t number) const;
  Ref<MarkupLinkedItem> LinkToEdge(uint32_t number);

 private:
  std::vector<Face> faces_;
  std::vector<TopoDS_Edge> edges_;
  std::vector<Ref<RepresentationItem>> bodies_;  // that have these edges
  std::unique_ptr<PieceFinder> finder_;          // of edges, from the first that is asked for
};

}  // namespace kvn::kernel::jt
