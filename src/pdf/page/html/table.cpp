/*
 * Lays out an HTML table and draws it. Rows and cells are first placed on a grid of columns, which
 * FindTracks then reduces to tracks with a least, a wanted and perhaps a given width or a part of
 * the whole. Arrange shares the room out among the tracks, lets the cells' contents find their
 * heights in these widths, and fixes each cell's box relative to the table's top left corner below
 * the caption, with y falling downwards. AddRow must come before the cells of a row, EndSection
 * before Arrange, and Arrange before Draw and AddCells, which read the boxes, top_ and height_
 * that it leaves.
 */
#include "pdf/page/html/table.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <span>
#include <tuple>

#include "pdf/call.h"
#include "pdf/page/html/lines.h"

namespace kvn::pdf::html {
namespace {

using pdflib::Rectangle;

constexpr size_t kMostColumns = 1000, kMostRows = 65534;  // that one cell covers, as in browsers
constexpr size_t kMostColumnsOfAll = 10000;               // no page shows more

Rectangle Moved(const Rectangle& r, double x, double y) { return {r.left + x, r.bottom + y, r.right + x, r.top + y}; }

double Sum(std::span<const double> values) { return std::accumulate(values.begin(), values.end(), 0.0); }

// Adds so much to the values together, by their weights or evenly where there are none.
template <class Weight>
void Share(std::span<double> values, double amount, Weight&& weight_of) {
  double all = 0;
  for (size_t i = 0; i < values.size(); ++i) all += weight_of(i);
  for (size_t i = 0; i < values.size(); ++i)
    values[i] += all > 0 ? amount * weight_of(i) / all : amount / static_cast<double>(values.size());
}

}  // namespace

// Each entry holds the column after its last, so counts of 2 and 3 give the ends 2 and 5. Columns
// that would begin at kMostColumns or later are dropped.
void Table::AddColumns(const css::Length& width, size_t count) {
  const size_t before = columns_.empty() ? 0 : columns_.back().second;
  if (before < kMostColumns) columns_.emplace_back(width, before + std::clamp<size_t>(count, 1, kMostColumns));
}

void Table::AddRow(const css::Length& height) {
  // rows_.size() is still the index of the new row here. A cell in row 0 that covers two rows has
  // last_row 1, so it stays for row 1 and goes when row 2 begins.
  std::erase_if(busy_, [&](const Busy& busy) { return busy.last_row < rows_.size(); });
  rows_.push_back(height);
  next_column_ = 0;
}

// busy_ is sorted by its first column, so one pass gets past neighbours: with columns 0 to 1 and 1
// to 3 covered, next_column_ moves from 0 to 1 and then to 3.
void Table::AddCell(Cell cell) {
  cell.row = rows_.size() - 1;
  // In the first column that nothing covers from above.
  for (const Busy& busy : busy_)
    if (busy.begin <= next_column_ && next_column_ < busy.end) next_column_ = busy.end;
  cell.column = next_column_;
  cell.column_span = std::clamp<size_t>(cell.column_span, 1, kMostColumns);
  // A span of 0 means all rows that are left, so it takes the limit until EndSection cuts it to
  // the rows there are.
  if (cell.row_span == 0 || cell.row_span > kMostRows) cell.row_span = kMostRows;
  next_column_ += cell.column_span;
  Require(next_column_ <= kMostColumnsOfAll, KVNPDF_HTML_TABLE_ERROR);
  if (cell.row_span > 1) {
    const auto place = std::ranges::upper_bound(busy_, cell.column, {}, &Busy::begin);
    busy_.insert(place, {cell.column, next_column_, cell.row + cell.row_span - 1});
  }
  cells_.push_back(std::move(cell));
}

void Table::EndSection() {
  busy_.clear();
  // Cells stand in the order of their rows, so going backwards can stop at the first one before
  // the section. A cell in row 3 of 5 rows keeps a span of at most 2. HeightsFor and Arrange use
  // row + row_span as an index and rely on this cut.
  for (size_t i = cells_.size(); i-- > 0 && cells_[i].row >= section_;)
    cells_[i].row_span = std::min(cells_[i].row_span, rows_.size() - cells_[i].row);
}

// Of the table's own border and padding, when cells have lines of their own.
double Table::outset(Look::Side side) const {
  return look_.has_single_lines ? 0 : look_.border[side].width() + look_.padding[side];
}

// Single lines lie half in each cell.
double Table::inset(const Cell& cell, Look::Side side) const {
  return cell.look.padding[side] + cell.look.border[side].width() / (look_.has_single_lines ? 2 : 1);
}

// Tracks lie between neighbouring edges, where a cell or col begins or ends. Cells that span 1 and
// 1000 columns give the edges 0, 1 and 1001, so two tracks do for 1001 columns. The cells' column
// and column_span are rewritten to count tracks, which must happen only once; the check for filled
// tracks sees to that.
void Table::FindTracks() {
  if (!tracks_.empty() || cells_.empty()) return;
  std::vector<size_t> edges{0};
  for (const auto& [width, end] : columns_) edges.push_back(end);
  for (const Cell& cell : cells_) edges.insert(edges.end(), {cell.column, cell.column + cell.column_span});
  std::ranges::sort(edges);
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
  const auto track_at = [&](size_t column) {
    return static_cast<size_t>(std::ranges::lower_bound(edges, column) - edges.begin());
  };
  for (Cell& cell : cells_) {
    const size_t end = track_at(cell.column + cell.column_span);
    cell.column = track_at(cell.column);
    cell.column_span = end - cell.column;
  }

  tracks_.resize(edges.size() - 1);
  size_t begin = 0;
  for (const auto& [width, end] : columns_) {
    for (size_t track = track_at(begin); track < track_at(end); ++track) {
      // A col's width is meant for each column, so a track that stands for 3 columns of 20 points
      // is given 60.
      const double columns = static_cast<double>(edges[track + 1] - edges[track]);
      if (width.unit == css::Length::kPoints) tracks_[track].given = width.value * columns;
      if (width.unit == css::Length::kPart) tracks_[track].part = width.value * columns;
    }
    begin = end;
  }
  // Cells over several columns only add what is missing in these.
  std::vector<Cell*> cells;
  for (Cell& cell : cells_)
    if (!look_.has_fixed_columns || cell.row == 0) cells.push_back(&cell);
  std::ranges::stable_sort(cells, {}, &Cell::column_span);
  // With fixed columns only the first row counts, and its content isn't measured, just its look.
  for (Cell* const cell : cells) Widen(*cell, look_.has_fixed_columns ? Widths() : cell->content.Measure());
}

void Table::Widen(const Cell& cell, const Widths& content) {
  const std::span<Track> tracks(tracks_.data() + cell.column, cell.column_span);
  // Widths from the look exclude padding and border unless has_outer_sizes is set, while tracks
  // include them, so the insets are added to bring both to the same measure.
  const double insets = Insets(cell, Look::kLeft, Look::kRight), added = cell.look.has_outer_sizes ? 0 : insets;
  double least = content.least + insets, wanted = content.wanted + insets;
  std::optional<double> given = cell.look.width.points();
  if (given) *given += added;
  if (const auto width = cell.look.least_width.points()) least = std::max(least, *width + added);
  if (const auto width = cell.look.most_width.points()) {
    least = std::min(least, *width + added);
    wanted = std::min(wanted, *width + added);
    if (given) given = std::min(*given, *width + added);
  }
  // Gaps between the spanned tracks belong to no track but do hold content: 100 points over 3
  // tracks with a gap of 2 leave 96 for the tracks.
  const double gaps = gap() * static_cast<double>(tracks.size() - 1);  // within the cell
  least -= gaps;
  wanted = std::max(wanted - gaps, least);
  if (given) *given = std::max(*given - gaps, 0.0);

  const auto has_width = [](const Track& track) { return track.given || track.part > 0; };
  double all_least = 0, all_wanted = 0, all_given = 0, all_parts = 0;
  double open = 0, open_parts = 0;  // tracks without a width
  for (const Track& track : tracks) {
    all_least += track.least;
    all_wanted += std::max(track.wanted, track.given.value_or(0));
    all_given += track.given.value_or(0);
    all_parts += track.part;
    open += !has_width(track);
    open_parts += track.part == 0;
  }
  // What is missing goes to the tracks that have no width, if there are any.
  const auto share = [&](double missing, double Track::*member) {
    // In proportion to what the tracks want, evenly if they want nothing: 30 missing over tracks
    // that want 10 and 20 adds 10 and 20. The weights are summed before a track changes, as wanted
    // may be the very member that grows.
    if (missing <= 0) return;
    const auto takes = [&](const Track& track) { return open == 0 || !has_width(track); };
    const double count = open > 0 ? open : static_cast<double>(tracks.size());
    double weight = 0;
    for (const Track& track : tracks) weight += takes(track) ? track.wanted : 0;
    for (Track& track : tracks)
      if (takes(track)) track.*member += missing * (weight > 0 ? track.wanted / weight : 1 / count);
  };
  share(least - all_least, &Track::least);
  share(std::max(wanted, given.value_or(0)) - all_wanted, &Track::wanted);
  const bool is_settled = look_.has_fixed_columns && has_width(tracks[0]);  // by a col element
  // The widest cell of a column decides, since later cells can only raise the value.
  if (given && tracks.size() == 1 && !is_settled) tracks[0].given = std::max(all_given, *given);
  for (Track& track : tracks) {
    // What the spanned tracks don't have yet is split evenly: 100 points over one track of 40 and
    // two without a width gives these 30 each. The division is reached only for a track without a
    // width, so open is at least 1. Parts below work alike.
    if (given && !has_width(track)) track.given = std::max(*given - all_given, 0.0) / open;
    if (cell.look.width.unit == css::Length::kPart && track.part == 0)
      track.part = std::max(cell.look.width.value - all_parts, 0.0) / open_parts;
  }
}

Box::Widths Table::WidthsOfAll() const {
  Widths widths;
  double parts = 0, others = 0;
  for (const Track& track : tracks_) {
    const double wanted = std::max(track.least, track.given.value_or(track.wanted));
    widths.least += track.least;
    widths.wanted += wanted;
    if (track.part == 0) others += wanted;
    parts += track.part;
  }
  // Wide enough for each part to hold what stands in it.
  constexpr double kLeastPart = 0.01;
  // A track that wants 50 points and has a part of 0.25 needs a whole of 200.
  double whole = widths.wanted;
  for (const Track& track : tracks_)
    if (track.part > 0) whole = std::max(whole, std::max(track.least, track.wanted) / std::max(track.part, kLeastPart));
  // The tracks without a part must fit in what the parts leave: 150 points beside a part of 0.25
  // need 150 / 0.75 = 200. The lower limit avoids a division by zero when the parts take up
  // everything.
  if (parts > 0 && others > 0) whole = std::max(whole, others / std::max(1 - parts, kLeastPart));
  widths.wanted = whole;
  // There is a gap before each track and one after the last, hence one more than there are tracks.
  const double outer = outset(Look::kLeft) + outset(Look::kRight) + gap() * static_cast<double>(tracks_.size() + 1);
  return {widths.least + outer, widths.wanted + outer};
}

Box::Widths Table::Measure() {
  FindTracks();
  Widths widths = WidthsOfAll();
  // A width in points is both the least and the wanted one, but content that needs more still
  // widens it.
  if (const auto width = look_.width.points())
    widths = {std::max(widths.least, *width), std::max(widths.least, *width)};
  return widths;
}

std::vector<double> Table::WidthsFor(double room) const {
  constexpr double kRounding = 1e-9;
  std::vector<double> widths;
  for (const Track& track : tracks_)
    widths.push_back(std::max(track.least, track.part > 0 ? track.part * room : track.given.value_or(track.least)));
  double left = room - Sum(widths);
  const auto share = [&](double amount, auto&& weight_of) {
    double all = 0;
    for (const Track& track : tracks_) all += weight_of(track);
    if (all <= 0) return;
    for (size_t i = 0; i < tracks_.size(); ++i) widths[i] += amount * weight_of(tracks_[i]) / all;
    left -= amount;
  };
  // Each track loses in proportion to what it has above its least. Widths of 60 and 40 in a room
  // of 80, with 30 as the least of both, have 30 and 10 to spare and become 45 and 35. Arrange
  // never passes less room than the least widths need, so this suffices.
  if (left < 0) {  // columns with a width give way, as far as their content lets them
    std::vector<double> slack;
    for (size_t i = 0; i < tracks_.size(); ++i) slack.push_back(widths[i] - tracks_[i].least);
    const double all = Sum(slack), taken = std::min(-left, all);
    for (size_t i = 0; all > 0 && i < tracks_.size(); ++i) widths[i] -= taken * slack[i] / all;
    return widths;
  }
  const auto is_open = [](const Track& track) { return !track.given && track.part == 0; };
  double missing = 0;
  for (const Track& track : tracks_) missing += is_open(track) ? std::max(track.wanted - track.least, 0.0) : 0;
  // Open tracks first grow from their least towards their wanted width. With 20 left and 10 and 30
  // missing, they get 5 and 15.
  share(std::min(left, missing),
        [&](const Track& track) { return is_open(track) ? std::max(track.wanted - track.least, 0.0) : 0; });
  // Room beyond that goes to the first group that can take it: open tracks by what they want, open
  // tracks evenly, tracks with a given width, then those with a part. A share that finds no taker
  // leaves the amount for the next.
  if (left > kRounding) share(left, [&](const Track& track) { return is_open(track) ? track.wanted : 0; });
  if (left > kRounding) share(left, [&](const Track& track) { return is_open(track) ? 1.0 : 0; });
  if (left > kRounding) share(left, [](const Track& track) { return track.part > 0 ? 0 : track.given.value_or(0); });
  if (left > kRounding) share(left, [](const Track& track) { return track.part; });
  return widths;
}

// Fills in how wide cells are, too.
std::vector<double> Table::HeightsFor(const std::vector<double>& x) {
  std::vector<double> heights;
  // A row's own height is only a start; its cells can make it taller.
  for (const css::Length& height : rows_) heights.push_back(height.points().value_or(0));
  std::vector<Cell*> cells;
  for (Cell& cell : cells_) {
    cell.box.left = x[cell.column] + gap();
    cell.box.right = x[cell.column + cell.column_span];
    const double insets = Insets(cell, Look::kTop, Look::kBottom);
    cell.text_height = cell.content.Arrange(std::max(cell.box.width() - Insets(cell, Look::kLeft, Look::kRight), 0.0));
    const double given = cell.look.height.points().value_or(0) + (cell.look.has_outer_sizes ? 0 : insets);
    cell.box.top = std::max(cell.text_height + insets, given);  // its height so far
    if (cell.row_span == 1) heights[cell.row] = std::max(heights[cell.row], cell.box.top);
    else cells.push_back(&cell);
  }
  // Cells over few rows go first, so that longer ones find those rows already grown and add only
  // the rest.
  std::ranges::stable_sort(cells, {}, &Cell::row_span);
  // sums[i] is the height of all rows before row i, which gives the height of any run of rows by
  // one subtraction.
  std::vector<double> sums(heights.size() + 1);
  size_t known = 0;  // sums up to here are right
  for (const Cell* const cell : cells) {
    for (; known < cell->row + cell->row_span; ++known) sums[known + 1] = sums[known] + heights[known];
    // A cell 50 high over rows of 15 and 20 with a gap of 5 lacks 50 - 35 - 5 = 10.
    const double missing = cell->box.top - (sums[cell->row + cell->row_span] - sums[cell->row]) -
                           gap() * static_cast<double>(cell->row_span - 1);
    if (missing <= 0) continue;
    // Rows whose height nobody gave grow.
    const std::span<double> rows(heights.data() + cell->row, cell->row_span);
    // Rows with a height in points have no weight, but if all the spanned rows are such, Share
    // falls back to growing them evenly.
    const auto is_open = [&](size_t i) { return rows_[cell->row + i].unit == css::Length::kPoints ? 0.0 : 1.0; };
    Share(rows, missing, is_open);
    // Rows from this one on may have grown, so the sums behind it have to be built anew.
    known = std::min(known, cell->row);
  }
  return heights;
}

double Table::Arrange(double room) {
  FindTracks();
  if (cells_.empty()) return 0;
  const Widths all = WidthsOfAll();
  // Columns that all have their widths in points keep them, whatever room there is.
  const bool is_given = std::ranges::all_of(tracks_, [](const Track& track) { return track.given.has_value(); });
  width_ = look_.width.In(room).value_or(is_given ? all.wanted : std::min(all.wanted, room));
  // Content has the last word: a table whose least width exceeds the room sticks out of it.
  width_ = std::max({width_, look_.least_width.In(room).value_or(0), all.least});
  top_ = caption_ ? caption_->Arrange(width_) : 0;

  const double outer = outset(Look::kLeft) + outset(Look::kRight) + gap() * static_cast<double>(tracks_.size() + 1);
  // x[i] is where track i begins, before its gap, and where track i - 1 ends. HeightsFor therefore
  // adds the gap to a cell's left side only.
  std::vector<double> x{outset(Look::kLeft)};
  for (const double width : WidthsFor(width_ - outer)) x.push_back(x.back() + gap() + width);
  std::vector<double> heights = HeightsFor(x);
  const double inner =
      Sum(heights) + gap() * static_cast<double>(heights.size() + 1) + outset(Look::kTop) + outset(Look::kBottom);
  if (const auto height = look_.height.points(); height && *height > inner)
    Share(heights, *height - inner, [&](size_t i) { return rows_[i].unit == css::Length::kPoints ? 0.0 : 1.0; });

  // y works like x, downwards. With a gap of 2, no outsets and rows of 10 and 20 it holds 0, -12
  // and -34, so a cell in the second row reaches from -14 to -34 and height_ becomes 36.
  std::vector<double> y{-outset(Look::kTop)};
  for (const double height : heights) y.push_back(y.back() - gap() - height);
  for (Cell& cell : cells_) {
    // Replaces the height that HeightsFor had put into top for the time being.
    cell.box.top = y[cell.row] - gap();
    cell.box.bottom = y[cell.row + cell.row_span];
    // Mirrors the box: 10 to 30 in a table 100 wide becomes 70 to 90.
    if (look_.is_right_to_left)
      cell.box = {width_ - cell.box.right, cell.box.bottom, width_ - cell.box.left, cell.box.top};
  }
  height_ = gap() + outset(Look::kBottom) - y.back();
  return top_ + height_;
}

void Table::Draw(pdflib::Content& content, double x, double y) const {
  if (cells_.empty()) return;
  if (caption_) caption_->Draw(content, x, y);
  y -= top_;
  const Rectangle whole{0, -height_, width_, 0};
  if (look_.background) content.Draw(pdflib::Path().AddRectangle(Moved(whole, x, y)), {.fill = look_.background});
  // Gathers the boxes of one colour in one path, so a large table needs only one fill for each
  // colour. Lines are drawn after all fills, or a neighbour's background would cover half of a
  // shared line, and the content comes last.
  std::map<std::tuple<double, double, double>, pdflib::Path> backgrounds;
  Lines lines;
  for (const Cell& cell : cells_) {
    if (const auto& color = cell.look.background)
      backgrounds[{color->red, color->green, color->blue}].AddRectangle(Moved(cell.box, x, y));
    lines.AddBox(cell.box, cell.look.border, cell.look.color, !look_.has_single_lines);
  }
  lines.AddBox(whole, look_.border, look_.color, !look_.has_single_lines);
  for (const auto& [color, path] : backgrounds)
    content.Draw(path, {.fill = pdflib::Color{std::get<0>(color), std::get<1>(color), std::get<2>(color)}});
  lines.Draw(content, x, y);
  for (const Cell& cell : cells_) {
    // What the row leaves over: a box 40 high with insets of 4 and text of 12 has 24, so the text
    // moves down by 12 in the middle and by 24 at the bottom.
    const double room = cell.box.height() - Insets(cell, Look::kTop, Look::kBottom) - cell.text_height;
    const double above = cell.look.place == TextLook::Place::Top      ? 0
                         : cell.look.place == TextLook::Place::Middle ? room / 2
                                                                      : room;
    cell.content.Draw(content, x + cell.box.left + inset(cell, Look::kLeft),
                      y + cell.box.top - inset(cell, Look::kTop) - above);
  }
}

void Table::AddCells(double x, double y, std::vector<Rectangle>& cells) const {
  // Takes off top_ as Draw does, so that the same x and y give the boxes where they are drawn.
  for (const Cell& cell : cells_) cells.push_back(Moved(cell.box, x, y - top_));
}

}  // namespace kvn::pdf::html
