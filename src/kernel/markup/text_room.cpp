#include "kernel/markup/text_room.h"

#include <algorithm>

namespace kvn::kernel {
namespace {

double Middle(Interval i) { return (i.min + i.max) / 2; }
Interval Joined(Interval a, Interval b) { return {std::min(a.min, b.min), std::max(a.max, b.max)}; }
double Between(Interval a, Interval b) { return std::max(a.min, b.min) - std::min(a.max, b.max); }

class Room {
 public:
  Room(std::span<const NewWidth> widths, std::vector<DrawnItem>& items) : items_(items) {
    const Matrix4x4& first = items[widths[0].text].placement;
    right_ = Normalized(first.TransformVector({1, 0, 0})), up_ = Normalized(first.TransformVector({0, 1, 0}));
    for (const NewWidth& width : widths) texts_.push_back({width.text, width.width, BoxOf(items[width.text])});
  }

  void Make() {
    for (const Text& text : texts_) {
      height_ = std::max(height_, text.box.v.Length());
      around_ = Joined(around_, text.box.u), rows_ = Joined(rows_, text.box.v);
    }
    FindColumns();
    FindNeighbours();
    double more = 0;
    for (const Column& column : columns_) more += column.width - column.room.Length();
    shift_ = ComesFromRight() == ComesFromLeft() ? -more / 2 : ComesFromRight() ? -more : 0;
    for (const size_t neighbour : neighbours_)
      if (const Domain box = BoxOf(items_[neighbour]); box.v.Length() < 1.3 * height_ && box.u.Length() < 1.6 * height_)
        signs_.push_back(box);
    for (const size_t neighbour : neighbours_) Move(items_[neighbour]);
    for (const Text& text : texts_) Place(text);
  }

 private:
  struct Text {
    size_t item;
    double width;
    Domain box;
    size_t column = 0;
  };
  // Texts above each other share their room.
  struct Column {
    Interval room;
    double width;
  };

  Domain BoxOf(const DrawnItem& item) const {
    constexpr double kFar = std::numeric_limits<double>::max();
    Domain box{{kFar, -kFar}, {kFar, -kFar}};
    const auto add = [&](Vec3 point) {
      const double u = Dot(point, right_), v = Dot(point, up_);
      box = {Joined(box.u, {u, u}), Joined(box.v, {v, v})};
    };
    for (const Vec3& point : item.points) add(point);
    if (item.kind == Drawing::Text && item.numbers.size() >= 2)
      for (const double x : {0., item.numbers[0]})
        for (const double y : {0., item.numbers[1]}) add(item.placement.TransformPoint({x, y, 0}));
    return box;
  }

  void FindColumns() {
    std::ranges::sort(texts_, {}, [](const Text& text) { return text.box.u.min; });
    for (Text& text : texts_) {
      if (!columns_.empty() && text.box.u.min < columns_.back().room.max) {
        columns_.back().room = Joined(columns_.back().room, text.box.u);
        columns_.back().width = std::max(columns_.back().width, text.width);
      } else {
        columns_.push_back({text.box.u, text.width});
      }
      text.column = columns_.size() - 1;
    }
    for (Column& column : columns_) column.width = std::max(column.width, column.room.Length());
    for (const DrawnItem& item : items_) FitInto(item);
  }

  // A circle doesn't grow with what it holds.
  void FitInto(const DrawnItem& item) {
    constexpr size_t kMostCorners = 8;  // of frames
    if (item.kind != Drawing::Polyline || item.points.size() <= kMostCorners) return;
    const Domain box = BoxOf(item);
    if (box.v.min > rows_.min || box.v.max < rows_.max) return;
    for (Column& column : columns_) {
      if (box.u.min > column.room.min || box.u.max < column.room.max) continue;
      column.room.max = std::max(column.room.max, box.u.max - 0.1 * box.u.Length());
      column.width = column.room.Length();
    }
  }

  double NewPlace(double u) const {
    double result = u + shift_;
    for (const auto& [room, width] : columns_)
      if (u > room.min)
        result += (width - room.Length()) * std::min(1., (u - room.min) / std::max(room.Length(), 1e-12));
    return result;
  }

  // Frames and signs beside the texts, and what is beside these.
  void FindNeighbours() {
    const Interval band{rows_.min - 1.1 * height_, rows_.max + 1.1 * height_};
    std::vector<std::pair<size_t, Domain>> open;
    for (size_t i = 0; i < items_.size(); ++i) {
      const Domain box = BoxOf(items_[i]);
      const bool is_changed = std::ranges::any_of(texts_, [&](const Text& text) { return text.item == i; });
      if (box.IsEmpty() || is_changed) continue;
      if (box.v.min >= band.min && box.v.max <= band.max && !IsLeader(items_[i], box)) open.push_back({i, box});
      else others_.push_back(i);
    }
    for (bool has_more = true; has_more;) {
      has_more = false;
      std::erase_if(open, [&](const auto& item) {
        if (Between(item.second.u, around_) > 1.2 * height_) return false;
        around_ = Joined(around_, item.second.u);
        neighbours_.push_back(item.first);
        return has_more = true;
      });
    }
    for (const auto& [item, box] : open) others_.push_back(item);
  }

