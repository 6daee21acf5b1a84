/*
 * Shapes text with HarfBuzz into numbered glyphs and embeds the part of a font that those glyphs
 * need in a PDF. The constructor opens the font and adds linked dictionaries and still empty
 * streams to the document. Shape yields glyphs with their texts, CodeOf the number to write for a
 * glyph, and Use records it in used_. Complete turns used_ into widths, a subset font and a
 * ToUnicode map, so it has to follow the last Use. EmbedWhole ignores used_ and fills a descriptor
 * that its caller supplies.
 */
#include "pdflib/glyph_font.h"

#include <ft2build.h>
#include <hb-ot.h>
#include <hb-subset.h>

#include FT_FREETYPE_H
#include FT_CID_H

#include <algorithm>
#include <cmath>

#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

HbBlob Table(hb_face_t* face, const char (&tag)[5]) {
  return HbBlob(hb_face_reference_table(face, HB_TAG(tag[0], tag[1], tag[2], tag[3])));
}

// The view borrows the blob's memory. A temporary blob, as in BytesOf(Table(...)), lasts only to
// the end of the full expression, so a view that is kept needs a named blob.
std::string_view BytesOf(const HbBlob& blob) {
  unsigned length = 0;
  const char* const data = hb_blob_get_data(blob.get(), &length);
  return {data, length};
}

// Font tables are big-endian: the bytes FF 38 give -200. Reading past the end gives 0, so callers
// needn't check for a missing or short table.
int16_t Int16At(std::string_view table, size_t offset) {
  if (offset + 2 > table.size()) return 0;
  return static_cast<int16_t>(static_cast<uint8_t>(table[offset]) << 8 | static_cast<uint8_t>(table[offset + 1]));
}

std::string NameIn(hb_face_t* face, hb_ot_name_id_t id) {
  char text[256];
  // Goes in as the room in the buffer and comes back as the bytes written, without the terminator.
  // Longer names are cut, and a missing one gives an empty string.
  unsigned length = sizeof text;
  hb_ot_name_get_utf8(face, id, HB_LANGUAGE_INVALID, &length, text);
  return {text, length};
}

// Fonts for large character sets number their glyphs in a way of their own, which is what a PDF goes by.
std::vector<uint16_t> CharacterIds(const HbBlob& file, int index) {
  const std::string_view bytes = BytesOf(file);
  std::vector<uint16_t> ids;
  FT_Library library = nullptr;
  FT_Face face = nullptr;
  if (FT_Init_FreeType(&library) != 0) return ids;
  const auto* const data = reinterpret_cast<const FT_Byte*>(bytes.data());
  if (FT_New_Memory_Face(library, data, static_cast<FT_Long>(bytes.size()), index, &face) == 0) {
    FT_Bool is_by_id = 0;
    FT_Get_CID_Is_Internally_CID_Keyed(face, &is_by_id);
    // Other fonts leave the list empty, which makes CodeOf fall back to the glyph number.
    if (is_by_id) {
      ids.resize(static_cast<size_t>(face->num_glyphs));
      for (size_t i = 0; i < ids.size(); ++i) {
        FT_UInt id = 0;
        FT_Get_CID_From_Glyph_Index(face, static_cast<FT_UInt>(i), &id);
        ids[i] = static_cast<uint16_t>(id);
      }
    }
  }
  FT_Done_FreeType(library);  // with its faces
  return ids;
}

// Six capitals that differ from subset to subset.
std::string SubsetTag(const std::map<uint32_t, std::u32string>& glyphs) {
  // Only glyph numbers are hashed, in the ascending order of the map, so one set of glyphs gives
  // one tag whatever order they were used in.
  uint64_t hash = 14695981039346656037u;
  for (const auto& [glyph, text] : glyphs) hash = (hash ^ glyph) * 1099511628211u;
  std::string tag;
  for (int i = 0; i < 6; ++i, hash /= 26) tag += static_cast<char>('A' + hash % 26);
  return tag + "+";
}

}  // namespace

