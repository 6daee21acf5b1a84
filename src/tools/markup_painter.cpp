// The drawings of markups, entry by entry.
#include "frame/convert.h"
#include "kernel/drawing/block.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/markup_stream.h"
#include "model/graphics_data.h"
#include "tools/painter.h"

namespace kvn {
namespace {

using Host = KVNDrawCallbacksData;
using kernel::Drawing;
using kernel::DrawingEntry;

// A record of the global tables while the host looks at it.
template <class Data>
class Record {
 public:
  using Get = KVNResultCode (*)(uint32_t, Data*);
  // The getter fills data_ in place, so that member has to be prepared before this body runs; its
  // default initialiser sees to that.
  Record(Get get, uint32_t index) : get_(get) { found_ = get_(index, &data_) == KVN_SUCCESS; }
  // Runs the getter once more with kNoIndex on the same struct, also when the record wasn't found.
  // The struct lies inside this object, so the pointer from get() ends with it.
  ~Record() { get_(kernel::kNoIndex, &data_); }
  // A copy would run the closing call a second time on the same contents.
  Record(const Record&) = delete;
  Record& operator=(const Record&) = delete;
  explicit operator bool() const { return found_; }
  const Data* get() const { return &data_; }

 private:
  Get get_;
  Data data_ = Prepared<Data>();
  bool found_;
};

// What lies in it turns to the viewer: the axes of the view, seen from the model, at the anchor.
kernel::Matrix4x4 FaceView(const Painter& painter, kernel::Vec3 anchor) {
  // The result starts as a copy of the input, so a point passes through unchanged if the callback
  // writes nothing.
  const auto to_model = [&](kernel::Vec3 view) {
    const KVNVector3dData from = ToHost(view);
    KVNVector3dData to = from;
    painter.Call(&Host::m_pfnViewToModel, &from, &to);
    return FromHost(to);
  };
  // Subtracting the mapped origin leaves pure directions. If (0,0,0) maps to (5,0,0) and (1,0,0)
  // to (5,1,0), x becomes (0,1,0) and the shift by 5 is gone.
  const kernel::Vec3 origin = to_model({0, 0, 0});
  const kernel::Vec3 x = to_model({1, 0, 0}) - origin, y = to_model({0, 1, 0}) - origin;
  return kernel::Matrix4x4(kernel::Placement{anchor, x, y});
}

// Plays the entries of one markup in their order. The font, the entity counter and the current
// numbers carry over between calls, so a Player serves a single markup. It keeps references to the
// painter, markup and appearance, which must outlive it.
class Player {
 public:
  Player(const Painter& painter, const kernel::TessellationMarkup& markup, const kernel::DrawingBlock* block,
         const kernel::Appearance& appearance)
      : painter_(painter), markup_(markup), block_(block), appearance_(appearance) {}

  void Draw(const DrawingEntry& entry) {
    const auto numbers = CoordinatesOf(markup_, entry);
    if (numbers.size() < entry.coordinate_count) return;  // the drawing is cut off
    // The helpers read the numbers of the current entry from this member, so it has to be filled
    // before any of them runs.
    coordinates_.assign(numbers.begin(), numbers.end());
    if (IsBlock(entry.kind)) return DrawBlock(entry);
    // Entries of the entity kinds are paired with the block's entities by order alone. When the
    // entities are used up, further entries are drawn in whatever style is current.
    if (block_ && IsEntity(entry.kind) && next_entity_ < block_->entities.size()) return DrawEntity(entry);
    if (!DrawShape(entry)) SetMode(entry);
  }

 private:
  // Left-over numbers are dropped: 7 numbers make 2 points.
  uint32_t PointCount() const { return static_cast<uint32_t>(coordinates_.size() / 3); }
  // Null where there are too few numbers.
  std::optional<kernel::Vec3> Point() const {
    if (coordinates_.size() < 3) return {};
    return kernel::Vec3{coordinates_[0], coordinates_[1], coordinates_[2]};
  }

  // What the entities of a block are drawn with, one for each.
  static bool IsEntity(Drawing kind) {
    return kind == Drawing::Polyline || kind == Drawing::FillPattern || kind == Drawing::Picture ||
           kind == Drawing::Points;
  }
  void DrawEntity(const DrawingEntry& entry);
  void DrawBlock(const DrawingEntry& entry);
  void DrawText(const DrawingEntry& entry) const;
  bool DrawShape(const DrawingEntry& entry);
  void SetMode(const DrawingEntry& entry);

