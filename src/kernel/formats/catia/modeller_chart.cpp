/*
 * Reads points and charts from the stream, one coordinate after the other.
 */
#include "kernel/formats/catia/modeller_chart.h"

namespace kvn::kernel::catia {

gp_XYZ ReadPoint(Bytes& in) {
  const auto x = in.Get<double>(), y = in.Get<double>();
  return {x, y, in.Get<double>()};
}

std::vector<gp_Pnt> ReadPoints(Bytes& in, size_t count) {
  // A point takes 24 bytes, so the count is held against what is left before memory is taken.
  std::vector<gp_Pnt> points(CheckedCount(static_cast<double>(count), in.left() / 24));
  for (gp_Pnt& point : points) point = ReadPoint(in);
  return points;
}

Chart ReadChart(Bytes& in, Zeros zeros) {
  Chart chart{ReadPoint(in), {}, {}};
  const auto missing = zeros == Zeros::LeftOut ? in.Get<uint8_t>() : uint8_t{0};
  // Bits 0 to 2 stand for x, 3 to 5 for y. With 6, only the first coordinate of x and all of y are
  // read.
  for (int i = 0; i < 6; ++i)
    if (!(missing >> i & 1)) (i < 3 ? chart.x : chart.y).SetCoord(i % 3 + 1, in.Get<double>());
  return chart;
}

}  // namespace kvn::kernel::catia
