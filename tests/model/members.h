// The members of all structures, by their names in the headers.
#pragma once

#include <kvnlibs/kvnlibs.h>

#include <string_view>

namespace kvn::test {

// Calls the function with the name of each member of a structure and the member.
#define KVN_STRUCTURE(structure, members)             \
  template <class F>                                  \
  void ForEachMember(structure& data, F&& function) { \
    members                                           \
  }
#define X(member) function(#member, data.member);
#include "structure_members.inc"
#undef X
#undef KVN_STRUCTURE

}  // namespace kvn::test
