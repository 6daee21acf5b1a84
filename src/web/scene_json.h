// The scene of a model as JSON, for pages that know its nodes: {"MaterialColors": [], "Materials": [], "Nodes": []}.
#pragma once

#include <string>

#include "kernel/model/node_names.h"

namespace kvn::web {

// Nodes come in the order of ListNodes, without the root; they name each other by their places, -1 for the root and for
// none. "velocorId" is the number by which KVNAsmModelFileExportToHTMLFileFromRead knows a node.
std::string SceneJson(kernel::ModelFile& model, const kernel::NodeNames& names, bool with_cameras_of_occurrences);

}  // namespace kvn::web
