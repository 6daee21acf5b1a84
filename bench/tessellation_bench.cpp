// Meshes: reading them against copying them, and taking them over from the mesher against meshing.
#include <benchmark/benchmark.h>
#include <kvnlibs/kvnlibs.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>
#include <vector>

#include "frame/handles.h"
#include "frame/records.h"
#include "kernel/tessellation/flat_mesh.h"
#include "kernel/tessellation/mesher.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/shape.h"

using namespace kvn;
using namespace kvn::kernel;

namespace {

// Many small faces and some with many triangles.
TopoDS_Shape Parts(int count) {
  // For each count one torus and 50 boxes. Parts(20) has 20 curved faces with many triangles and
  // 20 * 50 * 6 = 6000 flat ones with few.
  TopoDS_Compound parts;
  BRep_Builder builder;
  builder.MakeCompound(parts);
  for (int i = 0; i < count; ++i) {
    // A torus is 24 across and the next one starts 30 further, so they stay apart; the boxes stand
    // higher, at 50.
    builder.Add(parts, BRepPrimAPI_MakeTorus(gp_Ax2(gp_Pnt(30 * i, 0, 0), gp_Dir(0, 0, 1)), 10, 2).Shape());
    for (int k = 0; k < 50; ++k) builder.Add(parts, BRepPrimAPI_MakeBox(gp_Pnt(30 * i, 20 * k, 50), 5, 5, 5).Shape());
  }
  return parts;
}

// The same limits as in BM_MeshOnly, where the angle is in radians. They have to change together,
// or the two times no longer compare.
MeshParameters Fine() {
  MeshParameters parameters;
  parameters.chord_height = 0.002;
  parameters.angle_tolerance = 10;
  return parameters;
}

// Meshed at the first call and kept until the program ends, so that several benchmarks can share
// it by reference.
const Tessellation3D& SomeMesh() {
  static const Ref<Tessellation3D> mesh = MeshOf(*FromShape(Parts(20)), Fine());
  return *mesh;
}

size_t TrianglesOf(const Tessellation3D& mesh) {
  size_t count = 0;
  for (const TessellationFace& face : mesh.faces) count += CountsOf(TriangleGroups::Of(mesh, face))->triangles;
  return count;
}

// Open CASCADE's mesher by itself. What BM_MeshAndTakeOver takes beyond this, on the same shape,
// is the cost of taking the mesh over.
void BM_MeshOnly(benchmark::State& state) {
  const TopoDS_Shape shape = Parts(20);
  IMeshTools_Parameters parameters;
  parameters.Deflection = 0.002;
  parameters.Angle = 10 * M_PI / 180;
  for (auto _ : state) {
    BRepMesh_IncrementalMesh(shape, parameters);
    state.PauseTiming();
    // The mesher stores its triangles in the shape and would find them there the next time. They
    // are removed with the clock stopped, so that each iteration meshes anew.
    BRepTools::Clean(shape);
    state.ResumeTiming();
  }
}
BENCHMARK(BM_MeshOnly)->Unit(benchmark::kMillisecond);

// A sheet with as many round holes, n to 4 n: the time grows alike.
void BM_MeshHoles(benchmark::State& state) {
  // The arguments are squares, so that the rows come out whole: 2025 gives 45 rows of 45 holes.
  const int rows = static_cast<int>(std::sqrt(state.range(0)));
  // For 45 rows the sheet is 138 wide and the last centre is at 135. With a radius of 1, holes are
  // 1 apart and stay 2 clear of the border.
  const double size = 3. * rows + 3;
  BRepBuilderAPI_MakeFace sheet(gp_Pln(), 0, size, 0, size);
  for (int i = 0; i < rows * rows; ++i) {
    const gp_Pnt middle(3 + i % rows * 3, 3 + i / rows * 3, 0);
    // The circle turns about -Z, against the outer border: that is what makes the wire a hole and
    // not another outline.
    sheet.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(middle, -gp::DZ()), 1))));
  }
  const auto body = FromShape(sheet.Face());
  for (auto _ : state) benchmark::DoNotOptimize(MeshOf(*body));
  state.SetItemsProcessed(state.iterations() * rows * rows);
}
BENCHMARK(BM_MeshHoles)->ArgName("holes")->Arg(2025)->Arg(4096)->Arg(8100)->Arg(32400)->Unit(benchmark::kMillisecond);

