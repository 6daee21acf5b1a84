#include "kernel/pictures/emf/player.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numbers>
#include <utility>

#include "kernel/fonts/text_shape.h"
#include "kernel/pictures/emf/tools.h"

namespace kvn::kernel {
namespace emf {
namespace {

constexpr double kDotsPerMillimetre = 300 / 25.4;
constexpr double kMostPixelsAside = 4096;
constexpr uint64_t kMostWork = uint64_t{1} << 32;  // pixels; some seconds
constexpr size_t kMostSavedStates = 256;

using Points = std::vector<Vec2>;

// What is saved and restored together.
struct State {
  explicit State(const PixelBox& canvas) : clip(canvas) {}

  Pen pen;
  Brush brush;
  TextFont font;
  Rgb text_color{};
  uint32_t text_align = 0;
  FillRule fill_rule = FillRule::EvenOdd;
  double miter_limit = 10;
  bool is_clockwise = false;
  uint32_t map_mode = 1;
  Vec2 window_origin, window_extent{1, 1}, viewport_origin, viewport_extent{1, 1};
  Affine world;
  Vec2 position;
  Clip clip;
};

// Where the picture lies on the device that the file was made for, and how fine that device is.
struct PaperFrame {
  Vec2 origin, size, dots_per_millimetre;
};

PaperFrame ReadFrame(const Record& header) {
  const Vec2 device = header.Point(72), millimetres = header.Point(80);
  const auto dots = [](double pixels, double length) {
    return pixels > 0 && length > 0 ? std::clamp(pixels / length, 0.1, 1000.0) : 96 / 25.4;
  };
  PaperFrame frame{{}, {}, {dots(device.x, millimetres.x), dots(device.y, millimetres.y)}};
  const Vec2 from = header.Point(24), to = header.Point(32);  // hundredths of a millimetre
  const Vec2 scale = frame.dots_per_millimetre * 0.01;
  frame.origin = {from.x * scale.x, from.y * scale.y};
  frame.size = {(to.x - from.x) * scale.x, (to.y - from.y) * scale.y};
  if (frame.size.x > 0 && frame.size.y > 0) return frame;
  frame.origin = header.Point(8);
  frame.size = header.Point(16) - frame.origin + Vec2{1, 1};
  return frame;
}

class Player {
 public:
  Player(const PaperFrame& frame, Vec2 scale, int width, int height)
      : dots_per_millimetre_(frame.dots_per_millimetre),
        device_{{scale.x, 0}, {0, scale.y}, {-frame.origin.x * scale.x, -frame.origin.y * scale.y}},
        canvas_{0, 0, width, height},
        painter_(width, height),
        state_(canvas_) {}

  void Play(uint32_t kind, const Record& record);
  bool IsOverBudget() const { return painter_.Work() + other_work_ > kMostWork; }
  Pixels Take() { return painter_.Take(); }

 private:
  // --- from logical places to pixels
  Affine Page() const;
  Affine ToPixels() const { return state_.world.Then(Page()); }
  Points Pixel(const Points& points) const;
  double Scale() const {
    const double scale = std::sqrt(std::abs(ToPixels().Area()));
    return scale < 1e6 ? scale : 0;  // a damaged file may say anything, also what is no number
  }
  double DevicePixel() const { return std::sqrt(device_.Area()); }
  void PlayMapping(uint32_t kind, const Record& record);

  // --- lines and areas. Points are logical, outlines are in pixels.
  Points ReadPoints(const Record& record, size_t offset, size_t count, bool is_small) const;
  Points Curve(const Points& points) const;
  Points Around(Vec2 center, Vec2 radii, double from, double sweep) const;
  Points Arc(const Record& record) const;
  Points Box(const Record& record) const;
  void Draw(Outline outline, bool is_area);
  void Draw(const Points& points, bool is_area) { Draw(Outline{{Pixel(points), is_area}}, is_area); }
  void Continue(const Points& points);
  void Paint(Outline outline, bool fill, bool stroke);
  void PlayLines(uint32_t kind, const Record& record, bool is_small);
  void PlayManyLines(const Record& record, bool is_small, bool is_area);
  void PlayMixedLines(const Record& record, bool is_small);
  void PlayShape(uint32_t kind, const Record& record);
  void PlayPath(uint32_t kind);
  void DropPath() { path_.clear(), is_figure_open_ = false; }

  void PlayText(uint32_t kind, const Record& record);

