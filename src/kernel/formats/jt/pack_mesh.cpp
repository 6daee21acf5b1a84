/*
 * Turns loose triangles into the lists of PackedMesh by walking over them polygon by polygon.
 * ClosedMesh first pairs sides into edges, gathers the corners around points into fans and lays
 * covers along the borders. Walk starts at a triangle, takes an open point, adds the polygons
 * missing around it and opens the points they bring along, until none is open; the next triangle
 * not yet reached begins again. What follows from polygons already placed is not written, so the
 * order of the steps decides what the lists mean.
 */
#include "kernel/formats/jt/pack_mesh.h"

#include <algorithm>
#include <bit>

#include "kernel/object/object.h"

namespace kvn::kernel::jt {
namespace {

// The triangles as closed surfaces. A fan is all of a point that hangs together: its polygons counter-clockwise, with
// the cover last. Polygons list their fans likewise.
class ClosedMesh {
 public:
  // The order matters: fans are found through the paired sides, and covers need both the fans and
  // the borders.
  explicit ClosedMesh(std::span<const MeshTriangle> triangles) : triangles_(triangles) {
    PairEdges();
    FindFans();
    CoverBorders();
  }

  struct Range {
    uint32_t first, size;
  };
  uint32_t PolygonCount() const { return static_cast<uint32_t>(triangles_.size() + covers_.size()); }
  bool IsCover(uint32_t polygon) const { return polygon >= triangles_.size(); }
  uint32_t SizeOf(uint32_t polygon) const { return IsCover(polygon) ? CoverOf(polygon).size : 3; }
  uint32_t FanAt(uint32_t polygon, uint32_t place) const {
    return IsCover(polygon) ? cover_fans_[CoverOf(polygon).first + place] : fan_of_[3 * polygon + place];
  }
  // A border adds the cover to the triangles: three of them and a cover make 4, and the cover has
  // place 3, the size of the fan, which the methods below test for.
  uint32_t DegreeOf(uint32_t fan) const { return fans_[fan].size + (cover_of_[fan] != kNoIndex); }
  uint32_t PolygonAt(uint32_t fan, uint32_t place) const {
    return place == fans_[fan].size ? cover_of_[fan] : CornerAt(fan, place) / 3;
  }
  // A corner of a triangle; kNoIndex for the cover.
  uint32_t CornerAt(uint32_t fan, uint32_t place) const {
    return place == fans_[fan].size ? kNoIndex : fan_corners_[fans_[fan].first + place];
  }
  // Where a polygon has one of its fans, and the other way round.
  uint32_t PlaceInPolygon(uint32_t fan, uint32_t polygon) const {
    if (IsCover(polygon)) return place_in_cover_[fan];
    for (uint32_t i = 0; i < 2; ++i)
      if (fan_of_[3 * polygon + i] == fan) return i;
    return 2;
  }
  uint32_t PlaceInFan(uint32_t fan, uint32_t polygon) const {
    return IsCover(polygon) ? fans_[fan].size : place_in_fan_[3 * polygon + PlaceInPolygon(fan, polygon)];
  }

 private:
  static uint32_t Next(uint32_t corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; }
  static uint32_t Before(uint32_t corner) { return corner % 3 == 0 ? corner + 2 : corner - 1; }
  uint32_t PointOf(uint32_t corner) const { return triangles_[corner / 3].points[corner % 3]; }
  Range CoverOf(uint32_t polygon) const { return covers_[polygon - triangles_.size()]; }

  // A side goes by the corner where it begins. Two sides are one edge if nobody else runs there.
  void PairEdges() {
    struct Side {
      uint32_t low, high, corner;
      auto operator<=>(const Side&) const = default;
    };
    const auto count = static_cast<uint32_t>(3 * triangles_.size());
    std::vector<Side> sides;
    sides.reserve(count);
    for (uint32_t corner = 0; corner < count; ++corner) {
      const auto [low, high] = std::minmax({PointOf(corner), PointOf(Next(corner))});
      sides.push_back({low, high, corner});
    }
    std::ranges::sort(sides);
    other_side_.assign(count, kNoIndex);
    for (size_t i = 0; i < sides.size();) {
      size_t end = i + 1;
      while (end < sides.size() && sides[end].low == sides[i].low && sides[end].high == sides[i].high) ++end;
      const uint32_t a = sides[i].corner, b = sides[end - 1].corner;
      // Triangles that turn the same way run along their common edge in opposite directions: 4 to
      // 7 and 7 to 4 both sort as 4, 7 but begin at different points, so they pair. Otherwise, or
      // with three sides and more, all stay borders.
      if (end - i == 2 && PointOf(a) != PointOf(b)) other_side_[a] = b, other_side_[b] = a;
      i = end;
    }
  }

