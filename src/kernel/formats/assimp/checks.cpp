#include "kernel/formats/assimp/checks.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/text.h"
#include "kernel/formats/module.h"
#include "kernel/formats/scene/xml.h"

namespace kvn::kernel {
namespace {

constexpr size_t kDeepestNode = 500, kMostNodes = 200'000;  // assimp takes some KB for each

// What leads where. It must not lead back.
template <class Key>
class Links {
 public:
  void Add(const Key& from, const Key& to) { links_[from].push_back(to); }

  // The limit is that of the ways that lead anywhere: so many nodes come of it.
  void Check(size_t limit = SIZE_MAX) const {
    std::unordered_map<Key, size_t> counts;  // of links that lead to each
    std::unordered_map<Key, size_t> ways;
    size_t all_ways = 0;
    for (const auto& [from, targets] : links_)
      for (const Key& to : targets) ++counts[to];
    std::vector<Key> free;
    for (const auto& [from, targets] : links_)
      if (!counts.contains(from)) free.push_back(from);
    // Takes away what nothing leads to, again and again; a circle stays.
    size_t left = counts.size();
    while (!free.empty()) {
      const Key key = free.back();
      free.pop_back();
      const size_t own_ways = std::max<size_t>(ways[key], 1);
      if (own_ways > limit || (all_ways += own_ways) > limit) throw ReadFailure{};
      const auto targets = links_.find(key);
      if (targets == links_.end()) continue;
      for (const Key& to : targets->second) {
        ways[to] = std::min(ways[to] + own_ways, limit);
        if (--counts[to] == 0) free.push_back(to), --left;
      }
    }
    if (left > 0) throw ReadFailure{};
  }

