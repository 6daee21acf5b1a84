// Bodies as Parasolid transmits them, within the files of other formats.
#pragma once

#include <TopoDS_Edge.hxx>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

struct ProductTree;

// Something to show of a body, with its name, attributes and looks.
struct TransmittedItem {
  Ref<RepresentationItem> item;
  uint32_t body = 0;            // its number in the stream; several items may have the same
  std::vector<uint32_t> faces;  // their identifiers in that body, by their positions in the item's; 0 for none
  std::vector<std::pair<uint32_t, TopoDS_Edge>> edges =
      {};  // those of the body by their identifiers, which pieces of one share; of one item only
  std::vector<uint32_t> lost_faces = {};  // which couldn't be read; of one item only
  // Positions of faces, and which features of SolidWorks made them, or their styles in Solid Edge.
  std::vector<std::pair<uint32_t, uint32_t>> marks = {};
  uint32_t style = 0;  // of the body, in Solid Edge
};

// By the attributes of a body, before it is built.
using IsWantedBody = std::function<bool(const std::vector<Ref<Attribute>>& attributes)>;

// The bodies of a stream, each once and where it was modelled, in units of which a metre has so many. Throws ReadFailure
// for a stream that can't be read; bodies and faces that can't are reported.
std::vector<TransmittedItem> ReadTransmittedBodies(std::string_view stream, double metre = 1000,
                                                   const ParasolidOptions& options = {},
                                                   const IsWantedBody& is_wanted = {});

// Bodies, one for each product of the tree, as a binary stream. For each body: where the faces and edges of its shape
// stand among all of the stream; the first piece of faces that were cut. Nothing when a body can't be written.
struct BodyStream {
  std::string bytes;
  std::vector<std::vector<uint32_t>> faces, edges;  // kNoIndex for edges that aren't there, such as seams
  uint32_t face_count = 0, edge_count = 0;          // of the stream
};
std::optional<BodyStream> ToBodyStream(const ProductTree& bodies, double unit);

}  // namespace kvn::kernel
