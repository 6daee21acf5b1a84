// The scripts of resources/ as texts: kScript_scene_lookup is what stands in js/scene_lookup.js.
#pragma once

#include <string_view>

namespace kvn::pdf {

struct ScriptText {
  const char *begin, *end;
  constexpr operator std::string_view() const { return {begin, end}; }
};

#define KVN_SCRIPT(name)                                                \
  extern "C" const char kvn_script_##name[], kvn_script_##name##_end[]; \
  inline constexpr ScriptText kScript_##name{kvn_script_##name, kvn_script_##name##_end};
#include "script_names.inc"
#undef KVN_SCRIPT

}  // namespace kvn::pdf
