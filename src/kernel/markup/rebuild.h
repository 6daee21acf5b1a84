// Markups drawn anew as a host wants them.
#pragma once

#include "kernel/markup/markup.h"
#include "kernel/markup/pmi_options.h"

namespace kvn::kernel {

// Gives the drawing other digits, units, fonts and colours, as far as the options wish for them. Frames, signs and
// leaders stay. A markup whose texts can't be told from its meaning keeps its drawing as it is.
void Rebuild(Markup& markup, const PmiOptions& options, double model_unit);

// False when it shows lengths that would stay in their old unit.
bool CanChangeUnit(const Markup& markup, const PmiOptions& options, double model_unit);

}  // namespace kvn::kernel
