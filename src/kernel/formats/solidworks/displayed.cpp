/*
 * Finds looks, faces and bodies in the raw bytes of a drawn part by searching for byte marks and
 * reading at fixed distances from them. DrawnBodies walks through the meshes once, starts a new
 * body whenever a name stands between two of them, and keeps each point as a hashed cell with the
 * number of its body. Find then lets the corners of a modelled body vote for the drawn body that
 * has points in the same cells. The look functions are independent of that and give a default look
 * where their marks are missing.
 */
#include "kernel/formats/solidworks/displayed.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/stored_text.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

constexpr double kCell = 1e-5, kTolerance = 1e-6;
// The suffix sv keeps the zeros: made from a plain literal, the view would end at the first one.
constexpr std::string_view kMesh = "\4\0\0\0\x08\0\0\0\2\0\0\0"sv;

uint64_t CellOf(double x, double y, double z) {
  uint64_t cell = 0;
  // Rounds to steps of 0.01 mm, so 0.0123 m is step 1230, and mixes the three steps into one
  // number. The clamp keeps llround within its range for far-off values.
  for (const double value : {x, y, z})
    cell = cell * 0x9E3779B97F4A7C15 + static_cast<uint64_t>(std::llround(std::clamp(value / kCell, -1e15, 1e15)));
  return cell;
}

// Behind the faces of a body stands what it is called. There is nothing that names the record itself.
std::optional<std::string> NameIn(std::string_view bytes) {
  constexpr std::string_view kStart = "\1\0\0\0\6\0\0\0"sv, kText = "\xFF\xFE\xFF"sv;
  constexpr size_t kBeforeText = 20;  // from the start
  for (size_t at = bytes.find(kStart); at != bytes.npos; at = bytes.find(kStart, at + 1)) {
    const size_t text = at + kBeforeText;
    // The same start may occur by chance, so it counts only if a text mark stands 20 bytes on with
    // a length behind it.
    if (text + kText.size() >= bytes.size() || bytes.substr(text, kText.size()) != kText) continue;
    const auto length = static_cast<uint8_t>(bytes[text + kText.size()]);
    return FromUtf16(bytes.substr(text + kText.size() + 1, size_t{2} * length));
  }
  return {};
}

// An appearance has its name, a byte, its colour, and 1. Threads and textures have texts alone; nothing where there is
// neither.
std::optional<Look> LookIn(std::string_view told) {
  constexpr std::string_view kText = "\xFF\xFE\xFF"sv;
  std::optional<Look> look;
  for (size_t text = told.find(kText); text != told.npos; text = told.find(kText, text + 1)) {
    const auto length = LittleEndian<uint8_t>(told, text + kText.size());
    if (length == 0) continue;
    // A text alone already makes a look. The search goes on for one that has a colour, and the
    // first of these ends it.
    if (!look) look.emplace();
    const size_t color = text + kText.size() + 2 + size_t{2} * length;
    if (LittleEndian<float>(told, color + 4) != 1) continue;
    const auto part = [&](size_t i) { return static_cast<float>(LittleEndian<uint8_t>(told, color + i)) / 255; };
    look->color = Color{part(0), part(1), part(2)};
    break;
  }
  return look;
}

}  // namespace

Look LookOfPart(std::string_view configuration) {
  constexpr std::string_view kLook = "moVisualProperties_c"sv, kText = "\xFF\xFE\xFF"sv;
  constexpr size_t kColors = 12, kTransparency = 4 * sizeof(double);  // behind three other shares
  const size_t start = configuration.find(kLook);
  if (start == configuration.npos) return {};
  size_t at = start + kLook.size();
  const auto part = [&](size_t i) { return static_cast<float>(LittleEndian<uint8_t>(configuration, at + i)) / 255; };
  Look look;
  look.color = Color{part(0), part(1), part(2)};
  at += kColors;
  for (int text = 0; text < 2; ++text) {
    // Both texts vary in length, so the transparency can only be found by passing them: 3 bytes of
    // mark, 1 of length, 2 for each letter. If one is missing the layout is another, and the
    // colour isn't believed either.
    if (!configuration.substr(std::min(at, configuration.size())).starts_with(kText)) return {};
    at += kText.size();
    at += 1 + size_t{2} * LittleEndian<uint8_t>(configuration, at);
  }
  const double transparency = LittleEndian<double>(configuration, at + kTransparency);
  constexpr float kLeast = 0.15f;  // the clearest glass is still seen
  // A transparency of 0.4 gives an alpha of 0.6, and 0.95 gives 0.15 instead of 0.05. Values
  // outside the range leave alpha as it was.
  if (transparency > 0 && transparency <= 1) look.alpha = std::max(static_cast<float>(1 - transparency), kLeast);
  return look;
}

Look LookOfDrawing(std::string_view lists) {
  // Without a light the search for the mesh starts at npos and fails too, so one test covers both.
  const size_t light = lists.find("moAmbientLight_c"), mesh = lists.find(kMesh, light);
  return mesh == lists.npos ? Look() : LookIn(lists.substr(light, mesh - light)).value_or(Look());
}