  // Fans go by corners and not by points: two cones that touch only at their tips give two fans
  // there, and the walk opens each as a point of its own.
  void FindFans() {
    const auto count = static_cast<uint32_t>(other_side_.size());
    fan_of_.assign(count, kNoIndex), place_in_fan_.assign(count, 0);
    fan_corners_.reserve(count);
    for (uint32_t corner = 0; corner < count; ++corner) {
      if (fan_of_[corner] != kNoIndex) continue;
      // Goes clockwise, across the side that leaves the point, to a border or back to the start.
      // An open fan must begin at its border, or the run below would miss a part of it.
      uint32_t first = corner;
      for (uint32_t side = other_side_[first]; side != kNoIndex; side = other_side_[first]) {
        first = Next(side);
        if (first == corner) break;
      }
      const auto fan = static_cast<uint32_t>(fans_.size());
      Range range{static_cast<uint32_t>(fan_corners_.size()), 0};
      for (uint32_t next = first;;) {
        fan_of_[next] = fan, place_in_fan_[next] = range.size++;
        fan_corners_.push_back(next);
        // The other side of the one that arrives here begins at this same point, so its number is
        // already the corner in the next triangle.
        next = other_side_[Before(next)];
        if (next == kNoIndex || next == first) break;
      }
      fans_.push_back(range);
    }
  }

  // Covers go along borders the other way: from the last triangle of a fan to the one that begins the border there.
  void CoverBorders() {
    cover_of_.assign(fans_.size(), kNoIndex), place_in_cover_.assign(fans_.size(), 0);
    for (uint32_t i = 0; i < fans_.size(); ++i) {
      if (cover_of_[i] != kNoIndex || other_side_[fan_corners_[fans_[i].first]] != kNoIndex) continue;
      const uint32_t polygon = PolygonCount();
      Range cover{static_cast<uint32_t>(cover_fans_.size()), 0};
      for (uint32_t fan = i; cover_of_[fan] == kNoIndex;) {
        cover_of_[fan] = polygon, place_in_cover_[fan] = cover.size++;
        cover_fans_.push_back(fan);
        // The last side that arrives here is a border, so the corner where it begins is the first
        // of its own fan. Each border fan has one before and one behind it, so the run comes back
        // to i. One triangle with fans 0, 1, 2 gets the cover 0, 2, 1.
        fan = fan_of_[Before(fan_corners_[fans_[fan].first + fans_[fan].size - 1])];
      }
      covers_.push_back(cover);
    }
  }

  const std::span<const MeshTriangle> triangles_;
  std::vector<uint32_t> other_side_;             // of each side; kNoIndex at borders
  std::vector<uint32_t> fan_of_, place_in_fan_;  // of each corner
  std::vector<Range> fans_, covers_;
  std::vector<uint32_t> fan_corners_, cover_fans_;
  std::vector<uint32_t> cover_of_, place_in_cover_;  // of each fan
};

// Does what readers will do, with what they know at each moment, and notes what they have to be told.
class Walk {
 public:
  Walk(std::span<const MeshTriangle> triangles, PackedMesh& result)
      : triangles_(triangles), mesh_(triangles), result_(result), is_walked_(mesh_.PolygonCount()) {}

