#include "kernel/formats/archive.h"

#include <zlib.h>

#include <algorithm>
#include <cstdint>

namespace kvn::kernel {
namespace {

constexpr size_t kLargestFile = size_t{4} << 30;  // a few KB can claim to hold more than any machine has

template <class T>
T ReadLittleEndian(std::string_view bytes, size_t offset) {
  T value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) value |= T{static_cast<uint8_t>(bytes[offset + i])} << (8 * i);
  return value;
}

// Window bits as zlib takes them: negative for bare deflate data, 31 for gzip.
std::optional<std::string> Inflate(std::string_view packed, int window_bits) {
  z_stream stream{};
  if (inflateInit2(&stream, window_bits) != Z_OK) return {};
  std::string result;
  char block[64 * 1024];
  int status = Z_OK;
  while (status == Z_OK && result.size() < kLargestFile) {
    if (stream.avail_in == 0 && !packed.empty()) {
      const size_t piece = std::min<size_t>(packed.size(), 1u << 30);
      stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
      stream.avail_in = static_cast<uInt>(piece);
      packed.remove_prefix(piece);
    }
    stream.next_out = reinterpret_cast<Bytef*>(block);
    stream.avail_out = sizeof block;
    status = inflate(&stream, Z_NO_FLUSH);
    result.append(block, sizeof block - stream.avail_out);
  }
  inflateEnd(&stream);
  if (status != Z_STREAM_END) return {};
  return result;
}

struct Entry {
  std::string_view name;
  uint16_t method = 0;
  uint32_t packed_size = 0, offset = 0;
};

std::optional<Entry> FindEntry(std::string_view archive, const NameCondition& condition) {
  const size_t end = archive.rfind("PK\5\6");
  if (end == std::string_view::npos || archive.size() - end < 22) return {};
  size_t at = ReadLittleEndian<uint32_t>(archive, end + 16);
  while (at + 46 <= end && archive.substr(at, 4) == "PK\1\2") {
    const size_t name_size = ReadLittleEndian<uint16_t>(archive, at + 28);
    const size_t rest = ReadLittleEndian<uint16_t>(archive, at + 30) + ReadLittleEndian<uint16_t>(archive, at + 32);
    if (at + 46 + name_size > end) return {};
    const std::string_view name = archive.substr(at + 46, name_size);
    if (condition(name))
      return Entry{name, ReadLittleEndian<uint16_t>(archive, at + 10), ReadLittleEndian<uint32_t>(archive, at + 20),
                   ReadLittleEndian<uint32_t>(archive, at + 42)};
    at += 46 + name_size + rest;
  }
  return {};
}

}  // namespace

bool ZipHolds(std::string_view archive, const NameCondition& condition) {
  return FindEntry(archive, condition).has_value();
}

std::optional<std::string> Unzip(std::string_view archive, const NameCondition& condition) {
  const auto entry = FindEntry(archive, condition);
  if (!entry || archive.size() < 30 || entry->offset > archive.size() - 30) return {};
  const size_t start = size_t{entry->offset} + 30 + ReadLittleEndian<uint16_t>(archive, entry->offset + 26) +
                       ReadLittleEndian<uint16_t>(archive, entry->offset + 28);
  if (start > archive.size() || entry->packed_size > archive.size() - start) return {};
  const std::string_view packed = archive.substr(start, entry->packed_size);
  if (entry->method == 0) return std::string(packed);
  return entry->method == Z_DEFLATED ? Inflate(packed, -MAX_WBITS) : std::nullopt;
}

std::optional<std::string> Gunzip(std::string_view packed) { return Inflate(packed, MAX_WBITS + 16); }

}  // namespace kvn::kernel
