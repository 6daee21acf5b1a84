/*
 * Turns the bytes of one section into a flat list of nodes and lets fields walk it as a tree.
 * DataReader runs once, within the constructor of Data, and fills its names, nodes and numbers.
 * Nodes lie in the order of the bytes, each with the place just after all that is in it, so a
 * whole branch is passed in one step. A Field is no more than a pointer and such a place, and
 * names and texts are parts of the section itself: Data has to outlive all of them.
 */
#include "kernel/formats/creo/data.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/whole.h"
#include "kernel/formats/creo/reals.h"

namespace kvn::kernel::creo {
namespace {

// Bytes that stand for something else than themselves where a value could begin.
enum Mark : uint8_t {
  kNewName = 0xe0,
  kNone = 0xe1,
  kStructure = 0xe2,  // and the next
  kAgain = 0xe4,      // the last value once more; the two next: twice, three times
  kOftenAgain = 0xe7,
  kNoMark = 0xe8,  // before a text that begins like a mark
  kClosed = 0xf0,  // so many levels less, up to three
  kManyClosed = 0xf4,
  kOtherName = 0xf7,
  kList = 0xf8,
  kTable = 0xf9,
  kManyDimensions = 0xfa,
  kElement = 0xfb,
  kRowsOnly = 0xfc
};

}  // namespace

// After each value comes the field that followed it the last time, as many levels up as then; marks tell what is
// different now.
class DataReader {
 public:
  DataReader(Data& data, Allowance& allowance) : data_(data), rest_(data.section_, true), allowance_(allowance) {}

  // The root is opened first, under an empty name, so it is node 0. Each turn then finds which
  // field comes next and how many levels end before it, from marks or else from what followed the
  // last field before. If field 5 once came after field 4 and one level up, the next field 4
  // without marks after it leads to field 5 and closes one level again. Levels still open at the
  // end are closed there.
  void Read() {
    Open(NumberOf({}));
    while (rest_.left()) {
      std::optional<uint32_t> levels = Closed();
      if (!rest_.left()) {
        Close(levels.value_or(0));
        break;
      }
      uint32_t next = last_ ? definitions_[*last_].next : 0;
      if (Passed(kNewName)) {
        next = AddDefinition();
        // The number of levels may stand before the new name or after it; the latter counts if
        // both are there.
        if (const auto later = Closed()) levels = later;
      } else if (Passed(kOtherName)) {
        next = Whole() - 1;  // the first is 1
      }
      // A zero read above wraps to 4294967295 and fails here too, as does a first field that has
      // no definition yet.
      if (next >= definitions_.size()) throw Unreadable{"a field without a name"};
      if (last_) {
        // Looked up only now, since a new definition may have moved the others in memory.
        Definition& last = definitions_[*last_];
        last.next = next;
        last.closed = levels.value_or(last.closed);
        // Before the value is read, or its node would end up within the structures that are over.
        Close(last.closed);
      }
      last_ = next;
      ReadValue(definitions_[next]);
    }
    while (!open_.empty()) Close(1);
  }

 private:
  enum Type : uint8_t { kStructures = 0, kReals = 2, kTexts = 3, kShortReals = 6, kBytes = 7, kNames = 10 };

  struct Definition {
    uint8_t type;
    uint16_t name;
    uint32_t next = 0, closed = 0;  // what followed it
    bool is_list = false;
    size_t rows = 1, columns = 1;
  };

  // Called before the memory is taken, so that damaged counts fail without filling it.
  void Spend(size_t size) {
    if (!allowance_.Take(size)) throw Unreadable{"too many values"};
  }

  // Zero at the end of the section, which is no mark.
  uint8_t Ahead() const { return rest_.left() ? static_cast<uint8_t>(rest_.rest()[0]) : 0; }
  bool Passed(uint8_t mark) {
    if (!rest_.left() || Ahead() != mark) return false;
    rest_.Pass(1);
    return true;
  }

  // Nothing differs from zero here: 0xf0 says that no level ends, whatever was remembered, and
  // without a mark the remembered number holds. 0xf2 gives 2, and 0xf4 takes the number from what
  // follows.
  std::optional<uint32_t> Closed() {
    const uint8_t mark = Ahead();
    if (mark < kClosed || mark > kManyClosed) return {};
    rest_.Pass(1);
    return mark == kManyClosed ? static_cast<uint32_t>(Whole()) : mark - kClosed;
  }

  // The innermost structures end at the current number of nodes. One at place 3 with two plain
  // fields at 4 and 5 gets the end 6.
  void Close(uint32_t levels) {
    if (levels > open_.size()) throw Unreadable{"more ends than beginnings"};
    for (; levels > 0; --levels, open_.pop_back())
      data_.nodes_[open_.back()].end = static_cast<uint32_t>(data_.nodes_.size());
  }

