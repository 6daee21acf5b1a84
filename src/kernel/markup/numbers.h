// The numbers that markups state, and how their texts show them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/markup/gdt.h"
#include "kernel/markup/pmi_options.h"

namespace kvn::kernel {

// Texts show numbers without their signs: what stands before them tells.
struct StatedNumber {
  double value = 0;
  bool is_length = true;
};

// A drawing shows one of the numbers: the value of a dimension, or a limit in its place.
struct Statement {
  std::vector<StatedNumber> numbers;
  bool is_needed = false;  // what the markup is about
};
using Statements = std::vector<Statement>;
Statements StatementsOf(const Markup& markup);
Statements StatementsOf(const DrawingRow& row);

// Writes the numbers of texts as a host wants them.
class NumberWriter {
 public:
  NumberWriter(const PmiOptions& options, double model_unit) : options_(options), model_unit_(model_unit) {}

  bool IsNeeded() const { return options_.digits || options_.unit; }
  // Nothing when the text shows a decimal that isn't among them, or a fraction: half of a text in inches would be
  // wrong.
  std::optional<std::string> Rewritten(std::string_view text, const Statements& statements) const;

 private:
  std::string Written(double value, bool is_length, int digits) const;

  const PmiOptions& options_;
  const double model_unit_;
};

}  // namespace kvn::kernel