void AppendHex(std::string& text, uint32_t value, int digits) {
  // Goes from the highest digit down: 0x2A in 4 digits gives 002A. Digits above the requested
  // count are dropped.
  for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4) text += "0123456789ABCDEF"[value >> shift & 15];
}

void AppendUtf16Hex(std::string& text, std::u32string_view characters) {
  for (const char32_t character : characters) {
    if (character < 0x10000) {
      AppendHex(text, character, 4);
    } else {
      // Characters beyond 16 bits become a surrogate pair: U+1F600 gives D83D DE00. The low half
      // needs no subtraction, as 0x10000 leaves the last ten bits alone.
      AppendHex(text, 0xD800 + ((character - 0x10000) >> 10), 4);
      AppendHex(text, 0xDC00 + (character & 0x3FF), 4);
    }
  }
}

// The document must already be owned by a shared_ptr, or shared_from_this throws, and it must
// outlive this object, which keeps a plain reference to it.
GlyphFont::GlyphFont(DocumentData& document, const kernel::fonts::FontFile& file) : document_(document) {
  const HbBlob blob(hb_blob_create_from_file(file.path.c_str()));
  face_.reset(hb_face_create(blob.get(), static_cast<unsigned>(file.index)));
  has_cubic_outlines_ = !BytesOf(Table(face_.get(), "CFF ")).empty();
  if (!has_cubic_outlines_ && BytesOf(Table(face_.get(), "glyf")).empty())
    throw Error(Failure::BadFont, file.path + " holds no outlines that a PDF can embed");
  if (has_cubic_outlines_) codes_ = CharacterIds(blob, file.index);
  font_.reset(hb_font_create(face_.get()));
  // Makes HarfBuzz report lengths in thousandths, the unit of PDF widths, whatever the font's own
  // units per em.
  hb_font_set_scale(font_.get(), 1000, 1000);
  hb_font_extents_t extents{};
  hb_font_get_h_extents(font_.get(), &extents);
  ascent_ = extents.ascender;
  descent_ = extents.descender;
  name_ = NameIn(face_.get(), HB_OT_NAME_ID_POSTSCRIPT_NAME);
  if (name_.empty()) name_ = "Font";

  const Document owner(document.shared_from_this());
  // MakeDescriptor reads font_, ascent_ and descent_, so this can't move above the lines that set
  // them.
  descriptor_ = owner.Add(MakeDescriptor(name_, true));
  file_ = owner.AddStream({});
  if (has_cubic_outlines_) file_.Set("Subtype", Name("CIDFontType0C"));
  descriptor_.Set(has_cubic_outlines_ ? "FontFile3" : "FontFile2", file_);
  to_unicode_ = owner.AddStream({});
  descendant_ = owner.Add(
      Dictionary({{"Type", Name("Font")},
                  {"Subtype", Name(has_cubic_outlines_ ? "CIDFontType0" : "CIDFontType2")},
                  {"CIDSystemInfo",
                   Dictionary({{"Registry", Bytes("Adobe")}, {"Ordering", Bytes("Identity")}, {"Supplement", 0}})},
                  {"CIDToGIDMap", has_cubic_outlines_ ? Object() : Name("Identity")},
                  {"FontDescriptor", descriptor_}}));
  // Identity-H reads two bytes per character and takes them as the CID, so shown text has to hold
  // CodeOf(glyph) as four hex digits.
  dictionary_ = owner.Add(Dictionary({{"Type", Name("Font")},
                                      {"Subtype", Name("Type0")},
                                      {"Encoding", Name("Identity-H")},
                                      {"DescendantFonts", Array({descendant_})},
                                      {"ToUnicode", to_unicode_}}));
}

bool GlyphFont::MayBeEmbedded() const {
  constexpr int kRestricted = 2;
  // Only the exact value 2 in the low four bits refuses embedding; 6, which adds another
  // permission bit, passes. A font without the table reads as 0 and passes too.
  return (Int16At(BytesOf(Table(face_.get(), "OS/2")), 8) & 15) != kRestricted;
}

