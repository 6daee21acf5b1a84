/*
 * Keeps nodes as records that point into one long array of doubles, and writes them as text or as
 * bytes. Add looks up the layout of a type, appends its values with their defaults and returns the
 * number of the node. Numbers begin at 1, so that 0 can mean none. Set and Get find a field
 * through the same layout. File writes a readable preface and then sends the nodes through Put,
 * which drives either output with the same calls.
 */
#include "kernel/formats/parasolid/write_nodes.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

namespace kvn::kernel::parasolid {
namespace {

// Marks a real that nobody has set. Text shows it as a question mark, bytes as a fixed number.
constexpr double kUnset = std::numeric_limits<double>::quiet_NaN();

// From 2006. Before version 14, nobody says which bytes binary lists have.
constexpr int kVersion = 18106;
constexpr std::string_view kCreator = ": TRANSMIT FILE created by modeller version 1801221";
// Layouts are looked up by kVersion, and this name ends with the same number, so the two have to
// change together.
constexpr std::string_view kSchema = "SCH_1801221_18106";

// Numbers end with a blank, letters with nothing.
class NodeText {
 public:
  // Strings come after their length, so nothing has to end them.
  void Begin() {
    Put('T');
    Whole(static_cast<double>(kCreator.size()));
    Text(kCreator);
    Whole(static_cast<double>(kSchema.size()));
    Text(kSchema);
    Whole(0);
  }
  // Looks like the type and index of one more node, but with index 0, which no node has.
  void End() {
    Whole(1);
    Whole(0);
    text_ += '\n';
  }

  void Letter(double value) {
    switch (const char letter = static_cast<char>(value)) {
      case '\0':
        return Text("\\0");
      case '\n':
        return Text("\\n");
      case '\r':
        return Text("\\r");
      case '\\':
        return Text("\\\\");
      default:
        Put(letter);
    }
  }
  void Logical(double value) { Put(value != 0 ? 'T' : 'F'); }
  void Whole(double value) {
    if (std::isnan(value)) return Put('?');
    Text(std::to_string(static_cast<int64_t>(value)));
    Put(' ');
  }
  void Short(double value) { Whole(value); }
  void Byte(double value) { Whole(value); }
  void Index(double value) { Whole(value); }
  // The first value speaks for all of them: an unset vector is a single question mark here, while
  // NodeBytes writes each of its numbers.
  void Reals(const double* values, size_t count) {
    if (std::isnan(values[0])) return Put('?');
    for (size_t i = 0; i < count; ++i) Real(values[i]);
  }

  std::string Release() { return std::move(text_); }

 private:
  static constexpr size_t kColumns = 80;

  // A blank never ends a line: it would get lost in some editors.
  void Put(char c) {
    // A line may break inside a number. A blank due in column 80 begins the next line instead, and
    // the line before ends at 79.
    if (column_ >= kColumns || (column_ == kColumns - 1 && c == ' ')) text_ += '\n', column_ = 0;
    text_ += c;
    ++column_;
  }
  void Text(std::string_view text) {
    for (const char c : text) Put(c);
  }

  // As short as can be without a rounding error: 1e3, .25, 125e-7.
  void Real(double value) {
    if (value == 0) return Text("0 ");
    char digits[32];
    const char* const end =
        std::to_chars(digits, digits + sizeof digits, std::abs(value), std::chars_format::scientific).ptr;
    const char* const first = digits;
    const char* const e = std::find(first, end, 'e');
    int exponent = 0;
    // from_chars doesn't accept a plus sign, so it is skipped.
    std::from_chars(e + (e[1] == '+' ? 2 : 1), end, exponent);
    std::string number(first, 1);
    if (e - first > 2) number.append(first + 2, e);
    // 12.5 has the digits 125 and exponent 1, so last is -1 and the point goes in after two
    // digits. 100 has last 2 and gets its zeros back; 1000 has last 3 and becomes 1e3. .0025 has
    // exponent -3 and gets two zeros after the point, while .00025 becomes 25e-5.
    const int count = static_cast<int>(number.size()), last = exponent - count + 1;  // the power of the last digit
    if (last >= 0 && last < 3) number.append(last, '0');
    else if (last < 0 && exponent >= 0) number.insert(exponent + 1, 1, '.');
    else if (last < 0 && exponent >= -3) number.insert(0, "." + std::string(-exponent - 1, '0'));
    else number += "e" + std::to_string(last);
    if (value < 0) Put('-');
    Text(number);
    Put(' ');
  }

