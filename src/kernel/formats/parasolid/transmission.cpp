#include "kernel/formats/parasolid/transmission.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::parasolid {
namespace {

constexpr double kUnset = std::numeric_limits<double>::quiet_NaN();
constexpr double kUnsetReal = -3.14158e13, kUnsetWhole = -32764;  // as binary files have them

// Numbers end with a blank, letters with nothing. Lines end anywhere.
class TextInput {
 public:
  explicit TextInput(std::string_view content) {
    text_.reserve(content.size());
    for (size_t at = 0; at < content.size();) {
      const size_t end = std::min(content.find_first_of("\r\n", at), content.size());
      std::string_view line = content.substr(at, end - at);
      at = std::min(content.find_first_not_of("\r\n", end), content.size());
      // Blanks that fill up a line: the one that counts begins the next.
      if (at < content.size() && content[at] == ' ') line = line.substr(0, line.find_last_not_of(' ') + 1);
      text_ += line;
    }
  }

  void SetVersion(int modeller) { has_escapes_ = modeller >= 1201000; }
  size_t Left() const { return text_.size() - at_; }

  char Letter() {
    if (blanks_ > 0) return --blanks_, ' ';
    const char c = Take();
    if (c != '\\' || !has_escapes_) return c;
    switch (const char code = Take()) {
      case '0':
        return '\0';
      case 'n':
        return '\n';
      case 'r':
        return '\r';
      case '9':  // as many blanks
        blanks_ = 8;
        return ' ';
      default:
        return code;
    }
  }
  char Peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
  bool Logical() { return Take() == 'T'; }

  double Real() {
    while (Peek() == ' ') ++at_;
    if (Peek() == '?') return ++at_, kUnset;
    const char* const end = text_.data() + text_.size();
    double value = 0;
    const auto [rest, error] = std::from_chars(text_.data() + at_, end, value);
    if (error != std::errc() && error != std::errc::result_out_of_range) throw Unreadable{"a number expected"};
    at_ = rest - text_.data();
    if (Peek() == ' ') ++at_;
    return value;
  }
  double Whole() { return Real(); }
  double Short() { return Real(); }
  double Byte() { return Real(); }
  double Index() { return Real(); }
  void Reals(double* values, size_t count) {  // one mark unsets all
    const bool is_unset = Peek() == '?';
    values[0] = Real();
    for (size_t i = 1; i < count; ++i) values[i] = is_unset ? kUnset : Real();
  }

 private:
  char Take() {
    if (at_ >= text_.size()) throw Unreadable{"the file ends"};
    return text_[at_++];
  }

  std::string text_;
  size_t at_ = 0;
  bool has_escapes_ = false;
  int blanks_ = 0;
};

// How machines of the eighties wrote doubles: the words in their own order, another exponent, no infinities.
double FromVax(uint64_t bits) {
  uint64_t words = 0;
  for (int i = 0; i < 4; ++i) words = words << 16 | (bits >> 16 * i & 0xffff);
  const int exponent = static_cast<int>(words >> 55 & 0xff);
  if (exponent == 0) return 0;
  const double share = static_cast<double>((words & 0x7fffffffffffff) | 0x80000000000000) / 0x100000000000000;
  return std::ldexp(words >> 63 ? -share : share, exponent - 128);
}

class BinaryInput {
 public:
  BinaryInput(std::string_view content, bool is_little, bool is_vax) : rest_(content, !is_little), is_vax_(is_vax) {}

  void SetVersion(int) {}
  size_t Left() const { return rest_.left(); }

  char Letter() { return rest_.Get<char>(); }
  char Peek() const { return rest_.left() > 0 ? rest_.rest()[0] : '\0'; }
  bool Logical() { return Letter() != 0; }
  double Byte() { return rest_.Get<uint8_t>(); }
  double Short() { return OrUnset(rest_.Get<int16_t>()); }
  double Whole() { return OrUnset(rest_.Get<int32_t>()); }
  double Real() {
    const double value = is_vax_ ? FromVax(rest_.Get<uint64_t>()) : rest_.Get<double>();
    return std::abs(value / kUnsetReal - 1) < 1e-12 ? kUnset : value;
  }
  double Index() {  // one short where that is enough
    int low = rest_.Get<int16_t>(), high = 0;
    if (low < 0) low = -low, high = rest_.Get<int16_t>();
    return high * 32767. + low - 1;
  }
  void Reals(double* values, size_t count) {
    std::generate_n(values, count, [this] { return Real(); });
  }

