/*
 * Reads entries of the table of materials, and pictures stored within the file. Materials come in
 * three layouts, which ReadMaterial tells apart by the release and then by the version; the oldest
 * goes to ReadOldestMaterial, the others share the rest of the function. Fields are read strictly
 * in file order, so each Pass must match the bytes it skips. Results are pairs of a key and a
 * value: the index of a material, or the file name of a picture, under which Looks finds them
 * later.
 */
#include <cstring>

#include "base/files.h"
#include "base/lower_case.h"
#include "kernel/formats/rhino/table_entries.h"
#include "kernel/pictures/bitmap_head.h"

namespace kvn::kernel::rhino {
namespace {

Texture ReadTexture(Chunk& from) {
  Record record = ReadRecord(from);
  Version version;
  Chunk data = record.data.Next(version);
  Texture texture;
  data.Pass(16 + 4);
  texture.file = data.Text();
  texture.is_on = data.Flag();
  texture.use = data.Get<uint32_t>();
  data.Pass(3 * 4);
  // Zero means that the picture repeats in that direction; other numbers turn it off.
  texture.repeats_s = data.Whole() == 0, texture.repeats_t = data.Whole() == 0;
  data.Pass(4);
  // The matrix is stored by rows: the scale is on its diagonal, at 0 and 5, the offset in the last
  // column, at 3 and 7. Rotation and shear are not taken over.
  const auto matrix = data.List<double>(16);
  texture.scale = {matrix[0], matrix[5]}, texture.offset = {matrix[3], matrix[7]};
  return texture;
}

void ReadColors(Chunk& data, FileMaterial& material) {
  material.ambient = data.PlainColor(), material.diffuse = data.PlainColor();
  material.emissive = data.PlainColor(), material.specular = data.PlainColor();
}

void ReadOldestMaterial(Chunk& data, std::pair<int, FileMaterial>& entry) {
  FileMaterial& material = entry.second;
  ReadColors(data, material);
  material.shininess = data.Number(), material.transparency = data.Number();
  data.Pass(4 + 4 + 4 + 16);
  // The three pictures have no number for their use, it follows from their order. Each is followed
  // by 8 bytes, the second by 16.
  for (const uint32_t use : {1u, 2u, 86u}) {
    Texture texture;
    texture.file = data.Text(), texture.use = use;
    data.Pass(use == 2 ? 16 : 8);
    if (!texture.file.empty()) material.textures.push_back(texture);
  }
  entry.first = data.Whole();
  data.Pass(16);
  data.Text();
  material.name = data.Text();
}

}  // namespace

std::pair<int, FileMaterial> ReadMaterial(Record& record) {
  constexpr uint32_t kNewForm = 2348833910;  // of the library that wrote it
  std::pair<int, FileMaterial> entry;
  auto& [index, material] = entry;
  // Both conditions matter: a file of format 60 from an older library still has the layout with a
  // version in front and a plain index and name.
  const Release& release = record.data.release();
  const bool is_new = release.format >= 60 && release.library >= kNewForm;
  Version version;
  if (!is_new) {
    version = record.data.ReadVersion();
    if (version.major == 1) {
      ReadOldestMaterial(record.data, entry);
      return entry;
    }
  }
  Chunk data = record.data.Next(version);
  if (is_new) {
    EntryHead head = ReadHead(data);
    index = head.index, material.name = std::move(head.name);
  } else {
    data.Pass(16);
    index = data.Whole(), material.name = data.Text();
  }
  data.Pass(16);
  ReadColors(data, material);
  data.Pass(2 * 4 + 2 * sizeof(double));
  material.shininess = data.Number(), material.transparency = data.Number();
  Chunk textures = data.Next(version);
  for (size_t count = textures.Count(8); count > 0; --count) material.textures.push_back(ReadTexture(textures));

  // What physically based ones are made of.
  const Note* const physical = record.Find("5694E1AC-40E6-44F4-9CA9-3B6D0E8C4440"_id);
  if (!physical) return entry;
  Chunk list = physical->data, values = list.Next(version);
  const auto color = values.List<float>(4);
  // Written with a negation so that a red of NaN ends here too, as a negative one does. The values
  // read so far then stay as they are.
  if (!(color[0] >= 0)) return entry;
  material.diffuse = Color{color[0], color[1], color[2]};
  values.Pass(4 + 4 * sizeof(float) + 5 * sizeof(double));
  material.roughness = values.Number();
  values.Pass(7 * sizeof(double));
  // The file tells opacity here, the opposite of transparency: 0.25 becomes 0.75.
  material.transparency = 1 - values.Number();
  values.Pass(sizeof(double));
  const auto emission = values.List<float>(4);
  material.emissive = Color{emission[0], emission[1], emission[2]};
  return entry;
}

// Pictures within the file. Bitmaps come without the head that files have.
std::pair<std::string, std::string> ReadPicture(Record& record) {
  Chunk& data = record.data;
  std::string name, content;
  if (record.kind == "772E6FC1-B17B-4fc4-8F54-5FDA511D76D2"_id) {
    data.ReadVersion();
    name = data.Text();
    data.Pass(4);
    if (data.Whole() == 1) content = data.Unpacked();
    else content = data.Take(data.Count(1));
  } else if (record.kind == "203AFC17-BCC9-44fb-A07B-7F5C31BD5ED9"_id) {
    data.ReadVersion();
    name = data.Text();
    // The first field of this head is its own size, and is set to 40 whatever the file says. The
    // size of the pixels is at byte 20.
    std::string head(data.Take(40));
    const uint32_t size = 40;
    std::memcpy(head.data(), &size, sizeof size);
    std::string colors = data.Unpacked(), pixels;
    uint32_t picture_size;
    std::memcpy(&picture_size, head.data() + 20, sizeof picture_size);
    // The first block may hold the palette together with the pixels. If it is smaller than the
    // pixels alone, they follow in a second block.
    if (colors.size() < picture_size) pixels = data.Unpacked();
    const size_t all = head.size() + colors.size() + pixels.size();
    // The second number is where the pixels start, counted from the 40 bytes: with 1024 bytes of
    // palette and 10000 of pixels, all is 11064 and they start at 1064.
    content = HeadOfBitmap(all, all - picture_size) + head + colors + pixels;
  }
  const PathParts path = SplitPath(name);
  return {Lower(path.name + path.extension), std::move(content)};
}

}  // namespace kvn::kernel::rhino
