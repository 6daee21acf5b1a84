#include "kernel/formats/gltf/deformation.h"

#include <algorithm>

namespace kvn::kernel {

GltfDeformation::GltfDeformation(const JsonValue& document, const GltfBuffers& buffers,
                                 const std::vector<Matrix4x4>& places, uint32_t number)
    : buffers_(buffers),
      weights_(document["nodes"][number]["weights"]
                   ? document["nodes"][number]["weights"]
                   : document["meshes"][document["nodes"][number]["mesh"].Index()]["weights"]) {
  const JsonValue& skin = document["skins"][document["nodes"][number]["skin"].Index()];
  const std::vector<float> inverses =
      skin["inverseBindMatrices"] ? buffers.Floats(skin["inverseBindMatrices"], 16) : std::vector<float>();
  const Matrix4x4 to_node = places[number].Inverse();
  size_t at = 0;
  for (const JsonValue& joint : skin["joints"].items()) {
    Matrix4x4 matrix;
    if (at + 16 <= inverses.size()) std::copy_n(&inverses[at], 16, matrix.m.begin());
    at += 16;
    joints_.push_back(matrix * (joint.Index() < places.size() ? places[joint.Index()] : Matrix4x4()) * to_node);
  }
}

void GltfDeformation::Apply(const JsonValue& piece, std::vector<float>& points) const {
  size_t shape = 0;
  for (const JsonValue& target : piece["targets"].items()) {
    const double weight = weights_[shape++].NumberOr(0);
    if (weight == 0) continue;
    const std::vector<float> moves = buffers_.Floats(target["POSITION"], 3);
    for (size_t i = 0; i < std::min(moves.size(), points.size()); ++i)
      points[i] += static_cast<float>(weight * moves[i]);
  }
  const JsonValue& attributes = piece["attributes"];
  if (joints_.empty() || !attributes["JOINTS_0"]) return;
  const std::vector<float> numbers = buffers_.Floats(attributes["JOINTS_0"], 4);
  const std::vector<float> weights = buffers_.Floats(attributes["WEIGHTS_0"], 4);
  for (size_t vertex = 0; 3 * vertex + 3 <= points.size() && 4 * vertex + 4 <= std::min(numbers.size(), weights.size());
       ++vertex) {
    const Vec3 point{points[3 * vertex], points[3 * vertex + 1], points[3 * vertex + 2]};
    Vec3 moved;
    double whole = 0;
    for (size_t i = 4 * vertex; i < 4 * vertex + 4; ++i)
      if (weights[i] > 0 && numbers[i] >= 0 && numbers[i] < static_cast<float>(joints_.size())) {
        moved = moved + joints_[static_cast<size_t>(numbers[i])].TransformPoint(point) * weights[i];
        whole += weights[i];
      }
    if (whole <= 0) continue;
    moved = moved * (1 / whole);
    points[3 * vertex] = static_cast<float>(moved.x), points[3 * vertex + 1] = static_cast<float>(moved.y);
    points[3 * vertex + 2] = static_cast<float>(moved.z);
  }
}

}  // namespace kvn::kernel