std::string GlyphFont::Family() const { return NameIn(face_.get(), HB_OT_NAME_ID_FONT_FAMILY); }

uint32_t GlyphFont::GlyphOf(char32_t character) const {
  hb_codepoint_t glyph = 0;
  // Glyph 0 is the font's sign for a missing character, so Has treats it as absent.
  return hb_font_get_nominal_glyph(font_.get(), character, &glyph) ? glyph : 0;
}

uint16_t GlyphFont::CodeOf(uint32_t glyph) const {
  return glyph < codes_.size() ? codes_[glyph] : static_cast<uint16_t>(glyph);
}

std::vector<PlacedGlyph> GlyphFont::Shape(std::u32string_view text, bool right_to_left) const {
  const std::unique_ptr<hb_buffer_t, Destroyer<&hb_buffer_destroy>> buffer(hb_buffer_create());
  const auto size = static_cast<int>(text.size());
  hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const uint32_t*>(text.data()), size, 0, size);
  // Puts a base and its marks in one cluster and keeps cluster values in order, so glyphs of one
  // letter are neighbours, as the grouping below requires.
  hb_buffer_set_cluster_level(buffer.get(), HB_BUFFER_CLUSTER_LEVEL_MONOTONE_GRAPHEMES);
  hb_buffer_set_direction(buffer.get(), right_to_left ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  // Fills in only what is unset, here script and language; the direction chosen above stays.
  hb_buffer_guess_segment_properties(buffer.get());
  // Plain text as viewers set it themselves; what a script needs isn't touched by these.
  static const hb_feature_t kPlain[] = {{HB_TAG('l', 'i', 'g', 'a'), 0, 0, HB_FEATURE_GLOBAL_END},
                                        {HB_TAG('k', 'e', 'r', 'n'), 0, 0, HB_FEATURE_GLOBAL_END}};
  hb_shape(font_.get(), buffer.get(), kPlain, std::size(kPlain));

  unsigned count = 0;
  const hb_glyph_info_t* const infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
  const hb_glyph_position_t* const positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
  // Marks where clusters start in the text. Right-to-left glyphs come with falling cluster values,
  // so the next glyph can't tell where a letter's text ends.
  std::vector<bool> begins(text.size() + 1);
  for (unsigned i = 0; i < count; ++i) begins[infos[i].cluster] = true;
  std::vector<PlacedGlyph> glyphs(count);
  // Each round takes one letter. Clusters 0, 0, 2 over three characters give a first group of two
  // glyphs with characters 0 and 1, then one glyph with character 2.
  for (unsigned first = 0, end = 0; first < count; first = end) {
    const size_t begin = infos[first].cluster;
    while (end < count && infos[end].cluster == begin) ++end;
    size_t text_end = begin + 1;
    while (text_end < text.size() && !begins[text_end]) ++text_end;
    const std::u32string_view letter = text.substr(begin, text_end - begin);
    for (unsigned i = first; i < end; ++i) {
      const hb_glyph_position_t& position = positions[i];
      glyphs[i] = {infos[i].codepoint, position.x_advance,     position.x_offset,
                   position.y_offset,  std::u32string(letter), {},
                   i + 1 < end};
      // A lone glyph keeps the whole text of its cluster, even if that is several characters.
      if (end - first == 1) continue;
      // With several glyphs, each takes the character whose plain glyph it is. A glyph that
      // matches none, such as a contextual form, takes the letter's first character.
      const auto own =
          std::find_if(letter.begin(), letter.end(), [&](char32_t c) { return GlyphOf(c) == infos[i].codepoint; });
      glyphs[i].text = own == letter.end() ? letter[0] : *own;
    }
    if (end - first > 1) glyphs[first].together = letter;
  }
  return glyphs;
}

