// PRC (ISO 14739-1): what 3D PDFs carry, and this library's own lossless store.
//
// One file structure holds the whole model. What the format has no entity for travels in the user data of its entity,
// where other readers pass it by.
#pragma once

#include <string>

#include "kernel/formats/formats.h"
#include "kernel/formats/write.h"

namespace kvn::kernel {

class ModelFile;

struct PrcWriteOptions {
  bool geometry = true;  // exact geometry
  bool meshes = true;    // viewers that don't mesh themselves need them; made now where they were deferred
  bool markups = true;   // and views
  // How much these may change, in units of the model, to take less room; 0: not at all.
  double mesh_tolerance = 0, geometry_tolerance = 0;
};

// The bytes of a complete file. The node names of the model (kernel/model/node_names.h) end in the identifiers that the
// file gives its nodes.
std::string WritePrc(const ModelFile& model, const PrcWriteOptions& options = {});
void WritePrc(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

bool IsPrc(const Source& source);
void ReadPrc(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kPrcModule{
    .recognises = IsPrc, .read = ReadPrc, .write = WritePrc, .written = Format::Everything};

}  // namespace kvn::kernel