  void Run() {
    // Covers need no start of their own, since each borders on a triangle and all polygons around
    // an opened point are added. A single triangle gives sizes 3 and 3, three degrees of 2 and no
    // met points.
    for (uint32_t triangle = 0; triangle < triangles_.size(); ++triangle) {
      if (is_walked_[triangle]) continue;
      const uint32_t polygon = AddPolygon(triangle, 0);
      for (uint32_t i = 0; i < polygons_[polygon].size; ++i) OpenPoint(polygon, i);
      for (uint32_t point = NextOpen(); point != kNoIndex; point = NextOpen()) {
        for (uint32_t place = FirstGap(point); place != kNoIndex; place = FirstGap(point)) {
          // The reference holds only up to Complete, which may open points and so move points_.
          const Point& open = points_[point];
          const uint32_t source = mesh_.PolygonAt(open.fan, (place + open.shift) % open.size);
          const uint32_t next = AddPolygon(source, mesh_.PlaceInPolygon(open.fan, source));
          Known(next, 0) = point;
          Join(next, 0, point, place);
          Complete(next, place);
        }
        points_[point].is_closed = true;
      }
    }
  }

 private:
  // Readers count from the place where they met something first, which is `shift` in the mesh.
  struct Polygon {
    uint32_t source, size, shift, first;
  };
  struct Point {
    // Here first is where the point begins in polygons_of_; gaps, in the next line, counts the
    // places around it that still lack a polygon.
    uint32_t fan, size, shift, first;
    uint32_t gaps, next_gap = 0;
    bool is_closed = false;
  };

  static uint32_t Up(uint32_t place, uint32_t size) { return place + 1 == size ? 0 : place + 1; }
  static uint32_t Down(uint32_t place, uint32_t size) { return place == 0 ? size - 1 : place - 1; }

  // What readers know of a polygon's points, and of the polygons around a point: kNoIndex for nothing yet.
  uint32_t& Known(uint32_t polygon, uint32_t place) { return points_of_[polygons_[polygon].first + place]; }
  // References from here and from Known hold only until a point or a polygon is added, since the
  // lists then grow.
  uint32_t& KnownAround(uint32_t point, uint32_t place) { return polygons_of_[points_[point].first + place]; }

  // Turns a place of the mesh into one of the readers; adding shift goes the other way. With size
  // 5 and shift 3, place 1 becomes 3. The size is added first because the numbers have no sign.
  uint32_t PlaceAround(uint32_t point, uint32_t polygon) const {
    const Point& p = points_[point];
    return (mesh_.PlaceInFan(p.fan, polygons_[polygon].source) + p.size - p.shift) % p.size;
  }
  uint32_t PlaceIn(uint32_t polygon, uint32_t point) const {
    const Polygon& p = polygons_[polygon];
    return (mesh_.PlaceInPolygon(points_[point].fan, p.source) + p.size - p.shift) % p.size;
  }

  uint32_t AddPolygon(uint32_t source, uint32_t shift) {
    constexpr uint16_t kCover = 1;
    const bool is_cover = mesh_.IsCover(source);
    const uint32_t size = mesh_.SizeOf(source);
    is_walked_[source] = true;
    result_.sizes.push_back(static_cast<int32_t>(size));
    result_.faces.push_back(is_cover ? -1 : triangles_[source].face);
    result_.flags.push_back(is_cover ? kCover : 0);
    polygons_.push_back({source, size, shift, static_cast<uint32_t>(points_of_.size())});
    points_of_.resize(points_of_.size() + size, kNoIndex);
    return static_cast<uint32_t>(polygons_.size() - 1);
  }

  // Readers expect numbers of polygons by what they know of the other points.
  size_t ContextOf(uint32_t polygon) {
    const uint32_t size = polygons_[polygon].size;
    if (size > 4) return size == 5 ? 6 : 7;
    if (size < 3) return 7;
    uint32_t known = 0, sum = 0;
    for (uint32_t i = 0; i < size; ++i)
      if (const uint32_t point = Known(polygon, i); point != kNoIndex) ++known, sum += points_[point].size;
    // A triangle that knows two points of 6 polygons each has a sum of 12, as usual, and gives 1;
    // with 5 and 6 it gives 0. Four points count 4 each and give 3 to 5. With nothing known both
    // numbers are 0, which gives the middle one.
    const uint32_t usual = known * (size == 3 ? 6 : 4);
    return (size == 3 ? 0 : 3) + (sum < usual ? 0 : sum == usual ? 1 : 2);
  }

