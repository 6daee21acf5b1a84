/*
 * Rebuilds the polygons of a mesh from a compressed walk over its surface. ReadWalk first decodes
 * the lists of symbols, and Mesh then replays the walk: it adds a polygon, reaches its points, and
 * closes open points one by one by filling the gaps in their rings with new polygons. A symbol's
 * meaning depends on how many were taken before it, so the order in which points are chosen and
 * corners are reached is part of the format. Result leaves out the polygons that just fill holes
 * and gives each corner its point and attribute.
 */
#include "kernel/formats/jt/topology.h"

#include <bit>
#include <optional>

#include "kernel/object/object.h"

namespace kvn::kernel::jt {
namespace {

constexpr int kContexts = 8;
constexpr uint32_t kMaskBits = 64;

// What the walk was told to do, by kind. Taken one by one.
class Symbols {
 public:
  Symbols() = default;
  explicit Symbols(Integers values) : values_(std::move(values)) {}
  bool IsEmpty() const { return next_ == values_.size(); }
  // For lists that must cover the whole walk; a list that ends too early throws. NextOr is for
  // those that may stop short.
  int32_t Next() {
    if (IsEmpty()) throw Unreadable{};
    return values_[next_++];
  }
  int32_t NextOr(int32_t otherwise) { return IsEmpty() ? otherwise : Next(); }

 private:
  Integers values_;
  size_t next_ = 0;
};

struct Walk {
  Symbols degrees[kContexts], masks[kContexts], middle_masks, upper_masks;
  Symbols sizes, groups, flags, large_masks, meetings, meeting_places;
};

Walk ReadWalk(Bytes& in) {
  const auto read = [&](Expected expected = Expected::Nothing) { return Symbols(ReadIntegers(in, expected)); };
  Walk walk;
  for (Symbols& degrees : walk.degrees) degrees = read();
  // The comma keeps the reads in this order, which is that of the lists in the file.
  walk.sizes = read(), walk.groups = read(), walk.flags = read(Expected::Last);
  for (Symbols& masks : walk.masks) masks = read();
  walk.middle_masks = read();
  if (in.layout().major < 10) walk.upper_masks = read();
  walk.large_masks = Symbols(in.List<int32_t>());
  walk.meetings = read(Expected::Last), walk.meeting_places = read();
  in.U32();  // a sum to check by
  return walk;
}

// Polygons know their corners, points the ring of polygons around them. Both have places that are still open, and the
// walk fills them in the order in which the writer did.
class Mesh {
 public:
  // Everything has been read by now; the reader is kept for its version and for Allow, which is
  // asked before the lists grow.
  Mesh(Walk walk, const Bytes& in) : walk_(std::move(walk)), in_(in) {}

  Polygons Run() {
    // Each turn starts a part of the mesh that isn't connected to those before. Its first polygon
    // has no neighbours, so all its corners must be reached.
    while (!walk_.sizes.IsEmpty()) {
      const size_t polygon = AddPolygon();
      for (size_t corner = 0; corner < polygons_[polygon].size; ++corner) Reach(polygon, corner);
      while (const auto point = NextOpen()) {
        Close(*point);
        // Set after Close, so the point stays in the list of open ones meanwhile and still counts
        // in the steps back of a meeting.
        is_closed_[*point] = true;
      }
    }
    return Result();
  }

 private:
  static constexpr size_t kOpen = SIZE_MAX;
  static constexpr size_t kMostSteps = 2'000'000'000;  // no real mesh has that many long rings

  struct Polygon {
    size_t first, size;  // of its corners
    int32_t group;
    bool is_filling;  // closes a hole of the mesh, that the walk needs none
  };
  struct Point {
    size_t first, degree;  // of its ring
    // How many places of the ring are still kOpen; SetAround counts it down and NextOpen chooses
    // by it.
    size_t open;
    size_t first_attribute, first_mask;  // in words
    uint32_t attributes;
  };

  // The reference is into a list that AddPolygon may move, so it must not be held over a call that
  // adds polygons. The same goes for Around and AddPoint.
  size_t& Corner(size_t polygon, size_t corner) { return corners_[polygons_[polygon].first + corner]; }
  size_t& Around(size_t point, size_t place) { return rings_[points_[point].first + place]; }
  static size_t After(size_t place, size_t size) { return place + 1 == size ? 0 : place + 1; }
  static size_t Before(size_t place, size_t size) { return place == 0 ? size - 1 : place - 1; }

