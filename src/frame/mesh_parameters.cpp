#include "frame/mesh_parameters.h"

namespace kvn {

kernel::MeshParameters FromHost(const KVNRWParamsTessellationData& options) {
  const auto take = [](double given, double& parameter) {
    if (given > 0) parameter = given;
  };
  const uint32_t level = options.m_eTessellationLevelOfDetail;
  auto parameters = kernel::MeshParameters::OfLevel(level);
  if (level == kKVNTessellationByRatioAndAngle) {
    take(options.m_dChordHeightRatio, parameters.chord_height_ratio);
    take(options.m_dAngleToleranceDeg, parameters.angle_tolerance);
  }
  if (level == kKVNTessellationByTriangleAngleAndHeight ||
      (level == kKVNTessellationByRatioAndAngle && options.m_bUseHeightInsteadOfRatio)) {
    take(options.m_dMaxChordHeight, parameters.chord_height);
  }
  const bool accurate = options.m_bAccurateTessellation || options.m_bAccurateTessellationWithGrid;
  parameters.compute_normals = !(accurate && options.m_bDoNotComputeNormalsInAccurateTessellation);
  parameters.keep_uv = options.m_bKeepUVPoints;
  if (options.m_bAccurateTessellationWithGrid) {
    take(options.m_dAccurateTessellationWithGridMaximumStitchLength, parameters.max_edge_length);
  }
  take(options.m_dMaximalTriangleEdgeLength, parameters.max_edge_length);
  return parameters;
}

}  // namespace kvn
