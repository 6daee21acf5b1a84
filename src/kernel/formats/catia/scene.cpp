/*
 * Searches the bytes of a scene for the nodes that matter and reads the packed numbers inside
 * them. NodesOf goes through the text once and carries the owner along: a group or a material sets
 * it, and the shapes that follow get it until the next one does. The contents are views into the
 * scene, which has to outlive them.
 */
#include "kernel/formats/catia/scene.h"

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {

// Nodes that are of interest are found by how they begin, since not all of the others tell how long they are. Behind a
// letter, and for some their size, come flags, a colour, a sphere around the node, its number, and what tells its kind.
std::vector<DisplayedNode> NodesOf(std::string_view scene) {
  using std::string_view_literals::operator""sv;
  constexpr size_t kHead = 34, kNumber = 30, kBehindSize = 6, kMoreInOlder = 3, kBeforeMaterial = 7, kMaterial = 60;
  enum Letter : char { Group = '\x62', Helper = '\x64', OlderShape = '\x67', Shape = '\x95', Root = '\xA3' };
  constexpr char kLetters[] = {Group, Helper, OlderShape, Shape, Root};
  std::vector<DisplayedNode> nodes;
  uint32_t owner = 0;
  for (size_t at = 0; (at = scene.find_first_of({kLetters, std::size(kLetters)}, at)) != scene.npos; ++at) {
    const std::string_view node = scene.substr(at);
    const bool is_group = node[0] == Group;
    const size_t begin = is_group ? 2 : 7;
    // Room for the head of either form is checked here, so the fixed positions below can't run
    // past the end. A Shape needs 7 + 34 + 3 = 44 bytes.
    if (node.size() < begin + kHead + kMoreInOlder || node[1] != (is_group ? '\0' : '\xFF')) continue;
    const std::string_view kind = node.substr(begin + kHead), older_kind = kind.substr(kMoreInOlder);
    const auto number = [&](size_t more) { return LittleEndian<uint32_t>(node, begin + kNumber + more); };
    if (is_group && (kind.substr(0, 5).ends_with("\1\0\0"sv) || older_kind.starts_with("\xFF\xFF\1\0\0"sv))) {
      // The byte tested is 0 in the first form and FF in the older one, whose number lies three
      // bytes further on.
      owner = number(older_kind[0] ? kMoreInOlder : 0);
      at += begin + kHead;
    } else if ((is_group || node[0] == Root) && kind.starts_with("\xFF\3\1\1\1"sv) &&
               kind.size() >= kBeforeMaterial + kMaterial) {
      owner = number(0);
      nodes.push_back({DisplayedNode::Material, owner, 0, kind.substr(kBeforeMaterial)});
      at += begin + kHead;
    } else if (node[0] == Helper && kind.starts_with("\xFF\xFF\2\0\1\x54"sv)) {
      constexpr size_t kBeforePoint = 14;
      nodes.push_back({DisplayedNode::Point, owner, 0, kind.substr(std::min(kBeforePoint, kind.size()))});
    } else if (node[0] == Helper && kind.starts_with("\xFF\xFF\0\0\1\x50"sv)) {
      constexpr size_t kMark = 6;
      // These sizes are stored negated: FFFFFF00 stands for 256. One too small for its head, or
      // larger than what is left, is a chance match, and the search goes on at the next byte.
      const uint32_t size = -LittleEndian<uint32_t>(node, 2);
      if (size < begin + kHead + kMark || size > node.size()) continue;
      nodes.push_back({DisplayedNode::Mesh, owner, 0, node.substr(0, size).substr(begin + kHead + kMark)});
      // One less than the size, as the loop adds one itself.
      at += size - 1;
    } else if (node[0] == OlderShape && older_kind.starts_with("\xFF\xFF\2\0"sv)) {
      constexpr size_t kMark = 4;
      const uint32_t size = -LittleEndian<uint32_t>(node, 2);
      if (size < begin + kHead + kMoreInOlder + kMark || size > node.size()) continue;
      const std::string_view content = older_kind.substr(kMark, size - begin - kHead - kMoreInOlder - kMark);
      if (!content.empty() && content[0])
        nodes.push_back({DisplayedNode::OlderBody, owner, number(kMoreInOlder), content});
      at += size - 1;
    } else if (node[0] == Shape && kind.starts_with("\xFF\xFF\2\0"sv)) {
      constexpr size_t kMark = 5;
      const size_t size = LittleEndian<uint32_t>(node, 2);
      if (size < begin + kHead + kMark || size > node.size()) continue;
      // The size leaves out the six bytes up to its own end, so 100 makes a node of 106, or less
      // where the scene ends.
      const std::string_view whole = node.substr(0, size + kBehindSize);
      nodes.push_back({whole[begin + kHead + kMark - 1] ? DisplayedNode::Body : DisplayedNode::Curves, owner, number(0),
                       whole.substr(begin + kHead + kMark)});
      at += size;
    }
  }
  return nodes;
}

uint32_t SmallNumber(Bytes& in) {
  // Up to 254 the byte is the number; 255 announces four more bytes that hold it.
  const auto small = in.Get<uint8_t>();
  return small < 255 ? small : in.Get<uint32_t>();
}

uint32_t WideNumber(Bytes& in, size_t points) {
  // Goes by the count: 255 points take one byte, 256 take two and 65536 three. The bytes 01 2C
  // then give 300.
  const size_t size = points < 0x100 ? 1 : points < 0x10000 ? 2 : 3;
  uint32_t number = 0;
  for (const char byte : in.Take(size)) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

uint32_t PointNumber(Bytes& in, size_t points) {
  const uint32_t number = WideNumber(in, points);
  if (number >= points) throw Unreadable{"a point that isn't there"};
  return number;
}

}  // namespace kvn::kernel::catia
