// A 3D PDF of a model: one page with the model to turn, and a list of its parts. Each shows what is chosen in the
// other.
#pragma once

#include <kvnlibs/loader.h>

#include <string>
#include <vector>

struct PartRow {
  std::string name;
  uint32_t faces, triangles;            // of one piece
  std::vector<KVNEntityHandle> pieces;  // product occurrences
};

KVNResultCode WritePdf(const KVNInterface& kvn, KVNEntityHandle model, const std::string& title,
                       const std::vector<PartRow>& parts, const char* path);