  std::string text_;
  size_t column_ = 0;
};

// The most significant byte comes first.
class NodeBytes {
 public:
  void Begin() {
    // The length is given because the literal contains zeros, and would end at the first.
    bytes_ += std::string_view("PS\0\0", 4);
    Put<uint16_t>(kCreator.size());
    bytes_ += kCreator;
    Put<uint32_t>(kSchema.size());
    bytes_ += kSchema;
    Put<uint32_t>(0);
  }
  void End() {
    Short(1);
    Index(0);
  }

  void Letter(double value) { bytes_ += static_cast<char>(value); }
  void Logical(double value) { bytes_ += value != 0 ? '\1' : '\0'; }
  void Byte(double value) { bytes_ += static_cast<char>(static_cast<uint8_t>(value)); }
  void Short(double value) { Put(static_cast<uint16_t>(OrUnset(value))); }
  void Whole(double value) { Put(static_cast<uint32_t>(OrUnset(value))); }
  void Index(double value) {
    constexpr uint32_t kMost = 32767;  // for one short; from there on the first is negative
    const auto index = static_cast<uint32_t>(value);
    // One is added so that a remainder of 0 can have a sign as well. 5 becomes 6; 32767 becomes -1
    // and 1; 40000 = 32767 + 7233 becomes -7234 and 1.
    const auto low = static_cast<int16_t>(index % kMost + 1);
    Put(static_cast<uint16_t>(index < kMost ? low : -low));
    if (index >= kMost) Put(static_cast<uint16_t>(index / kMost));
  }
  void Reals(const double* values, size_t count) {
    constexpr double kUnsetReal = -3.14158e13;
    for (size_t i = 0; i < count; ++i) Put(std::bit_cast<uint64_t>(std::isnan(values[i]) ? kUnsetReal : values[i]));
  }

  std::string Release() { return std::move(bytes_); }

 private:
  // NaN has to be caught before the cast, since converting it to an integer is undefined.
  static int32_t OrUnset(double value) { return std::isnan(value) ? -32764 : static_cast<int32_t>(value); }

  template <class Bits>
  void Put(Bits bits) {
    // Shifting gives the same order on any machine: 0x1234 becomes 12, then 34.
    for (int shift = 8 * sizeof(Bits) - 8; shift >= 0; shift -= 8) bytes_ += static_cast<char>(bits >> shift & 0xff);
  }