bool GlyphFont::Use(uint32_t glyph, const std::u32string& text) {
  // The first text noted for a glyph stays, because ToUnicode has one entry per glyph. Noting
  // glyph 36 as "A" and later as a Greek Alpha returns false the second time.
  const auto [entry, is_new] = used_.try_emplace(glyph, text);
  if (is_new) is_complete_ = false;
  return entry->second == text;
}

void GlyphFont::Complete() {
  // Repeated calls do nothing until Use adds a new glyph and clears the flag.
  if (std::exchange(is_complete_, true)) return;
  const std::string name = SubsetTag(used_) + name_;
  for (Object font : {dictionary_, descendant_}) font.Set("BaseFont", Name(name));
  descriptor_.Set("FontName", Name(name));

  // [first [widths ...] ...]
  std::map<uint16_t, int> widths;
  // Keyed by code rather than glyph, since CIDs needn't rise with glyph numbers and the runs below
  // need ascending codes.
  for (const auto& [glyph, text] : used_) widths[CodeOf(glyph)] = WidthOfGlyph(glyph);
  Object all = Array(), range;
  // No code equals -1, so the first one opens a range. Codes 3, 4, 7 with widths 500, 600, 250
  // give [3 [500 600] 7 [250]].
  int next = -1;
  for (const auto& [code, width] : widths) {
    if (code != next) {
      range = Array();
      all.Append(code);
      // The range is appended while empty and filled afterwards, which relies on copies of an
      // Object sharing one array.
      all.Append(range);
    }
    range.Append(width);
    next = code + 1;
  }
  descendant_.Set("W", all);

  const HbFace subset = Subset();
  if (has_cubic_outlines_) {
    // A CIDFontType0C stream holds the bare CFF table, while FontFile2 takes a whole font file and
    // its unpacked length.
    SetStreamData(file_, BytesOf(Table(subset.get(), "CFF ")));
  } else {
    const HbBlob blob(hb_face_reference_blob(subset.get()));
    SetStreamData(file_, BytesOf(blob));
    file_.Set("Length1", BytesOf(blob).size());
  }
  SetStreamData(to_unicode_, MakeToUnicode());
}

HbFace GlyphFont::Subset() const {
  const std::unique_ptr<hb_subset_input_t, Destroyer<&hb_subset_input_destroy>> input(hb_subset_input_create_or_fail());
  if (!input) throw std::bad_alloc();
  // Texts that are written already name glyphs by number.
  hb_subset_input_set_flags(input.get(),
                            HB_SUBSET_FLAGS_RETAIN_GIDS | HB_SUBSET_FLAGS_NO_HINTING | HB_SUBSET_FLAGS_NOTDEF_OUTLINE);
  for (const auto& [glyph, text] : used_) hb_set_add(hb_subset_input_glyph_set(input.get()), glyph);
  // These tables serve shaping, naming, character lookup and variations, none of which matter once
  // text names glyphs by number.
  hb_set_t* const dropped = hb_subset_input_set(input.get(), HB_SUBSET_SETS_DROP_TABLE_TAG);
  for (const char* tag : {"GSUB", "GPOS", "GDEF", "BASE", "MATH", "name", "post", "OS/2", "cmap", "kern", "gasp",
                          "fvar", "gvar", "avar", "cvar", "HVAR", "MVAR", "STAT"})
    hb_set_add(dropped, hb_tag_from_string(tag, 4));
  HbFace subset(hb_subset_or_fail(face_.get(), input.get()));
  if (!subset) throw Error(Failure::BadFont, name_ + " can't be embedded");
  return subset;
}

