#include "kernel/fonts/text_shape.h"

#include <ft2build.h>
#include <harfbuzz/hb-ft.h>
#include <harfbuzz/hb-ot.h>

#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>

#include "base/destroyer.h"
#include "base/report.h"
#include "kernel/fonts/font_manager.h"
#include "kernel/fonts/reading_order.h"

namespace kvn::kernel::fonts {
namespace {

// Takes the curves of a letter as lines.
class Flattener {
 public:
  explicit Flattener(double tolerance) : tolerance_(tolerance) {}

  std::vector<std::vector<Vec2>> Run(FT_Outline& outline) {
    const FT_Outline_Funcs functions{MoveTo, LineTo, ConicTo, CubicTo, 0, 0};
    FT_Outline_Decompose(&outline, &functions, this);
    return std::move(lines_);
  }

 private:
  static Vec2 From(const FT_Vector* point) { return {static_cast<double>(point->x), static_cast<double>(point->y)}; }
  static Flattener& This(void* self) { return *static_cast<Flattener*>(self); }

  static int MoveTo(const FT_Vector* to, void* self) { return This(self).lines_.push_back({From(to)}), 0; }
  static int LineTo(const FT_Vector* to, void* self) { return This(self).lines_.back().push_back(From(to)), 0; }
  static int ConicTo(const FT_Vector* control, const FT_Vector* to, void* self) {
    std::vector<Vec2>& line = This(self).lines_.back();
    const Vec2 a = line.back(), b = From(control), c = From(to);
    This(self).Divide(a - b * 2 + c, 1 / 4.0, line,
                      [&](double t) { return a * ((1 - t) * (1 - t)) + b * (2 * t * (1 - t)) + c * (t * t); });
    return 0;
  }
  static int CubicTo(const FT_Vector* control1, const FT_Vector* control2, const FT_Vector* to, void* self) {
    std::vector<Vec2>& line = This(self).lines_.back();
    const Vec2 a = line.back(), b = From(control1), c = From(control2), d = From(to);
    const Vec2 bend1 = a - b * 2 + c, bend2 = b - c * 2 + d;
    const Vec2 bend = std::hypot(bend1.x, bend1.y) > std::hypot(bend2.x, bend2.y) ? bend1 : bend2;
    This(self).Divide(bend, 3 / 4.0, line, [&](double t) {
      const double s = 1 - t;
      return a * (s * s * s) + b * (3 * s * s * t) + c * (3 * s * t * t) + d * (t * t * t);
    });
    return 0;
  }

  // A curve of n pieces strays from its chords by the bend times the factor, divided by the square of n.
  template <class F>
  void Divide(Vec2 bend, double factor, std::vector<Vec2>& line, F&& point_at) const {
    const double pieces = std::ceil(std::sqrt(std::hypot(bend.x, bend.y) * factor / tolerance_));
    const int count = static_cast<int>(std::clamp(pieces, 1.0, 100.0));
    for (int i = 1; i <= count; ++i) line.push_back(point_at(static_cast<double>(i) / count));
  }

  const double tolerance_;
  std::vector<std::vector<Vec2>> lines_;
};

// One font file. Lengths are in its own units.
class Face {
 public:
  Face(FT_Library library, const FontFile& file) {
    FT_Face face = nullptr;
    if (FT_New_Face(library, file.path.c_str(), file.index, &face) != 0) return;
    std::unique_ptr<FT_FaceRec, Destroyer<&FT_Done_Face>> opened(face);
    if (!FT_IS_SFNT(face)) return;  // others can't be shaped
    face_ = std::move(opened);
    shaped_face_.reset(hb_ft_face_create_referenced(face));
    font_.reset(hb_font_create(shaped_face_.get()));
  }

  bool Has(char32_t character) const { return face_ && FT_Get_Char_Index(face_.get(), character) != 0; }
  double Units() const { return face_ && face_->units_per_EM ? face_->units_per_EM : 1000; }
  double HeightOfCapitals() const {
    hb_position_t height = 0;
    if (font_) hb_ot_metrics_get_position_with_fallback(font_.get(), HB_OT_METRICS_TAG_CAP_HEIGHT, &height);
    return height > 0 ? height : 0.7 * Units();
  }

