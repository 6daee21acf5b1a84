/*
 * Cuts a plot into commands in one pass that only goes forward. Next drops device controls, job
 * lines and stray characters until two letters begin a command, and these letters decide whether a
 * text, one character or numbers are read behind them. Texts are views into the content, which
 * must outlive the commands. The numbers of packed texts are decoded separately, by asking for a
 * flag and then a number in turn.
 */
#include "kernel/formats/hpgl/commands.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace kvn::kernel::hpgl {
namespace {

constexpr char kEscape = '\33';

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
char Capital(char c) { return c >= 'a' ? static_cast<char>(c - 'a' + 'A') : c; }

}  // namespace

bool CommandReader::Next(Command& command) {
  while (!rest_.empty()) {
    if (rest_[0] == kEscape) {
      SkipDeviceControl();
    } else if (rest_.starts_with("@PJL")) {
      TakeUntil('\n');
    } else if (rest_.size() < 2 || !IsLetter(rest_[0]) || !IsLetter(rest_[1])) {
      Take(1);
    } else {
      command = {.name = {Capital(rest_[0]), Capital(rest_[1])}, .numbers = {}, .text = {}};
      Take(2);
      if (command.name == "PE") {
        command.text = TakeUntil(';');
      } else if (command.name == "LB" || command.name == "BL" || command.name == "WD") {
        command.text = TakeLabel();
      } else if (command.name == "SM" || command.name == "DT") {
        // One character is taken whatever it is, even a digit, so this must not go through
        // ReadNumbers. A semicolon means that none is given.
        command.text = rest_.starts_with(';') ? rest_.substr(0, 0) : Take(1);
        if (command.name == "DT") label_end_ = command.text.empty() ? '\3' : command.text[0], has_label_ends_ = true;
      } else {
        ReadNumbers(command);
      }
      return true;
    }
  }
  return false;
}

std::string_view CommandReader::Take(size_t count) {
  const std::string_view taken = rest_.substr(0, count);
  rest_.remove_prefix(taken.size());
  return taken;
}

std::string_view CommandReader::TakeUntil(char end) {
  const std::string_view taken = Take(std::min(rest_.find(end), rest_.size()));
  Take(1);
  return taken;
}

// Control characters get lost on the way of a file: then labels end with their line.
std::string_view CommandReader::TakeLabel() {
  // Once the end mark is missing from the rest, labels end with their line until DT sets a mark
  // again.
  has_label_ends_ = has_label_ends_ && rest_.find(label_end_) != rest_.npos;
  return TakeUntil(has_label_ends_ ? label_end_ : '\n');
}

void CommandReader::ReadNumbers(Command& command) {
  while (!rest_.empty()) {
    const char c = rest_[0];
    if (c == '"') {  // a comment, or a title
      Take(1), TakeUntil('"');
    } else if (IsDigit(c) || c == '-' || c == '.') {
      double number = 0;  // a letter behind it begins a command and is no exponent
      const char* const end =
          std::from_chars(rest_.data(), rest_.data() + rest_.size(), number, std::chars_format::fixed).ptr;
      // A lone minus parses as nothing; taking at least one character keeps the loop moving, and a
      // 0 is stored.
      Take(std::max<size_t>(end - rest_.data(), 1));
      // The limit also keeps later conversions to int in range. A minus needs no separator: 10-5
      // gives 10 and -5.
      command.numbers.push_back(std::isnan(number) ? 0 : std::clamp(number, -1e9, 1e9));
    } else if (c == ',' || c == '+' || (c != kEscape && static_cast<unsigned char>(c) <= ' ')) {
      Take(1);
    } else {
      return;
    }
  }
}

void CommandReader::SkipDeviceControl() {
  Take(1);
  if (rest_.starts_with('.')) {  // of the plotter: a letter, and up to a colon the numbers of some
    Take(2);
    const size_t end = rest_.find_first_not_of("0123456789;");
    if (end != rest_.npos && rest_[end] == ':') Take(end + 1);
  } else if (rest_.starts_with('%')) {  // of the printer: another language begins
    Take(1);
    Take(std::min(rest_.find_first_not_of("-0123456789"), rest_.size()));
    if (Take(1) != "A") return;
    size_t end = 0;  // where this one goes on
    // Stops before the escape that leads back, so that Next handles it; without one, the rest is
    // dropped.
    do end = rest_.find("\33%", end + 1);
    while (end != rest_.npos && rest_.substr(end, 4).find('B') == rest_.npos);
    has_pictures_ |= Take(end).find("\33*b") != rest_.npos;
  } else if (!rest_.empty() && rest_[0] >= '!' && rest_[0] <= '/') {  // numbers with letters, the last one a capital
    const size_t end = rest_.find_first_of("@ABCDEFGHIJKLMNOPQRSTUVWXYZ");
    const std::string_view setting = Take(end == rest_.npos ? end : end + 1);
    if (!setting.ends_with('W')) return;
    size_t size = 0;  // of what follows, which is no text
    // In *b120W the digits begin behind the b, so 120 bytes are skipped that could otherwise look
    // like commands.
    const size_t start = setting.find_last_not_of("0123456789", setting.size() - 2) + 1;
    std::from_chars(setting.data() + start, setting.data() + setting.size(), size);
    has_pictures_ |= setting.starts_with("*b");
    Take(size);
  } else {
    // The letter has to go too: an escape with E before IN would otherwise leave EI as a command.
    Take(1);
  }
}

char PackedNumbers::Flag() {
  while (!rest_.empty()) {
    const char c = static_cast<char>(rest_[0] & 0x7f);
    // From '?' on, characters are digits of a number, so this one stays for Number.
    if (c >= '?') return 0;
    rest_.remove_prefix(1);
    if (c == '7') is_narrow_ = true;
    else if (c == ':' || c == '<' || c == '=' || c == '>') return c;
  }
  return 0;
}

std::optional<double> PackedNumbers::Number() {
  const int bits = is_narrow_ ? 5 : 6;
  uint64_t number = 0;
  for (int shift = 0; !rest_.empty();) {
    const auto c = static_cast<unsigned char>(rest_[0] & (is_narrow_ ? 0x7f : 0xff));
    rest_.remove_prefix(1);
    const int digit = (c & 0x7f) - '?';
    if (digit < 0) continue;
    const bool is_last = is_narrow_ ? digit >> bits : c >> 7;
    // Digits from bit 50 on are dropped, which keeps the shift valid. With five bits, "Ge" gives 8
    // and then 6, the latter marked as last: 8 + 6 * 32 = 200, and without the sign bit 100.
    if (shift < 50) number |= static_cast<uint64_t>(digit & ((1 << bits) - 1)) << shift;
    shift += bits;
    if (!is_last) continue;
    const auto size = static_cast<double>(number >> 1);  // the lowest bit is the sign
    return std::clamp(number & 1 ? -size : size, -1e9, 1e9);
  }
  return {};
}

}  // namespace kvn::kernel::hpgl