// What is told of a face stands behind its mesh: how it looks, if it has a look of its own, and its numbers.
std::vector<DrawnFace> DrawnFacesIn(std::string_view lists) {
  constexpr std::string_view kNumbers = "\1\0\0\0\xFF\xFF\xFF\xFF\0\0"sv;
  std::vector<DrawnFace> faces;
  for (size_t at = lists.find(kNumbers), last = 0; at != lists.npos; at = lists.find(kNumbers, last)) {
    // The last mesh before the numbers belongs to this face. Starting there keeps texts further
    // ahead from being taken for its look.
    const size_t mesh = lists.substr(last, at - last).rfind(kMesh);
    const size_t start = mesh == lists.npos ? last : last + mesh;
    last = at + kNumbers.size();
    DrawnFace face{LittleEndian<uint32_t>(lists, last), LittleEndian<uint32_t>(lists, last + 12), {}};
    // With a look the two numbers stand elsewhere: the first lies 8 bytes before the mark, the
    // second 2 behind it instead of 12.
    if (const auto look = LookIn(lists.substr(start, at - start)))
      face = {LittleEndian<uint32_t>(lists, at - 8), LittleEndian<uint32_t>(lists, last + 2), look->color};
    faces.push_back(face);
  }
  return faces;
}

// Each face has its points and then as many normals, both as a list of so many values of three floats.
DrawnBodies::DrawnBodies(std::string_view lists) {
  constexpr std::string_view kList = "\x0C\0\0\0\x64\0\0\0\2\0\0\0"sv;
  constexpr size_t kPoint = 12;
  size_t end = 0;  // of the last face
  for (size_t at = lists.find(kList); at != lists.npos; at = lists.find(kList, at)) {
    const size_t start = at;
    at += kList.size();
    const size_t count = LittleEndian<uint32_t>(lists, at), points = at + 4;
    // Dividing instead of multiplying keeps a damaged count from overflowing. After a failed test
    // the search goes on right behind this mark.
    if (count > (lists.size() - at) / kPoint) continue;
    const size_t normals = points + count * kPoint;
    if (normals > lists.size() || !lists.substr(normals).starts_with(kList) ||
        LittleEndian<uint32_t>(lists, normals + kList.size()) != count)
      continue;
    // A name follows the faces of its body, so it is looked for before the points of the next face
    // are added. Points take names_.size() as their body, which is the index that their name will
    // get. Without a name the next face joins the same body.
    if (end > 0)
      if (auto name = NameIn(lists.substr(end, start - end))) names_.push_back(std::move(*name));
    for (size_t i = 0; i < 3 * count; i += 3) {
      const auto value = [&](size_t k) { return double{LittleEndian<float>(lists, points + 4 * (i + k))}; };
      points_.emplace_back(CellOf(value(0), value(1), value(2)), static_cast<uint32_t>(names_.size()));
    }
    if (count > 0) ++face_count_;
    at = end = std::min(normals + kList.size() + 4 + count * kPoint, lists.size());
  }
  // Closes the last body even without a name, so that each index in points_ has its entry in
  // names_.
  names_.push_back(NameIn(lists.substr(end)).value_or(""));
  std::ranges::sort(points_);
  points_.erase(std::unique(points_.begin(), points_.end()), points_.end());
}

std::optional<size_t> DrawnBodies::Find(const std::vector<Vec3>& corners) const {
  constexpr size_t kMostNeighbours = 20;  // no more bodies meet in a corner
  std::map<uint32_t, size_t> counts;
  for (const Vec3& corner : corners) {
    std::set<uint32_t> bodies;
    // Drawn points are rounded to floats, so a corner near the border of a cell may have its point
    // next door. Moving it both ways along each axis reaches both: 1.49 steps becomes 1.39 and
    // 1.59, which are cells 1 and 2. The set counts a body once for a corner.
    for (int i = 0; i < 8; ++i) {
      const auto moved = [&](double value, int bit) { return value + (i & bit ? kTolerance : -kTolerance); };
      const uint64_t cell = CellOf(moved(corner.x, 1), moved(corner.y, 2), moved(corner.z, 4));
      // Points are sorted by cell and then by body, so body 0 gives the first entry of the cell.
      for (auto point = std::ranges::lower_bound(points_, std::pair(cell, uint32_t{}));
           point != points_.end() && point->first == cell && bodies.size() < kMostNeighbours; ++point)
        bodies.insert(point->second);
    }
    for (const uint32_t body : bodies) ++counts[body];
  }
  const auto most = std::ranges::max_element(counts, {}, &std::pair<const uint32_t, size_t>::second);
  // Of 5 corners 3 must agree, of 4 only 2. If bodies tie, the one with the lowest number wins.
  if (most == counts.end() || 2 * most->second < corners.size()) return {};
  return most->first;
}

}  // namespace kvn::kernel::solidworks
