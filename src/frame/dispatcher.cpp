// The library's one door: names of interface functions to the functions.
#include <unordered_map>

#include "frame/interface_table.h"

namespace kvn {
namespace {

using Table = std::unordered_map<std::string_view, InterfaceRow>;

Table MakeTable() {
  Table table;
  for (const auto rows : AllFunctions())
    for (const InterfaceRow& row : rows) table.emplace(row.name, row);
  return table;
}

}  // namespace
}  // namespace kvn

extern "C" __attribute__((visibility("default"))) void* KVNGetProcAddress(const char* name, uint32_t mode) {
  static const kvn::Table table = kvn::MakeTable();
  if (!name) return nullptr;
  const auto row = table.find(name);
  return row == table.end() ? nullptr : row->second.variants[mode <= 3 ? mode : 0];
}
