// Shapes of IFC representation items: exact solids where the file describes how they are made, meshes where it lists
// faces.
#pragma once

#include <BOPAlgo_Operation.hxx>
#include <TopoDS_Shape.hxx>
#include <unordered_map>

#include "kernel/formats/ifc/file.h"
#include "kernel/formats/ifc/profile.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

struct IfcPiece {
  uint32_t item = 0;   // what a style may be given to
  TopoDS_Shape exact;  // null for a mesh
  SceneMesh mesh;
};

// Throws Standard_Failure when Open CASCADE can't do it.
TopoDS_Shape Combined(const TopoDS_Shape& first, const TopoDS_Shape& second, BOPAlgo_Operation operation);

class IfcShapes {
 public:
  IfcShapes(const IfcFile& file, double angle_unit)
      : file_(file), profiles_(file, angle_unit), angle_unit_(angle_unit) {}

  // What a representation item shows. Kinds that aren't known, and what can't be made, give nothing.
  std::vector<IfcPiece> PiecesOf(uint32_t item, const Matrix4x4& placement = {}) const {
    return PiecesOf(item, placement, 0);
  }

 private:
  using Pieces = std::vector<IfcPiece>;
  Pieces PiecesOf(uint32_t item, const Matrix4x4& placement, int depth) const;
  TopoDS_Shape SolidOf(const IfcEntity& item, int depth) const;
  TopoDS_Shape Combination(const IfcEntity& item, int depth) const;
  TopoDS_Shape HalfSpace(const IfcEntity& item, Vec3 center, double size) const;
  TopoDS_Shape SweptDisk(const IfcEntity& item) const;

  SceneMesh MeshOf(const IfcEntity& item) const;
  void AddFaces(const IfcValue& shell, SceneMesh& mesh) const;
  SceneMesh IndexedMesh(const IfcEntity& item) const;

  const IfcFile& file_;
  const IfcProfiles profiles_;
  const double angle_unit_;
};

}  // namespace kvn::kernel
