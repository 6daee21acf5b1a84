// Parasolid's transmit files: parts, assemblies and partitions, as text and binary.
//
// Other formats hold the same streams within their files. They read them from memory.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/formats.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

struct ProductTree;

bool IsParasolid(const Source& source);
FileInformation DescribeParasolid(const Source& source);
void ReadParasolid(const Source& source, const LoadOptions& options, ModelFile& model);

// Something to show of a body, with its name, attributes and looks.
struct TransmittedItem {
  Ref<RepresentationItem> item;
  uint32_t body = 0;            // its number in the stream; several items may have the same
  std::vector<uint32_t> faces;  // their identifiers in that body, by their positions in the item's; 0 for none
};

// The bodies of a stream, each once and where it was modelled, in units of which a metre has so many. Throws ReadFailure
// for a stream that can't be read; bodies and faces that can't are reported.
std::vector<TransmittedItem> ReadTransmittedBodies(std::string_view stream, double metre = 1000);

// Binary for the extensions that say so, else text.
void WriteParasolid(const ModelFile& model, const WriteOptions& options, OutputFiles& files);
// The same as text in memory. Throws WriteFailure.
std::string ToParasolid(const ModelFile& model, const WriteOptions& options);
// An item whose unit has so many millimetres, as the file wants it that it is for.
std::string ToParasolid(const RepresentationItem& item, double unit, const std::string& path = {});
// Bodies, one for each product of the tree, as a binary stream. For each body: where the faces of its shape stand among
// all faces of the stream; the first piece of those that were cut. Nothing when a body can't be written.
struct BodyStream {
  std::string bytes;
  std::vector<std::vector<uint32_t>> faces;
};
std::optional<BodyStream> ToBodyStream(const ProductTree& bodies, double unit);

constexpr FormatModule kParasolidModule{.recognises = IsParasolid,
                                        .read = ReadParasolid,
                                        .write = WriteParasolid,
                                        .written = Format::Lines | Format::Hidden | Format::Assembly | Format::Colors |
                                                   Format::Transparency | Format::Layers,
                                        .describe = DescribeParasolid};

}  // namespace kvn::kernel
