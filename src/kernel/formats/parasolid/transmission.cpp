/*
 * Turns the bytes of a transmit file into records that can be looked up by number. The constructor
 * tells text from binary, and Read tries one or several versions, each with a new NodeReader that
 * fills a Transmission of its own; the attempt with the most nodes stays. All values lie in one
 * array of doubles, where a record knows its first one and its layout the offsets of the fields. A
 * Node is a view into that array, so it is of use only as long as its Transmission lives.
 */
#include "kernel/formats/parasolid/transmission.h"

#include <algorithm>
#include <charconv>

#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/parasolid/node_input.h"

namespace kvn::kernel::parasolid {
namespace {

// The part after an underscore, and the first before any.
int PartOf(std::string_view schema, int part) {
  // In "SCH_1200000_12006", part 2 is 12006 and part 3 is 0, because there is no third underscore.
  // Letters after the digits are ignored, and a part without leading digits gives 0.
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
    const std::string creator = String(input_.Short());
    // The digits at the end of the text are the modeller's version. For a text of digits only,
    // find_last_not_of gives npos, and adding 1 wraps it to 0, the start.
    const size_t version = creator.find_last_not_of("0123456789") + 1;
    int modeller = 0;
    std::from_chars(creator.data() + version, creator.data() + creator.size(), modeller);
    // Has to be known to the input before it reads on.
    input_.SetVersion(modeller);
    const std::string schema = String(input_.Whole());
    if (!schema.starts_with("SCH_")) throw Unreadable{"no schema"};
    // A version given to the constructor wins over the stated one; this is how Read tries others.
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
      // Negated so that NaN is refused as well, before the cast to a type.
      if (!(type > kEnd && type < 0x8000)) throw Unreadable{"an unknown node"};
      ReadNode(LayoutFor(static_cast<NodeType>(type)));
    }
    // Reached by the end mark only. Input that breaks off throws before, and what was read until
    // then stays in the file without this flag.
    file_.is_whole_ = true;
  }

 private:
  std::string String(double length) {
    std::string text(CheckedCount(length, input_.Left()), ' ');
    for (char& c : text) c = input_.Letter();
    return text;
  }

  // A file that describes itself does so where a type first occurs, so the layout is made once and
  // kept. Reading a description again for a later node would take its values for one. Records
  // point at the layout, which stays in place on the heap when Read swaps the maps.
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
    // The order of these reads is that of the file. A pointer has no letter for its type and keeps
    // 'p'.
    const bool is_pointer = input_.Short() != 0;
    const size_t count = CheckedCount(input_.Index(), 0xffff);
    if (!is_pointer) {
      const std::string type = String(input_.Byte());
      if (type.size() != 1) throw Unreadable{"an unknown field"};
      field.type = type[0];
    }
    // 0 is for a single value, 1 for as many as the node says. Some of these aren't there, only their number is.
    field.count = count == 0 ? 1 : count == 1 ? 0 : static_cast<uint32_t>(count);
    // Only fields of variable length have this logical value, so it must not be read for others.
    if (field.count == 0 && !input_.Logical()) field.type = NodeField::kAbsent;
    return field;
  }

  void ReadNode(const NodeLayout& layout) {
    const size_t repeated = layout.IsVariable() ? CheckedCount(input_.Whole(), input_.Left()) : 0;
    const size_t index = CheckedCount(input_.Index(), 0x7fffffff);
    if (index == 0) throw Unreadable{"a node without number"};
    // Made before the values are read, as its start is the present size of the array. It is
    // entered only after them, so a node that breaks off halfway is never found.
    const Transmission::Record record{&layout, file_.values_.size(), static_cast<uint32_t>(repeated)};
    for (const NodeField& field : layout.fields)
      for (uint32_t i = field.count ? field.count : record.repeated; i > 0; --i) ReadValue(field.type);
    if (IsVisible(layout.type))
      for (size_t i = 0; i < user_fields_; ++i) input_.Whole();
    // For a number that comes twice, the first record stays.
    file_.nodes_.try_emplace(static_cast<uint32_t>(index), record);
  }

  // Each call appends exactly as many doubles as the field's Size(), none for an absent one. Node
  // finds values by these offsets, so a new type has to keep to that.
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
  // Without the end mark, only asterisks, spaces and line ends at the start are skipped. If
  // nothing else is there, the result is empty.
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
  // The list grows during the first round, hence the loop by index. Each round starts with a new
  // copy of the input, and the first whole result ends the search.
  for (size_t i = 0; i < versions.size() && !is_whole_; ++i) {
    Transmission attempt;
    Input input = content;
    NodeReader reader(input, attempt, versions[i]);
    try {
      reader.ReadHeader();
      if (i == 0 && !reader.DescribesItself()) {
        for (const int change : LayoutChanges()) versions.push_back(change);
        // Nearest to the stated version first; the 0 in front was tried already. For a stated
        // 13006, changes at 12000, 14000 and 20000 are tried as 14000, 12000, 20000.
        std::ranges::sort(versions.begin() + 1, versions.end(), {},
                          [&](int version) { return std::abs(version - reader.Version()); });
      }
      reader.ReadNodes();
    } catch (const Unreadable&) {
      // What came before it is there.
    }
    // With equally many nodes the earlier attempt stays, whose version is nearer to the stated
    // one.
    if (attempt.nodes_.size() <= most) continue;
    most = attempt.nodes_.size();
    // Layouts, nodes and values belong together: records point at the layouts and count positions
    // in the values.
    std::swap(layouts_, attempt.layouts_), std::swap(nodes_, attempt.nodes_);
    std::swap(values_, attempt.values_), std::swap(is_whole_, attempt.is_whole_);
  }
}

