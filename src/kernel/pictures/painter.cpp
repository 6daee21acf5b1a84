/*
 * Paints outlines and pictures into a buffer of RGBA pixels with smooth edges. Lines first become
 * areas: OutlineOf cuts them into dashes and builds each stroke from overlapping pieces that all
 * turn the same way, to be filled by the non-zero rule. Coverage then computes how much of each
 * pixel an outline covers, both for Painter::Fill and for Clip, which multiplies such shares into
 * a mask. Painter::Draw samples a picture on its own and asks the clip pixel by pixel. Fills share
 * one scratch buffer that has to be all zeros between them, and work_ adds up a rough cost.
 */
#include "kernel/pictures/painter.h"

#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

#include "kernel/geometry/plane_vector.h"

namespace kvn::kernel {
namespace {

// The least box of pixels around the points, within limits.
PixelBox BoxAround(const Outline& outline, const PixelBox& limits) {
  // Without any points these stay crossed, the minimum above the maximum.
  Vec2 min{1e9, 1e9}, max{-1e9, -1e9};
  for (const Line& line : outline)
    for (const Vec2 p : line.points) {
      min = {std::min(min.x, p.x), std::min(min.y, p.y)};
      max = {std::max(max.x, p.x), std::max(max.y, p.y)};
    }
  // Limits the value before the cast, since a double that doesn't fit an int has no defined
  // result.
  const auto pixel = [](double value) { return static_cast<int>(std::clamp(value, -1e9, 1e9)); };
  return PixelBox{pixel(std::floor(min.x)), pixel(std::floor(min.y)), pixel(std::ceil(max.x)), pixel(std::ceil(max.y))}
      .And(limits);
}

// The share of each pixel that an outline covers. Every edge notes at each row where it changes the share; their sum
// from the left is the signed area.
class Coverage {
 public:
  // The buffer is lent: large outlines need much memory, which takes longer to get than to use. It has only zeros, and
  // has them again after ForEach.
  Coverage(const Outline& outline, FillRule rule, const PixelBox& limits, std::vector<float>& buffer)
      : box_(BoxAround(outline, limits)),
        rule_(rule),
        stride_(static_cast<size_t>(box_.Width()) + 2),
        changes_(buffer) {
    if (box_.Area() == 0) return;
    // The buffer only grows. A later outline may use another stride, which is harmless while all
    // of it is zero.
    changes_.resize(std::max(changes_.size(), stride_ * static_cast<size_t>(box_.Height())));
    // Edges are counted from the corner of the box. The last point of a line is joined to its
    // first even if the line isn't marked as closed, because only a closed border has an inside.
    const Vec2 corner{double(box_.left), double(box_.top)};
    for (const Line& line : outline)
      for (size_t i = 0; i < line.points.size(); ++i)
        AddEdge(line.points[i] - corner, line.points[i + 1 < line.points.size() ? i + 1 : 0] - corner);
  }

  const PixelBox& box() const { return box_; }

  // Calls use(x, y, share) for every pixel of the box that is covered at all. Once.
  template <class F>
  void ForEach(F&& use) {
    constexpr float kLeast = 1e-3f;
    if (box_.Area() == 0) return;
    for (int row = 0; row < box_.Height(); ++row) {
      float* const changes = &changes_[row * stride_];
      float sum = 0;
      for (int column = 0; column < box_.Width(); ++column) {
        sum += changes[column];
        // Right of a shape the sum should be 0, but rounding may leave a trace; such pixels are
        // passed over.
        if (std::abs(sum) <= kLeast) continue;
        if (const float share = Share(std::abs(sum)); share > kLeast) use(box_.left + column, box_.top + row, share);
      }
      // Clears the two extra columns as well. A row left uncleared would add its edges to the next
      // outline that borrows the buffer.
      std::fill_n(changes, stride_, 0.0f);
    }
  }