  // Calls f(glyph, x, y) from left to right and returns where the text ends.
  template <class F>
  double Place(std::u32string_view text, bool right_to_left, F&& f) const {
    if (!font_) return 0;
    const std::unique_ptr<hb_buffer_t, Destroyer<&hb_buffer_destroy>> buffer(hb_buffer_create());
    const auto size = static_cast<int>(text.size());
    hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const uint32_t*>(text.data()), size, 0, size);
    hb_buffer_set_direction(buffer.get(), right_to_left ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_guess_segment_properties(buffer.get());
    hb_shape(font_.get(), buffer.get(), nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* const infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
    const hb_glyph_position_t* const positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
    double x = 0;
    for (unsigned i = 0; i < count; ++i) {
      f(infos[i].codepoint, x + positions[i].x_offset, positions[i].y_offset);
      x += positions[i].x_advance;
    }
    return x;
  }

  // Letters come again and again.
  const std::vector<Triangle2>& Glyph(uint32_t glyph, double tolerance) {
    constexpr size_t kMost = 5000;
    if (glyphs_.size() > kMost) glyphs_.clear();
    const auto [place, is_new] = glyphs_.try_emplace({glyph, tolerance});
    if (is_new && FT_Load_Glyph(face_.get(), glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP) == 0 &&
        face_->glyph->format == FT_GLYPH_FORMAT_OUTLINE)
      place->second = FillPolygons(Flattener(tolerance * Units()).Run(face_->glyph->outline));
    return place->second;
  }

 private:
  std::unique_ptr<FT_FaceRec, Destroyer<&FT_Done_Face>> face_;
  std::unique_ptr<hb_face_t, Destroyer<&hb_face_destroy>> shaped_face_;
  std::unique_ptr<hb_font_t, Destroyer<&hb_font_destroy>> font_;
  std::map<std::pair<uint32_t, double>, std::vector<Triangle2>> glyphs_;
};

struct Faces {
  std::mutex mutex;
  std::unique_ptr<FT_LibraryRec_, Destroyer<&FT_Done_FreeType>> library;
  std::map<std::pair<std::string, int>, Face> faces;

  Face* Open(const std::optional<FontFile>& file) {
    if (!library) {
      FT_Library made = nullptr;
      if (FT_Init_FreeType(&made) != 0) throw std::bad_alloc();
      library.reset(made);
    }
    if (!file) return nullptr;
    return &faces.try_emplace({file->path, file->index}, library.get(), *file).first->second;
  }
};
Faces& TheFaces() {
  static Faces faces;
  return faces;
}

}  // namespace

double ScaleOf(const Font& font) { return font.size > 0 ? font.size : 1; }

TextShape ShapeOf(std::string_view utf8, const Font& font, double tolerance) {
  const bool is_bold = font.Has(Bold), is_italic = font.Has(Italic);
  const std::lock_guard lock(TheFaces().mutex);
  Face* const main = TheFaces().Open(FindFontOrSubstitute(font.family, is_bold, is_italic));
  if (!main) return {};

  const std::u32string text = CharactersOf(utf8);
  const std::vector<uint32_t> scripts = ScriptsOf(text);
  std::vector<Face*> faces(text.size(), main);
  for (size_t i = 0; i < text.size(); ++i) {
    if (main->Has(text[i])) continue;
    if (i > 0 && faces[i - 1]->Has(text[i])) faces[i] = faces[i - 1];
    else if (Face* other = TheFaces().Open(FindFontWith(text[i], font.family, is_bold, is_italic))) faces[i] = other;
  }
  const auto goes_on = [&](size_t i) { return faces[i] == faces[i - 1] && scripts[i] == scripts[i - 1]; };

  // Some 20,000 letters: nobody reads more in a line, and files can have any number.
  constexpr size_t kMostTriangles = 1'000'000;
  bool is_cut = false;
  TextShape shape;
  const double size = ScaleOf(font);
  shape.height = main->HeightOfCapitals() * size / main->Units();
  for (const TextPiece& piece : PiecesOf(text, goes_on)) {
    Face& face = *faces[piece.begin];
    const double scale = size / face.Units();
    const auto add = [&](uint32_t glyph, double x, double y) {
      const Vec2 origin{shape.width + x * scale, y * scale};
      if (shape.triangles.size() > kMostTriangles) return void(is_cut = true);
      for (const auto& [a, b, c] : face.Glyph(glyph, tolerance))
        shape.triangles.push_back({origin + a * scale, origin + b * scale, origin + c * scale});
    };
    const std::u32string_view characters = std::u32string_view(text).substr(piece.begin, piece.end - piece.begin);
    shape.width += scale * face.Place(characters, piece.level % 2 != 0, add);
  }

  if (is_cut) Report(Severity::Warning, "A line of text is too long to be drawn whole");

  const auto add_bar = [&](FontAttribute attribute, double middle) {
    if (!font.Has(attribute)) return;
    const double top = (middle + 0.03) * size, bottom = (middle - 0.03) * size;
    shape.triangles.push_back({Vec2{0, bottom}, Vec2{shape.width, bottom}, Vec2{shape.width, top}});
    shape.triangles.push_back({Vec2{0, bottom}, Vec2{shape.width, top}, Vec2{0, top}});
  };
  add_bar(Underlined, -0.12);
  add_bar(StruckOut, 0.28);
  add_bar(Overlined, 0.9);
  return shape;
}

TextShape ShapeWithin(double width, double height, std::string_view text, const Font& font) {
  TextShape shape = ShapeOf(text, font);
  if (!(shape.width > 0)) return shape;
  const double highest = height > 0 ? height / shape.height : 1;
  const double x = width > 0 ? width / shape.width : highest, y = height > 0 ? std::min(x, highest) : x;
  for (Triangle2& triangle : shape.triangles)
    for (Vec2& corner : triangle) corner = {corner.x * x, corner.y * y};
  shape.width *= x;
  shape.height *= y;
  return shape;
}

double WidthOf(std::string_view text, const Font& font) {
  const TextShape shape = ShapeOf(text, font, 1);
  return shape.height > 0 ? shape.width / shape.height : 0;
}

}  // namespace kvn::kernel::fonts
