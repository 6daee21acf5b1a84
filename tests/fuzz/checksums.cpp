// Mutations would hardly ever meet the checksum behind packed data: here it doesn't count. The linker puts this in the
// place of the library's function.
#include <libdeflate.h>

extern "C" libdeflate_result __wrap_libdeflate_zlib_decompress_ex(libdeflate_decompressor* decompressor,
                                                                  const void* packed, size_t size, void* result,
                                                                  size_t room, size_t* used, size_t* result_size) {
  constexpr size_t kHead = 2;
  if (size < kHead) return LIBDEFLATE_BAD_DATA;
  return libdeflate_deflate_decompress_ex(decompressor, static_cast<const char*>(packed) + kHead, size - kHead, result,
                                          room, used, result_size);
}