 private:
  std::unordered_map<Key, std::vector<Key>> links_;
};

std::vector<size_t> NumbersIn(const std::string& text) {
  std::vector<size_t> numbers;
  for (const char* at = text.c_str();;) {
    char* end;
    const size_t number = std::strtoull(at, &end, 10);
    if (end == at) return numbers;
    numbers.push_back(number);
    at = end;
  }
}

constexpr std::string_view kWhole = "0123456789", kReal = "0123456789+-.eEnaifNAIF";

// Of other words assimp makes nothing, again and again.
size_t CountNumbers(std::string_view text, std::string_view characters) {
  size_t count = 0;
  for (;;) {
    text = Trimmed(text);
    if (text.empty()) return count;
    const size_t end = std::min(text.find_first_not_of(characters), text.size());
    if (end == 0) throw ReadFailure{};
    text.remove_prefix(end);
    ++count;
  }
}

// Nothing that assimp could take for another number.
size_t IndexOr(const XmlReader& xml, std::string_view attribute, size_t otherwise) {
  if (xml.Raw(attribute).empty()) return otherwise;
  const auto index = xml.Index(attribute);
  if (!index) throw ReadFailure{};
  return *index;
}

// An array has as many numbers as it says, and the accessor beside it reads no more.
void CheckSource(XmlReader& xml) {
  std::optional<size_t> size;  // of the array, when it stands here
  while (xml.Next() && !xml.IsEnd("source")) {
    if (xml.IsStart("float_array") || xml.IsStart("Name_array") || xml.IsStart("IDREF_array")) {
      size = IndexOr(xml, "count", 0);
      const bool has_numbers = xml.IsStart("float_array");
      if (has_numbers && CountNumbers(xml.Content(), kReal) < *size) throw ReadFailure{};
    } else if (xml.IsStart("accessor")) {
      const size_t count = IndexOr(xml, "count", 0), stride = IndexOr(xml, "stride", 1);
      if (!size) continue;
      const size_t offset = IndexOr(xml, "offset", 0);
      if (stride == 0 || offset > *size || count > (*size - offset) / stride) throw ReadFailure{};
    }
  }
}

// Everything that draws its corners from one list, "p".
void CheckPrimitives(XmlReader& xml) {
  const std::string kind(xml.name());
  const size_t count = IndexOr(xml, "count", 0);
  const size_t corners = kind == "triangles" ? 3 : kind == "lines" ? 2 : 0;  // 0 when the file lists them
  size_t stride = 1, needed = corners * count, given = 0;
  bool has_sizes = kind != "polylist" || count == 0;
  while (xml.Next() && !xml.IsEnd(kind)) {
    if (xml.IsStart("input")) {
      stride = std::max<size_t>(stride, IndexOr(xml, "offset", 0) + 1);
    } else if (xml.IsStart("vcount")) {
      const std::vector<size_t> sizes = NumbersIn(xml.Content());
      if (sizes.size() < count) throw ReadFailure{};
      has_sizes = true;
      for (size_t i = 0; i < count; ++i) needed += std::min<size_t>(sizes[i], UINT32_MAX);
    } else if (xml.IsStart("p")) {
      given += CountNumbers(xml.Content(), kWhole);
    }
  }
  if (!has_sizes || ((corners > 0 || kind == "polylist") && given / stride < needed)) throw ReadFailure{};
}

template <class T>
T Load(std::string_view bytes, size_t at) {
  T value;
  if (at > bytes.size() || bytes.size() - at < sizeof value) throw ReadFailure{};
  std::memcpy(&value, &bytes[at], sizeof value);
  return value;
}

// A record in a binary FBX file: where it ends, its values, and the records below them.
struct Record {
  size_t end = 0, values = 0, below = 0;
  std::string_view name;
};
Record RecordAt(std::string_view file, size_t at, bool is_wide) {
  const auto number = [&](size_t i) {
    return is_wide ? static_cast<size_t>(Load<uint64_t>(file, at + 8 * i)) : Load<uint32_t>(file, at + 4 * i);
  };
  Record record;
  record.end = number(0);
  const size_t head = at + (is_wide ? 24 : 12), name_size = Load<uint8_t>(file, head), size = number(2);
  if (record.end == 0) return record;
  record.values = head + 1 + name_size;
  if (record.end <= at || record.end > file.size() || record.values > record.end || size > record.end - record.values)
    throw ReadFailure{};
  record.below = record.values + size;
  record.name = file.substr(head + 1, name_size);
  return record;
}

void AddBinaryLinks(std::string_view file, Links<int64_t>& links) {
  const bool is_wide = Load<uint32_t>(file, 23) >= 7500;
  for (size_t at = 27; at < file.size();) {
    const Record record = RecordAt(file, at, is_wide);
    if (record.end == 0) return;
    for (size_t inner = record.below; record.name == "Connections" && inner < record.end;) {
      const Record link = RecordAt(file, inner, is_wide);
      if (link.end == 0) break;
      // "S" 2 "OO", "L" object, "L" to
      if (file.substr(link.values, 7) == std::string_view("S\2\0\0\0OO", 7))
        links.Add(Load<int64_t>(file, link.values + 17), Load<int64_t>(file, link.values + 8));
      inner = link.end;
    }
    at = record.end;
  }
}

void AddTextLinks(std::string_view text, Links<int64_t>& links) {
  constexpr std::string_view kLink = "\"OO\",";
  for (size_t at = text.find(kLink); at != std::string_view::npos; at = text.find(kLink, at + 1)) {
    const std::string line(text.substr(at + kLink.size(), 50));
    char* end;
    const int64_t object = std::strtoll(line.c_str(), &end, 10);
    if (*end == ',') links.Add(std::strtoll(end + 1, nullptr, 10), object);
  }
}

}  // namespace

void CheckDae(std::string_view text) {
  Links<std::string> links;
  std::vector<std::string> open;  // nodes around the present place
  for (XmlReader xml(text); xml.Next();) {
    if (xml.IsStart("node")) {
      std::string id = xml.Text("id");
      if (id.empty()) id = " " + std::to_string(xml.position());  // no reference finds it
      if (!open.empty()) links.Add(open.back(), id);
      open.push_back(std::move(id));
      if (open.size() > kDeepestNode) throw ReadFailure{};
    } else if (xml.IsEnd("node")) {
      open.pop_back();
    } else if (xml.IsStart("instance_node") && !open.empty()) {
      const std::string url = xml.Text("url");
      links.Add(open.back(), url.substr(url.starts_with('#')));
    } else if (xml.IsStart("source")) {
      CheckSource(xml);
    } else if (xml.IsStart("triangles") || xml.IsStart("polylist") || xml.IsStart("lines")) {
      CheckPrimitives(xml);
    }
  }
  links.Check(kMostNodes);
}

void CheckFbx(std::string_view content) {
  Links<int64_t> links;
  if (content.starts_with("Kaydara FBX Binary")) AddBinaryLinks(content, links);
  else AddTextLinks(content, links);
  links.Check();
}

}  // namespace kvn::kernel
