// An FBX file, binary or text, as a tree of elements. What they hold is looked at when it is asked for.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel {

// A number, a text, or bytes.
struct FbxValue {
  double number = 0;
  int64_t integer = 0;
  std::string_view text;
};

struct FbxElement {
  std::string_view name, values;  // the values as the file has them
  bool is_text = false;
  Allowance* allowance = nullptr;  // for what arrays unpack to
  std::vector<FbxElement> below;

  // The first with this name; an empty one when there is none.
  const FbxElement& operator[](std::string_view name) const;
  std::vector<FbxValue> Values() const;
  FbxValue Value(size_t i = 0) const;
  // The numbers of an array; none for anything else.
  std::vector<double> Numbers() const;
  std::vector<int64_t> Integers() const;
};

// Throws Unreadable for a malformed file. The content and the allowance have to outlive what it returns.
FbxElement ParseFbx(std::string_view content, Allowance& allowance);
// 7400 for "7.4".
int64_t FbxVersion(std::string_view content);

}  // namespace kvn::kernel
