// What entities are, apart from their looks.
#pragma once

#include "kernel/formats/dwg/entry.h"
#include "kernel/formats/dwg/output.h"

namespace kvn::kernel::dwg {

// Names of what entities refer to.
class Names {
 public:
  virtual ~Names() = default;
  virtual std::string NameOf(Handle handle) const = 0;  // empty for none
};

bool IsView(const Entry& entry, const Directory& directory);  // in the drawing of a model
// The type of the record. Empty for what has no place in drawings.
std::string_view TypeOf(const Entry& entry, const Directory& directory);
bool IsRead(std::string_view type);  // else nothing is known but its look
// The vertices of polylines and the texts of inserts stand for themselves: their handles, in their order.
std::vector<Handle> WriteEntity(Entry& entry, std::string_view type, const Directory& directory, const Names& names,
                                Output& output);

}  // namespace kvn::kernel::dwg
