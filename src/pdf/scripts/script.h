// Scripts as texts: what C++ puts into them, and their named sections.
//
// Many writers share one script. Each owns a section, which it can replace or take away:
//
//   //<Name>
//   content
//   //</Name>
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kvn::pdf {

// A string literal with its quotes. Names from models and documents reach a script in no other way.
std::string Quoted(std::string_view utf8);

// "1, 2, 3": the elements of an array as write(element) has them.
template <class Range, class F>
std::string Joined(const Range& range, F&& write, std::string_view separator = ", ") {
  std::string list;
  for (const auto& element : range) list.append(list.empty() ? "" : separator).append(write(element));
  return list;
}

// A section by itself; without a name just the content.
std::string MakeSection(std::string_view name, std::string_view content);
bool HasSection(std::string_view script, std::string_view name);
// The content of the first section of this name; empty when there is none.
std::string SectionOf(std::string_view script, std::string_view name);
// Puts the content in the place of the section, else at the end. Empty content takes the section away.
void SetSection(std::string& script, std::string_view name, std::string_view content);
std::vector<std::string> SectionNames(std::string_view script);

}  // namespace kvn::pdf