  void OpenPoint(uint32_t polygon, uint32_t place) {
    const Polygon& p = polygons_[polygon];
    const uint32_t fan = mesh_.FanAt(p.source, (place + p.shift) % p.size);
    // The list is picked before the point becomes known, as that would change the context.
    std::vector<int32_t>& degrees = result_.degrees[ContextOf(polygon)];
    if (const auto known = fan < point_of_.size() ? point_of_[fan] : kNoIndex; known != kNoIndex) {
      const uint32_t around = PlaceAround(known, polygon);
      // A point has at least 2 polygons, so 0 is free to say that an old one is met. It is still
      // in open_, as a point is closed only when no polygon around it is missing. The last one
      // there counts as 1, the fourth of five as 2.
      degrees.push_back(0);
      size_t at = open_.size();
      while (open_[at - 1] != known) --at;
      result_.met_points.push_back(static_cast<int32_t>(open_.size() - at + 1));
      result_.met_places.push_back(static_cast<int32_t>(around));
      Known(polygon, place) = known;
      return Join(polygon, place, known, around);
    }
    const uint32_t size = mesh_.DegreeOf(fan), shift = mesh_.PlaceInFan(fan, p.source);
    const auto point = static_cast<uint32_t>(points_.size());
    degrees.push_back(static_cast<int32_t>(size));
    points_.push_back({fan, size, shift, static_cast<uint32_t>(polygons_of_.size()), size});
    polygons_of_.resize(polygons_of_.size() + size, kNoIndex);
    if (fan >= point_of_.size()) point_of_.resize(std::max<size_t>(fan + 1, 2 * point_of_.size()), kNoIndex);
    point_of_[fan] = point;
    AddRecords(points_.back());
    Known(polygon, place) = point;
    Fill(point, 0, polygon);
    open_.push_back(point);
  }

  // A record holds until the next one, all around.
  void AddRecords(const Point& point) {
    const auto corner_at = [&](uint32_t i) { return mesh_.CornerAt(point.fan, (i + point.shift) % point.size); };
    const auto record_at = [&](uint32_t corner) { return triangles_[corner / 3].records[corner % 3]; };
    // Starting from the last record lets place 0 begin one only if it differs from what comes
    // round to it. Records 5, 5, 9, 9 begin at places 0 and 2: the mask is 101 in binary, and 5
    // and 9 are noted.
    uint32_t last = kNoIndex, some = kNoIndex;
    for (uint32_t i = 0; i < point.size; ++i)
      if (const uint32_t corner = corner_at(i); corner != kNoIndex) last = record_at(corner), some = corner;
    result_.points.push_back(triangles_[some / 3].points[some % 3]);
    std::vector<uint32_t> mask((point.size + 31) / 32);
    bool has_any = false;
    const auto begin = [&](uint32_t i, uint32_t record) {
      mask[i / 32] |= uint32_t{1} << i % 32;
      result_.records.push_back(record);
      has_any = true;
    };
    for (uint32_t i = 0; i < point.size; ++i) {
      const uint32_t corner = corner_at(i);
      if (corner == kNoIndex || record_at(corner) == last) continue;
      last = record_at(corner);
      begin(i, last);
    }
    // With one record all around nothing began above, so it is noted at place 0, even if that is
    // the cover.
    if (!has_any) begin(0, last);
    if (point.size > 64) {
      result_.long_masks.insert(result_.long_masks.end(), mask.begin(), mask.end());
    } else {
      const uint64_t high = mask.size() > 1 ? mask[1] : 0;
      // Points with 2 polygons use the first list, those with 9 and more the last. With fewer than
      // 2 the subtraction would wrap.
      result_.masks[std::min<uint32_t>(7, point.size - 2)].push_back(high << 32 | mask[0]);
    }
  }

  void Fill(uint32_t point, uint32_t place, uint32_t polygon) {
    uint32_t& known = KnownAround(point, place);
    // Only the first filling counts, so a place may be filled again.
    points_[point].gaps -= known == kNoIndex;
    known = polygon;
  }

