// I-DEAS universal files: nodes and elements of a mesh, with groups, colours and traced lines. Results that hang on
// them have no place in a model.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsIdeas(const Source& source);
FileInformation DescribeIdeas(const Source& source);
void ReadIdeas(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kIdeasModule{
    .recognises = IsIdeas, .read = ReadIdeas, .describe = DescribeIdeas, .is_read_in_steps = true};

}  // namespace kvn::kernel