std::string GlyphFont::MakeToUnicode() const {
  // A CMap block may hold at most 100 entries, so 250 glyphs make blocks of 100, 100 and 50.
  constexpr size_t kLinesInBlock = 100;
  std::string map =
      "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
      "/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def\n"
      "/CMapName /Adobe-Identity-UCS def\n/CMapType 2 def\n"
      "1 begincodespacerange\n<0000> <FFFF>\nendcodespacerange\n";
  std::vector<std::string> lines;
  for (const auto& [glyph, text] : used_) {
    // Code 0x24 standing for "A" becomes <0024> <0041>.
    std::string& line = lines.emplace_back("<");
    AppendHex(line, CodeOf(glyph), 4);
    line += "> <";
    AppendUtf16Hex(line, text);
    line += ">\n";
  }
  for (size_t first = 0; first < lines.size(); first += kLinesInBlock) {
    const size_t end = std::min(first + kLinesInBlock, lines.size());
    map += std::to_string(end - first) + " beginbfchar\n";
    for (size_t i = first; i < end; ++i) map += lines[i];
    map += "endbfchar\n";
  }
  return map + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

Object GlyphFont::MakeDescriptor(std::string_view name, bool symbolic) const {
  const HbBlob head = Table(face_.get(), "head"), post = Table(face_.get(), "post");
  const double unit = 1000.0 / hb_face_get_upem(face_.get());
  std::vector<Object> box;
  // The four box values lie in a row from offset 36. With 2048 units per em, -1024 becomes -500.
  for (size_t i = 0; i < 4; ++i) box.push_back(std::lround(Int16At(BytesOf(head), 36 + 2 * i) * unit));
  // Stays at the ascent if HarfBuzz sets no cap height.
  hb_position_t capitals = ascent_;
  hb_ot_metrics_get_position_with_fallback(font_.get(), HB_OT_METRICS_TAG_CAP_HEIGHT, &capitals);
  // The fixed pitch field is 32 bits wide, so both halves are tested.
  const bool is_fixed = Int16At(BytesOf(post), 12) != 0 || Int16At(BytesOf(post), 14) != 0;
  // Takes the whole part of a 16.16 number, rounding down: -12.5 gives -13, and 0.5 gives 0, which
  // leaves the italic flag unset.
  const int slant = Int16At(BytesOf(post), 4);
  // Flags hold 1 for fixed pitch, 64 for italic and exactly one of 4 (symbolic) and 32
  // (nonsymbolic): an upright fixed symbolic font gives 5.
  return Dictionary({{"Type", Name("FontDescriptor")},
                     {"FontName", Name(name)},
                     {"Flags", (is_fixed ? 1 : 0) | (symbolic ? 4 : 32) | (slant != 0 ? 64 : 0)},
                     {"FontBBox", Array(std::move(box))},
                     {"ItalicAngle", slant},
                     {"Ascent", ascent_},
                     {"Descent", descent_},
                     {"CapHeight", capitals},
                     {"StemV", 80}});
}

void GlyphFont::EmbedWhole(Object descriptor) const {
  if (!codes_.empty()) return;  // made for large character sets: can't be used a byte a character
  const Document document(document_.shared_from_this());
  if (has_cubic_outlines_) {
    descriptor.Set("FontFile3", document.AddStream(BytesOf(Table(face_.get(), "CFF ")), {{"Subtype", Name("Type1C")}}));
    return;
  }
  HbBlob file(hb_face_reference_blob(face_.get()));
  // The face's blob is then the entire collection, so the tables of this one face are gathered
  // into a new single font.
  if (BytesOf(file).starts_with("ttcf")) {  // one font out of a collection
    const HbFace single(hb_face_builder_create());
    hb_tag_t tags[64];
    unsigned count = std::size(tags);
    hb_face_get_table_tags(face_.get(), 0, &count, tags);
    for (unsigned i = 0; i < count; ++i)
      hb_face_builder_add_table(single.get(), tags[i], HbBlob(hb_face_reference_table(face_.get(), tags[i])).get());
    // The new blob holds its own reference, so it stays valid after the builder face is destroyed
    // at the end of this block.
    file.reset(hb_face_reference_blob(single.get()));
  }
  descriptor.Set("FontFile2", document.AddStream(BytesOf(file), {{"Length1", BytesOf(file).size()}}));
}

}  // namespace kvn::pdflib
