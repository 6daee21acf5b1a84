#include "kernel/formats/prc/deflate.h"

#include <zlib.h>

#include <algorithm>
#include <new>

namespace kvn::kernel::prc {

std::string Deflated(std::string_view bytes) {
  constexpr int kLevel = 5;  // higher ones take longer and gain little
  z_stream stream{};
  if (deflateInit(&stream, kLevel) != Z_OK) throw std::bad_alloc();
  std::string packed;
  size_t left = bytes.size();
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
  for (int status = Z_OK; status != Z_STREAM_END;) {
    if (!stream.avail_in) {
      stream.avail_in = static_cast<uInt>(std::min<size_t>(left, 1 << 30));
      left -= stream.avail_in;
    }
    const size_t size = packed.size();
    packed.resize(std::max<size_t>(size * 2, bytes.size() / 4 + 256));
    stream.next_out = reinterpret_cast<Bytef*>(packed.data() + size);
    stream.avail_out = static_cast<uInt>(std::min<size_t>(packed.size() - size, 1 << 30));
    status = deflate(&stream, left ? Z_NO_FLUSH : Z_FINISH);
    packed.resize(static_cast<size_t>(reinterpret_cast<char*>(stream.next_out) - packed.data()));
  }
  deflateEnd(&stream);
  return packed;
}

std::optional<std::string> Inflated(std::string_view packed, size_t limit) {
  z_stream stream{};
  if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
  std::string bytes;
  size_t left = packed.size();
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  int status = Z_OK;
  while (status == Z_OK && bytes.size() <= limit) {
    if (!stream.avail_in) {
      stream.avail_in = static_cast<uInt>(std::min<size_t>(left, 1 << 30));
      left -= stream.avail_in;
    }
    const size_t size = bytes.size();
    bytes.resize(std::min(std::max<size_t>(size * 2, 4096), limit + 1));
    stream.next_out = reinterpret_cast<Bytef*>(bytes.data() + size);
    stream.avail_out = static_cast<uInt>(std::min<size_t>(bytes.size() - size, 1 << 30));
    status = inflate(&stream, Z_NO_FLUSH);
    bytes.resize(static_cast<size_t>(reinterpret_cast<char*>(stream.next_out) - bytes.data()));
  }
  inflateEnd(&stream);
  if (status != Z_STREAM_END || bytes.size() > limit) return std::nullopt;
  return bytes;
}

}  // namespace kvn::kernel::prc