 private:
  float Share(float windings) const {
    if (rule_ == FillRule::NonZero) return std::min(windings, 1.0f);
    // Folds the windings into a wave between 0 and 1: 1.25 gives 0.75, 2 gives 0 and 3 gives 1.
    // Partly covered pixels thus stay smooth under this rule too.
    const float rest = std::fmod(windings, 2.0f);
    return rest > 1 ? 2 - rest : rest;
  }

  void AddEdge(Vec2 from, Vec2 to) {
    const double width = box_.Width();
    // An edge that crosses the left or right border is split there, so that each piece lies wholly
    // inside or outside. From x = -5 to 15 in a width of 10 it becomes three pieces. Clamping the
    // whole edge instead would bend its slope. The recursion ends because the middle lies exactly
    // on the border, which the strict comparison no longer counts as a crossing.
    for (const double border : {0.0, width})
      if (std::min(from.x, to.x) < border && border < std::max(from.x, to.x)) {
        const Vec2 middle{border, from.y + (to.y - from.y) * ((border - from.x) / (to.x - from.x))};
        AddEdge(from, middle);
        AddEdge(middle, to);
        return;
      }
    // A level edge changes no share, and its slope would divide by 0.
    if (!(from.y != to.y)) return;
    // Downward edges add and upward ones subtract, so the two sides of a shape cancel out to the
    // right of it.
    const float direction = from.y < to.y ? 1 : -1;
    if (direction < 0) std::swap(from, to);
    const double slope = (to.x - from.x) / (to.y - from.y);
    // Parts above or below the box are dropped, as they touch none of its rows.
    const auto row_of = [&](double y) { return static_cast<int>(std::clamp<double>(y, 0, box_.Height())); };
    const int first = row_of(std::floor(from.y)), last = row_of(std::ceil(to.y));
    for (int row = first; row < last; ++row) {
      const double top = std::max<double>(row, from.y), bottom = std::min<double>(row + 1, to.y);
      // Pieces left of the box are moved onto its left border, where they still count for the
      // whole row. Those on the right land in columns that ForEach doesn't read.
      const auto x_at = [&](double y) { return std::clamp(from.x + (y - from.y) * slope, 0.0, width); };
      AddPart(&changes_[row * stride_], x_at(top), x_at(bottom), direction * static_cast<float>(bottom - top));
    }
  }

  // Of an edge within one row.
  static void AddPart(float* changes, double from, double to, float height) {
    if (from > to) std::swap(from, to);
    const int first = static_cast<int>(from), last = static_cast<int>(to);
    if (first == last) {
      // From 2.2 to 2.6 at height 1, the mean is 0.4 into pixel 2: it gets 0.6 and the next one
      // 0.4, so the sum is 1 from pixel 3 on.
      const float right = static_cast<float>((from + to) / 2 - first);  // the part of the pixel left of the edge
      changes[first] += height * (1 - right);
      changes[first + 1] += height * right;
      return;
    }
    // How much of each pixel's area lies right of the edge grows from pixel to pixel up to the whole height.
    const double slope = 1 / (to - from);
    float before = 0;
    for (int x = first; x <= last; ++x) {
      const double begin = std::max<double>(x, from), end = std::min<double>(x + 1, to);
      const double at_begin = (begin - from) * slope, at_end = (end - from) * slope;
      // First the strip under the edge itself, then the rest of the pixel past the edge's end. An
      // edge from 0 to 2 at height 1 has the areas 0.25, 0.75 and 1, noted as the changes 0.25,
      // 0.5 and 0.25.
      const float area = static_cast<float>((at_begin + at_end) / 2 * (end - begin) + at_end * (x + 1 - end));
      changes[x] += height * (area - before);
      before = area;
    }
    // Brings the sum of all changes to exactly the height; without it the row would stay partly
    // filled to the right.
    changes[last + 1] += height * (1 - before);
  }

