/*
 * Splits a text into datasets at the lines of -1 and reads words and numbers from the front of
 * each. A dataset only views the caller's text, which must outlive it. Reading a number stops
 * right behind it, so callers drop the rest of the line before they go on by lines.
 */
#include "kernel/formats/ideas/dataset.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/fortran_number.h"

namespace kvn::kernel {
namespace {

std::string_view CutLine(std::string_view& text) {
  const size_t end = std::min(text.find('\n'), text.size());
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return line;
}

bool IsMark(std::string_view line) { return line.size() < 100 && Trimmed(line) == "-1"; }

}  // namespace

std::optional<IdeasDataset> IdeasDataset::Next(std::string_view& text) {
  while (!text.empty() && !IsMark(CutLine(text))) {
  }
  if (text.empty()) return {};
  IdeasDataset dataset;
  const std::string_view head = Trimmed(CutLine(text));
  // A head that is no number leaves number at 0.
  std::from_chars(head.data(), head.data() + head.size(), dataset.number);
  const char* const start = text.data();
  // Grows only after a line that is no mark, so the closing mark stays out; without one, the
  // dataset runs to the end of the text.
  size_t size = 0;
  while (!text.empty() && !IsMark(CutLine(text))) size = static_cast<size_t>(text.data() - start);
  dataset.lines_ = {start, size};
  return dataset;
}

std::string_view IdeasDataset::Line() { return Trimmed(CutLine(lines_)); }

void IdeasDataset::SkipRestOfLine() { CutLine(lines_); }

std::string_view IdeasDataset::Word() {
  // Where only blanks are left, find_first_not_of gives npos, which min turns into all that
  // remains.
  lines_.remove_prefix(std::min(lines_.find_first_not_of(" \t\r\n"), lines_.size()));
  if (lines_.empty()) throw ReadFailure{};
  const std::string_view word = lines_.substr(0, lines_.find_first_of(" \t\r\n"));
  lines_.remove_prefix(word.size());
  return word;
}

double IdeasDataset::Real() {
  const std::string_view word = Word();
  double number = 0;
  const char* const end = word.data() + word.size();
  const auto [next, error] = FromFortran(word.data(), end, number);
  if (error != std::errc()) throw ReadFailure{};
  // Columns may leave no room for a blank before the sign of the next.
  if (next < end) lines_ = {next, static_cast<size_t>(lines_.data() + lines_.size() - next)};
  return number;
}

uint32_t IdeasDataset::Whole() {
  const std::string_view word = Word();
  int64_t number = 0;
  if (std::from_chars(word.data(), word.data() + word.size(), number).ec != std::errc()) throw ReadFailure{};
  // Negative numbers become 0.
  return static_cast<uint32_t>(std::max<int64_t>(number, 0));
}

}  // namespace kvn::kernel