  // Leaders come to the middle of the rows.
  bool IsLeader(const DrawnItem& item, Domain box) const {
    return item.kind == Drawing::Polyline && box.v.Length() < 0.1 * height_ && box.u.Length() > height_ &&
           std::ranges::any_of(
               texts_, [&](const Text& text) { return std::abs(Middle(box.v) - Middle(text.box.v)) < 0.35 * height_; });
  }
  bool ComesFromLeft() const { return ComesTo(around_.min); }
  bool ComesFromRight() const { return ComesTo(around_.max); }
  bool ComesTo(double side) const {
    return std::ranges::any_of(others_, [&](size_t other) {
      return std::ranges::any_of(items_[other].points, [&](const Vec3& point) {
        const double v = Dot(point, up_);
        return v > rows_.min - 0.2 * height_ && v < rows_.max + 0.2 * height_ &&
               std::abs(Dot(point, right_) - side) < 1.5 * height_;
      });
    });
  }

  // Signs keep their shape, frames don't.
  void Move(DrawnItem& item) const {
    const Domain box = BoxOf(item);
    const bool is_around = std::ranges::any_of(columns_, [&](const Column& column) {
      return box.u.min <= Middle(column.room) && box.u.max >= Middle(column.room) &&
             box.u.Length() > column.room.Length();
    });
    const double shift = NewPlace(Middle(box.u)) - Middle(box.u);
    for (Vec3& point : item.points) {
      const double u = Dot(point, right_);
      point += right_ * (is_around ? NewPlace(u) - u : shift);
    }
    if (item.points.empty()) Shift(item, shift);
  }

  // In the middle of its room, or flush with the texts above and below, or close to the sign that it belongs to.
  void Place(const Text& text) {
    const Column& column = columns_[text.column];
    const double begin = NewPlace(column.room.min), width = std::min(text.width, column.width);
    double place = std::min(NewPlace(Middle(text.box.u)) - width / 2, begin + column.width - width);
    place = std::max(place, begin);
    const bool has_left = HasSign(text, text.box.u.min, -1), has_right = HasSign(text, text.box.u.max, 1);
    const bool is_below = std::ranges::any_of(texts_, [&](const Text& other) {
      return &other != &text && std::abs(other.box.u.min - text.box.u.min) < 0.1 * height_;
    });
    if (is_below || (has_left && !has_right)) place = NewPlace(text.box.u.min);
    if (has_right && !has_left) place = NewPlace(text.box.u.max) - width;
    DrawnItem& item = items_[text.item];
    Shift(item, place - text.box.u.min);
    item.numbers[0] = width / Length(item.placement.TransformVector({1, 0, 0}));
    item.numbers[1] *= width / text.width;
  }

  bool HasSign(const Text& text, double side, int direction) const {
    return std::ranges::any_of(signs_, [&](const Domain& sign) {
      const double gap = direction * ((direction > 0 ? sign.u.min : sign.u.max) - side);
      return gap > -0.2 * height_ && gap < 0.6 * height_ && Between(sign.v, text.box.v) < 0;
    });
  }

  void Shift(DrawnItem& item, double shift) const {
    const Vec3 way = right_ * shift;
    item.placement.m[12] += way.x, item.placement.m[13] += way.y, item.placement.m[14] += way.z;
  }

  std::vector<DrawnItem>& items_;
  Vec3 right_, up_;
  std::vector<Text> texts_;
  std::vector<Column> columns_;
  double height_ = 0, shift_ = 0;
  Interval around_{1e300, -1e300}, rows_{1e300, -1e300};
  std::vector<size_t> neighbours_, others_;
  std::vector<Domain> signs_;  // where they were
};

}  // namespace

void MakeRoom(std::span<const NewWidth> widths, std::vector<DrawnItem>& items) {
  std::vector<NewWidth> open(widths.begin(), widths.end());
  while (!open.empty()) {
    const auto direction = [&](const NewWidth& width) {
      return Normalized(items[width.text].placement.TransformVector({1, 0, 0}));
    };
    const Vec3 right = direction(open.front());
    const auto others =
        std::ranges::partition(open, [&](const NewWidth& width) { return Distance(direction(width), right) < 1e-3; });
    Room({open.begin(), others.begin()}, items).Make();
    open.erase(open.begin(), others.begin());
  }
}

}  // namespace kvn::kernel
