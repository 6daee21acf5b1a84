/*
 * Turns the numbers of a file into plotter units, and those into millimetres on the sheet. Page,
 * corners and scale all feed Update, which derives one factor and one offset, so a change to them
 * ends by deriving both anew. The quarter turn stays out of that: it counts when corners are taken
 * from the page and when points go to the sheet.
 */
#include "kernel/formats/hpgl/axes.h"

#include <algorithm>

namespace kvn::kernel::hpgl {

void Axes::Reset() {
  quarters_ = 0;
  corners_[0] = {}, corners_[1] = page_;
  SetScale({});
}

void Axes::SetPage(const Command& command) {
  if (command.numbers.empty()) return;
  const auto [shorter, longer] = std::minmax({command.Number(0), command.Number(1, page_.y)});
  page_ = {longer, shorter};  // whichever comes first
  corners_[0] = {}, corners_[1] = page_;
  Update();
}

void Axes::SetCorners(const Command& command, bool in_percent) {
  // The old window is measured before the first corner moves, or the second could not keep its
  // distance.
  const Vec2 page = quarters_ % 2 ? Vec2{page_.y, page_.x} : page_, window = Window();
  const auto corner = [&](size_t i) {
    const Vec2 place{command.Number(i), command.Number(i + 1)};
    return in_percent ? Vec2{place.x * page.x / 100, place.y * page.y / 100} : place;
  };
  corners_[0] = corner(0);
  // The second one keeps its distance when only the first is given.
  corners_[1] = command.numbers.size() >= 4 ? corner(2) : command.numbers.empty() ? page : corners_[0] + window;
  Update();
}

void Axes::Update() {
  factor_ = {1, 1}, offset_ = {};
  if (scale_.size() < 4) return;
  enum { Free, Even, Factors };
  const auto kind = static_cast<int>(scale_.size() > 4 ? scale_[4] : 0);
  const Vec2 start{scale_[0], scale_[2]}, size{scale_[1] - scale_[0], scale_[3] - scale_[2]};
  Vec2 factor{Window().x / size.x, Window().y / size.y}, room;
  if (kind == Factors) factor = {scale_[1], scale_[3]};
  if (!std::isnormal(factor.x) || !std::isnormal(factor.y)) return;
  // Equal factors leave room along one axis. With a window of 10000 by 7200 and the scale
  // 0,100,0,100,1 the factors are 100 and 72; both become 72, and x starts at (100 - 72) * 100 *
  // 0.5 = 1400.
  if (kind == Even) {
    const double smaller = std::min(std::abs(factor.x), std::abs(factor.y));
    const Vec2 even{std::copysign(smaller, factor.x), std::copysign(smaller, factor.y)};
    const auto part = [&](size_t i) { return (scale_.size() > i ? scale_[i] : 50) / 100; };
    room = {(factor.x - even.x) * size.x * part(5), (factor.y - even.y) * size.y * part(6)};
    factor = even;
  }
  factor_ = factor;
  offset_ = corners_[0] + room - Scaled(start.x, start.y);
}

Vec2 Axes::OnSheet(Vec2 plotted) {
  // The first point since BeginSheet fixes how the sheet stands; points under another turn are
  // brought back by quarters. One quarter on, with a page of 10000 by 7200, (0, 0) goes to (10000,
  // 0).
  if (!first_quarters_) first_quarters_ = quarters_;
  for (int turned = quarters_; turned != *first_quarters_; turned = (turned + 3) % 4)
    plotted = {(turned % 2 ? page_.x : page_.y) - plotted.y, plotted.x};
  return plotted * (1 / kUnitsPerMillimetre);
}

}  // namespace kvn::kernel::hpgl