 private:
  static double OrUnset(int32_t value) { return value == kUnsetWhole ? kUnset : value; }

  Bytes rest_;
  bool is_vax_;
};

// The part after an underscore, and the first before any.
int PartOf(std::string_view schema, int part) {
  for (; part > 0; --part) {
    const size_t end = schema.find('_');
    if (end == std::string_view::npos) return 0;
    schema.remove_prefix(end + 1);
  }
  int number = 0;
  std::from_chars(schema.data(), schema.data() + schema.size(), number);
  return number;
}

}  // namespace

template <class Input>
class NodeReader {
 public:
  // With another version than the file states, where that isn't 0.
  NodeReader(Input& input, Transmission& file, int version) : input_(input), file_(file), version_(version) {}

  void ReadHeader() {
    file_.creator_ = String(input_.Short());
    const size_t version = file_.creator_.find_last_not_of("0123456789") + 1;
    int modeller = 0;
    std::from_chars(file_.creator_.data() + version, file_.creator_.data() + file_.creator_.size(), modeller);
    input_.SetVersion(modeller);
    const std::string schema = String(input_.Whole());
    if (!schema.starts_with("SCH_")) throw Unreadable{"no schema"};
    if (version_ == 0) version_ = PartOf(schema, 2);
    describes_itself_ = PartOf(schema, 3) != 0;
    if (describes_itself_) input_.Short();  // how many types there are
    user_fields_ = CheckedCount(input_.Whole(), 16);
  }

  int Version() const { return version_; }
  bool DescribesItself() const { return describes_itself_; }

  void ReadNodes() {
    constexpr int kEnd = 1;
    while (true) {
      const double type = input_.Short();
      if (type == kEnd) break;
      if (!(type > kEnd && type < 0x8000)) throw Unreadable{"an unknown node"};
      ReadNode(LayoutFor(static_cast<NodeType>(type)));
    }
    file_.is_whole_ = true;
  }

 private:
  std::string String(double length) {
    std::string text(CheckedCount(length, input_.Left()), ' ');
    for (char& c : text) c = input_.Letter();
    return text;
  }

  const NodeLayout& LayoutFor(NodeType type) {
    std::unique_ptr<NodeLayout>& layout = file_.layouts_[type];
    if (layout) return *layout;
    std::optional<NodeLayout> known = LayoutOf(type, describes_itself_ ? kBaseVersion : version_);
    if (describes_itself_) known = Described(type, known);
    if (!known) throw Unreadable{"an unknown node"};
    layout = std::make_unique<NodeLayout>(std::move(*known));
    return *layout;
  }

  // How the type differs from the one of the base version, or, where that hasn't it, all of its fields.
  std::optional<NodeLayout> Described(NodeType type, const std::optional<NodeLayout>& base) {
    constexpr int kUnchanged = 255;
    constexpr std::string_view kSteps = "CDIAZ";
    const double count = input_.Byte();
    if (count == kUnchanged) return base;
    NodeLayout layout{type, {}};
    if (kSteps.find(input_.Peek()) == std::string_view::npos) {
      String(input_.Byte());  // its name
      String(input_.Byte());  // what it is
      for (int i = 0; i < count; ++i) layout.Add(DescribedField());
      return layout;
    }
    for (size_t next = 0;;) {
      const char step = input_.Letter();
      if (step == 'Z') return layout;
      if (step == 'I' || step == 'A') {
        layout.Add(DescribedField());
        continue;
      }
      if ((step != 'C' && step != 'D') || !base || next >= base->fields.size()) throw Unreadable{"an unknown node"};
      if (step == 'C') layout.Add(base->fields[next]);
      ++next;
    }
  }

