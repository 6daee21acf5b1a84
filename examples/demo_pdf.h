// A 3D PDF of a model: one page with the model to turn, and its parts.
#pragma once

#include <kvnlibs/loader.h>

#include <string>
#include <vector>

struct PartRow {
  std::string name;
  uint32_t count, faces, triangles;  // the last two of one piece
};

KVNResultCode WritePdf(const KVNInterface& kvn, KVNEntityHandle model, const std::string& title,
                       const std::vector<PartRow>& parts, const char* path);
