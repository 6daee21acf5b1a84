/*
 * Writes the objects that tell the scales of notes: scales, variables, dictionaries and the data
 * that ties an object to a scale. If no class of the file is of that last sort, nothing is
 * written. One pass over the directory writes these records and gathers the handles of certain
 * dictionary entries, and a second pass then writes an XRECORD for each of those that is found.
 */
#include "kernel/formats/dwg/scales.h"

namespace kvn::kernel::dwg {

void WriteScales(const Directory& directory, Output& output) {
  const auto is_for_scale = [](std::string_view type) { return type.ends_with("OBJECTCONTEXTDATA_CLASS"); };
  if (std::ranges::none_of(directory.classes, [&](const auto& known) { return is_for_scale(known.second.name); }))
    return;
  std::vector<Handle> windows;  // what tells their scales
  const auto begin = [&](const Entry& entry, std::string_view type) {
    // Copied into result.texts first, since Begin keeps only a view.
    output.Begin(output.result.texts.emplace_back(type));
    output.PutHandle(5, entry.handle), output.PutHandle(330, entry.owner);
  };
  for (const auto& [handle, place] : directory.places) {
    const size_t before = output.result.groups.size();
    try {
      Entry entry(directory, place);
      const std::string_view type = directory.ClassOf(entry.kind);
      if (type == "SCALE") {
        begin(entry, type);
        // The number before the name is read only to get past it.
        entry.data.Short(), output.PutText(300, entry.ReadText());
      } else if (type == "DICTIONARYVAR") {
        begin(entry, type);
        entry.data.Raw<uint8_t>(), output.PutText(1, entry.ReadText());
      } else if (is_for_scale(type)) {
        begin(entry, type);
        output.PutHandle(340, entry.ReadHandle());
      } else if (entry.kind == Dictionary) {
        begin(entry, "DICTIONARY");
        int count = entry.data.Long();
        // These two fields stand between the count and the first entry.
        for (entry.data.Short(), entry.data.Raw<uint8_t>(); count > 0; --count) {
          const std::string name = entry.ReadText();
          const Handle value = entry.ReadHandle();
          output.PutText(3, name), output.PutHandle(350, value);
          if (name == "ASDK_XREC_ANNOTATION_SCALE_INFO") windows.push_back(value);
        }
      }
    } catch (const Unreadable&) {  // which is told when it is drawn
      // Drops the groups of an object that broke off halfway, so no torn record stays in the
      // output.
      output.result.groups.resize(before);
    }
  }
  for (const Handle window : windows)
    if (const size_t* const place = directory.Find(window)) {
      Entry entry(directory, *place);
      entry.data.Long(), entry.data.Raw<uint16_t>();
      const auto scale = entry.data.Raw<Handle>();
      begin(entry, "XRECORD");
      output.PutHandle(340, scale);
    }
}

}  // namespace kvn::kernel::dwg
