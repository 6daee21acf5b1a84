// The functions that this folder implements.
#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::ModelFunctions() { return {}; }
