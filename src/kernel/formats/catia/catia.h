// Parts and assemblies of CATIA V5, and what it displays of them. The way through a file:
//
//   file              its containers
//   products          what it says as a product: components (documents, component_changes), and what users wrote
//   features          the names of a part's bodies, and which are hidden
//   annotations       texts that designers have put beside its bodies
//   displayed         the mesh of each body that is shown, from the nodes of a scene
//   exact_bodies      puts exact bodies in their place, on two ways:
//     modeller_...      as the modeller keeps them
//     outline...        along the edges of their mesh: for CGR files, open bodies, and where the former can't be read
#pragma once

#include <optional>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsCatia(const Source& source);
bool IsCgr(const Source& source);
FileInformation DescribeCatia(const Source& source);
void ReadCatia(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a JPEG file.
std::optional<std::string> CatiaPicture(const Source& source);

constexpr FormatModule kCatiaModule{.recognises = IsCatia,
                                    .read = ReadCatia,
                                    .describe = DescribeCatia,
                                    .picture = CatiaPicture,
                                    .is_read_in_steps = true};
constexpr FormatModule kCgrModule{
    .recognises = IsCgr, .read = ReadCatia, .describe = DescribeCatia, .picture = CatiaPicture};

}  // namespace kvn::kernel
