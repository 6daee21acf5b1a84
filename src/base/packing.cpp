#include "base/packing.h"

#include <libdeflate.h>
#include <lzma.h>
#include <zstd.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>

namespace kvn {
namespace {

constexpr int kEffort = 6;

// By the function for the frame that it has.
template <class Decompress>
std::optional<std::string> Inflate(std::string_view packed, Allowance& allowance, Decompress&& decompress) {
  const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> decompressor(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  if (!decompressor) throw std::bad_alloc();
  // Nothing tells beforehand how much it becomes.
  constexpr size_t kLeast = 64 * 1024, kGrowth = 4;
  for (size_t room = kLeast;; room *= kGrowth) {
    room = std::min(room, allowance.left());
    std::string result(room, '\0');
    size_t used = 0, size = 0;
    const libdeflate_result status =
        decompress(decompressor.get(), packed.data(), packed.size(), result.data(), room, &used, &size);
    if (status == LIBDEFLATE_INSUFFICIENT_SPACE && room < allowance.left()) continue;
    // What fails late took its time too, and a file can begin the same stream at any number of places.
    if (status != LIBDEFLATE_SUCCESS) {
      if (room > kLeast) allowance.Take(room / kGrowth);
      return {};
    }
    if (!allowance.Take(size)) return {};
    result.resize(size);
    result.shrink_to_fit();
    return result;
  }
}

// As a bare stream or with the frame of another format, by the functions for that.
template <class Bound, class Compress>
std::string Deflate(std::string_view content, int effort, Bound&& bound, Compress&& compress) {
  const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
      libdeflate_alloc_compressor(effort), libdeflate_free_compressor);
  if (!compressor) throw std::bad_alloc();
  std::string packed(bound(compressor.get(), content.size()), '\0');
  packed.resize(compress(compressor.get(), content.data(), content.size(), packed.data(), packed.size()));
  return packed;
}

}  // namespace

std::string PackDeflated(std::string_view content) {
  return Deflate(content, kEffort, libdeflate_deflate_compress_bound, libdeflate_deflate_compress);
}

std::string PackZlib(std::string_view content) {
  return Deflate(content, kEffort, libdeflate_zlib_compress_bound, libdeflate_zlib_compress);
}

std::string PackGzip(std::string_view content) {
  constexpr int kLittleEffort = 2;  // more takes longer and saves next to nothing on meshes
  return Deflate(content, kLittleEffort, libdeflate_gzip_compress_bound, libdeflate_gzip_compress);
}

std::string PackXz(std::string_view content) {
  constexpr uint32_t kPreset = 1;  // higher ones take ten times as long for a few percent
  std::string packed(lzma_stream_buffer_bound(content.size()), '\0');
  size_t size = 0;
  const lzma_ret result =
      lzma_easy_buffer_encode(kPreset, LZMA_CHECK_CRC64, nullptr, reinterpret_cast<const uint8_t*>(content.data()),
                              content.size(), reinterpret_cast<uint8_t*>(packed.data()), &size, packed.size());
  if (result != LZMA_OK) throw std::bad_alloc();
  packed.resize(size);
  return packed;
}

std::optional<std::string> UnpackDeflated(std::string_view packed, Allowance& allowance) {
  return Inflate(packed, allowance, libdeflate_deflate_decompress_ex);
}

std::optional<std::string> UnpackZlib(std::string_view packed, Allowance& allowance) {
  return Inflate(packed, allowance, libdeflate_zlib_decompress_ex);
}

std::optional<std::string> UnpackGzip(std::string_view packed, Allowance& allowance) {
  return Inflate(packed, allowance, libdeflate_gzip_decompress_ex);
}

std::optional<std::string> UnpackXz(std::string_view packed, Allowance& allowance) {
  constexpr uint64_t kMostMemory = 256 << 20;  // a dictionary of that size is claimed in a few bytes
  lzma_stream stream = LZMA_STREAM_INIT;
  if (lzma_stream_decoder(&stream, kMostMemory, 0) != LZMA_OK) return {};
  stream.next_in = reinterpret_cast<const uint8_t*>(packed.data());
  stream.avail_in = packed.size();
  std::string result;
  uint8_t block[64 * 1024];
  lzma_ret status = LZMA_OK;
  while (status == LZMA_OK) {
    stream.next_out = block;
    stream.avail_out = sizeof block;
    status = lzma_code(&stream, LZMA_FINISH);
    const size_t size = sizeof block - stream.avail_out;
    if (!allowance.Take(size)) status = LZMA_MEM_ERROR;
    else result.append(reinterpret_cast<const char*>(block), size);
  }
  lzma_end(&stream);
  if (status != LZMA_STREAM_END) return {};
  return result;
}

std::optional<std::string> UnpackZstd(std::string_view packed, Allowance& allowance) {
  const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> decompressor(ZSTD_createDCtx(), ZSTD_freeDCtx);
  if (!decompressor) throw std::bad_alloc();
  ZSTD_inBuffer rest{packed.data(), packed.size(), 0};
  std::string result;
  char block[64 * 1024];
  for (size_t left = 1; left > 0;) {
    ZSTD_outBuffer unpacked{block, sizeof block, 0};
    left = ZSTD_decompressStream(decompressor.get(), &unpacked, &rest);
    const bool is_cut = left > 0 && unpacked.pos == 0 && rest.pos == rest.size;
    if (ZSTD_isError(left) || is_cut || !allowance.Take(unpacked.pos)) return {};
    result.append(block, unpacked.pos);
  }
  return result;
}

}  // namespace kvn