  // Equal names share a number. It throws at the 65536th name, before a number can wrap in its 16
  // bits.
  uint16_t NumberOf(std::string_view name) {
    const auto [known, is_new] = names_.try_emplace(name, static_cast<uint16_t>(data_.names_.size()));
    if (is_new) data_.names_.push_back(name);
    if (data_.names_.size() > 0xffff) throw Unreadable{"too many names"};
    return known->second;
  }

  std::string_view TakeText() {
    const std::string_view text = rest_.Take(std::min(rest_.rest().find('\0'), rest_.left()));
    rest_.Pass(1);
    return text;
  }

  uint32_t AddDefinition() {
    const auto type = rest_.Get<uint8_t>();
    definitions_.push_back({.type = type, .name = NumberOf(TakeText())});
    // A new field is expected to follow itself on the same level, until a mark says otherwise.
    definitions_.back().next = static_cast<uint32_t>(definitions_.size() - 1);
    return definitions_.back().next;
  }

  int64_t Whole() {
    constexpr uint8_t kNegative = 0xf5, kMinusOne = 0xf6;
    if (Passed(kMinusOne)) return -1;
    return Passed(kNegative) ? -Positive() : Positive();
  }
  // The highest bits of the first byte tell how many follow.
  int64_t Positive() {
    // One byte reaches to 127, two to 16383, three to 2097151: 0x81 0x02 is 1 * 256 + 2 = 258.
    // After 0xe8 to 0xeb come one to four whole bytes. 0xe0 to 0xe7 are marks and no numbers.
    const auto first = rest_.Get<uint8_t>();
    if (first < 0x80) return first;
    if (first < 0xc0) return (first - 0x80) << 8 | rest_.Get<uint8_t>();
    if (first < 0xe0) return (first - 0xc0) << 16 | rest_.Get<uint16_t>();
    if (first >= 0xe8 && first <= 0xeb) return static_cast<int64_t>(TakeBytes(rest_, first - 0xe7));
    throw Unreadable{"an unknown whole number"};
  }

  // Without a mark, the definition stays as it was: a list has the size of the last one with its
  // name.
  void ReadDimensions(Definition& definition) {
    const uint8_t mark = Ahead();
    if (mark < kList || mark > kRowsOnly || mark == kElement) return;
    rest_.Pass(1);
    definition.is_list = true;
    const size_t most = allowance_.left() / sizeof(double);
    const auto dimension = [&] { return CheckedCount(static_cast<double>(Whole()), most); };
    if (mark == kManyDimensions) {
      size_t left = dimension();
      definition.rows = left ? dimension() : 0, definition.columns = 1;
      // The first dimension gives the rows, and the others are multiplied: 2, 3 and 4 make 2 rows
      // of 12. The limit keeps the product from overflowing.
      for (; left > 1; --left) definition.columns = std::min(most, definition.columns * dimension());
      return;
    }
    definition.rows = dimension();
    // With kRowsOnly the columns remain those of the last time: after a table of 4 by 3, a 5 makes
    // it 5 by 3.
    if (mark != kRowsOnly) definition.columns = mark == kTable ? dimension() : 1;
  }

  void Add(uint16_t name, Data::Form form, Data::Value value = {}) {
    Spend(sizeof(Data::Node));  // which may be a byte of the file, or none
    // Ends right after itself, as if nothing were in it; Close corrects that for structures.
    data_.nodes_.push_back({name, form, static_cast<uint32_t>(data_.nodes_.size() + 1), value});
  }
  void Open(uint16_t name) {
    open_.push_back(static_cast<uint32_t>(data_.nodes_.size()));
    Add(name, Data::Form::Structure);
  }

  void ReadValue(Definition& definition) {
    const bool has_structures = definition.type == kStructures;
    if (has_structures) Passed(kElement);
    if (Passed(kNone)) return Add(definition.name, Data::Form::None);
    if (has_structures) {
      // Unlike plain values, a structure needs its mark each time, so what was remembered must not
      // count.
      definition.is_list = false;
      ReadDimensions(definition);
      if (!definition.is_list && !Passed(kStructure) && !Passed(kStructure + 1)) throw Unreadable{"no structure"};
      return Open(definition.name);  // a list too: its elements follow as fields
    }
    ReadDimensions(definition);
    if (!definition.is_list) return ReadSingle(definition);
    const size_t count = definition.rows * definition.columns;
    if (definition.type == kTexts || definition.type == kNames) return ReadTexts(definition, count);
    Spend(count * sizeof(double));
    // Noted before reading, as ReadNumbers appends from here on.
    const Data::Range range{static_cast<uint32_t>(data_.numbers_.size()), static_cast<uint32_t>(count)};
    Add(definition.name, Data::Form::Numbers, {range});
    ReadNumbers(definition, count);
  }

  void ReadSingle(const Definition& definition) {
    if (definition.type == kTexts || definition.type == kNames) {
      Passed(kNoMark);
      // After the mark, which is no part of the text.
      const auto start = static_cast<uint32_t>(data_.section_.size() - rest_.left());
      const Data::Range range{start, static_cast<uint32_t>(TakeText().size())};
      return Add(definition.name, Data::Form::Text, {range});
    }
    Add(definition.name, Data::Form::Number, {.number = NumberOfType(definition.type)});
  }

