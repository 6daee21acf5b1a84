/*
 * Tells the box and area of each displayed body from the scene graphs stored with its meshes.
 * DisplayedBodies cuts the stream into JT files, SceneOf unpacks the scene graph of each, and
 * BodyIn adds up the nodes that it reaches. A file whose scene has no mesh gives no body. One
 * allowance serves all the unpacking.
 */
#include "kernel/formats/nx/displayed.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/packing.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {
namespace {

// The scene graph of a JT file; empty where there is none.
std::string SceneOf(std::string_view file, Allowance& allowance) {
  constexpr size_t kTable = 85, kEntry = 28, kContent = 33;
  constexpr int32_t kScene = 1;
  const auto table = LittleEndian<uint32_t>(file, kTable), count = LittleEndian<uint32_t>(file, table);
  // A damaged count can't run on for long: 280 bytes allow ten entries at most.
  for (size_t i = 0; i < std::min<size_t>(count, file.size() / kEntry); ++i) {
    const size_t entry = size_t{table} + 4 + i * kEntry, at = LittleEndian<uint32_t>(file, entry + 16),
                 size = LittleEndian<uint32_t>(file, entry + 20);
    if (at > file.size() || size > file.size() - at || size < kContent) continue;
    if (LittleEndian<int32_t>(file, at + 16) == kScene)
      return UnpackZlib(file.substr(at + kContent, size - kContent), allowance).value_or("");
  }
  return {};
}

// Elements of the scene graph, told apart by the start of their identifiers.
enum Kind : uint32_t { Group = 0x10DD101B, Levels = 0x10DD104C, Strips = 0x10DD1077 };

// The body of a scene, whose meshes come in several levels of detail: the first is the finest.
std::optional<DisplayedBody> BodyIn(std::string_view scene) {
  struct Node {
    std::vector<uint32_t> children;
    std::optional<DisplayedBody> mesh;
  };
  std::unordered_map<uint32_t, Node> nodes;
  std::vector<uint32_t> open;  // nodes to count in
  for (size_t at = 0; at < scene.size();) {
    constexpr size_t kIdentifier = 4, kNumber = 21, kAttributes = 31;  // from the start of the element
    // The stored length doesn't include its own four bytes. Elements too short for the attributes
    // end the walk, so each step moves on.
    const std::string_view element = scene.substr(at, 4 + size_t{LittleEndian<uint32_t>(scene, at)});
    if (element.size() < kAttributes) break;
    at += element.size();
    const auto kind = LittleEndian<uint32_t>(element, kIdentifier), number = LittleEndian<uint32_t>(element, kNumber);
    if (kind != Group && kind != Levels && kind != Strips) continue;
    // Skips a counted list of numbers and two more bytes: with three entries the content starts at
    // 31 + 4 + 12 + 2 = 49.
    const size_t content = kAttributes + 4 + 4 * size_t{LittleEndian<uint32_t>(element, kAttributes)} + 2;
    if (content >= element.size()) continue;
    Node& node = nodes[number];
    if (kind == Strips) {
      const auto value = [&](size_t i) { return double{LittleEndian<float>(element, content + 4 * i)}; };
      // The first six values are the corners of the box, and the one at index 12 is the area.
      node.mesh = {{{value(0), value(1), value(2)}, {value(3), value(4), value(5)}}, value(12)};
      continue;
    }
    const size_t count = std::min<size_t>(LittleEndian<uint32_t>(element, content), (element.size() - content) / 4);
    for (size_t i = 1; i <= count; ++i) node.children.push_back(LittleEndian<uint32_t>(element, content + 4 * i));
    // Only the finest level is followed, as the others show the same body again and would add to
    // its area. The first such element with children decides.
    if (kind == Levels && open.empty() && count > 0) open = {node.children.front()};
  }
  // Without levels all nodes are starting points. Each still counts once, because it is erased
  // when visited.
  if (open.empty())
    for (const auto& [number, node] : nodes) open.push_back(number);
  std::optional<DisplayedBody> body;
  while (!open.empty()) {
    const auto found = nodes.find(open.back());
    open.pop_back();
    if (found == nodes.end()) continue;
    // Moved out first, since erasing ends the life of what found points to.
    const Node node = std::move(found->second);
    nodes.erase(found);  // a damaged file leads in circles
    open.insert(open.end(), node.children.begin(), node.children.end());
    if (!node.mesh) continue;
    if (!body) body.emplace();
    body->box.Extend(node.mesh->box);
    body->area += node.mesh->area;
  }
  return body;
}

}  // namespace

std::vector<DisplayedBody> DisplayedBodies(std::string_view meshes, Allowance& allowance) {
  constexpr uint32_t kLongHeader = 8, kLongNumbers = 9;
  const auto version = LittleEndian<uint32_t>(meshes, 0);
  const bool is_long = version >= kLongNumbers;
  const size_t header = version >= kLongHeader ? 12 : 8;
  const size_t entry_size = is_long ? 16 : 8, count = LittleEndian<uint32_t>(meshes, 4);
  std::vector<std::pair<size_t, uint32_t>> places;  // with the number of the object that each one shows
  for (size_t i = 0; i < std::min(count, meshes.size() / entry_size); ++i) {
    // The offset is the second half of an entry, behind the number: at byte 8 of 16 or byte 4 of
    // 8.
    const size_t entry = header + i * entry_size, at = entry + entry_size / 2;
    places.emplace_back(is_long ? LittleEndian<uint64_t>(meshes, at) : LittleEndian<uint32_t>(meshes, at),
                        LittleEndian<uint32_t>(meshes, entry));
  }
  // No lengths are stored here, so each file ends where the next one starts. Offsets 300 and 100
  // in a stream of 500 give 100 to 300 and 300 to 500; the entry added below closes the last one.
  std::ranges::sort(places);
  places.emplace_back(meshes.size(), 0);
  std::vector<DisplayedBody> bodies;
  for (size_t i = 0; i + 1 < places.size(); ++i) {
    const auto [at, number] = places[i];
    // Also keeps substr from throwing on an offset past the end.
    if (at >= meshes.size()) continue;
    const std::string_view file = meshes.substr(at, places[i + 1].first - at);
    if (auto body = BodyIn(SceneOf(file, allowance))) {
      body->number = number, body->file = file;
      bodies.push_back(*body);
    }
  }
  return bodies;
}

}  // namespace kvn::kernel::nx
