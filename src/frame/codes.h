// Result codes that functions return although the public table gives them no name.
#pragma once

#include <kvnlibs/result_codes.h>

namespace kvn {

inline constexpr KVNResultCode kOutputNull{-105};
inline constexpr KVNResultCode kInvalidUnitIndex{-2109};
inline constexpr KVNResultCode kNormalNotANumber{-7012};
inline constexpr KVNResultCode kLoadInvalidOption{-10012};
inline constexpr KVNResultCode kWriteCannotAccessFile{-10408};
inline constexpr KVNResultCode kWriteDiskFull{-10409};
inline constexpr KVNResultCode kPdfNoView{-1000012};
inline constexpr KVNResultCode kPdfNoPrivateData{-1000034};
inline constexpr KVNResultCode kPdfUnsupportedSecurity{-1000057};
inline constexpr KVNResultCode kPdfDamaged{-1000058};
inline constexpr KVNResultCode kPdfPasswordNeeded{-1000059};
inline constexpr KVNResultCode kPdfBadContent{-1000062};
inline constexpr KVNResultCode kPdfUnreadableHostFile{-1000064};
inline constexpr KVNResultCode kPdfBadHostFile{-1000065};
inline constexpr KVNResultCode kMeshWithoutPoints{-3002001};
inline constexpr KVNResultCode kMeshWithoutFaces{-3002002};

}  // namespace kvn
