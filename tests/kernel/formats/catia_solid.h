// What the modeller of CATIA V5 keeps of a solid, in all forms that its releases have written.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kvn::kernel {

enum class CatiaForm : uint8_t { Older, Numbered, Plain, Packed };

// Half a rod with a radius of 10 mm, 20 mm long.
struct CatiaSolid {
  std::string objects = {};
  uint32_t body = 7;                 // its number
  std::vector<uint32_t> faces = {};  // the bottom, the top, the flat side, and the round one
};
CatiaSolid CatiaHalfRod(CatiaForm form);

}  // namespace kvn::kernel