  // Returns the place counted from first, or kOpen if there is none. Close also searches for kOpen
  // itself, and then the same result means that the ring is full.
  size_t Find(const std::vector<size_t>& in, size_t first, size_t size, size_t value) const {
    // The search is linear, and damaged rings could make it run for hours, so all steps of the
    // walk share one budget.
    if ((steps_ += size) > kMostSteps) throw Unreadable{};
    const auto begin = in.begin() + static_cast<ptrdiff_t>(first), end = begin + static_cast<ptrdiff_t>(size);
    const auto found = std::find(begin, end, value);
    return found == end ? kOpen : static_cast<size_t>(found - begin);
  }
  size_t PlaceOf(size_t polygon, size_t point) const {
    return Find(rings_, points_[point].first, points_[point].degree, polygon);
  }
  size_t CornerAt(size_t point, size_t polygon) const {
    const size_t corner = Find(corners_, polygons_[polygon].first, polygons_[polygon].size, point);
    if (corner == kOpen) throw Unreadable{};
    return corner;
  }

  size_t AddPolygon() {
    const int32_t size = walk_.sizes.Next();
    if (size < 1 || size > 0xffff) throw Unreadable{};
    in_.Allow(sizeof(Polygon) + sizeof(size_t) * static_cast<size_t>(size));
    // Missing groups are -1 and missing flags 0, so a mesh without these lists has one group and
    // no filled holes.
    const int32_t group = walk_.groups.NextOr(-1);
    polygons_.push_back({corners_.size(), static_cast<size_t>(size), group, walk_.flags.NextOr(0) != 0});
    corners_.resize(corners_.size() + static_cast<size_t>(size), kOpen);
    return polygons_.size() - 1;
  }

  // The degrees of the other points of a polygon let expect that of the next. They are told apart by that.
  int ContextOf(const Polygon& polygon) const {
    int64_t known = 0, sum = 0;
    for (size_t i = 0; i < polygon.size; ++i) {
      const size_t point = corners_[polygon.first + i];
      if (point != kOpen) ++known, sum += static_cast<int64_t>(points_[point].degree);
    }
    // Compares the average degree with the usual one without dividing. For a triangle, known
    // degrees 6 and 5 sum to 11, below 12, and give context 0; 6 and 6 give 1; 7 and 6 give 2.
    // With no point known yet both sides are 0, which gives 1. Quads use 3 to 5 in the same way
    // around degree 4.
    const auto compared = [&](int64_t usual) { return sum < known * usual ? 0 : sum == known * usual ? 1 : 2; };
    return polygon.size == 3 ? compared(6) : polygon.size == 4 ? 3 + compared(4) : polygon.size == 5 ? 6 : 7;
  }

  // The point at a corner that no other way leads to: a new one, or one where two parts of the walk meet.
  void Reach(size_t polygon, size_t corner) {
    const int32_t degree = walk_.degrees[ContextOf(polygons_[polygon])].Next();
    if (degree < 0 || degree > 0xffff) throw Unreadable{};
    // A degree of 0 isn't a point without polygons but the sign of a meeting.
    if (degree > 0) {
      const size_t point = AddPoint(static_cast<size_t>(degree));
      Corner(polygon, corner) = point;
      // The polygon that finds a point takes place 0 of its ring, from which the places in the
      // attribute mask are counted too.
      SetAround(point, 0, polygon);
      open_points_.push_back(point);
      return;
    }
    const auto steps_back = static_cast<size_t>(walk_.meetings.Next());
    // Counted from the end of the open points, so 1 is the latest. A negative symbol becomes huge
    // in the cast and fails here, and likewise for the place below.
    if (steps_back == 0 || steps_back > open_points_.size()) throw Unreadable{};
    const size_t point = open_points_[open_points_.size() - steps_back];
    const auto place = static_cast<size_t>(walk_.meeting_places.Next());
    if (place >= points_[point].degree) throw Unreadable{};
    Corner(polygon, corner) = point;
    Attach(polygon, corner, point, place);
  }

