#include "kernel/formats/gltf/deformation.h"

#include <algorithm>

namespace kvn::kernel {

const JsonValue& GltfDeformations::WeightsOf(uint32_t node) const {
  const JsonValue& source = document_["nodes"][node];
  return source["weights"] ? source["weights"] : document_["meshes"][source["mesh"].Index()]["weights"];
}

const std::vector<Matrix4x4>& GltfDeformations::JointsOf(uint32_t node) {
  const uint32_t number = document_["nodes"][node]["skin"].Index();
  const auto [known, is_new] = joints_.try_emplace(number);
  if (!is_new) return known->second;
  const JsonValue& skin = document_["skins"][number];
  const std::vector<float> inverses =
      skin["inverseBindMatrices"] ? buffers_.Floats(skin["inverseBindMatrices"], 16) : std::vector<float>();
  size_t at = 0;
  for (const JsonValue& joint : skin["joints"].items()) {
    Matrix4x4 matrix;
    if (at + 16 <= inverses.size()) std::copy_n(&inverses[at], 16, matrix.m.begin());
    at += 16;
    known->second.push_back(joint.Index() < places_.size() ? matrix * places_[joint.Index()] : matrix);
  }
  return known->second;
}

bool GltfDeformations::Has(uint32_t node) { return WeightsOf(node) || !JointsOf(node).empty(); }

void GltfDeformations::Apply(uint32_t node, const JsonValue& piece, const Attributes& attributes,
                             std::vector<float>& points) {
  const JsonValue& shares = WeightsOf(node);
  size_t shape = 0;
  for (const JsonValue& target : piece["targets"].items()) {
    const double weight = shares[shape++].NumberOr(0);
    if (weight == 0) continue;
    const std::vector<float> moves = buffers_.Floats(target["POSITION"], 3);
    for (size_t i = 0; i < std::min(moves.size(), points.size()); ++i)
      points[i] += static_cast<float>(weight * moves[i]);
  }
  const std::vector<Matrix4x4>& joints = JointsOf(node);
  if (joints.empty() || !piece["attributes"]["JOINTS_0"]) return;
  const Matrix4x4 to_node = places_[node].Inverse();
  const std::vector<float> numbers = attributes("JOINTS_0", 4);
  const std::vector<float> weights = attributes("WEIGHTS_0", 4);
  for (size_t vertex = 0; 3 * vertex + 3 <= points.size() && 4 * vertex + 4 <= std::min(numbers.size(), weights.size());
       ++vertex) {
    const Vec3 point{points[3 * vertex], points[3 * vertex + 1], points[3 * vertex + 2]};
    Vec3 moved;
    double whole = 0;
    for (size_t i = 4 * vertex; i < 4 * vertex + 4; ++i)
      if (weights[i] > 0 && numbers[i] >= 0 && numbers[i] < static_cast<float>(joints.size())) {
        moved = moved + joints[static_cast<size_t>(numbers[i])].TransformPoint(point) * weights[i];
        whole += weights[i];
      }
    if (whole <= 0) continue;
    moved = to_node.TransformPoint(moved * (1 / whole));
    points[3 * vertex] = static_cast<float>(moved.x), points[3 * vertex + 1] = static_cast<float>(moved.y);
    points[3 * vertex + 2] = static_cast<float>(moved.z);
  }
}

}  // namespace kvn::kernel
