// For the sources of this layer only: a font file whose glyphs a document shows by number.
#pragma once

#include <hb.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/destroyer.h"
#include "kernel/fonts/font_manager.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

struct DocumentData;

void AppendHex(std::string& text, uint32_t value, int digits);
void AppendUtf16Hex(std::string& text, std::u32string_view characters);

using HbBlob = std::unique_ptr<hb_blob_t, Destroyer<&hb_blob_destroy>>;
using HbFace = std::unique_ptr<hb_face_t, Destroyer<&hb_face_destroy>>;
using HbFont = std::unique_ptr<hb_font_t, Destroyer<&hb_font_destroy>>;

// Lengths are in thousandths of the font size.
struct PlacedGlyph {
  uint32_t glyph = 0;
  int advance = 0, x_offset = 0, y_offset = 0;
  std::u32string text;      // the characters it stands for
  std::u32string together;  // on the first glyph of a letter with its marks: the text of them all
  bool goes_on = false;     // the next glyph belongs to the same letter
};

class GlyphFont {
 public:
  // Throws when the file holds no outlines that a PDF can embed.
  GlyphFont(DocumentData& document, const kernel::fonts::FontFile& file);

  bool MayBeEmbedded() const;
  bool Has(char32_t character) const { return GlyphOf(character) != 0; }
  int WidthOf(char32_t character) const { return WidthOfGlyph(GlyphOf(character)); }
  int WidthOfGlyph(uint32_t glyph) const { return hb_font_get_glyph_h_advance(font_.get(), glyph); }
  int ascent() const { return ascent_; }
  int descent() const { return descent_; }
  const std::string& name() const { return name_; }  // PostScript name
  std::string Family() const;
  bool HasCubicOutlines() const { return has_cubic_outlines_; }

  // From left to right, whatever way the text runs.
  std::vector<PlacedGlyph> Shape(std::u32string_view text, bool right_to_left) const;

  // The font dictionary for texts by glyph number, completed with what was used when the document is saved.
  const Object& dictionary() const { return dictionary_; }
  uint16_t CodeOf(uint32_t glyph) const;
  // Notes that the glyph is shown. False when copying it wouldn't give its text, since it stands for another elsewhere.
  bool Use(uint32_t glyph, const std::u32string& text);
  void Complete();

  Object MakeDescriptor(std::string_view name, bool symbolic) const;
  void EmbedWhole(Object descriptor) const;

 private:
  uint32_t GlyphOf(char32_t character) const;
  HbFace Subset() const;
  std::string MakeToUnicode() const;

  DocumentData& document_;
  HbFace face_;
  HbFont font_;
  std::vector<uint16_t> codes_;  // of the glyphs, where they aren't their numbers
  std::string name_;
  int ascent_ = 0, descent_ = 0;
  bool has_cubic_outlines_ = false;
  std::map<uint32_t, std::u32string> used_;
  bool is_complete_ = false;
  Object dictionary_, descendant_, descriptor_, file_, to_unicode_;
};

}  // namespace kvn::pdflib