  size_t AddPoint(size_t degree) {
    in_.Allow(sizeof(Point) + sizeof(size_t) * degree);
    // The ring, attributes and masks of a point begin where those of the point before it end, so
    // the three running sizes must be taken before anything is added.
    Point point{rings_.size(), degree, degree, attribute_count_, masks_.size(), 0};
    if (degree <= kMaskBits) {
      masks_.push_back(MaskFor(degree));
    } else {
      // Long masks come in halves of 32 bits, the lower one first. A degree of 70 takes three: two
      // for the first word and one for the second.
      for (size_t i = 0; i < degree; i += 32) {
        const uint64_t half = static_cast<uint32_t>(walk_.large_masks.Next());
        if (i % kMaskBits == 0) masks_.push_back(half);
        else masks_.back() |= half << 32;
      }
    }
    for (size_t i = point.first_mask; i < masks_.size(); ++i)
      point.attributes += static_cast<uint32_t>(std::popcount(masks_[i]));
    // Bits beyond the degree could make more attributes than the ring has places.
    if (point.attributes > degree) throw Unreadable{};
    attribute_count_ += point.attributes;
    rings_.resize(rings_.size() + degree, kOpen);
    points_.push_back(point);
    is_closed_.push_back(false);
    return points_.size() - 1;
  }

  uint64_t MaskFor(size_t degree) {
    // Degrees up to 2 share context 0, degree 3 has 1, degree 8 has 6, and 9 and above share 7.
    // Only the last may need more bits than one list gives.
    const size_t context = std::min<size_t>(kContexts - 1, degree < 2 ? 0 : degree - 2);
    const auto next = [](Symbols& masks) -> uint64_t { return static_cast<uint32_t>(masks.NextOr(0)); };
    uint64_t mask = next(walk_.masks[context]);
    if (context < kContexts - 1) return mask;
    // Since version 10 the parts are 32 bits wide; before that the lower and middle ones step by
    // 30, and the upper one adds the last 4 from bit 60.
    if (in_.layout().major >= 10) return mask | next(walk_.middle_masks) << 32;
    mask |= next(walk_.middle_masks) << 30;
    return mask | next(walk_.upper_masks) << 60;
  }

  void SetAround(size_t point, size_t place, size_t polygon) {
    size_t& around = Around(point, place);
    // Setting the same polygon again must not lower the count a second time.
    if (around != polygon) --points_[point].open;
    around = polygon;
  }

  // The open point that is to be closed next: of the last few, the one that lacks least.
  std::optional<size_t> NextOpen() {
    constexpr size_t kLast = 16;
    while (!open_points_.empty() && is_closed_[open_points_.back()]) open_points_.pop_back();
    std::optional<size_t> best;
    // Goes from the latest point backwards. Closed ones are erased on the way, which moves the
    // lower bound along, so up to 16 open ones are compared. On a tie the latest wins, as an
    // earlier one must lack strictly less.
    for (size_t i = open_points_.size(); i > open_points_.size() - std::min(open_points_.size(), kLast);) {
      const size_t point = open_points_[--i];
      if (is_closed_[point]) open_points_.erase(open_points_.begin() + static_cast<ptrdiff_t>(i));
      else if (!best || points_[point].open < points_[*best].open) best = point;
    }
    return best;
  }

  void Close(size_t point) {
    // Each round fills the place that it found, so the loop ends once the ring has no gap left.
    for (size_t place; (place = PlaceOf(kOpen, point)) != kOpen;) {
      const size_t polygon = AddPolygon();
      Corner(polygon, 0) = point;
      Attach(polygon, 0, point, place);
      Complete(polygon, place);
    }
  }

  // Finds the corners that follow from what is known around the first, on both sides of it, and then reaches for the
  // others.
  void Complete(size_t polygon, size_t place) {
    const size_t size = polygons_[polygon].size;
    // next climbs from the second corner and last descends from the end; what remains between them
    // is unknown.
    size_t next = 1, last = size - 1;
    size_t point = Corner(polygon, 0), at = place;
    // The place before a polygon in a ring holds the neighbour across the side to its next corner.
    // In the ring of that corner's point the order is reversed: the polygon comes right before the
    // neighbour. Attach has usually filled the next corner by then, which lets the loop go on.
    for (; next < size && Corner(polygon, next) != kOpen; ++next) {
      at = Before(at, points_[point].degree);
      const size_t neighbour = Around(point, at);
      if (neighbour == kOpen) break;
      point = Corner(polygon, next);
      at = PlaceOf(neighbour, point);
      if (at == kOpen) throw Unreadable{};
      at = Before(at, points_[point].degree);
      Attach(polygon, next, point, at);
    }
    if (next >= size) return;
    point = Corner(polygon, 0), at = place;
    // The mirror image, with the places after the polygon and the corners in falling order.
    for (; Corner(polygon, last) != kOpen; --last) {
      at = After(at, points_[point].degree);
      const size_t neighbour = Around(point, at);
      if (neighbour == kOpen) break;
      point = Corner(polygon, last);
      at = PlaceOf(neighbour, point);
      if (at == kOpen) throw Unreadable{};
      at = After(at, points_[point].degree);
      Attach(polygon, last, point, at);
      if (last == next) return;
    }
    // Reached in rising order, as each call takes symbols.
    for (; next <= last; ++next) Reach(polygon, next);
  }

