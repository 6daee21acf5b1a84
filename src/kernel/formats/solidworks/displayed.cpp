#include "kernel/formats/solidworks/displayed.h"

#include <algorithm>
#include <cmath>

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

constexpr double kCell = 1e-5, kTolerance = 1e-6;

uint64_t CellOf(double x, double y, double z) {
  uint64_t cell = 0;
  for (const double value : {x, y, z})
    cell = cell * 0x9E3779B97F4A7C15 + static_cast<uint64_t>(std::llround(std::clamp(value / kCell, -1e15, 1e15)));
  return cell;
}

}  // namespace

// Each face has its points and then as many normals, both as a list of so many values of three floats.
DrawnPoints::DrawnPoints(std::string_view lists) {
  constexpr std::string_view kList = "\x0C\0\0\0\x64\0\0\0\2\0\0\0"sv;
  constexpr size_t kPoint = 12;
  for (size_t at = lists.find(kList); at != lists.npos; at = lists.find(kList, at)) {
    at += kList.size();
    const size_t count = LittleEndian<uint32_t>(lists, at), points = at + 4;
    if (count > (lists.size() - at) / kPoint) continue;
    const size_t normals = points + count * kPoint;
    if (normals > lists.size() || !lists.substr(normals).starts_with(kList) ||
        LittleEndian<uint32_t>(lists, normals + kList.size()) != count)
      continue;
    for (size_t i = 0; i < 3 * count; i += 3) {
      const auto value = [&](size_t k) { return double{LittleEndian<float>(lists, points + 4 * (i + k))}; };
      cells_.insert(CellOf(value(0), value(1), value(2)));
    }
    at = std::min(normals + kList.size() + 4 + count * kPoint, lists.size());
  }
}

bool DrawnPoints::Has(Vec3 point) const {
  for (int i = 0; i < 8; ++i) {
    const auto moved = [&](double value, int bit) { return value + (i & bit ? kTolerance : -kTolerance); };
    if (cells_.contains(CellOf(moved(point.x, 1), moved(point.y, 2), moved(point.z, 4)))) return true;
  }
  return false;
}

}  // namespace kvn::kernel::solidworks
