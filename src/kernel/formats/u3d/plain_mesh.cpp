/*
 * Turns the bytes of one mesh block into a Resource: materials first, then the counts, the
 * positions, normals and channel values, and last the faces that point at them. The order is that
 * of the file, and the checks need it too: ReadFaces compares the corners it takes with the sizes
 * of arrays that are already filled. Integer lists go through ReadPackedIntegers, which picks the
 * packing by a head byte. Work is charged with Spend before lists are expanded, because a few
 * bytes can stand for a long list.
 */
#include "kernel/formats/u3d/plain_mesh.h"

#include <cmath>
#include <numbers>

namespace kvn::kernel::u3d {
namespace {

// Lowest byte first, so the bytes 34 12 give 0x1234. Callers ask for at most four, as more would
// shift past the 32 bits.
uint32_t ReadUint(BlockReader& in, uint32_t bytes) {
  uint32_t value = 0;
  for (uint32_t i = 0; i < bytes; ++i) value |= uint32_t{in.U8()} << 8 * i;
  return value;
}

uint32_t HalfByte(uint32_t byte, size_t i) { return i % 2 ? byte >> 4 : byte & 15; }

// Runs of values that are stored alike, most of them as their distance from an offset.
void ReadRuns(BlockReader& in, uint64_t count, std::vector<uint32_t>& values) {
  uint32_t offset = 0;
  while (values.size() < count) {
    const uint8_t head = in.U8();
    uint32_t size = (head & 15) + 1;
    // The long form goes on where the short one ends at 16: head 0x93 followed by 5 makes 17 + 3 *
    // 256 + 5 = 790 values of way 1.
    if (head & 0x80) size = 17 + (head & 15) * 256 + in.U8();
    const uint32_t way = head >> 4 & 7;
    // Here the size counts the bytes of the new offset, and no value is added.
    if (way == 7) {
      offset = ReadUint(in, std::min(size, 4u));
      continue;
    }
    uint32_t byte = 0;
    for (uint32_t i = 0; i < size; ++i) {
      if (way == 1 && i % 2 == 0) byte = in.U8();
      values.push_back(way == 0   ? in.U32()
                       : way == 1 ? offset + HalfByte(byte, i)
                       : way == 2 ? offset + in.U8()
                       : way == 3 ? offset + in.U16()
                       : way == 4 ? in.U16()
                       : way == 5 ? offset
                                  : in.U8());
    }
  }
}

// Every value says how it follows from those before it.
class History {
 public:
  History(BlockReader& in, uint64_t count, std::vector<uint32_t>& values) : in_(in), count_(count), values_(values) {}

  void Read() {
    while (values_.size() < count_) {
      const uint8_t head = in_.U8();
      ReadStep(head & 15, head >> 4);
    }
  }

 private:
  // Counts from the newest value, which is 0. Places before the start act as if 0, 1, 2 and so on
  // stood there: with one value in the list, Back(3) is 2.
  uint32_t Back(uint32_t places) const {
    const auto size = static_cast<uint32_t>(values_.size());
    return places < size ? values_[size - 1 - places] : places - size;
  }
  uint32_t ThirdBack() const { return values_.size() < 3 ? 0 : Back(2); }
  uint32_t Step(uint32_t places) const { return places < steps_.size() ? steps_[steps_.size() - 1 - places] : 0; }

  void Add(uint32_t value) {
    // A repeated value leaves no step, so a run of equal values doesn't push the useful steps out
    // of the 16 that way 6 can reach.
    if (!values_.empty() && value != values_.back()) steps_.push_back(value - values_.back());
    values_.push_back(value);
  }
  void Repeat(uint32_t times) {
    // Charged here because three bytes of input can ask for up to 65572 values.
    in_.Spend(times);
    for (uint32_t last = Back(0); times > 0; --times) Add(last);
  }

  void ReadStep(uint32_t way, uint32_t a) {
    const uint32_t last = Back(0), third = ThirdBack();
    switch (way) {
      case 0:
        return Add(Back(a));
      case 1:
        // Odd a goes up and even a goes down, by 1 to 8: a = 5 gives last + 3, a = 4 gives last -
        // 3.
        return Add(a & 1 ? last + (a >> 1) + 1 : last - (a >> 1) - 1);
      case 3:
        return Add(third + a + 1);
      case 4:
        return Add(third - a - 1);
      case 5:
        return Add(Back(a + 16));
      case 6:
        return Add(last + Step(a));
      case 7:
        return Add(third + a + 17);
      case 8:
        return Add(third - a - 17);
      case 9:
        return Add(last + (a + 16 * in_.U8()) + 3);
      case 10:
        return Add(last - (a + 16 * in_.U8()) - 3);
      case 11:
        return Add(a + 16 * in_.U8());
      case 12:
        return Add(a + 16 * in_.U16());
      case 13:
        // The second look back already sees the first value: after 5, 9, an a of 5 adds 5 and then
        // 9.
        return Add(Back(a >> 2)), Add(Back(a & 3));
      case 14:
        return Repeat(a + 3);
      case 15:
        return ReadSpecial(a);
      default:
        throw Unreadable{"an unknown way of packing"};
    }
  }

