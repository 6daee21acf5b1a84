// Lists of numbers as JT packs them. Each of the three generations of the format has a way of its own.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/formats/jt/bytes.h"

namespace kvn::kernel::jt {

using Integers = std::vector<int32_t>;

// Many lists hold the differences to what the values before let expect.
enum class Expected : uint8_t {
  Nothing,
  Last,
  Line,
  Strip,  // of indexes, two by two
  Flag    // changes against the last
};

enum class Form : uint8_t {
  Usual,
  Older,  // of version 8, which version 9 kept for some
  Plain   // within what is packed as a whole: since version 10, rare values stand there as they are
};

// The list that comes next.
Integers ReadIntegers(Bytes& in, Expected expected = Expected::Nothing, Form form = Form::Usual);
// The same for numbers of exact geometry.
std::vector<double> ReadReals(Bytes& in);

}  // namespace kvn::kernel::jt
