// Files are full of numbers, and most faults lie in what the numbers say. Half of the mutations put another number in the
// place of one: an extreme one, or one that the file has elsewhere, which makes references lead astray.
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <string_view>

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t most);

namespace {

constexpr std::string_view kExtremes[] = {"0",    "1",     "-1",   "2",      "3",          "1.",         "-1.", "0.5",
                                          "1E9",  "1E-9",  "1E99", "1E300",  "-1E300",     "1E-300",     "255", "1000",
                                          "1E-5", "65535", "1E5",  "100000", "2147483647", "4294967296", "nan", ""};

std::string_view NumberAt(std::string_view text, size_t at) {
  const auto is_number = [&](size_t i) {
    const char c = text[i];
    return std::isdigit(static_cast<unsigned char>(c)) || c == '.' || c == '-' || c == '+' || c == 'E' || c == 'e';
  };
  while (at < text.size() && !std::isdigit(static_cast<unsigned char>(text[at]))) ++at;
  size_t end = at;
  while (at > 0 && is_number(at - 1)) --at;
  while (end < text.size() && is_number(end)) ++end;
  return text.substr(at, end - at);
}

// In binary files, with either end first.
struct Real {
  size_t at = std::string::npos;
  double value = 0;
  bool has_high_byte_first = false;
};

void Reverse(double& value) {
  auto* const bytes = reinterpret_cast<char*>(&value);
  std::reverse(bytes, bytes + sizeof value);
}

// The next one that could be a size of something.
Real RealAt(std::string_view bytes, size_t at) {
  for (Real real; at + sizeof(double) <= bytes.size(); ++at) {
    real.at = at;
    std::memcpy(&real.value, bytes.data() + at, sizeof(double));
    for (const bool has_high_byte_first : {false, true}) {
      real.has_high_byte_first = has_high_byte_first;
      if (std::abs(real.value) > 1e-6 && std::abs(real.value) < 1e6) return real;
      Reverse(real.value);
    }
  }
  return {};
}

constexpr double kExtremeReals[] = {0,     1,    -1,   0.5,    2,      1e-9,
                                    1e-16, 1e15, 1e99, -1e300, 1e-300, std::numeric_limits<double>::quiet_NaN()};

size_t ChangeReals(uint8_t* data, size_t size, size_t most, std::minstd_rand& random) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  for (int changes = 1 + random() % 3; changes > 0; --changes) {
    const Real old = RealAt(bytes, random() % size);
    if (old.at == bytes.npos) return LLVMFuzzerMutate(data, size, most);
    const Real other = RealAt(bytes, random() % size);
    double value =
        random() % 2 && other.at != bytes.npos ? other.value : kExtremeReals[random() % std::size(kExtremeReals)];
    if (old.has_high_byte_first) Reverse(value);
    std::memcpy(data + old.at, &value, sizeof value);
  }
  return size;
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t most, unsigned int seed) {
  std::minstd_rand random(seed);
  if (size == 0 || random() % 2) return LLVMFuzzerMutate(data, size, most);
  if (std::memchr(data, 0, size) && random() % 4) return ChangeReals(data, size, most, random);  // no text
  std::string text(reinterpret_cast<const char*>(data), size);
  for (int changes = 1 + random() % 3; changes > 0; --changes) {
    const std::string_view old = NumberAt(text, random() % text.size());
    if (old.empty()) return LLVMFuzzerMutate(data, size, most);
    std::string number(random() % 2 ? NumberAt(text, random() % text.size())
                                    : kExtremes[random() % std::size(kExtremes)]);
    if (number.size() < old.size()) number.resize(old.size(), ' ');  // IGES files count their columns
    text.replace(old.data() - text.data(), old.size(), number);
  }
  if (text.size() > most) return LLVMFuzzerMutate(data, size, most);
  return text.copy(reinterpret_cast<char*>(data), text.size());
}
