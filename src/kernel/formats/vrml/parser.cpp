#include "kernel/formats/vrml/parser.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>
#include <unordered_set>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kSpaces = " \t\r\n,";
constexpr std::string_view kEndsOfWord = " \t\r\n,{}[]()|\"#";

class Parser {
 public:
  Parser(std::string_view text, size_t most_nodes)
      : text_(text),
        most_nodes_(most_nodes),
        progress_("Reading VRML file", static_cast<int32_t>(text.size() / kStep) + 1) {}

  VrmlNodes Run() {
    VrmlNodes nodes;
    while (Peek()) ReadStatement(nodes);
    if (left_out_ > 0)
      Report(Severity::Warning,
             "Nodes of kinds that the file describes itself are left out: " + std::to_string(left_out_));
    return nodes;
  }

 private:
  static constexpr size_t kStep = 1 << 16;

  // --- characters and words

  // The next character that counts; 0 at the end.
  char Peek() {
    for (;;) {
      at_ = std::min(text_.find_first_not_of(kSpaces, at_), text_.size());
      if (at_ == text_.size()) return 0;
      if (text_[at_] != '#') return text_[at_];
      at_ = std::min(text_.find('\n', at_), text_.size());
    }
  }

  bool Take(char c) {
    if (Peek() != c) return false;
    ++at_;
    return true;
  }

  std::string_view Word() {
    Peek();
    const std::string_view word =
        text_.substr(at_, std::min(text_.find_first_of(kEndsOfWord, at_), text_.size()) - at_);
    if (word.empty()) throw ReadFailure{};
    at_ += word.size();
    return word;
  }

  bool IsNumberNext() {
    const char c = Peek();
    return (c >= '0' && c <= '9') || c == '-' || c == '+' || c == '.';
  }

  void ReadNumber(std::vector<double>& numbers) {
    std::string_view word = Word();
    if (word.starts_with('+')) word.remove_prefix(1);
    double value = 0;
    uint32_t hex = 0;  // pixels of pictures
    const char* const end = word.data() + word.size();
    const bool is_hex = word.starts_with("0x") || word.starts_with("0X");
    const auto result =
        is_hex ? std::from_chars(word.data() + 2, end, hex, 16) : std::from_chars(word.data(), end, value);
    if (result.ec == std::errc::invalid_argument || result.ptr != end) throw ReadFailure{};
    numbers.push_back(is_hex ? hex : value);
  }

  std::string Text() {
    std::string text;
    for (++at_; at_ < text_.size() && text_[at_] != '"'; ++at_) {
      if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
      text += text_[at_];
    }
    if (at_++ == text_.size()) throw ReadFailure{};
    return ToUtf8(text);
  }

  // --- nodes

  void ReadStatement(VrmlNodes& nodes) {
    const std::string_view word = Word();
    if (!SkipDeclaration(word)) nodes.push_back(ReadNode(word));
  }

  bool SkipDeclaration(std::string_view word) {
    if (word == "PROTO" || word == "EXTERNPROTO") {
      prototypes_.emplace(Word());
      Skip('[', ']');
      if (word == "PROTO") Skip('{', '}');
      else if (Peek() == '[') Skip('[', ']');
      else Text();
      return true;
    }
    if (word != "ROUTE") return false;
    const std::string_view event = Word();
    Word();
    const std::string_view target = Word();
    if (event.ends_with(".position_changed"))
      if (const auto known = named_.find(std::string(target.substr(0, target.find('.')))); known != named_.end())
        known->second->follows_viewer = true;
    return true;
  }

  void Skip(char open, char close) {
    if (!Take(open)) throw ReadFailure{};
    for (int depth = 1; depth > 0;) {
      const char c = Peek();
      if (!c) throw ReadFailure{};
      if (c == '"') {
        Text();
        continue;
      }
      depth += c == open ? 1 : c == close ? -1 : 0;
      ++at_;
    }
  }

  // From its first word on. Null for one that was never defined.
  std::shared_ptr<const VrmlNode> ReadNode(std::string_view word) {
    if (word == "USE") {
      const auto known = named_.find(std::string(Word()));
      if (known == named_.end()) return std::make_shared<VrmlNode>();
      return known->second;
    }
    auto node = std::make_shared<VrmlNode>();
    if (word == "DEF") {
      node->name = ToUtf8(Word());
      word = Word();
    }
    node->type = word;
    left_out_ += prototypes_.contains(node->type);
    if (!Take('{') || IsTooDeep(++depth_)) throw ReadFailure{};
    while (!Take('}')) ReadMember(*node);
    --depth_;
    if (node->node_count > most_nodes_) throw ReadFailure{ReadStatus::TooBig};
    if (!node->name.empty()) named_[node->name] = node;
    return node;
  }

  void ReadMember(VrmlNode& node) {
    if (progress_.SetPosition(static_cast<int32_t>(at_ / kStep))) throw ReadFailure{};
    std::string_view word = Word();
    if (SkipDeclaration(word)) return;
    // What a script is told and tells has a type before its name, and only fields have a value.
    if (const bool is_event = word == "eventIn" || word == "eventOut"; is_event || word == "field") {
      Word(), word = Word();
      if (is_event) return;
    }
    if (word == "DEF" || word == "USE" || Peek() == '{') {
      node.children.push_back(ReadNode(word));
      node.node_count += node.children.back()->node_count;
      return;
    }
    VrmlField& field = node.fields.emplace_back();
    field.name = word;
    ReadValue(field);
    for (const auto& below : field.nodes) node.node_count += below->node_count;
  }

  void ReadValue(VrmlField& field) {
    if (Take('[')) {
      while (!Take(']')) ReadItem(field);
    } else if (Take('(')) {  // bits: (SIDES | TOP)
      while (!Take(')'))
        if (!Take('|')) field.texts.emplace_back(Word());
    } else if (IsNumberNext()) {
      while (IsNumberNext()) ReadNumber(field.numbers);
    } else if (Peek() != '}') {
      ReadItem(field);
    }
  }

  void ReadItem(VrmlField& field) {
    if (IsNumberNext()) return ReadNumber(field.numbers);
    if (Peek() == '"') return field.texts.push_back(Text());
    const std::string_view word = Word();
    if (word == "DEF" || word == "USE" || Peek() == '{') field.nodes.push_back(ReadNode(word));
    else if (word == "IS") Word();
    else field.texts.emplace_back(word);
  }

  const std::string_view text_;
  const size_t most_nodes_;
  ProgressScope progress_;
  size_t at_ = 0;
  int depth_ = 0;
  size_t left_out_ = 0;
  std::unordered_set<std::string> prototypes_;
  std::unordered_map<std::string, std::shared_ptr<VrmlNode>> named_;
};

}  // namespace

const VrmlField* VrmlNode::Find(std::string_view field) const {
  const auto found = std::find_if(fields.begin(), fields.end(), [&](const VrmlField& f) { return f.name == field; });
  return found == fields.end() ? nullptr : &*found;
}

VrmlNodes ParseVrml(std::string_view text, size_t most_nodes) { return Parser(text, most_nodes).Run(); }

}  // namespace kvn::kernel
