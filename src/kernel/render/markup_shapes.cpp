/*
 * Turns the stored drawings of markups into lines and triangles in model coordinates and hands
 * them to a canvas. A walk through the model offers each markup to the drawer, which picks those
 * to show, settles placement and colour, and passes the drawing to the player. The player runs
 * through the entries in order, keeping a stack of open placements plus a current colour and font
 * that later entries depend on. The screen supplies what depends on the camera: the size of a
 * pixel, axes that face the viewer, and places fixed on the picture.
 */
#include "kernel/render/markup_shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/fonts/text_shape.h"
#include "kernel/graphics/pattern.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/item_box.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/walk/view_changes.h"
#include "kernel/walk/viewer.h"

namespace kvn::kernel {
namespace {

// What belongs to the screen is measured in pixels; a picture stands for a screen of this size, whatever its own.
constexpr double kPixels = 800;  // of the smaller side

// Measures with the smaller side as 800 pixels, so a picture of 400 by 200 counts as 1600 by 800.
// It keeps a reference to the camera, which has to outlive it.
class Screen {
 public:
  Screen(const RenderCamera& camera, const RenderOptions& options)
      : camera_(camera),
        forward_(Normalized(camera.target - camera.position)),
        right_(Normalized(Cross(forward_, camera.up))),
        up_(Cross(right_, forward_)),
        width_(kPixels * options.width / std::min(options.width, options.height)),
        height_(kPixels * options.height / std::min(options.width, options.height)) {}

  // Its axes at a point of the model: right, up, towards the eye.
  Matrix4x4 AxesAt(Vec3 point, double scale) const {
    return Matrix4x4(Placement{point, right_, up_}, {scale, scale, scale});
  }

  double PixelAt(Vec3 point) const {
    // The extent is a length across the smaller side in an orthographic view, otherwise a full
    // angle in degrees. With 90 degrees, a point 400 ahead gives 2 * 400 * tan(45°) / 800, so one
    // unit per pixel. Points behind the eye get 0 rather than a negative size.
    if (camera_.orthographic) return camera_.extent / kPixels;
    const double distance = std::max(Dot(point - camera_.position, forward_), 0.0);
    return 2 * distance * std::tan(camera_.extent * std::numbers::pi / 360) / kPixels;
  }

  // Puts the middle of a drawing at a pixel, in front of everything.
  Matrix4x4 InFront(const Box& drawing, Vec2 pixel, bool from_top) const {
    const double size = PixelAt(camera_.target);
    // Pixels count from a corner, while the target is the middle of the picture. On a screen of
    // 1600 by 800, pixel (0, 0) from the top becomes (-800, 400), which is the upper left corner.
    const double x = pixel.x - width_ / 2, y = from_top ? height_ / 2 - pixel.y : pixel.y - height_ / 2;
    const Matrix4x4 to_middle(Placement{(drawing.min + drawing.max) * -0.5});
    // Matrices apply from left to right: the middle of the drawing first moves to the origin, and
    // only then is it turned and put at its place.
    const Matrix4x4 place = to_middle * AxesAt(camera_.target + right_ * (x * size) + up_ * (y * size), 1);
    const double distance = Dot(camera_.target - camera_.position, forward_);
    // Without perspective, moving along the view direction changes nothing on the picture, so the
    // drawing can be brought level with the eye.
    if (camera_.orthographic) return place * Matrix4x4(Placement{forward_ * -distance});
    constexpr double kNear = 1e-3;
    // Shrinking everything a thousandfold towards the eye leaves each point on the same ray, so
    // the drawing looks the same but is nearer than what lies behind it.
    return place * Matrix4x4(Placement{camera_.position * (1 - kNear)}, {kNear, kNear, kNear});
  }

 private:
  const RenderCamera& camera_;
  // The order matters, since members are initialised as declared: right needs forward, and up
  // needs both.
  const Vec3 forward_, right_, up_;
  const double width_, height_;
};

// Plays a drawing.
class Player {
 public:
  Player(const Screen& screen, MarkupCanvas& canvas) : screen_(screen), canvas_(canvas) {}

  void Play(const TessellationMarkup& drawing, const Matrix4x4& placement, Color color) {
    // Hidden drawings are turned away here alone; symbols go straight to PlayWithin, which doesn't
    // ask and keeps the current colour.
    if (IsHidden(drawing)) return;
    color_ = color;
    PlayWithin(drawing, placement);
  }

