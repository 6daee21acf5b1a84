// The components of an Inventor assembly, which are files of their own.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/inventor/design_view.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::inventor {

constexpr double kStoredUnit = 10;  // centimetres, whatever the designer sees

// Where flexible subassemblies have their components in this assembly, by the numbers of the places of both.
using Moves = std::map<std::vector<uint32_t>, Matrix4x4>;

struct Assembly {
  ProductStructure components;
  Changes changes;
  Moves moves;
};

// Nothing for a part. Throws ReadFailure where the components can't be told.
std::optional<Assembly> ReadAssembly(const CompoundFile& file, Allowance& allowance);

// Bodies that the assembly itself cut or drilled: the numbers that lead to the components that show them instead of their
// own, by the objects of the design.
std::unordered_map<uint32_t, std::vector<uint32_t>> OwnersOfBodies(const CompoundFile& file, Allowance& allowance);

// What only Inventor knows of an occurrence: its kind, its number within the assembly, and that of its place.
enum class FileKind : uint32_t { Assembly = 1, Part = 2 };
std::shared_ptr<const ModellerInformation> InformationOf(FileKind kind, uint32_t number = 0, uint32_t place = 0);

}  // namespace kvn::kernel::inventor