  NodeField DescribedField() {
    const std::string name = String(input_.Byte());
    NodeField field{FieldName::Of(name), 'p'};
    const bool is_pointer = input_.Short() != 0;
    const size_t count = CheckedCount(input_.Index(), 0xffff);
    if (!is_pointer) {
      const std::string type = String(input_.Byte());
      if (type.size() != 1) throw Unreadable{"an unknown field"};
      field.type = type[0];
    }
    // 0 is for a single value, 1 for as many as the node says. Some of these aren't there, only their number is.
    field.count = count == 0 ? 1 : count == 1 ? 0 : static_cast<uint32_t>(count);
    if (field.count == 0 && !input_.Logical()) field.type = NodeField::kAbsent;
    return field;
  }

  void ReadNode(const NodeLayout& layout) {
    const size_t repeated = layout.IsVariable() ? CheckedCount(input_.Whole(), input_.Left()) : 0;
    const size_t index = CheckedCount(input_.Index(), 0x7fffffff);
    if (index == 0) throw Unreadable{"a node without number"};
    const Transmission::Record record{&layout, file_.values_.size(), static_cast<uint32_t>(repeated)};
    for (const NodeField& field : layout.fields)
      for (uint32_t i = field.count ? field.count : record.repeated; i > 0; --i) ReadValue(field.type);
    if (IsVisible(layout.type))
      for (size_t i = 0; i < user_fields_; ++i) input_.Whole();
    file_.nodes_.try_emplace(static_cast<uint32_t>(index), record);
  }

  void ReadValue(char type) {
    std::vector<double>& values = file_.values_;
    switch (type) {
      case 'u':
        values.push_back(input_.Byte());
        return;
      case 'c':
        values.push_back(static_cast<unsigned char>(input_.Letter()));
        return;
      case 'l':
        values.push_back(input_.Logical());
        return;
      case 'n':
      case 'w':
        values.push_back(input_.Short());
        return;
      case 'd':
      case 't':
        values.push_back(input_.Whole());
        return;
      case 'p':
        values.push_back(input_.Index());
        return;
      case 'f':
        values.push_back(input_.Real());
        return;
      case 'i':
      case 'v':
      case 'h':
      case 'b': {
        const size_t count = NodeField{"", type}.Size();
        values.resize(values.size() + count);
        input_.Reals(values.data() + values.size() - count, count);
        return;
      }
      case NodeField::kAbsent:
        return;
    }
    throw Unreadable{"an unknown field"};
  }

  Input& input_;
  Transmission& file_;
  int version_;
  bool describes_itself_ = false;
  size_t user_fields_ = 0;
};

// Behind the lines for people, which not all files have.
static std::string_view WithoutPreface(std::string_view content) {
  constexpr std::string_view kEnd = "**END_OF_HEADER";
  const size_t end = content.starts_with("**") ? content.find(kEnd) : std::string_view::npos;
  if (end != std::string_view::npos) content.remove_prefix(end + kEnd.size());
  return content.substr(std::min(content.find_first_not_of("*\r\n "), content.size()));
}

template <class Input>
void Transmission::Read(const Input& content) {
  // Nobody published in which version fields were added: where the stated one doesn't lead to the end, others may.
  std::vector<int> versions{0};
  size_t most = 0;
  for (size_t i = 0; i < versions.size() && !is_whole_; ++i) {
    Transmission attempt;
    Input input = content;
    NodeReader reader(input, attempt, versions[i]);
    try {
      reader.ReadHeader();
      if (i == 0 && !reader.DescribesItself()) {
        for (const int change : LayoutChanges()) versions.push_back(change);
        std::ranges::sort(versions.begin() + 1, versions.end(), {},
                          [&](int version) { return std::abs(version - reader.Version()); });
      }
      reader.ReadNodes();
    } catch (const Unreadable&) {
      // What came before it is there.
    }
    if (attempt.nodes_.size() <= most) continue;
    most = attempt.nodes_.size();
    std::swap(creator_, attempt.creator_), std::swap(layouts_, attempt.layouts_), std::swap(nodes_, attempt.nodes_);
    std::swap(values_, attempt.values_), std::swap(is_whole_, attempt.is_whole_);
  }
}

