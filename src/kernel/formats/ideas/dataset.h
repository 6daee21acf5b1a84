// A universal file is a row of datasets: a number that tells what it holds, then lines of numbers, between lines of -1.
#pragma once

#include <optional>
#include <string_view>

namespace kvn::kernel {

class IdeasDataset {
 public:
  // The next dataset of the text, which is cut off from it; nothing at the end.
  static std::optional<IdeasDataset> Next(std::string_view& text);

  int number = 0;

  bool More() const { return !lines_.empty(); }
  std::string_view Line();
  // The next numbers, over as many lines as it takes. Throws ReadFailure where there are none.
  double Real();
  uint32_t Whole();
  void SkipRestOfLine();

 private:
  std::string_view Word();
  std::string_view lines_;
};

}  // namespace kvn::kernel
