// Drawings of markups. Their codes are those of the kernel, but for the places in tables that they name.
#include "kernel/fonts/font_key.h"
#include "kernel/formats/prc/entities.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::prc {

namespace {

using Codes = std::vector<uint32_t>;

// Copies the program. f(kind, codes, copy) appends the codes of an entry; blocks count anew what lies within them.
template <class F>
Codes Rewritten(const Codes& codes, F&& f) {
  constexpr uint32_t kCodeCount = 0x000fffff;
  struct Block {
    size_t header, end;  // in the copy, in the original
  };
  Codes copy;
  std::vector<Block> open;
  ForEachDrawing(codes, [&](const DrawingEntry& entry) {
    const size_t at = entry.codes.data() - codes.data() - 2, header = copy.size();
    std::erase_if(open, [&](const Block& block) {
      if (at < block.end) return false;
      copy[block.header] |= static_cast<uint32_t>(header - block.header - 2);
      return true;
    });
    copy.push_back(codes[at] & ~kCodeCount);
    copy.push_back(codes[at + 1]);
    f(entry.kind, entry.codes, copy);
    if (const uint32_t within = codes[at] & kCodeCount; within && entry.codes.empty())
      open.push_back({header, at + 2 + within});
    else copy[header] |= static_cast<uint32_t>(copy.size() - header - 2);
  });
  for (const Block& block : open) copy[block.header] |= static_cast<uint32_t>(copy.size() - block.header - 2);
  return copy;
}

void AppendRest(std::span<const uint32_t> codes, size_t from, Codes& copy) {
  if (from < codes.size()) copy.insert(copy.end(), codes.begin() + static_cast<ptrdiff_t>(from), codes.end());
}

Codes Stored(Saver& file, const Codes& codes) {
  return Rewritten(codes, [&](Drawing kind, std::span<const uint32_t> own, Codes& copy) {
    size_t done = 0;
    // Places here count from 0.
    const auto put = [&](uint32_t place) { copy.push_back(place ? place - 1 : 0), ++done; };
    if (own.empty()) return;
    if (kind == Drawing::Color) put(file.Color(own[0]));
    else if (kind == Drawing::Symbol || kind == Drawing::FillPattern) put(file.FillPattern(own[0]));
    else if (kind == Drawing::Picture) put(file.Picture(own[0]));
    else if (kind == Drawing::Font && own.size() > 1) {
      const auto key = FontOf({kind, own, 0, 0});
      const auto font = key ? fonts::FontOf(*key) : std::nullopt;
      put(file.Font(font.value_or(fonts::Font())));
      ++done;
    }
    AppendRest(own, done, copy);
  });
}

Codes FromStored(const Loader& file, const Codes& codes) {
  return Rewritten(codes, [&](Drawing kind, std::span<const uint32_t> own, Codes& copy) {
    size_t done = 0;
    const auto put = [&](const std::vector<uint32_t>& table, size_t place) {
      copy.push_back(place < table.size() ? table[place] : kNoIndex), ++done;
    };
    if (own.empty()) return;
    if (kind == Drawing::Color) put(file.colors, own[0] / 3);
    else if (kind == Drawing::Symbol || kind == Drawing::FillPattern) put(file.fill_patterns, own[0]);
    else if (kind == Drawing::Picture) put(file.pictures, own[0]);
    else if (kind == Drawing::Font && own[0] < file.fonts.size()) {
      const fonts::FontKey key = fonts::KeyOf(file.fonts[own[0]]);
      copy.push_back(key.family);
      copy.push_back(key.style << 24 | (key.size & 0xfff) << 12 | key.attributes);
      ++done;
    }
    AppendRest(own, done, copy);
  });
}

void TextFields(Out& s, const std::optional<std::string>& text) {
  s.Bit(text.has_value());
  if (!text) return;
  s.Uint(static_cast<uint32_t>(text->size()));
  for (const char c : *text) s.Byte(static_cast<uint8_t>(c));
}
void TextFields(In& s, std::optional<std::string>& text) {
  if (!s.bits.Bit()) return;
  text.emplace(s.bits.Count(8), '\0');
  for (char& c : *text) s.Byte(c);
}

}  // namespace

template <class S>
void DrawingFields(S& s, TessellationMarkup& drawing) {
  CoordinateFields(s, drawing);
  Codes codes;
  if constexpr (!S::kReads) codes = Stored(s.file, drawing.codes);
  s.Uints(codes);
  if constexpr (S::kReads) drawing.codes = FromStored(s.file, codes);
  s.List(drawing.texts, 1, [&](auto& text) { TextFields(s, text); });
  s.Text(drawing.label);
  s.Byte(drawing.behaviour);
}
template void DrawingFields(Out&, TessellationMarkup&);
template void DrawingFields(In&, TessellationMarkup&);

}  // namespace kvn::kernel::prc