  PixelBox box_;
  FillRule rule_;
  // Two more than the width, because an edge on the right border writes to the columns at width
  // and width + 1.
  size_t stride_;
  std::vector<float>& changes_;
};

void Blend(uint8_t* pixel, const uint8_t* color, float alpha) {
  // Colours are stored without their alpha multiplied in, so the mix is divided by the new alpha.
  // Black at 0.5 on opaque white gives 128 and stays opaque.
  const float below = static_cast<float>(pixel[3]) / 255 * (1 - alpha), sum = alpha + below;
  // Nothing on nothing: the division below would be by 0.
  if (!(sum > 0)) return;
  for (int i = 0; i < 3; ++i)
    pixel[i] = static_cast<uint8_t>(
        (static_cast<float>(color[i]) * alpha + static_cast<float>(pixel[i]) * below) / sum + 0.5f);
  pixel[3] = static_cast<uint8_t>(sum * 255 + 0.5f);
}

// What isn't drawn on yet counts as white paper.
void Combine(uint8_t* pixel, const uint8_t* color, Mix mix) {
  // White under And, or black under Or, changes nothing. Returning early also leaves an untouched
  // pixel transparent instead of turning it into opaque white.
  const uint8_t neutral = mix == Mix::And ? 255 : 0;
  if (color[0] == neutral && color[1] == neutral && color[2] == neutral) return;
  for (int i = 0; i < 3; ++i) {
    const uint8_t below = pixel[3] == 0 ? 255 : pixel[i];
    pixel[i] = mix == Mix::And ? below & color[i] : below | color[i];
  }
  pixel[3] = 255;
}

// --- strokes

// From one arm to the other around the centre, the shorter way.
void AddArc(std::vector<Vec2>& points, Vec2 center, Vec2 from, Vec2 to) {
  // The angle lies between minus and plus half a turn, which makes it the shorter way. For arms
  // that are exactly opposite the side is undecided, so AddCap goes by way of a third arm.
  const double radius = Length(from), angle = std::atan2(Cross(from, to), Dot(from, to));
  // Steps grow with the root of the radius, which keeps the chords within about an eighth of a
  // unit of the true arc. A quarter turn at radius 100 takes 16 steps. The limit on the radius
  // holds even huge arcs to 315.
  const int steps = 1 + static_cast<int>(std::abs(angle) * std::sqrt(std::min(radius, 1e4)));
  for (int i = 0; i <= steps; ++i) {
    const double turn = angle * i / steps;
    points.push_back(center + from * std::cos(turn) + Vec2{-from.y, from.x} * std::sin(turn));
  }
}

class Stroker {
 public:
  // The stroke and the outline are kept by reference and must outlive the stroker.
  Stroker(const Stroke& stroke, Outline& outline) : stroke_(stroke), half_(stroke.width / 2), outline_(outline) {}

  void Add(const Line& line) {
    // Points that coincide are left out, since side() divides by the distance between neighbours.
    std::vector<Vec2> points;
    for (const Vec2 p : line.points)
      if (points.empty() || Length(p - points.back()) > 1e-6) points.push_back(p);
    if (line.is_closed && points.size() > 1 && Length(points.front() - points.back()) <= 1e-6) points.pop_back();
    if (points.empty()) return;
    if (points.size() == 1) return AddDot(points[0]);

    const size_t count = points.size(), segments = line.is_closed ? count : count - 1;
    // Half the width across the segment. Indices wrap, so the last join of a closed line can ask
    // for the segment after the last and gets the first.
    const auto side = [&](size_t i) {
      const Vec2 along = points[(i + 1) % count] - points[i % count];
      return Vec2{-along.y, along.x} * (half_ / Length(along));
    };
    for (size_t i = 0; i < segments; ++i) {
      const Vec2 from = points[i], to = points[(i + 1) % count], out = side(i);
      AddPiece(outline_, {from + out, to + out, to - out, from - out});
      if (i + 1 < segments || line.is_closed) AddJoin(to, out, side(i + 1));
    }
    if (line.is_closed) return;
    AddCap(points.front(), side(0));
    // Turned round, because this cap looks into the line from its other end.
    AddCap(points.back(), side(segments - 1) * -1);
  }

