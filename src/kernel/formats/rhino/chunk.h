// The chunks that a 3dm file consists of: each begins with its type and its length, and may hold others.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::rhino {

constexpr std::string_view kMark = "3D Geometry File Format ";

// The number behind the mark, 1 to 4, then 50, 60 ... 0 when there is none.
int FormatOf(std::string_view content);

// Names classes and entities, in all files or in one.
struct Id {
  uint64_t high = 0, low = 0;
  auto operator<=>(const Id&) const = default;
  explicit operator bool() const { return high || low; }
};

consteval Id operator""_id(const char* text, size_t length) {
  Id id;
  for (size_t i = 0; i < length; ++i) {
    const char c = text[i];
    if (c == '-') continue;
    const uint64_t digit = c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
    id.high = id.high << 4 | id.low >> 60;
    id.low = id.low << 4 | digit;
  }
  return id;
}

std::string TextOf(Id id);  // as users see it

enum ChunkType : uint32_t {
  kEndOfTable = 0xffffffff,
  kEndOfFile = 0x00007fff,
  kAnonymous = 0x40008000,
  kHead = 0x40008002,
  kRecord = 0x00027ffa,
  kRecordClass = 0x0002fffb,
  kRecordData = 0x0002fffc,
  kRecordNote = 0x00027ffd,
  kRecordNoteHeader = 0x0002fff9,
  kRecordEnd = 0x80027fff
};

// What all chunks of a file depend on.
struct Release {
  int format = 0;        // as the file's head has it: 1 to 4, then 50, 60 ...
  uint32_t library = 0;  // that wrote it; later ones have higher numbers
  Allowance& allowance;
};

struct Version {
  int major = 0, minor = 0;
};

// What is left of a chunk, read value by value. Throws Unreadable beyond the end.
class Chunk : public Bytes {
 public:
  Chunk(const Release& release, std::string_view rest) : Bytes(rest), release_(&release) {}

  uint32_t type = 0;
  int64_t value = 0;  // of a short chunk, which holds nothing else

  const Release& release() const { return *release_; }
  // Whether another chunk may follow: behind the last one there is a checksum.
  bool HasChunk() const { return left() >= 8; }

  int Whole() { return Get<int32_t>(); }
  bool Flag() { return Get<uint8_t>() != 0; }
  double Number();  // no larger than anything that is modelled
  Vec3 Point();
  Interval Range();
  Placement Plane();  // its axes are made perpendicular
  Id Identifier();
  std::optional<Color> PlainColor();  // nothing where it is unset
  std::string Text();
  template <class T>
  std::vector<T> PackedList() {
    const std::string bytes = Unpacked();
    return Bytes(bytes).List<T>(bytes.size() / sizeof(T));
  }
  std::string Unpacked();

  Version ReadVersion();
  Chunk Next();
  Chunk Next(Version& version);  // one whose version stands at its beginning
  void PassChunk() { Next(); }

 private:
  const Release* release_;
  int depth_ = 0;
};

// What others attach to a record.
struct Note {
  Id kind;
  Chunk data;
};

struct Record {
  Id kind;
  Chunk data;
  std::vector<Note> notes;
  const Note* Find(Id kind) const;
};
Record ReadRecord(Chunk& from);
std::vector<Note> ReadNotes(Chunk& from);

// The texts with names that users give to entities.
std::vector<std::pair<std::string, std::string>> UserTextsOf(const std::vector<Note>& notes);

}  // namespace kvn::kernel::rhino