// The counter is taken from SomeMesh, which has the same shape and limits, after the loop and so
// outside of the time.
void BM_MeshAndTakeOver(benchmark::State& state) {
  const auto body = FromShape(Parts(20));
  for (auto _ : state) benchmark::DoNotOptimize(MeshOf(*body, Fine()));
  state.counters["triangles"] = static_cast<double>(TrianglesOf(SomeMesh()));
}
BENCHMARK(BM_MeshAndTakeOver)->Unit(benchmark::kMillisecond);

// The same arrays as the interface hands out, filled by copying alone.
void BM_CopyMesh(benchmark::State& state) {
  const Tessellation3D& mesh = SomeMesh();
  for (auto _ : state) {
    const std::vector<double> points(mesh.coordinates.begin(), mesh.coordinates.end());
    const std::vector<double> normals(mesh.normals.begin(), mesh.normals.end());
    // auto drops the reference, so both are copies, as the two above are.
    const auto words = mesh.triangulated_indexes, wires = mesh.wire_indexes;
    // Two entries for each face: the sizes of its triangles, then those of its wires.
    std::vector<std::vector<uint32_t>> faces;
    for (const TessellationFace& face : mesh.faces) {
      faces.emplace_back(face.triangulated_sizes);
      faces.emplace_back(face.wire_sizes.begin(), face.wire_sizes.end());
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_CopyMesh)->Unit(benchmark::kMicrosecond);

void BM_GetMesh(benchmark::State& state) {
  // The interface is initialised before the first call and terminated after the last one; the mesh
  // itself is the kernel's, wrapped in a handle.
  KVNDllInitialize(24, 0);
  const KVNEntityHandle mesh = HandleOf(&SomeMesh());
  auto data = Prepared<KVNTess3DData>();
  auto points = Prepared<KVNTessBaseData>();
  for (auto _ : state) {
    // Both return 0 on success, so any other status of either ends up as an error.
    if (KVNTess3DGet(mesh, &data) || KVNTessBaseGet(mesh, &points)) state.SkipWithError("not read");
    // The calls without a handle go to the same structures and are part of the measured time.
    KVNTess3DGet(nullptr, &data);
    KVNTessBaseGet(nullptr, &points);
  }
  KVNDllTerminate();
}
BENCHMARK(BM_GetMesh)->Unit(benchmark::kMicrosecond);

void BM_WalkTriangles(benchmark::State& state) {
  const Tessellation3D& mesh = SomeMesh();
  for (auto _ : state) {
    Vec3 sum;
    for (const TessellationFace& face : mesh.faces)
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        // The corners are added up so that each point is really read; the sum is handed to
        // DoNotOptimize, or the walk could be dropped as unused.
        for (const Corner& corner : triangle.corners) sum += mesh.Point(corner.point);
      });
    benchmark::DoNotOptimize(sum);
  }
  state.SetItemsProcessed(state.iterations() * TrianglesOf(mesh));
}
BENCHMARK(BM_WalkTriangles)->Unit(benchmark::kMicrosecond);

void BM_Flatten(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Flatten(SomeMesh()));
  // Counted in triangles, like BM_WalkTriangles, so that both rates can be compared.
  state.SetItemsProcessed(state.iterations() * TrianglesOf(SomeMesh()));
}
BENCHMARK(BM_Flatten)->Unit(benchmark::kMicrosecond);

}  // namespace
