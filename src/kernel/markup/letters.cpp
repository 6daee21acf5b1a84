#include "kernel/markup/letters.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/groups.h"
#include "base/text.h"
#include "kernel/fonts/reading_order.h"
#include "kernel/markup/letter_look.h"

namespace kvn::kernel {
namespace {

double Middle(Interval i) { return (i.min + i.max) / 2; }
bool Holds(Domain a, Domain b) {
  return a.u.min < b.u.min && a.u.max > b.u.max && a.v.min < b.v.min && a.v.max > b.v.max;
}
void Extend(Domain& box, Domain other) {
  box.u = {std::min(box.u.min, other.u.min), std::max(box.u.max, other.u.max)};
  box.v = {std::min(box.v.min, other.v.min), std::max(box.v.max, other.v.max)};
}

bool IsCapital(char32_t c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'); }

// Only digits, capitals and points are known by their looks; they have to be most of a text.
bool IsTelling(std::string_view text) {
  const auto capitals = std::ranges::count_if(text, IsCapital), blanks = std::ranges::count(text, ' ');
  const auto known = capitals + std::ranges::count(text, '.');
  return capitals > 0 && 3 * known >= 2 * (std::ssize(text) - blanks);
}

// Triangles that share corners belong together.
std::vector<DrawnItem> Separated(const DrawnItem& triangles) {
  std::map<std::array<double, 3>, size_t> points;
  Groups groups;  // of points
  std::vector<size_t> corners;
  for (const Vec3& p : triangles.points) {
    const auto [known, is_new] = points.try_emplace({p.x, p.y, p.z}, groups.size());
    if (is_new) groups.Add();
    corners.push_back(known->second);
    if (corners.size() % 3 != 1) groups.Join(corners.back(), corners[corners.size() - 2]);
  }
  std::map<size_t, size_t> places;
  std::vector<DrawnItem> pieces;
  for (size_t i = 0; i + 2 < corners.size(); i += 3) {
    const auto [place, is_new] = places.try_emplace(groups.Of(corners[i]), pieces.size());
    if (is_new) pieces.push_back({.kind = triangles.kind, .codes = triangles.codes});
    for (size_t j = 0; j < 3; ++j) pieces[place->second].points.push_back(triangles.points[i + j]);
  }
  return pieces;
}

// A line, or triangles that hang together.
struct Shape {
  size_t item;
  Domain box;
  std::vector<Vec2> points;
  bool is_filled;

  bool IsClosed() const { return points.size() > 1 && points.front() == points.back(); }
  size_t Corners() const { return points.size() - IsClosed(); }
};

struct Letter {
  std::vector<const Shape*> shapes;
  Domain box;
  bool is_used = false;
  std::string may_be = {};  // capitals and digits

  double Height() const { return box.v.Length(); }
};

struct Row {
  double base;
  std::vector<Letter> letters;  // from left to right
};

// Letters of one height, in rows.
class Page {
 public:
  Page(const std::vector<Shape>& shapes, double height) : height_(height) {
    for (const Shape& shape : shapes)
      if (IsTall(shape.box) && shape.box.u.Length() < 1.6 * height &&
          std::ranges::none_of(rows_, [&](const Row& row) { return IsNear(shape.box.v.min, row.base); }))
        rows_.push_back({shape.box.v.min, {}});
    for (Row& row : rows_) Fill(shapes, row);
  }

  struct Word {
    std::string text;
    Row* row;
    size_t begin, end;  // letters
  };

  // The last place in a row, since counts and prefixes come first. Nothing when there is none.
  std::vector<Word> Find(std::string_view text) {
    std::vector<std::string> words;
    while (!(text = Trimmed(text)).empty()) {
      const size_t end = std::min(text.find(' '), text.size());
      words.emplace_back(text.substr(0, end));
      text.remove_prefix(end);
    }
    for (Row& row : rows_)
      for (size_t end = row.letters.size(); end > 0; --end)
        if (auto found = WordsBefore(end, words, row); !found.empty()) return found;
    return {};
  }

  bool HasUnreadDecimals() const {
    return std::ranges::any_of(rows_, [&](const Row& row) {
      for (size_t i = 0; i + 1 < row.letters.size(); ++i) {
        const Letter &dot = row.letters[i], &next = row.letters[i + 1];
        if (!dot.is_used && !next.is_used && IsDot(dot, row) && IsTall(next.box) && Gap(dot, next) < 0.6 * height_)
          return true;
      }
      return false;
    });
  }

 private:
  bool IsNear(double a, double b) const { return std::abs(a - b) < 0.15 * height_; }
  bool IsTall(Domain box) const { return box.v.Length() > 0.88 * height_ && box.v.Length() < kTallest * height_; }
  bool IsDot(const Letter& letter, const Row& row) const {
    return letter.Height() < 0.4 * height_ && letter.box.u.Length() < 0.4 * height_ &&
           letter.box.v.max < row.base + 0.4 * height_;
  }
  static double Gap(const Letter& a, const Letter& b) { return b.box.u.min - a.box.u.max; }

  void Fill(const std::vector<Shape>& shapes, Row& row) const {
    std::vector<const Shape*> within;
    for (const Shape& shape : shapes) {
      const auto [u, v] = shape.box;
      if (v.min < row.base - 0.35 * height_ || v.max > row.base + 1.35 * height_) continue;
      if (v.Length() > kHighestSign * height_ || u.Length() > 1.6 * height_ || IsInSign(shape, shapes)) continue;
      within.push_back(&shape);
    }
    std::ranges::sort(within, {}, [](const Shape* shape) { return shape->box.u.min; });
    for (const Shape* shape : within) {
      Letter* const last = row.letters.empty() ? nullptr : &row.letters.back();
      const double common = last ? std::min(last->box.u.max, shape->box.u.max) - shape->box.u.min : 0;
      if (last && common > 0.5 * std::min(last->box.u.Length(), shape->box.u.Length())) {
        last->shapes.push_back(shape);
        Extend(last->box, shape->box);
      } else {
        row.letters.push_back({{shape}, shape->box});
      }
    }
    for (Letter& letter : row.letters)
      if (IsTall(letter.box) && IsNear(letter.box.v.min, row.base)) letter.may_be = LikelyLettersFor(letter);
  }

  static std::string LikelyLettersFor(const Letter& letter) {
    constexpr size_t kMostPoints = 2000;
    size_t count = 0;
    for (const Shape* shape : letter.shapes) count += shape->points.size();
    if (count > kMostPoints) return {};
    const double middle = Middle(letter.box.u);
    std::vector<Triangle2> triangles;
    std::vector<std::vector<Vec2>> lines;
    for (const Shape* shape : letter.shapes) {
      std::vector<Vec2> points = shape->points;
      for (Vec2& point : points)
        point = {(point.x - middle) / letter.Height(), (point.y - letter.box.v.min) / letter.Height()};
      if (!shape->is_filled) lines.push_back(std::move(points));
      else
        for (size_t i = 0; i + 2 < points.size(); i += 3)
          triangles.push_back({points[i], points[i + 1], points[i + 2]});
    }
    return LikelyLetters(triangles, lines);
  }

  // What has a circle around it, or a stroke through it, is a sign.
  bool IsInSign(const Shape& shape, const std::vector<Shape>& shapes) const {
    const double u = Middle(shape.box.u), v = Middle(shape.box.v);
    return std::ranges::any_of(shapes, [&](const Shape& other) {
      const double width = other.box.u.Length(), height = other.box.v.Length();
      if (height < kTallest * height_ || height > 2.2 * height_) return false;
      const bool is_stroke = other.Corners() < 4 && !other.IsClosed() && width > 0.3 * height_;
      return is_stroke ? Holds(other.box, {{u, u}, {v, v}}) : other.Corners() > 8 && Holds(other.box, shape.box);
    });
  }

  std::vector<Word> WordsBefore(size_t end, const std::vector<std::string>& words, Row& row) const {
    constexpr double kWidestGap = 6;  // with a sign in it
    const size_t last = end;
    std::vector<Word> found;
    for (auto word = words.rbegin(); word != words.rend(); ++word) {
      const std::u32string characters = fonts::CharactersOf(*word);
      const size_t before = end;
      while (end >= characters.size() && !IsWord(characters, row, end) && !found.empty()) --end;
      if (end < characters.size() || !IsWord(characters, row, end)) return {};
      if (!found.empty() && Gap(row.letters[end - 1], row.letters[before]) > kWidestGap * height_) return {};
      found.push_back({*word, &row, end - characters.size(), end});
      end -= characters.size();
    }
    if (found.empty() || IsCut(row, end, end - 1) || IsCut(row, last - 1, last)) return {};
    return found;
  }

  bool IsWord(std::u32string_view text, const Row& row, size_t end) const {
    const size_t begin = end - text.size();
    for (size_t i = begin; i < end; ++i) {
      const Letter& letter = row.letters[i];
      if (letter.is_used || !Fits(text[i - begin], letter, row)) return false;
      if (i > begin && Gap(row.letters[i - 1], letter) > 0.9 * height_) return false;
    }
    return true;
  }

  // Whether a number goes on there.
  bool IsCut(const Row& row, size_t last, size_t next) const {
    if (next >= row.letters.size() || row.letters[next].is_used) return false;
    const Letter &a = row.letters[std::min(last, next)], &b = row.letters[std::max(last, next)];
    const Letter& other = row.letters[next];
    return Gap(a, b) < 0.6 * height_ &&
           (IsDot(other, row) || other.may_be.find_first_of("0123456789") != std::string::npos);
  }

  bool Fits(char32_t character, const Letter& letter, const Row& row) const {
    if (character == '.' || character == ',') return IsDot(letter, row);
    return IsCapital(character) ? letter.may_be.find(static_cast<char>(character)) != std::string::npos
                                : !IsDot(letter, row);
  }

  static constexpr double kTallest = 1.14, kHighestSign = 1.35;  // capitals; brackets

  const double height_;
  std::vector<Row> rows_;
};

class LetterReader {
 public:
  LetterReader(const Placement& plane, const std::vector<DrawnItem>& items) : plane_(plane) {
    for (const DrawnItem& item : items) {
      if (item.kind != Drawing::Triangles) items_.push_back(item);
      else std::ranges::move(Separated(item), std::back_inserter(items_));
    }
    for (size_t i = 0; i < items_.size(); ++i) AddShape(i);
  }

  // What is needed has letters of one height; tolerances may have smaller ones.
  bool Read(std::span<const Saying> sayings) {
    std::vector<Saying> open(sayings.begin(), sayings.end());
    std::vector<double> heights = LikelyHeights();
    const auto main =
        std::ranges::find_if(heights, [&](double height) { return Find(open, height) && !texts_.empty(); });
    if (main == heights.end()) return false;
    heights.erase(main);
    return std::ranges::all_of(heights, [&](double height) { return Find(open, height); });
  }

  size_t ShapeCount() const { return shapes_.size(); }

  // With the texts in the places of their letters.
  std::vector<DrawnItem> Items(const fonts::Font& font) const {
    const auto codes = CodesOf(fonts::KeyOf(font));
    std::vector<DrawnItem> items{{.kind = Drawing::Font, .codes = {codes.begin(), codes.end()}}};
    for (size_t i = 0; i < items_.size(); ++i) {
      if (const auto text = texts_.find(i); text != texts_.end()) items.push_back(text->second);
      if (!read_.contains(i)) items.push_back(items_[i]);
    }
    return items;
  }

 private:
  void AddShape(size_t place) {
    const DrawnItem& item = items_[place];
    const std::vector<Vec3>& points = item.points;
    if ((item.kind != Drawing::Polyline && item.kind != Drawing::Triangles) || points.empty()) return;
    Shape shape{place, {{1e300, -1e300}, {1e300, -1e300}}, {}, item.kind == Drawing::Triangles};
    for (const Vec3& point : points) {
      const Vec3 way = point - plane_.origin;
      const double u = Dot(way, plane_.x), v = Dot(way, plane_.y);
      shape.points.push_back({u, v});
      Extend(shape.box, {{u, u}, {v, v}});
    }
    // Some systems close their lines not quite.
    const double size = std::max(shape.box.u.Length(), shape.box.v.Length());
    if (Distance(points.front(), points.back()) < 1e-3 * size) shape.points.back() = shape.points.front();
    shapes_.push_back(std::move(shape));
  }

  // Most letters of a markup are equally high; arrows and frames are few.
  std::vector<double> LikelyHeights() const {
    std::vector<std::pair<int, double>> heights;
    for (const Shape& shape : shapes_) {
      const double height = shape.box.v.Length();
      if (shape.Corners() < 5 || !(height > 0) || shape.box.u.Length() > 1.6 * height) continue;
      const auto known = std::ranges::find_if(
          heights, [&](const auto& other) { return std::abs(other.second - height) < 0.05 * height; });
      if (known == heights.end()) heights.push_back({-1, height});
      else --known->first;
    }
    std::ranges::stable_sort(heights, {}, &std::pair<int, double>::first);
    constexpr size_t kMost = 6;
    std::vector<double> likely;
    for (size_t i = 0; i < heights.size() && i < kMost; ++i) likely.push_back(heights[i].second);
    return likely;
  }

  // What is found is no longer open. The longest ones first: others may be parts of them.
  bool Find(std::vector<Saying>& sayings, double height) {
    Page page(shapes_, height);
    struct Form {
      const std::string* text;
      size_t saying;
    };
    std::vector<Form> forms;
    for (size_t i = 0; i < sayings.size(); ++i)
      for (const std::string& text : sayings[i].forms)
        if (IsTelling(text)) forms.push_back({&text, i});
    std::ranges::stable_sort(forms, std::greater(), [](const Form& form) { return form.text->size(); });
    std::vector<bool> is_found(sayings.size());
    std::vector<Page::Word> found;
    for (const auto& [text, saying] : forms) {
      if (is_found[saying]) continue;
      std::vector<Page::Word> words = page.Find(*text);
      if (words.empty()) continue;
      is_found[saying] = true;
      if (sayings[saying].is_one_text)
        words = {{std::string(Trimmed(*text)), words[0].row, words.back().begin, words[0].end}};
      for (const Page::Word& word : words)
        for (size_t i = word.begin; i < word.end; ++i) word.row->letters[i].is_used = true;
      std::ranges::copy(words, std::back_inserter(found));
    }
    for (size_t i = 0; i < sayings.size(); ++i)
      if (sayings[i].is_needed && !is_found[i]) return false;
    if (page.HasUnreadDecimals()) return false;
    for (const Page::Word& word : found) Replace(word);
    std::erase_if(sayings, [&](const Saying& saying) { return is_found[&saying - sayings.data()]; });
    std::erase_if(shapes_, [&](const Shape& shape) { return read_.contains(shape.item); });
    return true;
  }

  void Replace(const Page::Word& text) {
    Domain box = text.row->letters[text.begin].box;
    double height = 0;
    size_t first = items_.size();
    for (size_t i = text.begin; i < text.end; ++i) {
      const Letter& letter = text.row->letters[i];
      Extend(box, letter.box);
      height = std::max(height, letter.box.v.max - text.row->base);
      for (const Shape* shape : letter.shapes) read_.insert(shape->item), first = std::min(first, shape->item);
    }
    const double depth = Dot(items_[first].points[0] - plane_.origin, plane_.Z());
    const Vec3 origin = plane_.origin + plane_.x * box.u.min + plane_.y * text.row->base + plane_.Z() * depth;
    texts_[first] = {.kind = Drawing::Text,
                     .numbers = {box.u.Length(), height},
                     .placement = Matrix4x4(Placement{origin, plane_.x, plane_.y}),
                     .text = text.text};
  }

  const Placement plane_;
  std::vector<DrawnItem> items_;
  std::vector<Shape> shapes_;
  std::set<size_t> read_;              // items that are letters of texts
  std::map<size_t, DrawnItem> texts_;  // by the item that they come before
};

}  // namespace

bool ReadLetters(std::span<const Saying> sayings, const Placement& plane, const fonts::Font& font,
                 std::vector<DrawnItem>& items) {
  constexpr size_t kMostPoints = 200'000, kMostShapes = 5000;  // of the longest notes
  size_t points = 0;
  for (const DrawnItem& item : items) points += item.points.size();
  if (points > kMostPoints) return false;
  LetterReader reader(plane, items);
  if (reader.ShapeCount() > kMostShapes || !reader.Read(sayings)) return false;
  items = reader.Items(font);
  return true;
}

}  // namespace kvn::kernel