 private:
  void AddDot(Vec2 center) {
    // A line without length has no direction, so a flat cap shows nothing; the other caps make a
    // full disc or square out of two halves.
    if (stroke_.cap == Stroke::kFlat) return;
    AddCap(center, {0, half_});
    AddCap(center, {0, -half_});
  }

  void AddJoin(Vec2 corner, Vec2 before, Vec2 after) {
    const double turn = Cross(before, after);
    if (turn > 0) before = before * -1, after = after * -1;  // the outer side
    std::vector<Vec2> piece{corner};
    if (stroke_.join == Stroke::kRoundJoin) {
      AddArc(piece, corner, before, after);
    } else {
      piece.push_back(corner + before);
      const Vec2 sum = before + after;
      // Half the sum of the sides points to the tip of the corner, and the ratio tells how far the
      // tip sticks out. At a right angle with half a width of 1, the square is 0.5, the ratio 1.41
      // and the tip lies at the full sum of both sides. A line that doubles back has a sum of 0;
      // the lower limit keeps the ratio finite.
      const double square = Dot(sum, sum) / 4, ratio = half_ / std::sqrt(std::max(square, 1e-12));
      if (stroke_.join == Stroke::kMiter && ratio <= stroke_.miter_limit)
        piece.push_back(corner + sum * (half_ * half_ / square / 2));
      // When no tip was added, this leaves the triangle of a bevel.
      piece.push_back(corner + after);
    }
    AddPiece(outline_, std::move(piece));
  }

  // The side points to the left of the way into the line.
  void AddCap(Vec2 end, Vec2 side) {
    const Vec2 out{-side.y, side.x};
    if (stroke_.cap == Stroke::kSquare) {
      AddPiece(outline_, {end + side, end + side + out, end - side + out, end - side});
    } else if (stroke_.cap == Stroke::kRound) {
      std::vector<Vec2> piece;
      // Two quarter turns, since one half turn could go round either side.
      AddArc(piece, end, side, out);
      AddArc(piece, end, out, side * -1);
      AddPiece(outline_, std::move(piece));
    }
  }

  const Stroke& stroke_;
  const double half_;
  Outline& outline_;
};

// The parts of a line that its dashes leave.
Outline Dashed(const Line& line, const std::vector<double>& dashes) {
  Outline parts;
  // Even numbers are drawn and odd ones left out. It counts on without wrapping, so a list of odd
  // length swaps the two on its second round: {3} draws 3 and skips 3.
  size_t at = 0;
  double left = dashes[0];
  std::vector<Vec2> part;
  const size_t count = line.points.size();
  for (size_t i = 0; i + 1 < count + line.is_closed; ++i) {
    Vec2 from = line.points[i];
    const Vec2 to = line.points[(i + 1) % count];
    if (at % 2 == 0 && part.empty()) part.push_back(from);
    // With {3, 1}, a segment of 10 gives 0 to 3, 4 to 7 and a beginning from 8; the 1 still left
    // of that dash carries over the corner into the next segment. Lengths that are all 0 would
    // never end this loop, so ShowsDashes has to be asked first.
    for (double length = Length(to - from); length > left; length = Length(to - from)) {
      from = from + (to - from) * (left / length);
      if (at % 2 == 0) {
        part.push_back(from);
        parts.push_back({std::exchange(part, {}), false});
      } else {
        part = {from};
      }
      left = dashes[++at % dashes.size()];
    }
    left -= Length(to - from);
    // The corner stays within the dash, so that the stroker joins it there.
    if (at % 2 == 0) part.push_back(to);
  }
  if (part.size() > 1) parts.push_back({std::move(part), false});
  return parts;
}

// Dashes that are too short to be seen, or more than fit a picture, aren't drawn one by one.
bool ShowsDashes(const Outline& lines, const std::vector<double>& dashes) {
  constexpr double kMost = 3e5;
  if (dashes.empty() || std::ranges::min(dashes) < 0) return false;
  // Lengths are measured in the units of the points here, not in pen widths.
  const double period = std::accumulate(dashes.begin(), dashes.end(), 0.0);
  double length = 0;
  for (const Line& line : lines)
    for (size_t i = 1; i < line.points.size(); ++i) length += Length(line.points[i] - line.points[i - 1]);
  return period > 1 && length < kMost * period;
}

}  // namespace

// Twice the signed area tells which way the corners turn, and pieces that turn backwards are
// reversed. Overlapping pieces then add their windings; turned against each other, they would
// cancel out and leave holes.
void AddPiece(Outline& outline, std::vector<Vec2> corners) {
  double area = 0;
  for (size_t i = 0; i < corners.size(); ++i) area += Cross(corners[i], corners[(i + 1) % corners.size()]);
  if (area < 0) std::reverse(corners.begin(), corners.end());
  outline.push_back({std::move(corners), true});
}

// The result is meant for the non-zero rule. Under the even-odd one, places where segments, joins
// and caps overlap would come out empty.
Outline OutlineOf(const Outline& lines, const Stroke& stroke) {
  Outline outline;
  Stroker stroker(stroke, outline);
  const bool is_dashed = ShowsDashes(lines, stroke.dashes);
  for (const Line& line : lines) {
    if (!is_dashed || line.points.empty()) stroker.Add(line);
    else
      for (const Line& part : Dashed(line, stroke.dashes)) stroker.Add(part);
  }
  return outline;
}

// Boxes that don't meet give crossed edges, such as a left beyond the right.
PixelBox PixelBox::And(const PixelBox& other) const {
  return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
          std::min(bottom, other.bottom)};
}