  const Painter& painter_;
  const kernel::TessellationMarkup& markup_;
  const kernel::DrawingBlock* const block_;
  const kernel::Appearance& appearance_;
  size_t next_entity_ = 0;
  std::vector<double> coordinates_;
  kernel::fonts::Font font_;
};

void Player::DrawEntity(const DrawingEntry& entry) {
  // The counter moves on even when the entity turns out to be invisible; otherwise every later
  // entry would take the look of the wrong entity.
  const kernel::Appearance look = appearance_.Below(*block_->entities[next_entity_++]);
  const bool has_color = kernel::ColorOf(look.style).has_value();
  // Only an entity with a colour of its own gets a push and a pop. The others keep the colour that
  // an earlier Color entry of the markup has set.
  if (has_color) {
    painter_.Call(&Host::m_pfnPushMaterial);
    painter_.SetStyle(look.style);
  }
  // The result can be ignored, since DrawShape handles each of the kinds that IsEntity lets
  // through.
  if (look.IsVisible()) DrawShape(entry);
  if (has_color) painter_.Call(&Host::m_pfnPopMaterial);
}

// An entry with numbers begins a block, one without ends it.
void Player::DrawBlock(const DrawingEntry& entry) {
  const bool begins = entry.coordinate_count > 0;
  const kernel::Vec3 anchor = Point().value_or(kernel::Vec3());
  const KVNVector3dData host_anchor = ToHost(anchor);
  switch (entry.kind) {
    case Drawing::Matrix: {
      if (!begins) return painter_.PopMatrix();
      kernel::Matrix4x4 matrix;
      // At most 16 numbers are taken. With fewer, the remaining elements stay as the default
      // constructor of the matrix left them.
      std::copy_n(coordinates_.begin(), std::min<size_t>(coordinates_.size(), 16), matrix.m.begin());
      return painter_.PushMatrix(matrix);
    }
    case Drawing::FaceView:
      return begins ? painter_.PushMatrix(FaceView(painter_, anchor)) : painter_.PopMatrix();
    case Drawing::Frame: {
      // The shift binds tighter than the mask, so this is bit 3: a behaviour of 10 gives 1, one of
      // 16 gives 0.
      const uint8_t flag = markup_.behaviour >> 3 & 1;
      return begins ? painter_.Call(&Host::m_pfnBeginFrameMode, &host_anchor, flag, 1.0)
                    : painter_.Call(&Host::m_pfnEndFrameMode);
    }
    // Every other kind that IsBlock accepts ends up here.
    default:
      return begins ? painter_.Call(&Host::m_pfnBeginFixedSizeMode, &host_anchor)
                    : painter_.Call(&Host::m_pfnEndFixedSizeMode);
  }
}

// As triangles that fill its letters.
void Player::DrawText(const DrawingEntry& entry) const {
  const std::string* const text = TextOf(markup_, entry);
  if (!text || coordinates_.size() < 2) return;
  std::vector<double> corners;
  // The letters are flat, so each corner gets a z of 0.
  for (const auto& triangle : kernel::fonts::ShapeWithin(coordinates_[0], coordinates_[1], *text, font_).triangles)
    for (const kernel::Vec2& corner : triangle) corners.insert(corners.end(), {corner.x, corner.y, 0});
  if (corners.empty()) return;
  // Through as_const, data() yields a const double*, the same argument type that DrawShape passes
  // to this callback.
  painter_.Call(&Host::m_pfnMarkupTriangles, std::as_const(corners).data(), static_cast<uint32_t>(corners.size() / 3));
}

// False when the entry isn't something to be seen.
bool Player::DrawShape(const DrawingEntry& entry) {
  const double* const coordinates = coordinates_.data();
  const auto& codes = entry.codes;
  switch (entry.kind) {
    case Drawing::Polyline:
      return painter_.Call(&Host::m_pfnPolyline, coordinates, PointCount()), true;
    case Drawing::Triangles:
      // Rounds down to whole triangles: 8 points are sent as 6.
      return painter_.Call(&Host::m_pfnMarkupTriangles, coordinates, PointCount() / 3 * 3), true;
    case Drawing::Polygon:
      return painter_.Call(&Host::m_pfnMarkupPolygon, coordinates, PointCount()), true;
    case Drawing::Points:
      return painter_.Call(&Host::m_pfnMarkupPoints, coordinates, PointCount()), true;
    case Drawing::Text:
      return DrawText(entry), true;
    case Drawing::Cylinder:
      // The three numbers are plain values here, not a position; Point() only serves to check that
      // there are enough of them.
      if (const auto values = Point()) painter_.Call(&Host::m_pfnMarkupCylinder, values->x, values->y, values->z);
      return true;
    case Drawing::FillPattern:
      // The first three codes go out as separate arguments and the rest as an array with its
      // length in front: 5 codes give a length of 2.
      if (codes.size() >= 3)
        painter_.Call(&Host::m_pfnMarkupPattern, static_cast<uint32_t>(codes.size() - 3), codes[0], codes[1], codes[2],
                      coordinates, codes.data() + 3);
      return true;
    case Drawing::Picture:
      if (codes.empty()) return true;
      // The record lives until the end of the if statement, so its data is still there while the
      // callback runs.
      if (const Record picture(KVNGlobalGetGraphPictureData, codes[0]); picture)
        painter_.Call(&Host::m_pfnMarkupPicture, picture.get());
      return true;
    case Drawing::Symbol:
      if (codes.empty() || !Point()) return true;
      if (const Record pattern(KVNGlobalGetGraphVPicturePatternData, codes[0]); pattern) {
        const KVNVector3dData position = ToHost(*Point());
        painter_.Call(&Host::m_pfnMarkupSymbol, pattern.get(), &position);
      }
      return true;
    default:
      // Sends Draw on to SetMode; a kind that neither of them knows is skipped without an error.
      return false;
  }
}

// These entries show nothing themselves but change how later ones look. For stipple and width the
// same kind both begins and ends the mode, the end being an entry without codes or numbers.
void Player::SetMode(const DrawingEntry& entry) {
  const auto& codes = entry.codes;
  switch (entry.kind) {
    case Drawing::Color:
      // Without a code, or with an index that the table doesn't have, the colour in force stays.
      if (const kernel::Color* color = codes.empty() ? nullptr : kernel::Tables().ColorAt(codes[0])) {
        const double rgb[] = {color->red, color->green, color->blue};
        painter_.Call(&Host::m_pfnMarkupColor, rgb);
      }
      return;
    case Drawing::LineStipple:
      if (codes.empty()) return painter_.Call(&Host::m_pfnEndLineStipple);
      if (const kernel::Style* style = kernel::Tables().StyleAt(codes[0])) {
        const KVNGraphStyleData data = ToHost(*style);
        painter_.Call(&Host::m_pfnBeginLineStipple, &data);
      }
      return;
    case Drawing::LineWidth:
      return coordinates_.empty() ? painter_.Call(&Host::m_pfnEndLineWidth)
                                  : painter_.Call(&Host::m_pfnBeginLineWidth, coordinates_[0]);
    case Drawing::Font:
      if (const auto font = FontOf(entry)) {
        // DrawText shapes its letters with this font, while the host gets the key below. Where the
        // kernel has no such font, a default one stands in and the host still hears of the one
        // asked for.
        font_ = kernel::fonts::FontOf(*font).value_or(kernel::fonts::Font());
        const KVNFontKeyData data{sizeof data, static_cast<int32_t>(font->family), static_cast<int32_t>(font->style),
                                  static_cast<int32_t>(font->size), font->attributes};
        painter_.Call(&Host::m_pfnSetFont, &data);
      }
      return;
    default:
      return;
  }
}

}  // namespace

void Painter::Draw(const kernel::TessellationMarkup& markup, const kernel::DrawingBlock* block,
                   const kernel::Appearance& appearance) const {
  if (IsHidden(markup) || markup.codes.empty()) return;
  double matrices[2][16] = {};
  double rest[2] = {};
  Call(&Host::m_pfnGetViewMatrices, matrices[0], matrices[1], static_cast<void*>(rest));
  // A new Player for each markup makes the font and the entity counter start afresh.
  Player player(*this, markup, block, appearance);
  kernel::ForEachDrawing(markup.codes, [&](const DrawingEntry& entry) { player.Draw(entry); });
}

}  // namespace kvn
