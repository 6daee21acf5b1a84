// Lists of integers as JT packs them. Each of the three generations of the format has a way of its own.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/formats/jt/bytes.h"

namespace kvn::kernel::jt {

using Integers = std::vector<int32_t>;

// Many lists hold the differences to what the values before let expect.
enum class Expected : uint8_t { Nothing, Last, Line, Strip };  // Strip: of indexes, two by two

// The list that comes next. Older is for what kept the packets of version 8 in version 9.
Integers ReadIntegers(Bytes& in, Expected expected = Expected::Nothing, bool is_older = false);

}  // namespace kvn::kernel::jt