float Clip::At(int x, int y) const {
  // Without a mask the clip is just its box. The pixel must lie within the box, as the index isn't
  // checked.
  if (!mask_) return 1;
  const PixelBox& box = mask_->box;
  return mask_
      ->shares[static_cast<size_t>(y - box.top) * static_cast<size_t>(box.Width()) + static_cast<size_t>(x - box.left)];
}

void Clip::Intersect(const Outline& outline, FillRule rule) { Multiply(outline, rule, false); }
void Clip::Exclude(const Outline& outline, FillRule rule) { Multiply(outline, rule, true); }

void Clip::Multiply(const Outline& outline, FillRule rule, bool outside) {
  std::vector<float> buffer;
  Coverage coverage(outline, rule, box_, buffer);
  auto mask = std::make_shared<Mask>(Mask{outside ? box_ : coverage.box(), {}});
  const PixelBox& box = mask->box;
  const auto width = static_cast<size_t>(box.Width());
  // Pixels that the outline doesn't touch aren't reported by ForEach, so their share must be right
  // from the start: 1 when the outline is cut out, 0 when it is kept.
  mask->shares.resize(width * static_cast<size_t>(box.Height()), outside ? 1 : 0);
  const auto share_at = [&](int x, int y) -> float& {
    return mask->shares[static_cast<size_t>(y - box.top) * width + static_cast<size_t>(x - box.left)];
  };
  coverage.ForEach([&](int x, int y, float share) { share_at(x, y) = outside ? 1 - share : share; });
  // The old box and mask are still needed here and are replaced only afterwards. Shares multiply:
  // a pixel half covered by both outlines keeps 0.25. As a new mask is made each time, copies of
  // the clip that hold the old one don't change.
  if (mask_)
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x) share_at(x, y) *= At(x, y);
  box_ = box;
  mask_ = std::move(mask);
}

// All bytes start at 0, so the picture begins fully transparent.
Painter::Painter(int width, int height)
    : pixels_{static_cast<uint32_t>(width), static_cast<uint32_t>(height),
              std::vector<uint8_t>(size_t{4} * static_cast<size_t>(width) * static_cast<size_t>(height))} {}

