/*
 * Splits references into a file and an id, and text into numbers, for the other readers of the
 * format.
 */
#include "kernel/formats/3dxml/package.h"

#include <charconv>

namespace kvn::kernel {

Target3dxml Target3dxmlOf(std::string_view reference, const std::string& referring) {
  constexpr std::string_view kScheme = "urn:3DXML:", kHere = "loc:", kElsewhere = "ext:";
  if (reference.starts_with(kScheme)) reference.remove_prefix(kScheme.size());
  if (const size_t here = reference.find(kHere); here != reference.npos)
    return {referring, std::string(reference.substr(here + kHere.size()))};
  if (const size_t elsewhere = reference.find(kElsewhere); elsewhere != reference.npos)
    reference.remove_prefix(elsewhere + kElsewhere.size());
  // An empty reference passes this test too and gives the referring file with an empty id.
  if (reference.find_first_not_of("0123456789") == reference.npos) return {referring, std::string(reference)};
  // Without '#', as in "plate.3DRep", this is the end of the text and the id stays empty: the
  // whole file is meant.
  const size_t hash = std::min(reference.find('#'), reference.size());
  const std::string file = WithoutEscapes(reference.substr(0, hash));
  return {file.empty() ? referring : file, std::string(reference.substr(std::min(hash + 1, reference.size())))};
}

std::vector<double> Numbers3dxml(std::string_view text) {
  std::vector<double> numbers;
  while (true) {
    // The plus sign is skipped because from_chars doesn't accept it.
    text.remove_prefix(std::min(text.find_first_not_of(" ,\t\r\n+"), text.size()));
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // Empty text ends here too. A number out of range isn't invalid: it goes in as 0, so those
    // after it keep their places.
    if (error == std::errc::invalid_argument) return numbers;
    numbers.push_back(number);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
  }
}

}  // namespace kvn::kernel
