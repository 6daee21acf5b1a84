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
    Ref<RepresentationItem> item;
    uint32_t index = 0;  // in the item
  };
  using FacePieces = std::vector<Face>;  // several where a face was cut; none for numbers that no face has

  NumberedPieces();
  NumberedPieces(NumberedPieces&&) noexcept;
  NumberedPieces& operator=(NumberedPieces&&) noexcept;
  ~NumberedPieces();

  // They go on behind those that are there: all bodies, one after the other, by the order of their identifiers in each.
  void Add(const std::vector<TransmittedItem>& bodies);
  // Of a mesh.
  void SetFace(uint32_t number, const Face& face);
  void Append(NumberedPieces&& others);

  const std::vector<FacePieces>& faces() const { return faces_; }
  // To all pieces of one that was cut.
  std::vector<Ref<MarkupLinkedItem>> LinksToFace(uint32_t number) const;
  std::vector<Ref<MarkupLinkedItem>> LinksToEdge(uint32_t number);

 private:
  static Ref<MarkupLinkedItem> LinkTo(const Face& face);

  std::vector<FacePieces> faces_;
  std::vector<std::vector<TopoDS_Edge>> edges_;
  std::vector<Ref<RepresentationItem>> bodies_;  // that have these edges
  std::unique_ptr<PieceFinder> finder_;          // of edges, from the first that is asked for
};

}  // namespace kvn::kernel::jt