  double NumberOfType(uint8_t type) {
    if (Passed(kNone)) return 0;
    // A byte below 0xe0 is the value itself: 0x85 is 133, where Whole would take it for the first
    // of two bytes.
    if (type == kBytes) return Ahead() < kNewName ? rest_.Get<uint8_t>() : static_cast<double>(Whole());
    if (type == kShortReals) return TakeShortReal(rest_);
    return type == kReals ? TakeReal(rest_) : static_cast<double>(Whole());
  }

  void ReadNumbers(const Definition& definition, size_t count) {
    std::vector<double>& numbers = data_.numbers_;
    const size_t start = numbers.size();
    while (numbers.size() - start < count) {
      const uint8_t mark = Ahead();
      // The first number of a list can't repeat one, as that would be the last of another list.
      // Later, 5 and then 0xe6 give four fives.
      if (mark < kAgain || mark > kOftenAgain || numbers.size() == start) {
        numbers.push_back(NumberOfType(definition.type));
        continue;
      }
      rest_.Pass(1);
      const size_t left = count - (numbers.size() - start);
      const size_t times = mark == kOftenAgain ? CheckedCount(static_cast<double>(Whole()), left) : mark - kAgain + 1;
      if (times > left) throw Unreadable{"too many numbers"};
      numbers.insert(numbers.end(), times, numbers.back());
    }
  }

  void ReadTexts(const Definition& definition, size_t count) {
    // The texts become fields in a structure, all with the name of the list itself.
    Open(definition.name);
    for (; count > 0; --count) {
      if (Passed(kNone)) Add(definition.name, Data::Form::None);
      else ReadSingle(definition);
    }
    Close(1);
  }

  Data& data_;
  Bytes rest_;
  Allowance& allowance_;
  std::unordered_map<std::string_view, uint16_t> names_;
  std::vector<Definition> definitions_;
  std::optional<uint32_t> last_;
  std::vector<uint32_t> open_;
};

Data::Data(std::string section, Allowance& allowance) : section_(std::move(section)) {
  DataReader(*this, allowance).Read();
}

Field::operator bool() const { return data_ && data_->nodes_[place_].form != Data::Form::None; }

std::string_view Field::name() const {
  const std::string_view name = data_ ? data_->names_[data_->nodes_[place_].name] : std::string_view();
  return name.substr(0, name.find('('));
}

std::string_view Field::kind() const {
  const std::string_view name = data_ ? data_->names_[data_->nodes_[place_].name] : std::string_view();
  const size_t start = name.find('(');
  // Without a closing bracket, the kind reaches to the end of the name.
  return start == name.npos ? std::string_view() : name.substr(start + 1, name.rfind(')') - start - 1);
}

Field::Iterator Field::begin() const {
  const bool is_structure = data_ && data_->nodes_[place_].form == Data::Form::Structure;
  return is_structure ? Iterator(data_, place_ + 1) : end();
}
Field::Iterator Field::end() const { return Iterator(data_, data_ ? data_->nodes_[place_].end : 0); }
Field::Iterator& Field::Iterator::operator++() {
  // Skips all that is nested in this field, not just one node.
  place_ = data_->nodes_[place_].end;
  return *this;
}

// Looks only at what is directly within this field. A missing one gives an empty field, in which
// one can look further, so chains of names need no checks between them.
Field Field::operator[](std::string_view name) const {
  for (const Field field : *this)
    if (field.name() == name) return field;
  return {};
}

std::vector<Field> Field::All(std::string_view name) const {
  std::vector<Field> all;
  for (const Field field : *this)
    if (field.name() == name) all.push_back(field);
  return all;
}

std::string_view Field::Text() const {
  if (!data_ || data_->nodes_[place_].form != Data::Form::Text) return {};
  const Data::Range range = data_->nodes_[place_].value.range;
  return std::string_view(data_->section_).substr(range.first, range.count);
}

std::span<const double> Field::Numbers() const {
  if (!data_) return {};
  const Data::Node& node = data_->nodes_[place_];
  // Points into the node itself, so a single number reads like an array of one.
  if (node.form == Data::Form::Number) return {&node.value.number, 1};
  if (node.form != Data::Form::Numbers) return {};
  return std::span(data_->numbers_).subspan(node.value.range.first, node.value.range.count);
}

std::span<const double> Field::Numbers(std::string_view name, size_t least) const {
  const std::span<const double> numbers = (*this)[name].Numbers();
  if (numbers.size() < least) throw Unreadable{"no " + std::string(name)};
  return numbers;
}

int Field::Whole(std::string_view name) const { return ToWhole(Number(name)); }

int Field::Whole(std::string_view name, int otherwise) const {
  const std::span<const double> numbers = (*this)[name].Numbers();
  // Only a missing field or one without numbers gives the other value.
  return numbers.empty() ? otherwise : ToWhole(numbers[0]);
}

}  // namespace kvn::kernel::creo