  // Puts a polygon into the ring of a point. The sides that it has in common with neighbours tell corners of its own.
  void Attach(size_t polygon, size_t corner, size_t point, size_t place) {
    SetAround(point, place, polygon);
    const size_t size = polygons_[polygon].size, degree = points_[point].degree;
    const size_t before = Around(point, Before(place, degree)), after = Around(point, After(place, degree));
    // Neighbours run along a common side in opposite directions. The corner after the point in
    // this polygon is therefore the one before the point in the neighbour, and the other way round
    // below. Corners that are known already stay untouched.
    if (size_t& next = Corner(polygon, After(corner, size)); before != kOpen && next == kOpen)
      next = Corner(before, Before(CornerAt(point, before), polygons_[before].size));
    if (size_t& last = Corner(polygon, Before(corner, size)); after != kOpen && last == kOpen)
      last = Corner(after, After(CornerAt(point, after), polygons_[after].size));
  }

  // Attributes begin at some places of the ring, and hold up to the next.
  uint32_t AttributeAt(size_t polygon, size_t point) const {
    // With attributes beginning at places 1 and 4 of a ring of 6, places 1 to 3 have the first and
    // 4 and 5 the second. Place 0 counts no beginning, so it takes the last attribute, which runs
    // on past the end of the ring.
    const Point& of = points_[point];
    const size_t place = PlaceOf(polygon, point);
    if (of.attributes == 0 || place == kOpen) return kNoIndex;
    size_t count = 0;
    for (size_t i = 0; i <= place; i += kMaskBits) {
      uint64_t mask = masks_[of.first_mask + i / kMaskBits];
      // Keeps the bits up to and including the place: place 3 gives 16 - 1, so bits 0 to 3. From
      // the last bit of the word on, the whole word counts.
      if (place - i < kMaskBits - 1) mask &= (uint64_t{2} << (place - i)) - 1;
      count += static_cast<size_t>(std::popcount(mask));
    }
    return static_cast<uint32_t>(of.first_attribute + (count ? count : of.attributes) - 1);
  }

  Polygons Result() const {
    Polygons result;
    for (size_t i = 0; i < polygons_.size(); ++i) {
      const Polygon& polygon = polygons_[i];
      // Left out here and not earlier, because the rings refer to polygons by their place among
      // all of them.
      if (polygon.is_filling) continue;
      result.polygons.push_back(
          {static_cast<uint32_t>(result.corners.size()), static_cast<uint32_t>(polygon.size), polygon.group});
      for (size_t j = 0; j < polygon.size; ++j) {
        const size_t point = corners_[polygon.first + j];
        // A corner that the walk never filled means that the symbols don't describe a whole mesh.
        if (point == kOpen) throw Unreadable{};
        result.corners.push_back({static_cast<uint32_t>(point), AttributeAt(i, point)});
      }
    }
    return result;
  }

  Walk walk_;
  const Bytes& in_;
  std::vector<Polygon> polygons_;
  std::vector<Point> points_;
  std::vector<size_t> corners_, rings_;  // points of polygons, polygons around points
  std::vector<uint64_t> masks_;
  // In the order in which they were found, which both meetings and NextOpen count from the end.
  std::vector<size_t> open_points_;
  std::vector<bool> is_closed_;
  size_t attribute_count_ = 0;
  // Mutable because the searches that count are const.
  mutable size_t steps_ = 0;
};

}  // namespace

Polygons ReadPolygons(Bytes& in) {
  Walk walk = ReadWalk(in);
  return Mesh(std::move(walk), in).Run();
}

}  // namespace kvn::kernel::jt
