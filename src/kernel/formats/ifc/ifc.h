// IFC: buildings. Objects with their shapes, names, properties and colours; relationships as building information.
//
//   file, types           the entities of a file, and what they are here
//   read                  makes the model: asks relations, places, properties, measures and looks about each object,
//                         and shapes for its bodies; ifc_xml keeps what no model has
//   shapes                what a representation item shows: by faces, by swept_solids, or by a combination of others
//   faces                 breps on surfaces, facets where the file has polygons
//   swept_solids          sweeps of a profile along a path
//   path, curves          outlines and ways, those of roads and railways by alignment
//   polyhedron            cuts and joins bodies of plane faces
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/step/step.h"

namespace kvn::kernel {

void ReadIfc(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kIfcModule{.recognises = IsIfc, .read = ReadIfc, .describe = DescribeStep};

}  // namespace kvn::kernel