 private:
  // Entries can leave blocks open, so the stack is cut back to its old height at the end. That
  // keeps the placements of one drawing from leaking into the next, or out of a symbol into the
  // drawing that shows it.
  void PlayWithin(const TessellationMarkup& drawing, const Matrix4x4& placement) {
    const size_t outer = placements_.size();
    placements_.push_back(placement);
    ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
      const std::span<const double> numbers = CoordinatesOf(drawing, entry);
      // An entry whose coordinates aren't all there is skipped. The last argument is the height of
      // the stack that closing entries can't go below: the placement of the drawing itself stays.
      if (numbers.size() == entry.coordinate_count) Play(drawing, entry, numbers, outer + 1);
    });
    placements_.resize(outer);
  }

  void Play(const TessellationMarkup& drawing, const DrawingEntry& entry, std::span<const double> numbers,
            size_t outermost) {
    const auto& codes = entry.codes;
    switch (entry.kind) {
      case Drawing::Matrix:
      case Drawing::FaceView:
      case Drawing::Frame:
      case Drawing::FixedSize:
        // The same kind of entry opens a block when it has numbers and closes one when it has
        // none.
        if (!numbers.empty()) placements_.push_back(Block(entry.kind, numbers));
        else if (placements_.size() > outermost) placements_.pop_back();
        return;
      case Drawing::Polyline:
        return canvas_.DrawLine(PointsOf(numbers), color_);
      case Drawing::Points:
        // A point becomes a line from itself to itself, since the canvas knows lines and triangles
        // only.
        for (const Vec3& point : PointsOf(numbers)) canvas_.DrawLine(std::array{point, point}, color_);
        return;
      case Drawing::Triangles:
        return DrawFans(PointsOf(numbers), 3);
      case Drawing::Quads:
        return DrawFans(PointsOf(numbers), 4);
      case Drawing::Polygon:
        return Fill(PointsOf(numbers));
      case Drawing::FillPattern:
        return FillWithPattern(codes, PointsOf(numbers));
      case Drawing::Cylinder:
        return DrawCylinder(numbers);
      case Drawing::Symbol:
        return DrawSymbol(codes, PointsOf(numbers));
      case Drawing::Text:
        if (const std::string* text = TextOf(drawing, entry); text && numbers.size() >= 2) {
          // The canvas hears of the text before its triangles arrive, with the same placement that
          // they get.
          canvas_.BeginText(placements_.back());
          DrawFlat(fonts::ShapeWithin(numbers[0], numbers[1], *text, font_).triangles, placements_.back());
        }
        return;
      case Drawing::Color:
        if (const Color* color = codes.empty() ? nullptr : Tables().ColorAt(codes[0])) color_ = *color;
        return;
      case Drawing::Font:
        if (const auto key = FontOf(entry)) font_ = fonts::FontOf(*key).value_or(fonts::Font());
        return;
      case Drawing::Picture:
      case Drawing::LineStipple:
      case Drawing::LineWidth:
        return;  // pictures are too small to show them
    }
  }

  // The placement inside a new block. A matrix is applied before the placement around it; with
  // fewer than 16 numbers, the remaining entries keep their defaults. The other kinds turn to face
  // the viewer at an anchor, which falls back to the origin of the surrounding block.
  Matrix4x4 Block(Drawing kind, std::span<const double> numbers) const {
    if (kind == Drawing::Matrix) {
      Matrix4x4 matrix;
      std::copy_n(numbers.begin(), std::min<size_t>(numbers.size(), 16), matrix.m.begin());
      return matrix * placements_.back();
    }
    const std::vector<Vec3> anchors = PointsOf(numbers);
    const Vec3 anchor = anchors.empty() ? placements_.back().TransformPoint({}) : anchors[0];
    // A block of fixed size has a pixel as its unit, measured at the anchor's distance. The others
    // keep the scale of the block around them, taken from its x axis.
    const double scale = kind == Drawing::FixedSize ? screen_.PixelAt(anchor) : placements_.back().AxisScales().x;
    return screen_.AxesAt(anchor, scale);
  }

  std::vector<Vec3> PointsOf(std::span<const double> numbers) const {
    std::vector<Vec3> points(numbers.size() / 3);
    for (size_t i = 0; i < points.size(); ++i)
      points[i] = placements_.back().TransformPoint({numbers[3 * i], numbers[3 * i + 1], numbers[3 * i + 2]});
    return points;
  }

