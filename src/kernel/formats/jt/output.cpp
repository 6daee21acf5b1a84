/*
 * Builds the bytes of JT elements, and the hashes that check lists and name segments. PutElement
 * collects an element in an Output of its own, then appends it behind its length. Both HashOf
 * loops feed words into a Mixer, whose three numbers carry over from round to round, and
 * SegmentName chains four such hashes into one Guid.
 */
#include "kernel/formats/jt/output.h"

#include <cstring>
#include <vector>

namespace kvn::kernel::jt {
namespace {

// The function that Bob Jenkins published in 1996.
struct Mixer {
  uint32_t a, b, c;

  explicit Mixer(uint32_t before) : a(0x9e3779b9), b(0x9e3779b9), c(before) {}

  void Mix() {
    a = (a - b - c) ^ c >> 13, b = (b - c - a) ^ a << 8, c = (c - a - b) ^ b >> 13;
    a = (a - b - c) ^ c >> 12, b = (b - c - a) ^ a << 16, c = (c - a - b) ^ b >> 5;
    a = (a - b - c) ^ c >> 3, b = (b - c - a) ^ a << 10, c = (c - a - b) ^ b >> 15;
  }
};

}  // namespace

void PutElement(Output& out, const Guid& type, ObjectKind kind, int32_t id, std::string_view content) {
  // The length counts type, kind, number and content but not itself, so the element has to be
  // complete first.
  Output element(out.major());
  element.Put(type);
  element.U8(kind);
  // In version 8 only the scene graph has numbers.
  if (out.major() >= 9 || (kind != kDetailObject && kind != kOtherObject)) element.I32(id);
  element.Bytes(content);
  out.I32(static_cast<int32_t>(element.size()));
  out.Bytes(element.bytes());
}

void PutEnd(Output& out) {
  out.I32(sizeof(Guid));
  out.Put(GuidOf(Type::End));
}

void PutNoProperties(Output& out) {
  out.U16(1);
  out.I32(0);
}

uint32_t HashOf(std::span<const uint32_t> words, uint32_t before) {
  Mixer mixer(before);
  const auto size = static_cast<uint32_t>(words.size());
  for (; words.size() >= 3; words = words.subspan(3)) {
    mixer.a += words[0], mixer.b += words[1], mixer.c += words[2];
    mixer.Mix();
  }
  // Of five words, three went into the loop, two go into a and b, and c gets 5. An empty list is
  // mixed once too.
  mixer.c += size;
  if (words.size() > 0) mixer.a += words[0];
  if (words.size() > 1) mixer.b += words[1];
  mixer.Mix();
  return mixer.c;
}

uint32_t HashOf(std::span<const uint16_t> words, uint32_t before) {
  Mixer mixer(before);
  const auto size = static_cast<uint32_t>(words.size());
  const auto pair = [&](size_t i) { return words[i] + (uint32_t{words[i + 1]} << 16); };
  for (; words.size() >= 6; words = words.subspan(6)) {
    mixer.a += pair(0), mixer.b += pair(2), mixer.c += pair(4);
    mixer.Mix();
  }
  // The loop left at most five words; places beyond the end count as 0.
  const auto word = [&](size_t i) { return i < words.size() ? uint32_t{words[i]} : 0; };
  mixer.a += word(0) + (word(1) << 16), mixer.b += word(2) + (word(3) << 16);
  mixer.c += size + (word(4) << 16);  // whose lower half has the size
  mixer.Mix();
  return mixer.c;
}

uint32_t HashOf(std::span<const int32_t> words, uint32_t before) {
  return HashOf(std::span(reinterpret_cast<const uint32_t*>(words.data()), words.size()), before);
}

Guid SegmentName(std::string_view content, uint32_t place) {
  // Zero bytes fill the last word: five bytes of content take two words.
  std::vector<uint32_t> words((content.size() + 3) / 4);
  if (!content.empty()) std::memcpy(words.data(), content.data(), content.size());
  uint32_t hashes[4];
  for (uint32_t i = 0; i < 4; ++i) hashes[i] = HashOf(std::span<const uint32_t>(words), i ? hashes[i - 1] : place);
  Guid name;
  std::memcpy(&name, hashes, sizeof hashes);
  return name;
}

void Output::Text(std::string_view utf8) {
  // Text that can't be converted is written as empty. The number before it counts UTF-16 units,
  // not characters.
  const std::u16string text = Utf8ToUtf16(utf8).value_or(u"");
  I32(static_cast<int32_t>(text.size()));
  for (const char16_t c : text) U16(c);
}

}  // namespace kvn::kernel::jt