Transmission::Transmission(std::string_view content) {
  content = WithoutPreface(content);
  if (content.substr(0, 100).find("(deltas)") != std::string_view::npos) {
    Report(Severity::Warning, "Changes between the states of a partition can't be read without it");
    throw ReadFailure{};
  }
  if (content.starts_with('T')) {
    Read(TextInput(content.substr(1)));
  } else if (content.starts_with(std::string_view("PS\0\0", 4))) {
    Read(BinaryInput(content.substr(4), false, false));
  } else if (content.starts_with(std::string_view("PS\0\1", 4)) && content.size() > 7) {
    if (content[6] != 0) throw ReadFailure{};  // letters of other machines than ours
    Read(BinaryInput(content.substr(7), content[4] != 0, content[5] != 0));
  } else if (content.starts_with('B') && content.size() > 2) {
    Read(BinaryInput(content.substr(1), content[1] != 0, false));  // the length of the next text is a small number
  }
  if (!Root()) throw ReadFailure{};
}

Node Transmission::At(uint32_t index) const {
  const auto found = nodes_.find(index);
  Node node;
  if (found == nodes_.end()) return node;
  node.file_ = this;
  node.layout_ = found->second.layout;
  node.values_ = values_.data() + found->second.first;
  node.repeated_ = found->second.repeated;
  node.index_ = index;
  return node;
}

std::vector<Node> Transmission::AllOf(NodeType type) const {
  std::vector<Node> found;
  for (const auto& [index, record] : nodes_)
    if (record.layout->type == type) found.push_back(At(index));
  std::ranges::sort(found, {}, &Node::index);
  return found;
}

std::vector<Node> Transmission::Chain(Node first, FieldName next) const {
  constexpr size_t kMostSteps = 1000;  // for each node
  std::vector<Node> chain;
  for (Node node = first; node; node = node.To(next)) {
    if (node == first && !chain.empty()) break;
    if (chain.size() > nodes_.size() || ++steps_ > kMostSteps * nodes_.size()) throw Unreadable{"nodes in a circle"};
    chain.push_back(node);
  }
  return chain;
}

std::pair<const NodeField*, size_t> Node::Find(FieldName field) const {
  const NodeField* const found = layout_ ? layout_->Find(field) : nullptr;
  return {found, !found ? 0 : found->count ? found->count : repeated_};
}

size_t Node::Count(FieldName field) const { return Find(field).second; }

double Node::Number(FieldName field, size_t i) const {
  const auto [found, count] = Find(field);
  return i < count && found->Size() > 0 ? values_[found->at + i * found->Size()] : kUnset;
}

int Node::Whole(FieldName field, size_t i) const {
  const double number = Number(field, i);
  return std::abs(number) < 0x7fffffff ? static_cast<int>(number) : 0;
}

char Node::Letter(FieldName field, size_t i) const { return static_cast<char>(Whole(field, i)); }

gp_XYZ Node::Triple(FieldName field, size_t i) const {
  const auto [found, count] = Find(field);
  if (i >= count || found->Size() != 3) return {kUnset, kUnset, kUnset};
  const double* const values = values_ + found->at + 3 * i;
  return {values[0], values[1], values[2]};
}

std::string Node::Text(FieldName field) const {
  const size_t count = Count(field);
  if (type() == NodeType::UnicodeCharacters) {
    std::u16string text;
    for (size_t i = 0; i < count; ++i) text += static_cast<char16_t>(Whole(field, i));
    return Utf16ToUtf8(text).value_or("");
  }
  std::string text;
  for (size_t i = 0; i < count; ++i) text += Letter(field, i);
  return ToUtf8(text);
}

Node Node::To(FieldName field, size_t i) const {
  const double index = Number(field, i);
  return index > 0 && index < 0x80000000 ? file_->At(static_cast<uint32_t>(index)) : Node();
}

}  // namespace kvn::kernel::parasolid