  void ReadSpecial(uint32_t a) {
    constexpr uint32_t kCommon[] = {0, 1, 2, 3, 4, 0xFF, 0xFF00, 0xFF0000, 0xFF000000, 0xFFFFFF, 0xFFFFFFFF};
    if (a < std::size(kCommon)) return Add(kCommon[a]);
    if (a == 11 || a == 12) return Add(ReadUint(in_, a - 8));
    if (a == 13) return Repeat(37 + in_.U16());
    throw Unreadable{"an unknown way of packing"};
  }

  BlockReader& in_;
  const uint64_t count_;
  std::vector<uint32_t>& values_;
  std::vector<uint32_t> steps_;  // between neighbours that differ
};

// Values of several parts, all first parts before the second ones.
template <size_t N>
void ReadFloats(BlockReader& in, uint32_t count, std::vector<std::array<float, N>>& values) {
  const uint8_t way = in.U8();
  in.Spend(uint64_t{count} * 16);
  if (way == 0) in.Need(count, N * sizeof(float));
  if (way == 3) {  // directions by two angles
    const double step = 2 * std::numbers::pi / in.U32();
    // All alphas come first, then as many thetas, hence angles[count + i]. Theta is measured from
    // the z axis and alpha around it: with 360 units to the circle, 90 and 90 give (0, 1, 0).
    const std::vector<uint32_t> angles = ReadPackedIntegers(in, uint64_t{count} * 2);
    values.resize(count);
    for (uint32_t i = 0; i < count; ++i) {
      const double alpha = angles[i] * step, theta = angles[count + i] * step;
      const double parts[] = {std::sin(theta) * std::cos(alpha), std::sin(theta) * std::sin(alpha), std::cos(theta)};
      for (size_t part = 0; part < 3; ++part) values[i][part] = static_cast<float>(parts[part]);
    }
    return;
  }
  if (way != 0 && way != 2) throw Unreadable{"an unknown way of packing"};
  for (size_t part = 0; part < N; ++part) {
    if (way == 0) {
      values.resize(count);
      for (uint32_t i = 0; i < count; ++i) values[i][part] = in.Float();
      continue;
    }
    const float min = in.Float(), max = in.Float();
    std::vector<uint32_t> steps;
    double step = 0;
    // A part that is the same everywhere has neither a step count nor a list in the file, so
    // reading them would eat into the next part. Otherwise, from 0 to 10 in 1000 steps, the
    // integer 250 gives 2.5.
    if (min != max) {
      step = (double{max} - min) / in.U32();
      steps = ReadPackedIntegers(in, count);
    }
    values.resize(count);
    for (uint32_t i = 0; i < count; ++i)
      values[i][part] = static_cast<float>(min + (steps.empty() ? 0 : steps[i] * step));
  }
}

struct Material {
  uint32_t shading = 0;
  Shading has;
};

std::vector<Material> ReadMaterials(BlockReader& in) {
  const uint8_t flags = in.U8();
  constexpr uint8_t kVersion = 15, kHasSubChunks = 16;
  if (flags & (kVersion | kHasSubChunks)) throw Unreadable{"an unknown version"};
  constexpr uint32_t kCountSizes[] = {0, 1, 2, 4};
  const uint32_t count_size = kCountSizes[flags >> 6];
  const uint32_t count = count_size == 0 ? 1 : ReadUint(in, count_size);
  in.Need(count, 3);
  std::vector<Material> materials(count);
  for (Material& material : materials) {
    const uint8_t head = in.U8();
    // Inside braces the parts are worked out from left to right, so the layer count is read before
    // the shading, as it is stored.
    material.has = {(head & 64) != 0, (head & 128) != 0, ReadUint(in, (head >> 4 & 3) + 1)};
    material.shading = ReadUint(in, (head >> 2 & 3) + 1);
    if (material.has.layers > 8) throw Unreadable{"too many texture layers"};
    // A quarter byte for each layer after the first, rounded up: 6 layers skip 2 bytes.
    if (material.has.layers > 1) in.Skip((material.has.layers - 1 + 3) / 4);
  }
  return materials;
}

void ReadFaces(BlockReader& in, uint32_t count, const std::vector<Material>& materials, Resource& mesh) {
  const auto corners_of = [&](const std::vector<uint32_t>& indexes, size_t face, size_t limit) {
    const Corners corners{indexes[3 * face], indexes[3 * face + 1], indexes[3 * face + 2]};
    for (const uint32_t corner : corners)
      if (corner >= limit) throw Unreadable{"a point that is missing"};
    return corners;
  };
  std::vector<uint32_t> material_of(count);
  if (materials.size() > 1) material_of = ReadPackedIntegers(in, count);
  for (const uint32_t material : material_of) {
    if (material >= materials.size()) throw Unreadable{"a material that is missing"};
    mesh.shading_of.push_back(materials[material].shading);
  }
  const std::vector<uint32_t> positions = ReadPackedIntegers(in, uint64_t{count} * 3);
  for (uint32_t i = 0; i < count; ++i) mesh.positions_of.push_back(corners_of(positions, i, mesh.positions.size()));
  mesh.normals_of.resize(count);
  if (mesh.has_normals) {
    const std::vector<uint32_t> normals = ReadPackedIntegers(in, uint64_t{count} * 3);
    for (uint32_t i = 0; i < count; ++i) mesh.normals_of[i] = corners_of(normals, i, mesh.normals.size());
  }
  for (uint32_t channel = 0; channel < mesh.channels.size(); ++channel) {
    mesh.channels[channel].resize(count);
    const auto has = [&](uint32_t face) { return mesh.Has(mesh.shading_of[face], channel); };
    // Colours stand for the faces that have them, texture points for all.
    uint32_t stored = 0;
    for (uint32_t i = 0; i < count; ++i) stored += channel >= Resource::kTexture || has(i);
    if (stored == 0) continue;
    const std::vector<uint32_t> values = ReadPackedIntegers(in, uint64_t{stored} * 3);
    // When faces 0 and 2 of three have a colour, 6 integers are stored and face 2 takes the second
    // three. For texture points all 9 are stored, and face 2 takes the last three.
    for (uint32_t i = 0, next = 0; i < count; ++i) {
      if (has(i)) mesh.channels[channel][i] = corners_of(values, next, mesh.ValuesOf(channel).size());
      next += channel >= Resource::kTexture || has(i);
    }
  }
}

}  // namespace

std::vector<uint32_t> ReadPackedIntegers(BlockReader& in, uint64_t count) {
  constexpr uint32_t kWorkPerInteger = 8;
  // Ways 0 and 1 fill a list of whatever length from at most five bytes, so the charge has to come
  // before the memory.
  in.Spend(count * kWorkPerInteger);
  const uint8_t head = in.U8();
  const uint32_t way = head & 63;
  if (way < 2) return std::vector<uint32_t>(count, way == 0 ? 0 : in.U32());
  const uint32_t size = ReadUint(in, (head >> 6) + 1);
  const size_t end = in.position() + size;
  in.Need(size, 1);
  std::vector<uint32_t> values;
  if (way == 7) {
    ReadRuns(in, count, values);
  } else if (way == 10) {
    History(in, count, values).Read();
  } else {
    if (way > 6) throw Unreadable{"an unknown way of packing"};
    uint32_t byte = 0;
    for (uint64_t i = 0; i < count; ++i) {
      if (way == 2 && i % 2 == 0) byte = in.U8();
      values.push_back(way == 2 ? HalfByte(byte, i) : ReadUint(in, way - 2));
    }
  }
  if (in.position() > end) throw Unreadable{"a list ends too early"};
  // The stored size decides where the next list starts, however many bytes this way has used.
  in.Skip(end - in.position());
  // Runs and repeats may overshoot the count; the surplus is dropped here.
  values.resize(count);
  return values;
}

Resource ReadPlainMesh(BlockReader& in) {
  Resource mesh;
  const std::vector<Material> materials = ReadMaterials(in);
  for (const Material& material : materials) {
    // The number becomes an index, so this bounds the table at 65536 entries. Numbers that no
    // material uses keep a default entry, and a later material with the same number replaces the
    // earlier one.
    if (material.shading > 0xffff) throw Unreadable{"a shading that is missing"};
    if (mesh.shadings.size() <= material.shading) mesh.shadings.resize(material.shading + 1);
    mesh.shadings[material.shading] = material.has;
  }
  mesh.channels.resize(CountChannels(mesh.shadings));

  const uint8_t head = in.U8();
  uint32_t counts[6] = {};  // faces, positions, normals, diffuse, specular, texture points
  // The low six bits say which counts are there, the top two how wide they are: head 0x43 has
  // faces and positions in two bytes each. A count that is absent stays 0.
  for (int i = 0; i < 6; ++i)
    if (head >> i & 1) counts[i] = ReadUint(in, (head >> 6) + 1);
  ReadFloats(in, counts[1], mesh.positions);
  mesh.has_normals = counts[2] > 0;
  if (mesh.has_normals) ReadFloats(in, counts[2], mesh.normals);
  for (int i = 0; i < 3; ++i)
    if (counts[3 + i] > 0) ReadFloats(in, counts[3 + i], mesh.values[i]);
  in.Spend(uint64_t{counts[0]} * kWorkPerElement / 4);
  ReadFaces(in, counts[0], materials, mesh);
  return mesh;
}

}  // namespace kvn::kernel::u3d
