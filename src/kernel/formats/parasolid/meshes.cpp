#include "kernel/formats/parasolid/meshes.h"

#include <BRep_Builder.hxx>
#include <Poly_Triangulation.hxx>
#include <cmath>

#include "kernel/bodies/unreadable.h"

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
  const int count = static_cast<int>(places.size() / 3), triangles = static_cast<int>(indexes.size() / 3);
  if (triangles == 0) throw Unreadable{"mesh without triangles"};
  const Handle(Poly_Triangulation) triangulation = new Poly_Triangulation(count, triangles, false);
  for (int i = 0; i < count; ++i) {
    const gp_XYZ at(places[3 * i], places[3 * i + 1], places[3 * i + 2]);
    if (!std::isfinite(at.Modulus())) throw Unreadable{"mesh with points missing"};
    triangulation->SetNode(i + 1, at * metre);
  }
  for (int i = 0; i < triangles; ++i) {
    int nodes[3];
    for (int k = 0; k < 3; ++k) {
      const double index = indexes[3 * i + k];
      if (!(index >= 0 && index < count)) throw Unreadable{"triangle without point"};
      nodes[k] = static_cast<int>(index) + 1;
    }
    if (is_reversed) std::swap(nodes[1], nodes[2]);
    triangulation->SetTriangle(i + 1, Poly_Triangle(nodes[0], nodes[1], nodes[2]));
  }
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, triangulation);
  return face;
}

}  // namespace kvn::kernel::parasolid
