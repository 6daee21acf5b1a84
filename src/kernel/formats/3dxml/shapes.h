// Meshes of a 3DXML file. A bag of representations is a body; each of them has its own points.
#pragma once

#include "kernel/formats/3dxml/materials.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel {

class Shapes3dxml {
 public:
  explicit Shapes3dxml(Materials3dxml& materials) : materials_(materials) {}

  // What stands within the element that has just started. The file is the one that the text is from.
  SceneBody Read(XmlReader& xml, const std::string& file);

  size_t lost_triangles() const { return lost_; }  // that name points which aren't there

 private:
  struct Surface {
    std::optional<Color> color;
    float alpha = 1;
    uint32_t material = kNoIndex;
  };
  struct Face {
    std::vector<uint32_t> triangles;
    Surface surface;
  };
  struct Line {
    std::vector<double> points;
    std::optional<Color> color;
  };
  // What is read of a representation until all of it is there.
  struct Shape {
    std::vector<Face> faces;
    double accuracy = 0;  // of these faces: only the finest ones of several are kept
    std::vector<Line> lines;
    std::vector<double> points, normals, texture_points;
    size_t texture_dimension = 0;
    Surface surface;
  };

  void ReadShape(XmlReader& xml, const std::string& file, std::string_view end, SceneItem& body);
  void ReadFaces(XmlReader& xml, const std::string& file, double accuracy, Shape& shape);
  static void ReadEdges(XmlReader& xml, Shape& shape);
  void ReadSurface(XmlReader& xml, const std::string& file, Surface& surface);
  void AddTo(SceneItem& body, Shape shape);
  SceneMesh MeshOf(const Face& face, const Shape& shape);
  uint32_t MaterialOf(const Face& face, const Shape& shape);

  struct Place {
    uint32_t run = 0, index = 0;
  };
  Materials3dxml& materials_;
  std::vector<Place> places_;  // of the points in the mesh that is made in this run
  uint32_t run_ = 0;
  size_t lost_ = 0;
};

}  // namespace kvn::kernel
