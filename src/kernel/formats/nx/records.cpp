/*
 * Reads the part of an object that stands before its own values. Nothing in the stream says how
 * long an unknown value is, so each branch has to take exactly what was written, including numbers
 * that nobody uses. ReadRecord goes down through fields, areas and pieces; at the first unknown
 * kind is_whole turns false and all levels stop. Callers have to check it before they read on.
 * ReadLook and ReadGroup then follow for objects that can be seen, and choose the layout by the
 * version of the store.
 */
#include "kernel/formats/nx/records.h"

#include <algorithm>

namespace kvn::kernel::nx {
namespace {

// How an annotation is written: numbers, then whole ones. Kinds get another name when they change.
struct Style {
  // The counts are of all values, the first number included: a wrong one would shift everything
  // that is read afterwards.
  std::string_view kind;
  int number_count, whole_count;
};
constexpr std::string_view kDimensionStyle = "PBDIMR", kUnits = "PBFMDP";
constexpr Style kStyles[] = {
    {kDimensionStyle, 14, 34}, {"PBFPS4", 6, 23}, {"PBNOT3", 4, 6}, {"PBCLN4", 9, 6}, {kUnits, 2, 3}};

// Keeps at most two values and passes the others. The first number is the size of the text, except
// in the kind for units; the second whole number of a dimension tells whether it is basic, which
// is so for 8.
void ReadStyle(const Style& style, StoredInput& in, Record& record) {
  constexpr int kTolerance = 1;
  constexpr uint32_t kBasic = 8;
  const double first = in.Number();
  if (style.kind != kUnits) record.text_size = first;
  for (int i = 1; i < style.number_count; ++i) in.Number();
  for (int i = 0; i < style.whole_count; ++i) {
    const uint32_t value = in.Long();
    if (i == kTolerance && style.kind == kDimensionStyle) record.is_basic = value == kBasic;
  }
}

Color ReadColor(StoredInput& in) {
  Color color;
  for (float* const part : {&color.red, &color.green, &color.blue}) {
    const double value = in.Number();
    // Written this way round so that NaN fails as well.
    if (!(value >= 0 && value <= 1)) throw ReadFailure{};
    *part = static_cast<float>(value);
  }
  // Not used, but they belong to the colour and have to be passed to reach the next value.
  in.Text();
  in.Long();
  return color;
}

// False for a kind that nobody here knows: what follows can't be told either.
bool ReadPiece(StoredInput& in, Record& record) {
  // Pieces are told by the name of their kind, and each branch takes all values of its piece, in
  // their order. Texts, ends and angles are only noted as places of other objects.
  const std::string_view kind = in.store().KindNumbered(in.Kind());
  if (kind == "TXTBL1" || kind == "TXTBLK") {
    TextPlace& text = record.texts.emplace_back();
    text.corner.x = in.Number(), text.corner.y = in.Number();
    text.angle = in.Number(), text.height = in.Number(), text.width = in.Number(), text.room = in.Number();
    for (int i = 0; i < 4; ++i) in.Number();
    text.text = in.Object();
    for (int i = 0; i < 5; ++i) in.Long();
  } else if (kind == "LINEBK") {
    constexpr uint32_t kFrame = 7;
    const size_t ends = in.Object();
    record.lines.push_back({ends, in.Long() == kFrame});
    in.Long();
  } else if (kind == "ARCBK") {
    Arc& arc = record.arcs.emplace_back();
    arc.middle.x = in.Number(), arc.middle.y = in.Number(), arc.radius = in.Number();
    arc.angles = in.Object();
    in.Long(), in.Long();
  } else if (kind == "ARWBLK") {
    Arrow& arrow = record.arrows.emplace_back();
    arrow.tip.x = in.Number(), arrow.tip.y = in.Number();
    // The number between the angle and the width is passed over.
    arrow.angle = in.Number(), in.Number(), arrow.width = in.Number(), arrow.length = in.Number();
    for (int i = 0; i < 3; ++i) in.Long();
  } else if (kind == "EDTEXT") {
    record.written.push_back(in.Text());
    in.Long();
  } else if (kind == "NAMREC") {
    record.name = in.Text();
    in.Long();
  } else if (kind == "ANASOC") {  // what it was made from
    for (int i = 0; i < 5; ++i) in.Long();
  } else if (kind == "VMODSG") {  // how a view draws a piece of a line
    in.Object();
    for (int i = 0; i < 4; ++i) in.Long();
  } else if (kind == "MASSPR") {  // mass and inertia
    for (int i = 0; i < 21; ++i) in.Number();
    in.Short();
    for (int i = 0; i < 7; ++i) in.Long();
  } else if (kind == "ATTDIS") {  // an attribute that a text shows
    in.Point(), in.Object(), in.Long();
  } else if (kind == "CLRDEF") {
    record.colors.push_back(ReadColor(in));
  } else if (const auto* const style = std::ranges::find(kStyles, kind, &Style::kind); style != std::end(kStyles)) {
    ReadStyle(*style, in, record);
  } else {
    return false;
  }
  return true;
}

// The area tells how the values are written, the mask in front of them what they mean. Values with
// an unknown mask are still read in full; only an unknown area ends the record.
void ReadArea(std::string_view area, StoredInput& in, Record& record) {
  constexpr uint32_t kPlane = 0x40010061, kMembers = 0x08010181;
  constexpr uint32_t kLines = 0x000949C0, kDimensionLines = 0x00124A00, kPercentThrough = 0x00011EE0;
  const uint32_t mask = in.Mask();
  // Reads nothing once the record has failed, as the input no longer stands at the start of a
  // piece.
  const auto read_piece = [&] { record.is_whole = record.is_whole && ReadPiece(in, record); };
  if (area == "RM_one_link_record_area") {
    const size_t link = in.Object();
    // One link may be the plane of the annotation; all others are kept in their order.
    if (mask == kPlane) record.plane = link;
    else record.links.push_back(link);
  } else if (area == "RM_link_record_area") {
    std::vector<size_t>& links = mask == kMembers ? record.members : record.links;
    in.List([&] { links.push_back(in.Object()); });
  } else if (area == "RM_double_record_area") {
    in.List([&] { record.numbers.push_back(in.Number()); });
  } else if (area == "RM_one_int_record_area") {
    const uint32_t value = in.Long();
    // Stored as how much shines through: 30 gives an alpha of 0.7. Above 100 the alpha stays as it
    // is.
    if (mask == kPercentThrough && value <= 100) record.alpha = 1 - value / 100.f;
  } else if (area == "RM_int_record_area") {
    std::vector<uint32_t> values;
    in.List([&] { values.push_back(in.Long()); });
    // Only the first value of the list is the colour; an empty list leaves it unset.
    if ((mask == kLines || mask == kDimensionLines) && !values.empty()) record.line_color = values.front();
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

void ReadAreas(StoredInput& in, Record& record) {
  // The kinds come first, up to a 0, and their values follow from the last kind to the first:
  // after A, B, 0 stand the values of B and then those of A.
  std::vector<std::string_view> areas;
  while (const uint32_t kind = in.Kind()) areas.push_back(in.store().KindNumbered(kind));
  for (auto area = areas.rbegin(); area != areas.rend() && record.is_whole; ++area) ReadArea(*area, in, record);
}

// Those that others gave the object.
void ReadAttributes(StoredInput& in, Record& record) {
  // The same order as for areas: all kinds up to a 0, then the values backwards.
  std::vector<std::string_view> kinds;
  while (const uint32_t kind = in.Kind()) kinds.push_back(in.store().KindNumbered(kind));
  for (auto kind = kinds.rbegin(); kind != kinds.rend() && record.is_whole; ++kind) {
    const bool has_category = *kind == "Attr::LWStringCAttribute";
    record.is_whole = has_category || *kind == "Attr::LWStringTAttribute";
    // Both kinds begin with these three values; the one with a category has a further text.
    if (record.is_whole) in.Short(), in.Text(), in.Text();
    if (has_category) in.Text();
  }
}

// One that not all objects of a kind have.
void ReadField(std::string_view kind, StoredInput& in, Record& record) {
  // Some fields are known by name and the others by kind. The name is tried first, as it decides
  // what stands in the lists of areas and attributes.
  const std::string_view name = in.Field();
  if (name == "first_record_area") ReadAreas(in, record);
  else if (name == "m_userAttributeList") ReadAttributes(in, record);
  else if (name == "m_attributeSource" || name == "m_strategy") in.Object();
  else if (name == "m_externalFileReferenceHandle") in.Kind(), in.Long();
  else if (name == "m_checksum") in.Text();
  else if (kind == "OM::OptDoubleValues") in.List([&] { in.Number(); });
  else if (kind == "OM::OptDoubleValue") in.Number();
  else if (kind == "OM::OptByteValue" || kind == "OM::OptBoolValue") in.Byte();
  else record.is_whole = false;
}

}  // namespace

void ReadFields(StoredInput& in, Record& record) {
  // Here too the values come in the reverse order of the kinds.
  std::vector<std::string_view> kinds;
  while (const uint32_t kind = in.Kind()) kinds.push_back(in.store().KindNumbered(kind));
  for (auto kind = kinds.rbegin(); kind != kinds.rend() && record.is_whole; ++kind) ReadField(*kind, in, record);
}

// The first three values stand before the fields in every object that has a record like this, and
// none of them is kept.
Record ReadRecord(StoredInput& in) {
  Record record;
  in.Short(), in.Short(), in.Object();
  ReadFields(in, record);
  return record;
}

// There are two layouts. In one, colour, layer and flags are numbers of their own, each stored as
// one more than it is. In the other, colour and layer are packed into what is read as flags, and
// the true flags come last.
StoredLook ReadLook(StoredInput& in) {
  constexpr uint32_t kRemoved = 7, kHidden = 4, kFlagsFirst = 8, kLow = 0xFFFF, kMostColors = 256;
  StoredLook look;
  // All four are read even after one has matched, so that the input ends up behind them.
  for (int i = 0; i < 4; ++i) look.is_removed |= in.Short() == kRemoved;
  uint32_t flags = in.store().version() < kFlagsFirst ? 0 : in.Mask();
  const uint32_t low = flags & kLow;
  // A low half from 1 to 255, or the inherited colour, is taken for a colour: 0x000A0005 means
  // colour 5 on layer 10.
  const bool has_flags_last = in.store().has_long_numbers() && low > 0 && (low < kMostColors || low == look.kInherited);
  if (has_flags_last) look.color = low, look.layer = flags >> 16;  // some of version 8 too
  else look.color = in.Short() - 1, look.layer = in.Short() - 1;
  // Without flags in front, or with colour and layer in their place, they follow here. A stored 5
  // gives 4, which is hidden.
  if (has_flags_last || flags == 0) flags = in.Short() - 1;
  look.is_hidden = flags & kHidden;
  return look;
}

// The place directly follows what groups have too, so ReadGroup must leave the input exactly
// there. In packed files it stays unset.
StoredAnnotation ReadAnnotation(StoredInput& in) {
  StoredAnnotation annotation = ReadGroup(in);
  if (in.store().version() < kPacked) annotation.place = in.Point();
  return annotation;
}

StoredAnnotation ReadGroup(StoredInput& in) {
  StoredAnnotation annotation;
  annotation.look = ReadLook(in);
  // Packed files end here for our purposes: the association remains kNone and the input stands
  // right behind the look.
  if (in.store().version() >= kPacked) return annotation;
  in.Short(), in.Object(), in.Short();
  for (int i = 0; i < 3; ++i) in.Object();
  annotation.association = in.Object();
  // Newer files have more values in the middle and one more to pass at the end: 5 instead of 4.
  const bool is_newer = in.store().version() >= kNewer;
  if (is_newer) {
    in.Object();
    in.Short(), in.Number(), in.Byte();  // the sizes of what is drawn
    in.Short(), in.Number(), in.Number(), in.Number();
    in.Pass(2);
  }
  constexpr size_t kFloats = 28;
  in.Pass(kFloats);
  in.Long(), in.Object(), in.Object();
  in.Pass(is_newer ? 5 : 4);
  return annotation;
}

}  // namespace kvn::kernel::nx