  // --- regions and pictures
  Outline Region(const Record& record, size_t offset) const;
  void SetClip(uint32_t mode, const Outline& outline, FillRule rule);
  void PlayClip(uint32_t kind, const Record& record);
  Affine PlacementOf(Vec2 corner, Vec2 size) const;  // of a picture
  void PlayPicture(uint32_t kind, const Record& record);
  void PlayGradient(const Record& record);
  void PlayRegion(uint32_t kind, const Record& record);

  void PlayTools(uint32_t kind, const Record& record);
  void Select(uint32_t handle);
  void PlayStates(uint32_t kind, const Record& record);

  const Vec2 dots_per_millimetre_;
  const Affine device_;
  const PixelBox canvas_;
  Painter painter_;
  uint64_t other_work_ = 0;

  State state_;
  std::vector<State> saved_;
  std::map<uint32_t, Tool> tools_;

  bool is_path_open_ = false, is_figure_open_ = false;
  Outline path_;
};

// --- places

Affine Player::Page() const {
  constexpr double kMillimetresPerUnit[] = {0, 0, 0.1, 0.01, 0.254, 0.0254, 25.4 / 1440};
  constexpr uint32_t kIsotropic = 7;
  const auto ratio = [](double viewport, double window) {
    return window != 0 && viewport != 0 ? viewport / window : 1;
  };
  Vec2 scale{1, 1};
  if (state_.map_mode >= kIsotropic) {
    scale = {ratio(state_.viewport_extent.x, state_.window_extent.x),
             ratio(state_.viewport_extent.y, state_.window_extent.y)};
    if (state_.map_mode == kIsotropic) {
      const double least = std::min(std::abs(scale.x), std::abs(scale.y));
      scale = {std::copysign(least, scale.x), std::copysign(least, scale.y)};
    }
  } else if (state_.map_mode > 1) {
    const double unit = kMillimetresPerUnit[state_.map_mode];
    scale = {dots_per_millimetre_.x * unit, -dots_per_millimetre_.y * unit};
  }
  const Vec2 origin = state_.viewport_origin - Vec2{state_.window_origin.x * scale.x, state_.window_origin.y * scale.y};
  return Affine{{scale.x, 0}, {0, scale.y}, origin}.Then(device_);
}

Points Player::Pixel(const Points& points) const {
  constexpr double kFar = 1e6;
  const auto near = [=](double value) { return std::isfinite(value) ? std::clamp(value, -kFar, kFar) : 0.0; };
  const Affine to_pixels = ToPixels();
  Points pixels;
  pixels.reserve(points.size());
  for (const Vec2 point : points) {
    const Vec2 pixel = to_pixels(point);
    pixels.push_back({near(pixel.x), near(pixel.y)});
  }
  return pixels;
}

Affine ReadTransform(const Record& record) {
  const auto number = [&](size_t i) { return double(record.At<float>(8 + 4 * i)); };
  return {{number(0), number(1)}, {number(2), number(3)}, {number(4), number(5)}};
}

void Player::PlayMapping(uint32_t kind, const Record& record) {
  const auto scaled = [&](Vec2 v) {
    const auto ratio = [&](size_t at) { return record.I32(at + 4) ? double(record.I32(at)) / record.I32(at + 4) : 1; };
    return Vec2{v.x * ratio(8), v.y * ratio(16)};
  };
  switch (kind) {
    case kSetMapMode:
      state_.map_mode = std::clamp(record.U32(8), 1u, 8u);
      break;
    case kSetWindowExtent:
      state_.window_extent = record.Point(8);
      break;
    case kSetWindowOrigin:
      state_.window_origin = record.Point(8);
      break;
    case kSetViewportExtent:
      state_.viewport_extent = record.Point(8);
      break;
    case kSetViewportOrigin:
      state_.viewport_origin = record.Point(8);
      break;
    case kScaleWindow:
      state_.window_extent = scaled(state_.window_extent);
      break;
    case kScaleViewport:
      state_.viewport_extent = scaled(state_.viewport_extent);
      break;
    case kSetTransform:
      state_.world = ReadTransform(record);
      break;
    case kModifyTransform: {
      enum { kIdentity = 1, kFirst = 2, kLast = 3, kSet = 4 };
      const Affine transform = ReadTransform(record);
      const uint32_t mode = record.U32(32);
      if (mode == kIdentity) state_.world = {};
      else if (mode == kFirst) state_.world = transform.Then(state_.world);
      else if (mode == kLast) state_.world = state_.world.Then(transform);
      else if (mode == kSet) state_.world = transform;
      break;
    }
  }
}

// --- lines and areas

Points Player::ReadPoints(const Record& record, size_t offset, size_t count, bool is_small) const {
  const size_t size = is_small ? 4 : 8;
  Points points(record.Count(count, offset, size));
  for (size_t i = 0; i < points.size(); ++i)
    points[i] = is_small ? record.SmallPoint(offset + i * size) : record.Point(offset + i * size);
  return points;
}

// The first point, then three for each piece.
Points Player::Curve(const Points& points) const {
  if (points.empty()) return {};
  Points line{points[0]};
  const double scale = Scale();
  const auto length = [&](size_t i) {
    return std::hypot(points[i + 1].x - points[i].x, points[i + 1].y - points[i].y);
  };
  for (size_t i = 0; i + 3 < points.size(); i += 3) {
    const double pixels = (length(i) + length(i + 1) + length(i + 2)) * scale;
    const int steps = static_cast<int>(std::min(std::max(2.0, 2 * std::sqrt(pixels)), 200.0));
    for (int step = 1; step <= steps; ++step) {
      const double t = double(step) / steps, s = 1 - t;
      line.push_back(points[i] * (s * s * s) + points[i + 1] * (3 * s * s * t) + points[i + 2] * (3 * s * t * t) +
                     points[i + 3] * (t * t * t));
    }
  }
  return line;
}

Points Player::Around(Vec2 center, Vec2 radii, double from, double sweep) const {
  const double pixels = std::max(std::abs(radii.x), std::abs(radii.y)) * Scale();
  // In this order "no number" gives the least: pictures may be scaled by nothing.
  const int steps = static_cast<int>(std::min(std::max(8.0, std::abs(sweep) * std::sqrt(pixels)), 1000.0));
  Points points;
  for (int i = 0; i <= steps; ++i) {
    const double angle = from + sweep * i / steps;
    points.push_back(center + Vec2{radii.x * std::cos(angle), radii.y * std::sin(angle)});
  }
  return points;
}

// The corners of a box, whose lower right border lies inside it.
Points Player::Box(const Record& record) const {
  const Affine to_pixels = ToPixels();
  const auto inside = [&](double from, double to, Vec2 axis) {
    const double scale = std::hypot(axis.x, axis.y);
    return scale > 0 ? std::pair(std::min(from, to), std::max(from, to) - DevicePixel() / scale) : std::pair(from, to);
  };
  const Vec2 from = record.Point(8), to = record.Point(16);
  const auto [left, right] = inside(from.x, to.x, to_pixels.x);
  const auto [top, bottom] = inside(from.y, to.y, to_pixels.y);
  return {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
}

Points Player::Arc(const Record& record) const {
  const Points box = Box(record);
  const Vec2 center = (box[0] + box[2]) * 0.5, radii = (box[2] - box[0]) * 0.5;
  const auto angle_at = [&](size_t offset) {
    const Vec2 arm = record.Point(offset) - center;
    return std::atan2(arm.y * radii.x, arm.x * radii.y);
  };
  const double from = angle_at(24);
  double sweep = angle_at(32) - from;
  // As it is seen, whichever way the axes go.
  const bool is_growing = state_.is_clockwise == (ToPixels().Area() > 0);
  if (is_growing && sweep <= 0) sweep += 2 * std::numbers::pi;
  if (!is_growing && sweep >= 0) sweep -= 2 * std::numbers::pi;
  return Around(center, radii, from, sweep);
}

void Player::Draw(Outline outline, bool is_area) {
  if (!is_path_open_) return Paint(std::move(outline), is_area, true);
  std::ranges::move(outline, std::back_inserter(path_));
  is_figure_open_ = false;
}

// The first point is where the last line ended.
void Player::Continue(const Points& points) {
  if (points.empty()) return;
  Points pixels = Pixel(points);
  state_.position = points.back();
  if (!is_path_open_) return Paint({{std::move(pixels)}}, false, true);
  if (is_figure_open_) path_.back().points.insert(path_.back().points.end(), pixels.begin() + 1, pixels.end());
  else path_.push_back({std::move(pixels)});
  is_figure_open_ = true;
}

Vec2 Rounded(Vec2 p) { return {std::round(p.x), std::round(p.y)}; }

// Boxes begin and end with whole pixels, so that no gap shows between those that touch.
void SnapBoxes(Outline& outline) {
  for (Line& line : outline) {
    Points& points = line.points;
    bool is_upright = true;
    for (size_t i = 0; i < points.size() && is_upright; ++i) {
      const Vec2 next = points[(i + 1) % points.size()];
      is_upright = points[i].x == next.x || points[i].y == next.y;
    }
    if (is_upright) std::ranges::transform(points, points.begin(), Rounded);
  }
}

void Player::Paint(Outline outline, bool fill, bool stroke) {
  const Pen& pen = state_.pen;
  stroke = stroke && pen.is_visible;
  // A line runs through the middle of the device's pixels.
  const double half = stroke ? DevicePixel() / 2 : 0;
  for (Line& line : outline)
    for (Vec2& point : line.points) point = point + Vec2{half, half};
  if (fill && state_.brush.is_visible) {
    Ink ink = state_.brush.ink;
    ink.tile_scale = DevicePixel();
    if (!stroke) SnapBoxes(outline);
    painter_.Fill(outline, state_.fill_rule, ink, state_.clip);
  }
  if (!stroke) return;
  Stroke line{.width = std::max({pen.width * Scale(), DevicePixel(), 1.0}),
              .cap = pen.dashes.empty() ? pen.cap : Stroke::kFlat,
              .join = pen.join,
              .miter_limit = state_.miter_limit,
              .dashes = pen.dashes};
  for (double& dash : line.dashes) dash *= std::max(line.width, 3 * DevicePixel());
  painter_.Fill(OutlineOf(outline, line), FillRule::NonZero, {pen.color}, state_.clip);
}

void Player::PlayLines(uint32_t kind, const Record& record, bool is_small) {
  Points points = ReadPoints(record, 28, record.U32(24), is_small);
  const bool goes_on = kind == kPolyBezierTo || kind == kPolylineTo;
  if (goes_on) points.insert(points.begin(), state_.position);
  if (kind == kPolyBezier || kind == kPolyBezierTo) points = Curve(points);
  if (goes_on) Continue(points);
  else Draw(points, kind == kPolygon);
}

void Player::PlayManyLines(const Record& record, bool is_small, bool is_area) {
  const size_t count = record.Count(record.U32(24), 32, 4);
  size_t offset = 32 + 4 * count;
  Outline outline;
  for (size_t i = 0; i < count; ++i) {
    const Points points = ReadPoints(record, offset, record.U32(32 + 4 * i), is_small);
    offset += points.size() * (is_small ? 4 : 8);
    outline.push_back({Pixel(points), is_area});
  }
  Draw(std::move(outline), is_area);
}

void Player::PlayMixedLines(const Record& record, bool is_small) {
  enum { kClose = 1, kLine = 2, kCurve = 4, kMove = 6 };
  const Points points = ReadPoints(record, 28, record.U32(24), is_small);
  const size_t types = 28 + points.size() * (is_small ? 4 : 8);
  const bool was_open = std::exchange(is_path_open_, true);
  Outline before;
  if (!was_open) std::swap(before, path_), is_figure_open_ = false;
  for (size_t i = 0; i < points.size(); ++i) {
    const uint8_t type = record.At<uint8_t>(types + i);
    if ((type & ~kClose) == kMove) {
      state_.position = points[i];
      is_figure_open_ = false;
    } else if ((type & ~kClose) == kCurve && i + 2 < points.size()) {
      Continue(Curve({state_.position, points[i], points[i + 1], points[i + 2]}));
      i += 2;
    } else {
      Continue({state_.position, points[i]});
    }
    if (record.At<uint8_t>(types + i) & kClose && is_figure_open_)
      path_.back().is_closed = true, is_figure_open_ = false;
  }
  if (was_open) return;
  is_path_open_ = is_figure_open_ = false;
  Paint(std::exchange(path_, std::move(before)), false, true);
}

void Player::PlayShape(uint32_t kind, const Record& record) {
  const Points box = Box(record);
  const Vec2 center = (box[0] + box[2]) * 0.5, radii = (box[2] - box[0]) * 0.5;
  constexpr double kPi = std::numbers::pi;
  switch (kind) {
    case kRectangle:
      return Draw(box, true);
    case kEllipse:
      return Draw(Around(center, radii, 0, 2 * kPi), true);
    case kRoundRectangle: {
      const Vec2 size = record.Point(24) * 0.5;
      const Vec2 corner{std::min(std::abs(size.x), radii.x), std::min(std::abs(size.y), radii.y)};
      const Vec2 inner = radii - corner;
      const Vec2 centers[] = {center + inner, center + Vec2{-inner.x, inner.y}, center - inner,
                              center + Vec2{inner.x, -inner.y}};
      Points points;
      for (int i = 0; i < 4; ++i)
        std::ranges::copy(Around(centers[i], corner, i * kPi / 2, kPi / 2), std::back_inserter(points));
      return Draw(points, true);
    }
    case kArc:
      return Draw(Arc(record), false);
    case kChord:
      return Draw(Arc(record), true);
    case kPie: {
      Points points = Arc(record);
      points.push_back(center);
      return Draw(points, true);
    }
    case kArcTo: {
      Points points = Arc(record);
      points.insert(points.begin(), state_.position);
      return Continue(points);
    }
    case kAngleArc: {
      const double radius = record.U32(16), degree = kPi / 180;
      const double sweep = std::clamp<double>(record.At<float>(24), -360, 360);
      Points points = Around(record.Point(8), {radius, -radius}, record.At<float>(20) * degree, sweep * degree);
      points.insert(points.begin(), state_.position);
      return Continue(points);
    }
  }
}

void Player::PlayPath(uint32_t kind) {
  switch (kind) {
    case kBeginPath:
      DropPath();
      is_path_open_ = true;
      return;
    case kEndPath:
      is_path_open_ = false;
      return;
    case kCloseFigure:
      if (is_figure_open_) path_.back().is_closed = true;
      is_figure_open_ = false;
      return;
    case kAbortPath:
      is_path_open_ = false;
      break;
    default:
      is_path_open_ = false;
      Paint(std::move(path_), kind != kStrokePath, kind != kFillPath);
  }
  DropPath();
}

void Player::PlayText(uint32_t kind, const Record& record) {
  enum { kAtPosition = 1, kRight = 2, kMiddle = 6, kBottom = 8, kBaseline = 24 };
  constexpr double kAscent = 0.9, kDescent = 0.2;  // of most fonts
  const Text text = ReadText(kind, record, state_.font.font);
  const fonts::TextShape shape = fonts::ShapeOf(text.utf8, state_.font.font);
  if (!(shape.width > 0)) return;
  // Another font may have to stand in: its texts get as wide as those of the file.
  const double size = state_.font.size, natural = shape.width * size, width = text.width > 0 ? text.width : natural;
  const double angle = state_.font.angle, up = ToPixels().Area() > 0 ? -1 : 1;
  const Vec2 along{std::cos(angle), up * std::sin(angle)}, upwards{-std::sin(angle), up * std::cos(angle)};

  const uint32_t align = state_.text_align;
  Vec2 origin = align & kAtPosition ? state_.position : text.place;
  if (align & kAtPosition) state_.position = origin + along * width;
  if ((align & kMiddle) == kMiddle) origin = origin - along * (width / 2);
  else if (align & kRight) origin = origin - along * width;
  if ((align & kBaseline) == kBottom) origin = origin + upwards * (kDescent * size);
  else if ((align & kBaseline) != kBaseline) origin = origin - upwards * (kAscent * size);

  Outline letters;
  for (const auto& triangle : shape.triangles) {
    Points corners;
    for (const Vec2 corner : triangle)
      corners.push_back(origin + along * (corner.x * size * width / natural) + upwards * (corner.y * size));
    AddPiece(letters, Pixel(corners));
  }
  painter_.Fill(letters, FillRule::NonZero, {state_.text_color}, state_.clip);
}

// --- regions and pictures

// A list of boxes on the device.
Outline Player::Region(const Record& record, size_t offset) const {
  Outline outline;
  const size_t count = record.Count(record.U32(offset + 8), offset + 32, 16);
  for (size_t i = 0; i < count; ++i) {
    const Vec2 from = device_(record.Point(offset + 32 + 16 * i)), to = device_(record.Point(offset + 40 + 16 * i));
    outline.push_back({{from, {to.x, from.y}, to, {from.x, to.y}}, true});
  }
  return outline;
}

void Player::SetClip(uint32_t mode, const Outline& outline, FillRule rule) {
  enum { kAnd = 1, kDifference = 4, kCopy = 5 };
  if (mode == kDifference) {
    state_.clip.Exclude(outline, rule);
  } else {
    // Of what grows the region the old part isn't known any more: nothing that should show may hide.
    if (mode != kAnd) state_.clip = Clip(canvas_);
    if (mode == kAnd || mode == kCopy) state_.clip.Intersect(outline, rule);
  }
  other_work_ += state_.clip.box().Area() + 100;
}

void Player::PlayClip(uint32_t kind, const Record& record) {
  if (kind == kSelectClipPath) {
    SetClip(record.U32(8), path_, state_.fill_rule);
    DropPath();
  } else if (kind == kSelectClipRegion) {
    if (record.U32(8) == 0) state_.clip = Clip(canvas_);
    else SetClip(record.U32(12), Region(record, 16), FillRule::NonZero);
  } else {
    const Vec2 from = record.Point(8), to = record.Point(16);
    const Points corners = Pixel({from, {to.x, from.y}, to, {from.x, to.y}});
    const Vec2 first = corners[0], last = corners[2];
    const bool is_upright = first.y == corners[1].y && first.x == corners[3].x;
    const auto round = [](double value) { return static_cast<int>(std::lround(value)); };
    if (kind == kExcludeClip) SetClip(4, {{corners, true}}, FillRule::NonZero);
    else if (!is_upright) SetClip(1, {{corners, true}}, FillRule::NonZero);
    else
      state_.clip.Intersect(PixelBox{round(std::min(first.x, last.x)), round(std::min(first.y, last.y)),
                                     round(std::max(first.x, last.x)), round(std::max(first.y, last.y))});
  }
}

void Player::PlayRegion(uint32_t kind, const Record& record) {
  const Brush before = state_.brush;
  if (kind == kFillRegion) Select(record.U32(28));
  Paint(Region(record, kind == kFillRegion ? 32 : 28), true, false);
  state_.brush = before;
}

std::shared_ptr<const Pixels> Cut(const std::shared_ptr<const Pixels>& picture, Vec2 from, Vec2 size) {
  const double width = picture->width, height = picture->height;
  const Vec2 end{std::clamp(from.x + size.x, 0.0, width), std::clamp(from.y + size.y, 0.0, height)};
  from = {std::clamp(from.x, 0.0, width), std::clamp(from.y, 0.0, height)};
  if (!(end.x > from.x && end.y > from.y)) return nullptr;
  if (from == Vec2{} && end == Vec2{width, height}) return picture;
  auto part = std::make_shared<Pixels>(
      Pixels{static_cast<uint32_t>(end.x - from.x), static_cast<uint32_t>(end.y - from.y), {}});
  for (uint32_t row = 0; row < part->height; ++row) {
    const auto begin =
        picture->rgba.begin() + static_cast<ptrdiff_t>(4 * ((size_t(from.y) + row) * picture->width + size_t(from.x)));
    part->rgba.insert(part->rgba.end(), begin, begin + ptrdiff_t{4} * part->width);
  }
  return part;
}

Affine Player::PlacementOf(Vec2 corner, Vec2 size) const {
  const Affine to_pixels = ToPixels(), placement{to_pixels.x * size.x, to_pixels.y * size.y, to_pixels(corner)};
  if (placement.x.y != 0 || placement.y.x != 0) return placement;
  const Vec2 begin = Rounded(placement.origin), end = Rounded(placement({1, 1}));  // as boxes
  return {{end.x - begin.x, 0}, {0, end.y - begin.y}, begin};
}

void Player::PlayPicture(uint32_t kind, const Record& record) {
  constexpr uint32_t kCopyBrush = 0x00F00021, kBlack = 0x00000042, kWhite = 0x00FF0062, kAnd = 0x008800C6,
                     kOr = 0x00EE0086;
  const bool is_dib = kind == kDibToDevice || kind == kStretchDib;
  const Vec2 to = record.Point(24);
  Vec2 from = record.Point(is_dib ? 32 : 44), size = record.Point(is_dib ? 72 : 32);
  Vec2 from_size = record.Point(is_dib ? 40 : 100);
  if (kind == kDibToDevice) size = from_size;
  if (kind == kBitBlt || kind == kMaskBlt) from_size = {std::abs(size.x), std::abs(size.y)};
  const uint32_t operation = record.U32(is_dib ? 68 : 40);

  const size_t places = is_dib ? 48 : 84;  // where header and rows begin, and how long they are
  const auto header = record.Part(record.U32(places), record.U32(places + 4));
  const auto rows = record.Part(record.U32(places + 8), record.U32(places + 12));
  if (rows.empty()) {
    Brush brush = state_.brush;
    if (operation == kBlack || operation == kWhite) brush = {true, {operation == kBlack ? Rgb{} : Rgb{255, 255, 255}}};
    else if (operation != kCopyBrush) return;
    std::swap(brush, state_.brush);
    Paint({{Pixel({to, {to.x + size.x, to.y}, to + size, {to.x, to.y + size.y}}), true}}, true, false);
    std::swap(brush, state_.brush);
    return;
  }

  auto picture = ReadDib(header, rows, kind == kAlphaBlend && record.At<uint8_t>(43) != 0);
  if (!picture) return;
  other_work_ += uint64_t{picture->width} * picture->height;
  // Rows of such pictures are counted from the last one, unless they are stored from the top.
  if (is_dib && Record(header).I32(8) > 0) from.y = picture->height - from.y - from_size.y;
  const Vec2 least{std::min(from.x, from.x + from_size.x), std::min(from.y, from.y + from_size.y)};
  picture = Cut(picture, least, {std::abs(from_size.x), std::abs(from_size.y)});
  if (!picture) return;
  if (from_size.x < 0) size.x = -size.x;
  if (from_size.y < 0) size.y = -size.y;

  const Affine placement = PlacementOf(to, size);
  if (kind == kAlphaBlend) {
    painter_.Draw(*picture, placement, state_.clip, static_cast<float>(record.At<uint8_t>(42)) / 255);
  } else if (kind == kTransparentBlt) {
    auto cut_out = *picture;
    const Rgb hole = ColorOf(operation);
    for (auto pixel = cut_out.rgba.begin(); pixel != cut_out.rgba.end(); pixel += 4)
      if (std::equal(hole.begin(), hole.end(), pixel)) pixel[3] = 0;
    painter_.Draw(cut_out, placement, state_.clip);
  } else {
    const bool is_mask = kind != kDibToDevice && (operation == kAnd || operation == kOr);
    painter_.Draw(*picture, placement, state_.clip, 1, !is_mask ? Mix::Over : operation == kAnd ? Mix::And : Mix::Or);
  }
}

// Boxes whose colour changes from one side to the other.
void Player::PlayGradient(const Record& record) {
  enum { kToRight, kDown, kTriangles };
  const uint32_t mode = record.U32(32);
  const size_t corners = record.Count(record.U32(24), 36, 16), boxes = 36 + 16 * corners;
  if (mode >= kTriangles) return;
  for (size_t i = 0; i < record.Count(record.U32(28), boxes, 8) && !IsOverBudget(); ++i) {
    const uint32_t first = record.U32(boxes + 8 * i), last = record.U32(boxes + 8 * i + 4);
    if (first >= corners || last >= corners) continue;
    const size_t begin = 36 + 16 * size_t{first}, end = 36 + 16 * size_t{last};
    constexpr uint32_t kSteps = 256;
    Pixels ramp{mode == kToRight ? kSteps : 1, mode == kToRight ? 1 : kSteps, {}};
    for (uint32_t step = 0; step < kSteps; ++step) {
      for (size_t channel = 0; channel < 3; ++channel) {
        const uint32_t a = record.At<uint16_t>(begin + 8 + 2 * channel), b = record.At<uint16_t>(end + 8 + 2 * channel);
        ramp.rgba.push_back(static_cast<uint8_t>((a * (kSteps - 1 - step) + b * step) / (kSteps - 1) >> 8));
      }
      ramp.rgba.push_back(255);
    }
    const Vec2 from = record.Point(begin);
    painter_.Draw(ramp, PlacementOf(from, record.Point(end) - from), state_.clip);
  }
}

// --- tools and states

void Player::PlayTools(uint32_t kind, const Record& record) {
  const uint32_t handle = record.U32(8);
  if (kind == kCreatePen) {
    tools_[handle] = ReadPen(record);
  } else if (kind == kCreateExtendedPen) {
    tools_[handle] = ReadExtendedPen(record);
  } else if (kind == kCreateBrush) {
    tools_[handle] = ReadBrush(record);
  } else if (kind == kCreateMonoBrush || kind == kCreateDibBrush) {
    tools_[handle] = ReadPatternBrush(record, kind == kCreateMonoBrush ? &state_.text_color : nullptr);
  } else if (kind == kCreateFont) {
    tools_[handle] = ReadFont(record);
  } else if (kind == kDeleteObject) {
    tools_.erase(handle);
  } else {
    Select(handle);
  }
}

void Player::Select(uint32_t handle) {
  const auto made = tools_.find(handle);
  if (made == tools_.end() && handle < kStockTools) return;
  const Tool tool = made == tools_.end() ? StockTool(handle - kStockTools) : made->second;
  if (const Pen* const pen = std::get_if<Pen>(&tool)) state_.pen = *pen;
  else if (const Brush* const brush = std::get_if<Brush>(&tool)) state_.brush = *brush;
  else state_.font = std::get<TextFont>(tool);
}

void Player::PlayStates(uint32_t kind, const Record& record) {
  if (kind == kSave) {
    if (saved_.size() < kMostSavedStates) saved_.push_back(state_);
    return;
  }
  // The last one is -1; positive numbers count from the first.
  const int64_t number = record.I32(8), count = static_cast<int64_t>(saved_.size());
  const int64_t index = number < 0 ? count + number : number - 1;
  if (index < 0 || index >= count) return;
  state_ = saved_[static_cast<size_t>(index)];
  saved_.erase(saved_.begin() + index, saved_.end());
}

void Player::Play(uint32_t kind, const Record& record) {
  constexpr uint32_t kToSmall = kPolyBezier16 - kPolyBezier;
  const bool is_small = kind >= kPolyBezier16 && kind <= kPolyDraw16;
  if (is_small) kind = kind == kPolyDraw16 ? kPolyDraw : kind - kToSmall;
  switch (kind) {
    case kPolyBezier:
    case kPolygon:
    case kPolyline:
    case kPolyBezierTo:
    case kPolylineTo:
      return PlayLines(kind, record, is_small);
    case kPolyPolyline:
    case kPolyPolygon:
      return PlayManyLines(record, is_small, kind == kPolyPolygon);
    case kPolyDraw:
      return PlayMixedLines(record, is_small);
    case kMoveTo:
      state_.position = record.Point(8);
      is_figure_open_ = false;
      return;
    case kLineTo:
      return Continue({state_.position, record.Point(8)});
    case kAngleArc:
    case kEllipse:
    case kRectangle:
    case kRoundRectangle:
    case kArc:
    case kChord:
    case kPie:
    case kArcTo:
      return PlayShape(kind, record);
    case kBeginPath:
    case kEndPath:
    case kCloseFigure:
    case kFillPath:
    case kStrokeAndFillPath:
    case kStrokePath:
    case kAbortPath:
      return PlayPath(kind);
    case kSetWindowExtent:
    case kSetWindowOrigin:
    case kSetViewportExtent:
    case kSetViewportOrigin:
    case kSetMapMode:
    case kScaleViewport:
    case kScaleWindow:
    case kSetTransform:
    case kModifyTransform:
      return PlayMapping(kind, record);
    case kExcludeClip:
    case kIntersectClip:
    case kSelectClipPath:
    case kSelectClipRegion:
      return PlayClip(kind, record);
    case kFillRegion:
    case kPaintRegion:
      return PlayRegion(kind, record);
    case kBitBlt:
    case kStretchBlt:
    case kMaskBlt:
    case kDibToDevice:
    case kStretchDib:
    case kAlphaBlend:
    case kTransparentBlt:
      return PlayPicture(kind, record);
    case kGradientFill:
      return PlayGradient(record);
    case kSelectObject:
    case kCreatePen:
    case kCreateBrush:
    case kDeleteObject:
    case kCreateMonoBrush:
    case kCreateDibBrush:
    case kCreateExtendedPen:
    case kCreateFont:
      return PlayTools(kind, record);
    case kTextA:
    case kTextW:
    case kSmallText:
      return PlayText(kind, record);
    case kSetTextAlign:
      state_.text_align = record.U32(8);
      return;
    case kSetTextColor:
      state_.text_color = ColorOf(record.U32(8));
      return;
    case kSave:
    case kRestore:
      return PlayStates(kind, record);
    case kSetFillMode:
      state_.fill_rule = record.U32(8) == 2 ? FillRule::NonZero : FillRule::EvenOdd;
      return;
    case kSetArcDirection:
      state_.is_clockwise = record.U32(8) == 2;
      return;
    case kSetMiterLimit:
      state_.miter_limit = std::max(record.U32(8), 1u);
      return;
  }
}

}  // namespace
}  // namespace emf

std::optional<Pixels> PlayEmf(std::span<const uint8_t> file) {
  using namespace emf;
  constexpr uint32_t kSignature = 0x464D4520;
  constexpr size_t kLeastHeader = 88;
  const Record header(file);
  if (file.size() < kLeastHeader || header.U32(0) != kHeader || header.U32(40) != kSignature) return std::nullopt;
  const PaperFrame frame = ReadFrame(header);
  const double limit = kMostPixelsAside / std::max({frame.size.x, frame.size.y, 1.0});
  const Vec2 scale{std::min(kDotsPerMillimetre / frame.dots_per_millimetre.x, limit),
                   std::min(kDotsPerMillimetre / frame.dots_per_millimetre.y, limit)};
  const auto pixels = [](double length) { return static_cast<int>(std::clamp(length + 0.5, 1.0, kMostPixelsAside)); };
  Player player(frame, scale, pixels(frame.size.x * scale.x), pixels(frame.size.y * scale.y));

  for (size_t at = 0; at + 8 <= file.size() && !player.IsOverBudget();) {
    const uint32_t kind = header.U32(at), size = header.U32(at + 4);
    if (kind == kEndOfFile || size < 8 || size > file.size() - at) break;
    player.Play(kind, Record(file.subspan(at, size)));
    at += size;
  }
  return player.Take();
}

}  // namespace kvn::kernel