  // Cuts each group of corners into triangles around its first one: a quad 0, 1, 2, 3 gives 0, 1,
  // 2 and 0, 2, 3. Points left over at the end that don't fill a group are ignored.
  void DrawFans(const std::vector<Vec3>& points, size_t size) {
    for (size_t first = 0; first + size <= points.size(); first += size)
      for (size_t i = 2; i < size; ++i)
        canvas_.DrawTriangle({points[first], points[first + i - 1], points[first + i]}, color_);
  }

  // Points of a plane.
  void Fill(const std::vector<Vec3>& points) {
    for (const std::array<Vec3, 3>& corners : FillPolygons({&points, 1})) canvas_.DrawTriangle(corners, color_);
  }

  void FillWithPattern(std::span<const uint32_t> codes, const std::vector<Vec3>& points) {
    const auto* const pattern = codes.empty() ? nullptr : As<SolidPattern>(Tables().fill_patterns.At(codes[0]));
    if (!pattern) return canvas_.DrawLine(points, color_);  // the border alone
    const Color* const own = pattern->has_material ? nullptr : Tables().ColorAt(pattern->color);
    // The pattern's colour holds for this area alone, so the previous one comes back for the
    // entries that follow. A pattern with a material, or without a known colour, is filled in the
    // current colour.
    const Color before = std::exchange(color_, own ? *own : color_);
    Fill(points);
    color_ = before;
  }

  // Two radii and a height, along the axis.
  void DrawCylinder(std::span<const double> numbers) {
    constexpr int kSides = 16;
    if (numbers.size() < 3) return;
    // The first radius belongs to the bottom and the second to the top, so different ones give a
    // cone. Side 4 of 16 is at a right angle, and side 16 meets side 0 again, which closes the
    // ring.
    const auto corner = [&](int side, bool top) {
      const double angle = side * 2 * std::numbers::pi / kSides, radius = numbers[top ? 1 : 0];
      return placements_.back().TransformPoint(
          {radius * std::cos(angle), radius * std::sin(angle), top ? numbers[2] : 0});
    };
    const Vec3 bottom = placements_.back().TransformPoint({}),
               top = placements_.back().TransformPoint({0, 0, numbers[2]});
    for (int i = 0; i < kSides; ++i) {
      const Vec3 a = corner(i, false), b = corner(i + 1, false), c = corner(i + 1, true), d = corner(i, true);
      // Each side takes four triangles: one of the bottom, two of the wall and one of the top.
      for (const std::array<Vec3, 3>& triangle : {std::array{bottom, a, b}, {a, b, c}, {a, c, d}, {top, c, d}})
        canvas_.DrawTriangle(triangle, color_);
    }
  }

  void DrawSymbol(std::span<const uint32_t> codes, const std::vector<Vec3>& points) {
    constexpr int kDeepest = 8, kMostSymbols = 10'000;  // a symbol may show others, or itself again and again
    // The depth limits how far symbols nest, and the count limits how many are played in the life
    // of the player. Both are needed, because a symbol that shows several others multiplies at
    // every level.
    if (codes.empty() || points.empty() || depth_ == kDeepest || symbol_count_ == kMostSymbols) return;
    const auto* const pattern = As<VPicturePattern>(Tables().fill_patterns.At(codes[0]));
    if (!pattern || !pattern->tessellation) return;
    ++depth_, ++symbol_count_;
    Matrix4x4 placement = placements_.back();
    // The symbol keeps the axes and scale of the current block, and only its origin moves. The
    // point is already in model coordinates, so it replaces the translation instead of being added
    // to it.
    placement.m[12] = points[0].x, placement.m[13] = points[0].y, placement.m[14] = points[0].z;
    PlayWithin(*pattern->tessellation, placement);
    --depth_;
  }

  void DrawFlat(const std::vector<Triangle2>& triangles, const Matrix4x4& placement) {
    for (const Triangle2& triangle : triangles) {
      std::array<Vec3, 3> corners;
      std::ranges::transform(triangle, corners.begin(), [&](const Vec2& corner) {
        return placement.TransformPoint({corner.x, corner.y, 0});
      });
      canvas_.DrawTriangle(corners, color_);
    }
  }

  const Screen& screen_;
  MarkupCanvas& canvas_;
  std::vector<Matrix4x4> placements_;  // of the blocks that are open
  int depth_ = 0, symbol_count_ = 0;
  Color color_;
  fonts::Font font_;
};

constexpr Color kDark{0.1f, 0.1f, 0.12f};

