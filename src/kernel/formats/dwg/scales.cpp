#include "kernel/formats/dwg/scales.h"

#include <algorithm>
#include <map>

namespace kvn::kernel::dwg {

std::set<Handle> NotesForOtherScales(const Directory& directory) {
  const auto is_for_scale = [](std::string_view type) { return type.ends_with("OBJECTCONTEXTDATA_CLASS"); };
  if (std::ranges::none_of(directory.classes, [&](const auto& known) { return is_for_scale(known.second.name); }))
    return {};
  std::map<Handle, std::string> texts;           // of variables, and the names of scales
  std::map<Handle, Handle> owners;               // of dictionaries
  std::vector<std::pair<Handle, Handle>> notes;  // the dictionary that tells of one, and its scale
  std::vector<Handle> windows;                   // what tells their scales
  Handle scale_of_model = 0, shows_all = 0;
  for (const auto& [handle, place] : directory.places) try {
      Entry entry(directory, place);
      const std::string_view type = directory.ClassOf(entry.kind);
      if (type == "SCALE") {
        entry.data.Short(), texts[handle] = entry.ReadText();
      } else if (type == "DICTIONARYVAR") {
        entry.data.Raw<uint8_t>(), texts[handle] = entry.ReadText();
      } else if (is_for_scale(type)) {
        notes.emplace_back(entry.owner, entry.ReadHandle());
      } else if (entry.kind == Dictionary) {
        owners[handle] = entry.owner;
        int count = entry.data.Long();
        for (entry.data.Short(), entry.data.Raw<uint8_t>(); count > 0; --count) {
          const std::string name = entry.ReadText();
          const Handle value = entry.ReadHandle();
          if (name == "CANNOSCALE") scale_of_model = value;
          if (name == "ANNOALLVISIBLE") shows_all = value;
          if (name == "ASDK_XREC_ANNOTATION_SCALE_INFO") windows.push_back(value);
        }
      }
    } catch (const Unreadable&) {
      continue;  // which is told when it is written
    }
  if (texts[shows_all] != "0") return {};

  std::set<std::string> scales{"1:1", texts[scale_of_model]};  // papers have the first
  for (const Handle window : windows)
    if (const size_t* const place = directory.Find(window)) {
      Entry entry(directory, *place);
      entry.data.Long(), entry.data.Raw<uint16_t>();
      scales.insert(texts[entry.data.Raw<Handle>()]);
    }
  std::set<Handle> hidden, shown;
  for (auto [owner, scale] : notes) {
    for (int level = 0; level < 3; ++level) owner = owners[owner];
    (scales.contains(texts[scale]) ? shown : hidden).insert(owner);
  }
  std::erase_if(hidden, [&](Handle note) { return shown.contains(note); });
  return hidden;
}

}  // namespace kvn::kernel::dwg
