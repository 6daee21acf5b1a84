// How designers want an object to look.
#pragma once

#include <string_view>

#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::catia {

enum LookValues : uint8_t { HasColor = 1, HasAlpha = 2 };
constexpr uint8_t kIsHidden = 8;  // in the second byte of the look "VPGlobal"

// Only what is told there changes, and of that only what is wanted.
void ReadLook(std::string_view stored, Look& look, uint8_t wanted = HasColor | HasAlpha);

// 0 beyond the end.
uint8_t ByteAt(std::string_view stored, size_t at);

}  // namespace kvn::kernel::catia