// Draws the chosen markups as the walk meets them. A view counts here only if it hides other
// markups; otherwise the drawer works as if there were none.
class MarkupDrawer final : public Viewer {
 public:
  MarkupDrawer(const ModelFile& model, const View* view, const Screen& screen, MarkupCanvas& canvas)
      : Viewer({.markups = true}),
        view_(view && view->HidesOtherMarkups() ? view : nullptr),
        screen_(screen),
        player_(screen, canvas) {
    // The set has two meanings: with a view it holds the markups to show, without one those to
    // leave out.
    if (!view_) of_views_ = MarkupsLeftToViews(model);
    else
      for (const Markup* const markup : MarkupsOf(view_->annotations)) of_views_.insert(markup);
  }

  using Viewer::Enter;
  bool Enter(Markup& markup, const Where& where) override {
    // Shown are members of the set if there is a view, and non-members if there is none.
    if (of_views_.contains(&markup) != (view_ != nullptr)) return false;
    Place place = where.place;
    // Systems hide the markups of all views but the current one.
    if (view_) place.appearance.show = !place.appearance.IsLeftOut();
    if (Viewer::Enter(markup, {place, where.occurrence})) Draw(markup, place);
    // The walk needn't go further into a markup, since its leaders are drawn along with it.
    return false;
  }

 private:
  void Draw(const Markup& markup, const Place& place) {
    if (markup.tessellation)
      player_.Play(*markup.tessellation, PlacementOf(markup, place), ColorOf(place.appearance.style).value_or(kDark));
    for (const auto& leader : markup.leaders) {
      const Place below = place.Below(*leader);
      if (leader->tessellation && below.appearance.IsVisible())
        player_.Play(*leader->tessellation, below.placement, ColorOf(below.appearance.style).value_or(kDark));
    }
  }

  // Needs a markup with a drawing, as the box is taken from it. Without a position on the screen,
  // or with an empty drawing that has no middle, the ordinary placement holds.
  Matrix4x4 PlacementOf(const Markup& markup, const Place& place) const {
    const MarkupPosition2D* const position = markup.ScreenPosition();
    if (!position) return place.placement;
    Box box;
    Extend(box, *markup.tessellation, {});
    if (box.IsEmpty()) return place.placement;
    const bool from_top = markup.type() == MarkupType::Text;
    // Texts count from the top of the screen and ignore the offset; other markups count from the
    // bottom and add it.
    const Vec2 offset = from_top ? Vec2() : markup.screen_offset.value_or(Vec2());
    return screen_.InFront(box, position->point + offset, from_top);
  }

  const View* const view_;
  const Screen& screen_;
  Player player_;
  std::unordered_set<const Markup*> of_views_;  // of this one, or of all where there is none
};

}  // namespace

void DrawMarkups(const ModelFile& model, const View* view, const RenderCamera& camera, const RenderOptions& options,
                 MarkupCanvas& canvas) {
  const Screen screen(camera, options);
  MarkupDrawer drawer(model, view, screen, canvas);
  ModelWalk walk(drawer, drawer.Walk());
  // The view is the starting place even when it doesn't hide other markups, so what it says about
  // appearance still reaches the whole tree.
  const Place root = view ? Place(*view) : Place();
  for (const auto& occurrence : model.roots) walk.Visit(*occurrence, {root.Below(*occurrence), nullptr});
}

void DrawMarkup(const Markup& markup, MarkupCanvas& canvas, const Appearance& look) {
  // Looking down along z with y up makes the axes of the screen those of the part, so blocks that
  // face the viewer lie flat in its xy plane.
  const RenderCamera camera{.position = {0, 0, 1}, .target = {}, .up = {0, 1, 0}};
  const RenderOptions options{.width = 1, .height = 1};
  const Screen screen(camera, options);
  Player player(screen, canvas);
  const Appearance own = look.Below(markup);
  if (markup.tessellation) player.Play(*markup.tessellation, {}, ColorOf(own.style).value_or(kDark));
  for (const auto& leader : markup.leaders) {
    const Appearance below = own.Below(*leader);
    // Compared with the markup rather than asked directly: if the look hides the markup itself,
    // its leaders are still drawn, except those whose own visibility differs.
    if (leader->tessellation && below.IsVisible() == own.IsVisible())
      player.Play(*leader->tessellation, {}, ColorOf(below.style).value_or(kDark));
  }
}

}  // namespace kvn::kernel