  // Places are never emptied again, so the search goes on from where it stopped.
  uint32_t FirstGap(uint32_t point) {
    Point& p = points_[point];
    while (p.next_gap < p.size && KnownAround(point, p.next_gap) != kNoIndex) ++p.next_gap;
    return p.next_gap < p.size ? p.next_gap : kNoIndex;
  }

  // Puts a polygon between its neighbours around a point. Where these are known, so are the next points on both sides.
  void Join(uint32_t polygon, uint32_t place, uint32_t point, uint32_t around) {
    const uint32_t size = points_[point].size, own_size = polygons_[polygon].size;
    // The neighbour one step down shares the side that leaves this point, so the point before in
    // it is the next one here. One step up it is the side that arrives, and the other way round.
    Fill(point, around, polygon);
    if (const uint32_t before = KnownAround(point, Down(around, size)); before != kNoIndex)
      if (uint32_t& next = Known(polygon, Up(place, own_size)); next == kNoIndex)
        next = Known(before, Down(PlaceIn(before, point), polygons_[before].size));
    if (const uint32_t after = KnownAround(point, Up(around, size)); after != kNoIndex)
      if (uint32_t& next = Known(polygon, Down(place, own_size)); next == kNoIndex)
        next = Known(after, Up(PlaceIn(after, point), polygons_[after].size));
  }

  // From the point where the polygon was found, goes both ways along points that are known, and opens those between.
  void Complete(uint32_t polygon, uint32_t around) {
    const uint32_t size = polygons_[polygon].size;
    uint32_t first = 1, last = size - 1;
    // Moves place on while the next point and the polygon across the side to it are known. That
    // polygon tells the place around the next point, one step further in the same turn. True means
    // that all points are joined and none is left to open.
    const auto follow = [&](uint32_t& place, bool is_up, uint32_t end) {
      uint32_t from = Known(polygon, 0), at = around;
      for (uint32_t to = Known(polygon, place); to != kNoIndex; to = Known(polygon, place)) {
        const auto turn = [&](uint32_t i, uint32_t point) {
          return is_up ? Down(i, points_[point].size) : Up(i, points_[point].size);
        };
        const uint32_t neighbour = KnownAround(from, turn(at, from));
        if (neighbour == kNoIndex) return false;
        at = turn(PlaceAround(to, neighbour), to);
        Join(polygon, place, to, at);
        from = to;
        if (place == end) return true;
        place += is_up ? 1 : -1;
      }
      return false;
    };
    // The second run ends where the first has stopped, so they can't be swapped.
    if (size < 2 || follow(first, true, size - 1) || follow(last, false, first)) return;
    for (; first <= last; ++first) OpenPoint(polygon, first);
  }

  // Of the last sixteen that are open, the one with the fewest gaps.
  uint32_t NextOpen() {
    constexpr size_t kMost = 16;
    while (!open_.empty() && points_[open_.back()].is_closed) open_.pop_back();
    uint32_t best = kNoIndex;
    // With 20 open, places 19 to 4 are looked at, and each closed one that is dropped lets one
    // more in. Among equals the last opened wins. Dropping changes the counts in met_points, so
    // readers have to do it at the same moments.
    for (size_t i = open_.size(); i-- > 0 && open_.size() - i <= kMost;) {
      const uint32_t point = open_[i];
      if (points_[point].is_closed) open_.erase(open_.begin() + static_cast<ptrdiff_t>(i));
      else if (best == kNoIndex || points_[point].gaps < points_[best].gaps) best = point;
    }
    return best;
  }

  const std::span<const MeshTriangle> triangles_;
  // Has to stand before is_walked_, which takes its size from the finished mesh.
  const ClosedMesh mesh_;
  PackedMesh& result_;
  std::vector<bool> is_walked_;  // of the mesh's polygons
  std::vector<Polygon> polygons_;
  std::vector<Point> points_;
  std::vector<uint32_t> points_of_, polygons_of_;
  std::vector<uint32_t> point_of_;  // of each fan that has been opened
  std::vector<uint32_t> open_;
};

}  // namespace

PackedMesh PackMesh(std::span<const MeshTriangle> triangles) {
  PackedMesh result;
  Walk(triangles, result).Run();
  return result;
}

}  // namespace kvn::kernel::jt
