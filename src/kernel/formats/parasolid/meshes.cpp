/*
 * Turns a mesh node into a face of triangles. Coordinates and corner indexes are joined from their
 * pieces by ValuesOf, then checked, scaled and handed to MakeMeshFace. What is incomplete or out
 * of range throws Unreadable, so no partial face comes out.
 */
#include "kernel/formats/parasolid/meshes.h"

#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::parasolid {
namespace {

// Long arrays are kept in pieces of the same length.
std::vector<double> ValuesOf(const Node& comb, double count) {
  std::vector<double> values;
  const size_t pieces = comb.Count("teeth");
  for (size_t i = 0; i < pieces && values.size() < count; ++i) {
    const Node piece = comb.To("teeth", i);
    const size_t length = piece.Count("values");
    for (size_t k = 0; k < length && values.size() < count; ++k) values.push_back(piece.Number("values", k));
  }
  // A count that is NaN compares as false, so the loops take nothing and the empty list throws
  // here as well.
  if (values.empty() || values.size() != count) throw Unreadable{"mesh with pieces missing"};
  return values;
}

}  // namespace

bool IsMesh(const Node& surface) { return surface.type() == NodeType::Mesh; }

TopoDS_Face MeshFace(const Node& mesh, double metre, bool is_reversed) {
  const Node data = mesh.To("psm_imesh");
  if (!data) throw Unreadable{"mesh in another file"};
  if (mesh.To("transform")) throw Unreadable{"mesh that is moved"};
  const Node points = data.To("position_pool"), corners = data.To("position_indices");
  const std::vector<double> places = ValuesOf(points, 3. * points.Whole("n_vectors"));
  const std::vector<double> indexes = ValuesOf(corners, corners.Whole("n_integers"));
  std::vector<gp_Pnt> nodes;
  for (size_t i = 0; i + 2 < places.size(); i += 3) {
    const gp_XYZ at(places[i], places[i + 1], places[i + 2]);
    // One coordinate that is NaN or infinite makes the modulus so too, which spares testing the
    // three apart.
    if (!std::isfinite(at.Modulus())) throw Unreadable{"mesh with points missing"};
    nodes.emplace_back(at * metre);
  }
  const auto node = [&](size_t i) {
    // Put as a negation so that NaN fails as well; it must not reach the cast to int.
    if (!(indexes[i] >= 0 && indexes[i] < static_cast<double>(nodes.size())))
      throw Unreadable{"triangle without point"};
    return static_cast<int>(indexes[i]) + 1;
  };
  std::vector<Poly_Triangle> triangles;
  // Swapping the last two corners turns a triangle over: indexes 0, 1, 2 become nodes 1, 2, 3, or
  // 1, 3, 2 when reversed, as Poly_Triangle counts from 1.
  for (size_t i = 0; i + 2 < indexes.size(); i += 3)
    triangles.emplace_back(node(i), node(is_reversed ? i + 2 : i + 1), node(is_reversed ? i + 1 : i + 2));
  return MakeMeshFace(nodes, triangles);
}

}  // namespace kvn::kernel::parasolid
