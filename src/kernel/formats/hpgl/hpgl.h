// HPGL: what pen plotters draw.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsHpgl(const Source& source);
bool MayBeHpgl(const Source& source);
void ReadHpgl(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kHpglModule{.recognises = IsHpgl, .resembles = MayBeHpgl, .read = ReadHpgl};

}  // namespace kvn::kernel
