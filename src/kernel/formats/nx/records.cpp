#include "kernel/formats/nx/records.h"

#include <algorithm>

namespace kvn::kernel::nx {
namespace {

// False for a kind that nobody here knows: what follows can't be told either.
bool ReadPiece(StoredInput& in, Record& record) {
  const std::string_view kind = in.store().KindNumbered(in.Kind());
  if (kind == "TXTBL1" || kind == "TXTBLK") {
    TextPlace& text = record.texts.emplace_back();
    text.corner.x = in.Number(), text.corner.y = in.Number();
    text.angle = in.Number(), text.height = in.Number(), text.width = in.Number(), text.room = in.Number();
    for (int i = 0; i < 4; ++i) in.Number();
    text.text = in.Object();
    for (int i = 0; i < 5; ++i) in.Long();
  } else if (kind == "LINEBK") {
    record.lines.push_back(in.Object());
    in.Long(), in.Long();
  } else if (kind == "ARCBK") {
    Arc& arc = record.arcs.emplace_back();
    arc.middle.x = in.Number(), arc.middle.y = in.Number(), arc.radius = in.Number();
    arc.angles = in.Object();
    in.Long(), in.Long();
  } else if (kind == "ARWBLK") {
    Arrow& arrow = record.arrows.emplace_back();
    arrow.tip.x = in.Number(), arrow.tip.y = in.Number();
    arrow.angle = in.Number(), in.Number(), arrow.width = in.Number(), arrow.length = in.Number();
    for (int i = 0; i < 3; ++i) in.Long();
  } else if (kind == "EDTEXT" || kind == "NAMREC") {
    record.text = in.Text();
    in.Long();
  } else if (kind == "ANASOC") {  // what it was made from
    for (int i = 0; i < 5; ++i) in.Long();
  } else {
    return false;
  }
  return true;
}

void ReadArea(std::string_view area, StoredInput& in, Record& record) {
  constexpr uint32_t kPlane = 0x40010061, kMembers = 0x08010181, kSheet = 0x28010B21, kSheetView = 0x00086240;
  const uint32_t mask = in.Mask();
  const auto read_piece = [&] { record.is_whole = record.is_whole && ReadPiece(in, record); };
  if (area == "RM_one_link_record_area") {
    const size_t link = in.Object();
    if (mask == kPlane) record.plane = link;
    else record.links.push_back(link);
    record.is_on_sheet |= mask == kSheet;
  } else if (area == "RM_link_record_area") {
    std::vector<size_t>& links = mask == kMembers ? record.members : record.links;
    in.List([&] { links.push_back(in.Object()); });
  } else if (area == "RM_double_record_area") {
    in.List([&] { record.numbers.push_back(in.Number()); });
  } else if (area == "RM_one_int_record_area") {
    in.Long();
  } else if (area == "RM_int_record_area") {
    in.List([&] { in.Long(); });
    record.is_on_sheet |= mask == kSheetView;
  } else if (area == "RM_one_complex_record_area") {
    read_piece();
  } else if (area == "RM_complex_record_area") {
    in.List([&] {
      if (record.is_whole) read_piece();
    });
  } else {
    record.is_whole = false;
  }
}

}  // namespace

Record ReadRecord(StoredInput& in) {
  Record record;
  in.Short(), in.Short(), in.Object();
  bool has_fields = false;
  while (in.Kind()) has_fields = true;
  if (!has_fields || in.Field() != "first_record_area") return record;
  std::vector<std::string_view> areas;
  while (const uint32_t kind = in.Kind()) areas.push_back(in.store().KindNumbered(kind));
  for (auto area = areas.rbegin(); area != areas.rend() && record.is_whole; ++area) ReadArea(*area, in, record);
  return record;
}

StoredLook ReadLook(StoredInput& in) {
  for (int i = 0; i < 4; ++i) in.Short();
  in.Mask();
  const uint32_t color = in.Short() - 1;
  return {color, in.Short() - 1};
}

}  // namespace kvn::kernel::nx