void Painter::Fill(const Outline& outline, FillRule rule, const Ink& ink, const Clip& clip) {
  // The clip's box has to lie within the picture, because pixels are indexed without a check.
  Coverage coverage(outline, rule, clip.box(), buffer_);
  work_ += 100 * outline.size() + coverage.box().Area();
  coverage.ForEach([&](int x, int y, float share) {
    uint8_t* const pixel = &pixels_.rgba[4 * (static_cast<size_t>(y) * pixels_.width + static_cast<size_t>(x))];
    const float alpha = share * clip.At(x, y);
    if (!ink.tile) return Blend(pixel, ink.color.data(), alpha);
    const Pixels& tile = *ink.tile;
    // Tiles are counted from the picture's corner, not the shape's, so neighbouring shapes
    // continue one pattern. At scale 2 and width 8, x = 17 falls on column 0 again.
    const auto column = static_cast<uint32_t>(x / ink.tile_scale) % tile.width,
               row = static_cast<uint32_t>(y / ink.tile_scale) % tile.height;
    const uint8_t* const color = &tile.rgba[size_t{4} * (size_t{row} * tile.width + column)];
    Blend(pixel, color, alpha * static_cast<float>(color[3]) / 255);
  });
}

void Painter::Draw(const Pixels& picture, const Affine& placement, const Clip& clip, float alpha, Mix mix) {
  const double area = placement.Area();
  // A placement squeezed to a line shows nothing and would be divided by below. The negated form
  // turns away an area that isn't a number as well.
  if (!(std::abs(area) > 1e-9)) return;
  const Vec2 corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  Line frame{{}, true};
  for (const Vec2 corner : corners) frame.points.push_back(placement(corner));
  const PixelBox box = BoxAround({frame}, clip.box());

  // Samples in each direction of a pixel, so that none of the picture's own pixels is passed over.
  const double ratio = std::sqrt(double(picture.width) * picture.height / std::abs(area));
  // 1000 by 1000 pixels shown on 250 by 250 give a ratio of 4, so 16 samples per pixel. At least 2
  // each way smooth the edges; at most 8 limit the work.
  const int samples = std::clamp(static_cast<int>(std::ceil(ratio)), 2, 8);
  const float share = 1.0f / static_cast<float>(samples * samples);
  work_ += 100 + box.Area() * static_cast<uint64_t>(samples * samples);

  for (int y = box.top; y < box.bottom; ++y)
    for (int x = box.left; x < box.right; ++x) {
      float sums[4] = {};
      for (int i = 0; i < samples * samples; ++i) {
        const Vec2 at = Vec2{x + (i % samples + 0.5) / samples, y + (i / samples + 0.5) / samples} - placement.origin;
        // Solves at = u * x + v * y for the place within the picture. The area has a sign, so
        // mirrored placements work too.
        const double u = Cross(at, placement.y) / area, v = Cross(placement.x, at) / area;
        // Samples beside the picture add nothing, which gives pixels on its edge a partial share.
        // Keeping u and v below 1 also keeps column and row in range.
        if (!(u >= 0 && u < 1 && v >= 0 && v < 1)) continue;
        const auto column = static_cast<size_t>(u * picture.width), row = static_cast<size_t>(v * picture.height);
        const uint8_t* const from = &picture.rgba[4 * (row * picture.width + column)];
        // Colours are weighted by alpha, so that the hidden colour of transparent pixels doesn't
        // tint the average.
        const float weight = static_cast<float>(from[3]) / 255 * share;
        for (int channel = 0; channel < 3; ++channel) sums[channel] += static_cast<float>(from[channel]) * weight;
        sums[3] += weight;
      }
      if (!(sums[3] > 0)) continue;
      uint8_t color[3];
      for (int channel = 0; channel < 3; ++channel)
        color[channel] = static_cast<uint8_t>(sums[channel] / sums[3] + 0.5f);
      uint8_t* const pixel = &pixels_.rgba[4 * (static_cast<size_t>(y) * pixels_.width + static_cast<size_t>(x))];
      // Bits can't be combined by halves, so the other mixes take a pixel fully or not at all,
      // from more than half coverage on, and alpha has no effect on them.
      if (mix == Mix::Over) Blend(pixel, color, std::min(sums[3], 1.0f) * alpha * clip.At(x, y));
      else if (clip.At(x, y) > 0.5f && sums[3] > 0.5f) Combine(pixel, color, mix);
    }
}

}  // namespace kvn::kernel