  std::string bytes_;
};

// In the lines for people, letters that would end or split a value are spelled. Lines have an end.
std::string Spelled(std::string_view text) {
  std::string spelled;
  for (const char c : text) {
    // Checked before a letter that may turn into two, so up to 62 can come out. Control characters
    // and those beyond ASCII are left out.
    if (spelled.size() > 60) break;
    if (c == ' ') spelled += "^_";
    else if (c == ';' || c == '^') spelled.append({'^', c});
    else if (c > ' ' && c < 0x7f) spelled += c;
  }
  return spelled;
}

std::string Preface(bool is_text, std::string_view application) {
  constexpr size_t kColumns = 80;
  // The text may have 80 letters at most: beyond that, the number of stars would wrap around.
  const auto line = [](std::string text) { return text + std::string(kColumns - text.size(), '*') + "\n"; };
  return line("**ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz") +
         line("**PARASOLID !\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~0123456789") + "**PART1;\nAPPL=" + Spelled(application) +
         ";\nFORMAT=" + (is_text ? "text" : "binary") + ";\nGUISE=transmit;\n**PART2;\nSCH=" + std::string(kSchema) +
         ";\nUSFLD_SIZE=0;\n**PART3;\n" + line("**END_OF_HEADER");
}

}  // namespace

uint32_t WrittenNodes::Add(NodeType type, std::initializer_list<Field> fields, size_t repeated) {
  std::unique_ptr<NodeLayout>& layout = layouts_[type];
  // Held by pointer, so that records can keep the address while layouts_ grows.
  if (!layout) layout = std::make_unique<NodeLayout>(*LayoutOf(type, kVersion));
  nodes_.push_back({layout.get(), values_.size(), static_cast<uint32_t>(repeated)});
  for (const NodeField& field : layout->fields) {
    // Reals begin unset, letters as a plus sign and the rest as 0. A field with count 0 has
    // variable length and takes as many values as repeated says.
    const bool is_real = std::string_view("fvhib").find(field.type) != std::string_view::npos;
    values_.insert(values_.end(), (field.count ? field.count : repeated) * field.Size(),
                   is_real             ? kUnset
                   : field.type == 'c' ? '+'
                                       : 0);
  }
  const auto node = static_cast<uint32_t>(nodes_.size());
  for (const Field& field : fields) Set(node, field);
  return node;
}

uint32_t WrittenNodes::AddArray(NodeType type, const std::vector<double>& values) {
  const uint32_t node = Add(type, {}, values.size());
  // The node was added just now, so its values are the last ones. This needs a layout that ends
  // with the variable field, at one number a value.
  std::ranges::copy(values, values_.end() - static_cast<std::ptrdiff_t>(values.size()));
  return node;
}

uint32_t WrittenNodes::AddText(NodeType type, std::string_view text) {
  return AddArray(type, std::vector<double>(text.begin(), text.end()));
}

void WrittenNodes::Set(uint32_t node, FieldName name, size_t i, const Value& value) {
  // Nothing is checked here: the node has to exist and its type has to have the field.
  const Record& record = nodes_[node - 1];
  const NodeField& field = *record.layout->Find(name);
  std::copy_n(value.numbers.begin(), value.count, values_.begin() + record.first + field.at + i * field.Size());
}

double WrittenNodes::Get(uint32_t node, FieldName field) const {
  const Record& record = nodes_[node - 1];
  return values_[record.first + record.layout->Find(field)->at];
}

void WrittenNodes::Forget(uint32_t last) {
  // With nothing to drop there is no record at this place, and the next line would read past the
  // end.
  if (last == Last()) return;
  // As numbers begin at 1, nodes_[last] is the first to go, and its values begin where the array
  // is to end. No node that stays may refer to one that goes.
  values_.resize(nodes_[last].first);
  nodes_.resize(last);
}

// Owners have to be set by now, which for geometry is done by WrittenGeometry::Finish.
uint32_t WrittenNodes::Identify(uint32_t last) {
  uint32_t highest = 0;
  for (uint32_t node = last + 1; node <= Last(); ++node) {
    const NodeLayout& layout = *nodes_[node - 1].layout;
    const bool is_list = layout.type == NodeType::List;
    const bool is_owned = !layout.Find("owner") || Get(node, "owner") != 0;  // curves in surface parameters aren't
    if (layout.Find("node_id") && is_owned && !is_list) Set(node, {"node_id", ++highest});
  }
  return highest;
}

template <class Output>
void WrittenNodes::Put(Output& output) const {
  output.Begin();
  for (size_t i = 0; i < nodes_.size(); ++i) {
    const auto& [layout, first, repeated] = nodes_[i];
    output.Short(static_cast<double>(layout->type));
    if (layout->IsVariable()) output.Whole(repeated);
    output.Index(static_cast<double>(i + 1));
    // Add laid the values out in the order of the layout, so one pointer can walk through them.
    const double* value = values_.data() + first;
    for (const NodeField& field : layout->fields)
      for (uint32_t count = field.count ? field.count : repeated; count > 0; --count, value += field.Size()) {
        switch (field.type) {
          case 'u':
            output.Byte(*value);
            break;
          case 'c':
            output.Letter(*value);
            break;
          case 'l':
            output.Logical(*value);
            break;
          case 'n':
          case 'w':
            output.Short(*value);
            break;
          case 'd':
          case 't':
            output.Whole(*value);
            break;
          case 'p':
            output.Index(*value);
            break;
          default:
            // The numbers of one value go together, so that text can replace them with a single
            // mark.
            output.Reals(value, field.Size());
        }
      }
  }
  output.End();
}

// The preface is text for both formats; only the nodes after it differ.
std::string WrittenNodes::File(bool is_text, std::string_view application) const {
  const auto made = [&](auto output) {
    Put(output);
    return Preface(is_text, application) + output.Release();
  };
  return is_text ? made(NodeText()) : made(NodeBytes());
}

}  // namespace kvn::kernel::parasolid
