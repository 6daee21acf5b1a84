#include "kernel/formats/dxf/scales.h"

#include <algorithm>
#include <set>

namespace kvn::kernel::dxf {
namespace {

// What has reacted to an object stands before its owner, with the same code.
uint64_t OwnerOf(const Record& object) {
  uint64_t owner = 0;
  for (const Group& group : object.groups) {
    if (group.code == 100) break;
    if (group.code == 330) owner = HandleOf(group);
  }
  return owner;
}

}  // namespace

std::unordered_set<uint64_t> NotesForOtherScales(std::span<const Record> objects) {
  const auto is_for_scale = [](const Record& object) { return object.type.ends_with("OBJECTCONTEXTDATA_CLASS"); };
  if (std::ranges::none_of(objects, is_for_scale)) return {};
  std::unordered_map<uint64_t, const Record*> places;
  for (const Record& object : objects) places.emplace(object.Handle(5), &object);
  const auto text_at = [&](uint64_t handle, int code) {
    const auto place = places.find(handle);
    return place == places.end() ? std::string_view() : place->second->Text(code);
  };
  constexpr int kNameOfScale = 300;
  std::set<std::string_view> scales{"1:1"};  // which papers have
  bool shows_all = true;
  for (const Record& object : objects)
    for (size_t i = 1; object.type == "DICTIONARY" && i < object.groups.size(); ++i) {
      const Group& name = object.groups[i - 1];
      if (name.code != 3) continue;
      const uint64_t value = HandleOf(object.groups[i]);
      if (name.text == "CANNOSCALE") scales.insert(text_at(value, 1));
      if (name.text == "ANNOALLVISIBLE") shows_all = text_at(value, 1) != "0";
      if (const auto info = places.find(value); name.text == "ASDK_XREC_ANNOTATION_SCALE_INFO" && info != places.end())
        scales.insert(text_at(info->second->Handle(340), kNameOfScale));  // of a window
    }
  if (shows_all) return {};

  std::unordered_set<uint64_t> hidden, shown;
  for (const Record& object : objects) {
    if (!is_for_scale(object)) continue;
    uint64_t note = OwnerOf(object);
    for (int level = 0; level < 3; ++level)  // of dictionaries
      if (const auto place = places.find(note); place != places.end()) note = OwnerOf(*place->second);
    (scales.contains(text_at(object.Handle(340), kNameOfScale)) ? shown : hidden).insert(note);
  }
  std::erase_if(hidden, [&](uint64_t note) { return shown.contains(note); });
  return hidden;
}

}  // namespace kvn::kernel::dxf
