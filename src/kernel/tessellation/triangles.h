// The way through the triangles of a mesh, however a face stores them. Nothing is allocated, everything is checked.
//
//   for (const TessellationFace& face : mesh.faces)
//     ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
//       for (const Corner& corner : triangle.corners) Draw(mesh.Point(corner.point), NormalOf(mesh, triangle, corner));
//     });
#pragma once

#include <span>
#include <type_traits>

#include "kernel/object/entity.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// --- how triangles are stored

// A group is one triangle, one fan or one strip. For each corner it has a normal, a texture point if it is textured,
// and a point; or first one normal for all, then the rest for each corner.
struct TriangleKind {
  enum Shape : uint8_t { Triangle, Fan, Strip };
  uint16_t bit;
  Shape shape;
  bool one_normal, textured;

  constexpr uint64_t WordCount(uint64_t corners) const {
    return corners * (textured ? 2 : 1) + (one_normal ? 1 : corners);
  }
};

// In the order in which a face stores them.
inline constexpr TriangleKind kTriangleKinds[] = {
    {0x0002, TriangleKind::Triangle, false, false}, {0x0004, TriangleKind::Fan, false, false},
    {0x0008, TriangleKind::Strip, false, false},    {0x0020, TriangleKind::Triangle, true, false},
    {0x0040, TriangleKind::Fan, true, false},       {0x0080, TriangleKind::Strip, true, false},
    {0x0200, TriangleKind::Triangle, false, true},  {0x0400, TriangleKind::Fan, false, true},
    {0x0800, TriangleKind::Strip, false, true},     {0x2000, TriangleKind::Triangle, true, true},
    {0x4000, TriangleKind::Fan, true, true},        {0x8000, TriangleKind::Strip, true, true}};
inline constexpr uint16_t kAnyTriangleKind = 0xeeee;

constexpr const TriangleKind* FindTriangleKind(uint16_t bit) {
  for (const TriangleKind& kind : kTriangleKinds)
    if (kind.bit == bit) return &kind;
  return nullptr;
}

// The number of corners of a fan or strip with one normal has this bit.
inline constexpr uint32_t kOneNormalMark = 0x40000000;

// --- groups

struct Corner {
  uint32_t point, normal, texture;  // indexes; kNoIndex for none
  uint32_t number;                  // among all corners that the face stores: its colour
};

class TriangleGroup {
 public:
  TriangleGroup(const TriangleKind& kind, const uint32_t* words, uint32_t size, uint32_t number, uint32_t first_corner)
      : words(words),
        size(size),
        number(number),
        first_corner(first_corner),
        one_normal(kind.one_normal),
        textured(kind.textured),
        stride(1 + kind.textured + !kind.one_normal) {}

  Corner operator[](uint32_t i) const {
    const uint32_t* const word = words + (one_normal ? 1 : 0) + size_t{i} * stride;
    return {word[stride - 1], one_normal ? *words : *word, textured ? word[stride - 2] : kNoIndex, first_corner + i};
  }

  const uint32_t* words;
  uint32_t size;    // corners
  uint32_t number;  // among the groups of the face: its style
  uint32_t first_corner;
  bool one_normal, textured;
  uint8_t stride;  // words of a corner
};

// Where a face has its groups.
struct TriangleGroups {
  uint16_t kinds;
  std::span<const uint32_t> sizes;
  std::span<const uint32_t> words;  // from the start of the face to the end of the array

  static TriangleGroups Of(const Tessellation3D& mesh, const TessellationFace& face) {
    const std::span<const uint32_t> words = mesh.triangulated_indexes;
    return {face.triangle_kinds, face.triangulated_sizes,
            words.subspan(std::min<size_t>(face.triangulated_start, words.size()))};
  }
};

namespace detail {
// Callbacks may return false to stop; most return nothing.
template <class F, class... Args>
bool GoesOn(F& f, const Args&... args) {
  if constexpr (std::is_void_v<std::invoke_result_t<F&, const Args&...>>) return f(args...), true;
  else return f(args...);
}
}  // namespace detail

// Calls f(const TriangleGroup&, const TriangleKind&). False when the sizes and words don't fit together; the groups
// before the flaw have been visited then.
template <class F>
bool ForEachGroup(const TriangleGroups& groups, F&& f) {
  const uint32_t* words = groups.words.data();
  size_t words_left = groups.words.size(), next_size = 0;
  uint32_t number = 0, corner = 0;
  for (const TriangleKind& kind : kTriangleKinds) {
    if (!(groups.kinds & kind.bit)) continue;
    if (next_size == groups.sizes.size()) return false;
    uint32_t count = groups.sizes[next_size++];
    const bool is_triangle = kind.shape == TriangleKind::Triangle;
    if (kind.one_normal && !is_triangle) count &= kOneNormalMark - 1;
    if (!is_triangle && groups.sizes.size() - next_size < count) return false;
    for (; count > 0; --count) {
      uint32_t size = is_triangle ? 3 : groups.sizes[next_size++];
      TriangleKind stored = kind;
      if (kind.one_normal && !is_triangle) {
        // Without the mark every corner has its normal: some writers do that to plain strips.
        stored.one_normal = size & kOneNormalMark;
        if (!stored.one_normal && kind.bit != 0x0080) return false;
        size &= kOneNormalMark - 1;
      }
      const uint64_t used = stored.WordCount(size);
      if (used > words_left) return false;
      if (!detail::GoesOn(f, TriangleGroup(stored, words, size, number, corner), kind)) return false;
      words += used, words_left -= used, ++number, corner += size;
    }
  }
  return true;
}

