/*
 * Turns the arguments and the result of a traced call into texts and passes them on to
 * ReportApiTrace, with helpers that write pointers, doubles and result codes.
 */
#include "frame/trace_text.h"

#include <charconv>
#include <vector>

#include <kvnlibs/misc.h>

namespace kvn {

std::string PointerText(const void* pointer) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text(16, '0');
  auto address = reinterpret_cast<uintptr_t>(pointer);
  // Fills from the right, one digit for each four bits, and leaves the leading zeros: 0x1A2 sets
  // 2, A and 1 and gives 00000000000001A2. Null stays all zeros.
  for (size_t i = text.size(); address; address >>= 4) text[--i] = kDigits[address & 15];
  return text;
}

std::string DoubleText(double value) {
  char text[32];
  const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6).ptr;
  return {text, end};
}

std::string ResultCodeText(KVNResultCode code) { return KVNMiscGetErrorMsg(code); }

void ReportCall(const char* function, uint32_t count, const TracedValue* arguments, const TracedValue* result) noexcept
    try {
  std::vector<std::string> texts(count);
  for (uint32_t i = 0; i < count; ++i) texts[i] = arguments[i].text(arguments[i].value);
  const std::string result_text = result ? result->text(result->value) : std::string();
  ReportApiTrace(function, count, texts.data(), result ? &result_text : nullptr);
} catch (const std::exception&) {
}

}  // namespace kvn
