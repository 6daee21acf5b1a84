#include "frame/export_target.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "base/files.h"
#include "base/report.h"
#include "base/reported_file.h"
#include "frame/convert.h"
#include "frame/entry.h"

namespace kvn {

void CheckTarget(const char* file) {
  Require(file && *file, KVN_WRITE_INVALID_FILE_NAME);
  errno = 0;  // stays 0 for what isn't a regular file
  if (OutputFile(file).IsOpen()) return;
  const int reason = errno;
  Report(Severity::Error, "No file can be made there: " + TextFromHost(file));
  switch (reason) {
    case ENOENT:
    case ENOTDIR:
    case EINVAL:
    case ENAMETOOLONG:
      throw Refused{KVN_WRITE_INVALID_FILE_NAME};
    case 0:
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
      throw Refused{KVN_WRITE_CANNOT_ACCESS_FILE};
    case ENOSPC:
      throw Refused{KVN_WRITE_DISK_FULL};
    default:
      throw Refused{KVN_ERROR};
  }
}

KVNResultCode CodeOf(kernel::WriteStatus status) {
  switch (status) {
    case kernel::WriteStatus::Written:
      return KVN_SUCCESS;
    case kernel::WriteStatus::NoWriter:
      return KVN_WRITE_CANNOT_LOAD_WRITER;
    case kernel::WriteStatus::CannotOpen:
      return KVN_WRITE_CANNOT_ACCESS_FILE;
    case kernel::WriteStatus::DiskFull:
      return KVN_WRITE_DISK_FULL;
    case kernel::WriteStatus::CannotWrite:
      break;
  }
  return KVN_WRITE_ERROR;
}

KVNResultCode CodeOfFailure() {
  const bool is_full = errno == ENOSPC;
  if (!IsBreakRequested()) Report(Severity::Error, is_full ? "The disk is full" : "Nothing was written");
  return is_full ? KVN_WRITE_DISK_FULL : KVN_WRITE_ERROR;
}

void WriteTarget(const char* file, std::string_view bytes) {
  const ReportedFile written(TextFromHost(file));
  errno = 0;
  if (IsBreakRequested() || !WriteFile(file, bytes)) throw Refused{CodeOfFailure()};
}

KVNChainedBuffer* ToChainedBuffer(std::string_view bytes) {
  // The blocks come from the C heap, as KVNChainedBufferFree expects.
  auto* const buffer = static_cast<KVNChainedBuffer*>(std::calloc(1, sizeof(KVNChainedBuffer)));
  void* const data = buffer ? std::malloc(bytes.size() + 1) : nullptr;
  if (!data) {
    std::free(buffer);
    throw std::bad_alloc();
  }
  std::memcpy(data, bytes.data(), bytes.size());
  buffer->uiSize = bytes.size();
  buffer->pData = static_cast<uint8_t*>(data);
  return buffer;
}

}  // namespace kvn