// What a face holds, by its sizes.
struct FaceCounts {
  uint32_t groups = 0;   // as many styles may be given
  uint32_t corners = 0;  // as many colours
  size_t triangles = 0, words = 0;
};
std::optional<FaceCounts> CountsOf(const TriangleGroups& groups);  // nothing when they are malformed

// --- triangles

struct Triangle {
  Corner corners[3];  // counter-clockwise, seen from outside
  uint32_t group;
};

// Calls f(const Triangle&) with the indexes as they are stored.
template <class F>
bool ForEachTriangle(const TriangleGroups& groups, F&& f) {
  return ForEachGroup(groups, [&](const TriangleGroup& group, const TriangleKind& kind) {
    if (kind.shape == TriangleKind::Triangle)
      return detail::GoesOn(f, Triangle{{group[0], group[1], group[2]}, group.number});
    for (uint32_t i = 0; i + 2 < group.size; ++i) {
      const bool is_fan = kind.shape == TriangleKind::Fan;
      const Corner first = group[is_fan ? 0 : i], second = group[i + 1], third = group[i + 2];
      const bool turned = !is_fan && i % 2;
      if (!detail::GoesOn(f, is_fan   ? Triangle{{first, second, third}, group.number}
                             : turned ? Triangle{{second, first, third}, group.number}
                                      : Triangle{{second, third, first}, group.number}))
        return false;
    }
    return true;
  });
}

// Calls f(const Triangle&) with indexes that may be used: points exist; a normal or texture point that doesn't is
// kNoIndex. False when the face is malformed or names a point that doesn't exist.
template <class F>
bool ForEachTriangle(const Tessellation3D& mesh, const TessellationFace& face, F&& f) {
  return ForEachTriangle(TriangleGroups::Of(mesh, face), [&](Triangle triangle) {
    for (Corner& corner : triangle.corners) {
      if (!mesh.HasPoint(corner.point)) return false;
      if (!mesh.HasNormal(corner.normal)) corner.normal = kNoIndex;
      if (!mesh.HasTexturePoint(corner.texture)) corner.texture = kNoIndex;
    }
    return detail::GoesOn(f, triangle);
  });
}

// Stores a triangle the way its kind wants it.
inline void AppendTriangle(std::vector<uint32_t>& words, const TriangleKind& kind, const Corner (&corners)[3]) {
  for (const Corner& corner : corners) {
    if (!kind.one_normal || &corner == corners) words.push_back(corner.normal);
    if (kind.textured) words.push_back(corner.texture);
    words.push_back(corner.point);
  }
}

// The normal of the flat triangle.
inline Vec3 FacetNormal(const Tessellation3D& mesh, const Triangle& triangle) {
  const Vec3 a = mesh.Point(triangle.corners[0].point);
  return Normalized(Cross(mesh.Point(triangle.corners[1].point) - a, mesh.Point(triangle.corners[2].point) - a));
}
inline Vec3 NormalOf(const Tessellation3D& mesh, const Triangle& triangle, const Corner& corner) {
  return corner.normal == kNoIndex ? FacetNormal(mesh, triangle) : mesh.Normal(corner.normal);
}

// Whether normals tell nothing but how the triangles lie, as in scans. Only large meshes are looked at: there three
// vertices for each triangle, with a normal each, are most of a file.
bool IsLargeAndFlat(const Tessellation3D& mesh);

// Graphics::kNone when the face leaves it to the item.
inline uint16_t StyleOf(const TessellationFace& face, const Triangle& triangle) {
  if (face.styles.size() == 1) return face.styles[0];
  return triangle.group < face.styles.size() ? face.styles[triangle.group] : Graphics::kNone;
}

// What the face says of its look, where it has this style.
inline Graphics GraphicsOf(const TessellationFace& face, uint16_t style) {
  Graphics graphics;
  graphics.style = style;
  if (face.behaviour) graphics.behaviour = face.behaviour;  // 0: whoever made the face didn't say
  return graphics;
}

// Three bytes or, with alpha, four; null without colours.
inline const uint8_t* ColorAt(const VertexColors& colors, size_t number) {
  const size_t at = number * colors.BytesEach();
  return at + colors.BytesEach() <= colors.bytes.size() ? &colors.bytes[at] : nullptr;
}

}  // namespace kvn::kernel
