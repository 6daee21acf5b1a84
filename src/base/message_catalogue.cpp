#include "base/message_catalogue.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>

namespace kvn {
namespace {

using Family = std::map<std::string, std::string>;  // number to text

std::string Unescaped(const std::string& text) {
  constexpr std::string_view kLetters = "bfnrtv", kCharacters = "\b\f\n\r\t\v";
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\') {
      result += text[i];
    } else if (++i < text.size()) {
      const size_t letter = kLetters.find(text[i]);
      result += letter == std::string_view::npos ? text[i] : kCharacters[letter];
    }
  }
  return result;
}

Family ReadFamily(const std::string& name) {
  Family family;
  const char* folder = std::getenv("PLOVMSGS");
  const char* language = std::getenv("PLOVLNG");
  if (!folder || !language) return family;
  const std::string path = std::string(folder) + "/" + name + "." + language;
  std::ifstream file(path);
  if (!file) std::fprintf(stderr, "Unable to read message file %s.\n\n", path.c_str());
  for (std::string line; std::getline(file, line);) {
    if (!line.empty() && line.back() == '\r') line.pop_back();
    const size_t colon = line.find(':');
    if (line.starts_with('#') || colon == std::string::npos) continue;
    family.try_emplace(line.substr(0, colon), Unescaped(line.substr(colon + 1)));
  }
  return family;
}

std::string Placeholders(const std::string& text) {
  std::string found;
  for (size_t at = 0; (at = text.find('%', at)) != std::string::npos; at += 2) found += text.substr(at, 2);
  return found;
}

}  // namespace

std::string CatalogueText(const char* id, const char* default_text, int number, const char* text) {
  static std::mutex mutex;
  static std::map<std::string, Family> families;
  std::string wording = default_text;
  const std::string key = id;
  if (const size_t colon = key.find(':'); colon != std::string::npos) {
    const std::string name = key.substr(0, colon);
    std::lock_guard lock(mutex);
    const auto family = families.contains(name) ? families.find(name) : families.emplace(name, ReadFamily(name)).first;
    const auto message = family->second.find(key.substr(colon + 1));
    if (message != family->second.end() && Placeholders(message->second) == Placeholders(wording))
      wording = message->second;
  }
  std::string result;
  for (size_t i = 0; i < wording.size(); ++i) {
    if (wording.compare(i, 2, "%d") == 0) result += std::to_string(number), ++i;
    else if (wording.compare(i, 2, "%s") == 0) result += text, ++i;
    else result += wording[i];
  }
  return result;
}

}  // namespace kvn
