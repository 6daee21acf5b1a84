// The numbers of a file that is being written: one stretch of bytes for each kind of them, which compresses well.
#pragma once

#include <array>
#include <vector>

#include "base/json.h"

namespace kvn::kernel {

class GltfAccessors {
 public:
  // Small files have a byte for each number of a normal, by an extension that most programs know.
  explicit GltfAccessors(bool small) : small_(small) {}

  // Each answers the number of an accessor.
  size_t AddPoints(const std::vector<float>& points);
  size_t AddNormals(const std::vector<float>& normals);
  size_t AddTexturePoints(const std::vector<float>& points);
  size_t AddColors(const std::vector<uint8_t>& colors);
  size_t AddIndexes(const std::vector<uint32_t>& indexes, size_t vertex_count);
  // The same for the keys of an animation: seconds, positions or rotations.
  size_t AddKeys(const std::vector<float>& values, size_t dimension);
  // A whole file, as a view.
  size_t AddFile(const std::vector<uint8_t>& bytes);

  // Adds "accessors" and "bufferViews" to the document; the bytes that these are about.
  std::string Finish(JsonObject& document);

 private:
  enum Kind : uint8_t { Points, Normals, TexturePoints, Colors, Indexes, Keys, Files };
  struct View {
    Kind kind;
    std::string bytes;
  };

  size_t ViewOf(Kind kind);
  template <class T>
  size_t Add(Kind kind, const std::vector<T>& values, const char* type, size_t count, const JsonObject& more = {});

  const bool small_;
  JsonArray accessors_;
  std::vector<View> views_;
};

}  // namespace kvn::kernel
