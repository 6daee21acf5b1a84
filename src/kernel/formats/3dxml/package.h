// The documents of a 3DXML file and how they refer to each other.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/shared/neighbours.h"

namespace kvn::kernel {

// What a reference leads to: an element of a document, or a whole file.
struct Target3dxml {
  std::string file, id;
  std::string Key() const { return file + '#' + id; }
};
// "urn:3DXML:Reference:ext:plate.3dxml#1", "urn:3DXML:plate.3DRep", "urn:3DXML:Reference:loc:5" or "5". What names no
// file is in the one that refers.
Target3dxml Target3dxmlOf(std::string_view reference, const std::string& referring);

// "1 0 0,0 1 0": blanks and commas are the same. Ends where something else stands.
std::vector<double> Numbers3dxml(std::string_view text);

}  // namespace kvn::kernel
