// The tables of a 3dm file: what its entities refer to, and the entities themselves, still unread.
#pragma once

#include <map>

#include "kernel/formats/rhino/chunk.h"
#include "kernel/formats/shared/filled_area.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/source.h"
#include "kernel/graphics/light.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::rhino {

struct Texture {
  std::string file;
  uint32_t use = 0;  // of the pictures that a surface may have
  bool is_on = true, repeats_s = true, repeats_t = true;
  Vec2 scale{1, 1}, offset;
};

struct FileMaterial {
  std::string name;
  std::optional<Color> ambient, diffuse, emissive, specular;
  double shininess = 0, transparency = 0;
  std::optional<double> roughness;  // of physically based ones
  std::vector<Texture> textures;
};

struct FileLayer {
  std::string name;  // with those of its parents, once all are read
  Id id, parent;
  Color color;
  int material = -1;
  bool is_visible = true;
};

// Where a record has a property from.
enum Origin : uint8_t { FromLayer, FromObject, FromMaterial, FromParent };

struct Attributes {
  Id id;
  std::string name;
  int layer = 0, material = -1;
  Color color;
  uint8_t color_source = FromLayer, material_source = FromLayer;
  bool is_hidden = false;
  bool is_in_definition = false;  // shown where that is used only
  bool is_on_paper = false;
  std::vector<int> groups;
  std::vector<std::pair<std::string, std::string>> texts;
};

// How annotations look.
struct TextStyle {
  Id id;
  int index = -1;
  double height = 1, arrow = 1, scale = 1;
};

struct Object {
  Attributes attributes;
  Record record;
};

// A part of the model that is shown at several places, or another file.
struct Definition {
  Id id;
  std::string name, description;
  std::vector<Id> members;
  std::string file;  // where it stands in one of its own
};

struct File {
  explicit File(const Source& source);

  Release release;
  double unit = 0;  // in millimetres; 0 where the file has none
  double tolerance = 0;
  std::map<int, FileLayer> layers;  // by the numbers that others know them by
  std::map<int, FileMaterial> materials;
  std::map<int, std::string> groups;
  std::map<int, std::vector<LineFamily>> hatch_patterns;  // without lines for solid ones
  std::map<std::string, std::string> pictures;            // files within this one, by their names
  std::vector<Definition> definitions;
  std::vector<Object> objects;
  std::vector<Ref<AmbientLight>> lights;
  std::vector<Ref<View>> views;
  std::vector<TextStyle> text_styles;
  std::vector<std::pair<std::string, std::string>> texts;  // of the whole
  std::map<std::string, int> left_out;                     // what the model has no place for
  Losses losses;                                           // entries that can't be read
};

}  // namespace kvn::kernel::rhino