Transmission::Transmission(std::string_view content) {
  content = WithoutPreface(content);
  if (content.substr(0, 100).find("(deltas)") != std::string_view::npos) {
    Report(Severity::Warning, "The file only has older states of a partition that is in another file");
    throw ReadFailure{};
  }
  // The lengths given for "PS" keep the zero bytes, at which a plain literal would end. Content
  // that fits none of these forms leaves no nodes, and fails below for want of a root.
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
  // The map has no order of its own; sorting makes the result the same for each run.
  std::ranges::sort(found, {}, &Node::index);
  return found;
}

std::vector<Node> Transmission::Chain(Node first, FieldName next) const {
  constexpr size_t kMostSteps = 1000;  // for each node
  std::vector<Node> chain;
  for (Node node = first; node; node = node.To(next)) {
    if (node == first && !chain.empty()) break;
    // A circle that leaves out the first node is noticed once the chain is longer than there are
    // nodes. The second limit adds up over all calls for this file: with 50 nodes, 50000 steps in
    // total.
    if (chain.size() > nodes_.size() || ++steps_ > kMostSteps * nodes_.size()) throw Unreadable{"nodes in a circle"};
    chain.push_back(node);
  }
  return chain;
}

// A fixed count comes from the layout, a count of 0 stands for the node's own number. For a
// missing field the pointer is null and the count 0, so callers compare with the count before they
// use the pointer.
std::pair<const NodeField*, size_t> Node::Find(FieldName field) const {
  const NodeField* const found = layout_ ? layout_->Find(field) : nullptr;
  return {found, !found ? 0 : found->count ? found->count : repeated_};
}

size_t Node::Count(FieldName field) const { return Find(field).second; }

double Node::Number(FieldName field, size_t i) const {
  const auto [found, count] = Find(field);
  // For fields of several doubles this is the first of the i-th value. Absent fields have a count
  // but no values, hence the test of the size.
  return i < count && found->Size() > 0 ? values_[found->at + i * found->Size()] : kUnset;
}

// NaN fails the comparison and gives 0, as does a number such as 3e9 that an int can't hold.
static int ToWhole(double number) { return std::abs(number) < 0x7fffffff ? static_cast<int>(number) : 0; }

int Node::Whole(FieldName field, size_t i) const { return ToWhole(Number(field, i)); }

char Node::Letter(FieldName field, size_t i) const { return static_cast<char>(Whole(field, i)); }

gp_XYZ Node::Triple(FieldName field, size_t i) const {
  const auto [found, count] = Find(field);
  if (i >= count || found->Size() != 3) return {kUnset, kUnset, kUnset};
  const double* const values = values_ + found->at + 3 * i;
  return {values[0], values[1], values[2]};
}

std::string Node::Text(FieldName field) const {
  const auto [found, count] = Find(field);
  if (count == 0 || found->Size() != 1) return {};
  const double* const letters = values_ + found->at;
  // Here each value is a unit of UTF-16, and text that isn't valid becomes empty. In other nodes
  // it is a byte.
  if (type() == NodeType::UnicodeCharacters) {
    std::u16string text;
    for (size_t i = 0; i < count; ++i) text += static_cast<char16_t>(ToWhole(letters[i]));
    return Utf16ToUtf8(text).value_or("");
  }
  std::string text;
  for (size_t i = 0; i < count; ++i) text += static_cast<char>(ToWhole(letters[i]));
  return ToUtf8(text);
}

Node Node::To(FieldName field, size_t i) const {
  const double index = Number(field, i);
  // 0, negative and unset numbers lead to no node, so a chain ends at them. A node that is none
  // itself gives an unset number, so its null file isn't touched.
  return index > 0 && index < 0x80000000 ? file_->At(static_cast<uint32_t>(index)) : Node();
}

}  // namespace kvn::kernel::parasolid
