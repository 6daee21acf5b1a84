#include "kernel/formats/creo/data.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <unordered_map>

#include "base/whole.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::creo {
namespace {

// Bytes that stand for something else than themselves where a value could begin.
enum Mark : uint8_t {
  kNewName = 0xe0,
  kNone = 0xe1,
  kStructure = 0xe2,  // and the next
  kAgain = 0xe4,      // the last value once more; the two next: twice, three times
  kOftenAgain = 0xe7,
  kClosed = 0xf0,  // so many levels less, up to three
  kManyClosed = 0xf4,
  kOtherName = 0xf7,
  kList = 0xf8,
  kTable = 0xf9,
  kManyDimensions = 0xfa,
  kElement = 0xfb,
  kRowsOnly = 0xfc
};

constexpr double kPi = std::numbers::pi, kUnknown = std::numeric_limits<double>::quiet_NaN();
constexpr double kBeforeEighth = std::bit_cast<double>(0x3fbfffffffffffff);
constexpr double kBeforeOne = std::bit_cast<double>(0x3fefffffffffffff);
// The most frequent reals have a byte of their own.
constexpr double kFrequent[] = {kBeforeEighth, kBeforeOne,  kUnknown, 1.395,    0.001,    0.003, 0.005, 0.01,
                                0.06,          0.1,         0.25,     0.5,      1,        -1,    kPi,   kPi / 2,
                                2 * kPi,       3 * kPi / 2, -kPi,     -kPi / 2, -2 * kPi, 0};
constexpr uint8_t kFirstFrequent = 0x03, kFirstGroup = 0x19, kFirstBeginning = 0x4b;

// The first two bytes of others, by the mark that stands for them.
constexpr auto kBeginnings = [] {
  std::array<uint16_t, kNewName - kFirstBeginning> beginnings{};
  size_t count = 0;
  const auto add = [&](uint16_t first, uint16_t last) {
    for (uint16_t beginning = first; beginning <= last; ++beginning) beginnings[count++] = beginning;
  };
  add(0x3fb0, 0x3fb1), add(0x3fb5, 0x3fb5), add(0x3fc0, 0x3fc5), add(0x3fc7, 0x3fca), add(0x3fcc, 0x3fcd);
  add(0x3fcf, 0x4018);
  add(0xbfc0, 0xbfc0), add(0xbfd0, 0xbfd1), add(0xbfd3, 0xbfde), add(0xbfe0, 0xbffc), add(0xbffe, 0xbfff);
  add(0xc000, 0xc00a), add(0xc00c, 0xc00c), add(0xc010, 0xc011);
  return beginnings;
}();

// Short reals have tables of their own.
constexpr auto kShortFrequent = [] {
  std::array<double, 0x2d> frequent{};
  frequent.fill(kUnknown);
  frequent[0x00] = 0, frequent[0x06] = 0.125, frequent[0x09] = 0.25, frequent[0x0b] = 1, frequent[0x10] = 2.119;
  frequent[0x1b] = -0.125, frequent[0x20] = -0.25, frequent[0x23] = -0.465, frequent[0x25] = -0.875;
  frequent[0x26] = -0.9, frequent[0x28] = -1;
  return frequent;
}();
constexpr uint8_t kFirstShortBeginning = 0x50;
constexpr uint16_t kShortBeginnings[] = {
    0x3c75, 0xffff, 0x3d2d, 0x3d4c, 0x3d56, 0x3d57, 0x3d61, 0x3d78, 0x3d79, 0x3d7f, 0x3d80, 0x3d83, 0x3d86, 0x3d87,
    0x3d89, 0x3d8a, 0x3df1, 0x3dff, 0x3e00, 0x3e1d, 0x3e20, 0x3e21, 0x3e3b, 0x3e46, 0x3e80, 0x3e84, 0x3ea6, 0x3eae,
    0x3ec6, 0x3f08, 0x3f0a, 0x3f0b, 0x3f0c, 0x3f0d, 0x3f0e, 0x3f0f, 0x3f10, 0x3f17, 0x3f21, 0x3f57, 0x3f80, 0x3f94,
    0x3f95, 0x3f98, 0x3f9a, 0x3fa1, 0x3fa2, 0x3fa3, 0x3fa4, 0x3fa5, 0x3fae, 0x3faf, 0x3fb0, 0x3fb4, 0x3fb6, 0x3fb7,
    0x3fb8, 0x3fb9, 0x3fbb, 0x3fc9, 0x3fca, 0x3fd0, 0x3fd2, 0x3fea, 0x3ff4, 0x4000, 0x4004, 0x4006, 0x4007, 0x400a,
    0x400d, 0x401b, 0x4020, 0x4023, 0x4037, 0x403f, 0x4049, 0x4050, 0x407a, 0xffff, 0xffff, 0xffff, 0xffff, 0xffff,
    0xffff, 0xbcf5, 0xbd23, 0xbd56, 0xbd57, 0xbd61, 0xbd70, 0xbd75, 0xbd78, 0xbd79, 0xbd7f, 0xbd80, 0xbd83, 0xbd86,
    0xbd87, 0xbd89, 0xbd8a, 0xbdff, 0xbe00, 0xbe16, 0xbe20, 0xbe46, 0xbe48, 0xbe72, 0xbe80, 0xbe84, 0xbeb2, 0xbecf,
    0xbee4, 0xbeea, 0xbeee, 0xbef5, 0xbf0a, 0xbf1c, 0xbf20, 0xbf27, 0xbf32, 0xbf46, 0xbf60, 0xbf66, 0xbf7a, 0xbf80,
    0xbf85, 0xbf8a, 0xbf8e, 0xbf95, 0xbf98, 0xbf9a, 0xbf9e, 0xbfa2, 0xbfa5, 0xbfb2, 0xbfbb, 0xbfc9, 0xbfcc, 0xbfd8,
    0xc01a, 0xc01b, 0xc087, 0xc089};
static_assert(std::size(kShortBeginnings) == kNewName - kFirstShortBeginning);

}  // namespace

// After each value comes the field that followed it the last time, as many levels up as then; marks tell what is
// different now.
class DataReader {
 public:
  DataReader(Data& data, Allowance& allowance) : data_(data), rest_(data.section_, true), allowance_(allowance) {}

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
        if (const auto later = Closed()) levels = later;
      } else if (Passed(kOtherName)) {
        next = Whole() - 1;  // the first is 1
      }
      if (next >= definitions_.size()) throw Unreadable{"a field without a name"};
      if (last_) {
        Definition& last = definitions_[*last_];
        last.next = next;
        last.closed = levels.value_or(last.closed);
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

  void Spend(size_t size) {
    if (!allowance_.Take(size)) throw Unreadable{"too many values"};
  }

  uint8_t Ahead() const { return rest_.left() ? static_cast<uint8_t>(rest_.rest()[0]) : 0; }
  bool Passed(uint8_t mark) {
    if (!rest_.left() || Ahead() != mark) return false;
    rest_.Pass(1);
    return true;
  }

  std::optional<uint32_t> Closed() {
    const uint8_t mark = Ahead();
    if (mark < kClosed || mark > kManyClosed) return {};
    rest_.Pass(1);
    return mark == kManyClosed ? static_cast<uint32_t>(Whole()) : mark - kClosed;
  }

  void Close(uint32_t levels) {
    if (levels > open_.size()) throw Unreadable{"more ends than beginnings"};
    for (; levels > 0; --levels, open_.pop_back())
      data_.nodes_[open_.back()].end = static_cast<uint32_t>(data_.nodes_.size());
  }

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
    const auto first = rest_.Get<uint8_t>();
    if (first < 0x80) return first;
    if (first < 0xc0) return (first - 0x80) << 8 | rest_.Get<uint8_t>();
    if (first < 0xe0) return (first - 0xc0) << 16 | rest_.Get<uint16_t>();
    if (first >= 0xe8 && first <= 0xeb) return static_cast<int64_t>(BytesOf(first - 0xe7));
    throw Unreadable{"an unknown whole number"};
  }

  uint64_t BytesOf(int count) {
    uint64_t bytes = 0;
    for (; count > 0; --count) bytes = bytes << 8 | rest_.Get<uint8_t>();
    return bytes;
  }
  // Some bytes behind those that are known; the last one again and again, or zeros.
  double Ending(uint64_t known, int known_count, int count, bool is_repeated = false) {
    uint64_t bytes = count < 8 ? known << 8 * count | BytesOf(count) : BytesOf(count);
    for (int i = known_count + count; i < 8; ++i) bytes = bytes << 8 | (is_repeated ? bytes & 0xff : 0);
    return std::bit_cast<double>(bytes);
  }

  double Real() {
    const double real = AnyReal();
    if (!std::isfinite(real)) throw Unreadable{"an unknown number"};
    return real;
  }
  double AnyReal() {
    const auto mark = rest_.Get<uint8_t>();
    if (mark < kFirstFrequent) {  // one of them with other bytes at its end
      const int count = mark + 1;
      return std::bit_cast<double>(std::bit_cast<uint64_t>(Frequent(rest_.Get<uint8_t>())) >> 8 * count << 8 * count |
                                   BytesOf(count));
    }
    if (mark < kFirstGroup) return Frequent(mark);
    if (mark < kFirstBeginning) {
      constexpr uint8_t kFirst[] = {0x3c, 0x3d, 0x3e, 0x3f, 0x40, 0xbc, 0xbd, 0xbe, 0xbf, 0xc0};
      constexpr int kCounts[] = {7, 2, 2, 3, 6};
      const int form = (mark - kFirstGroup) % 5;
      return Ending(kFirst[(mark - kFirstGroup) / 5], 1, kCounts[form], form == 1);
    }
    if (mark < kNewName) return Ending(kBeginnings[mark - kFirstBeginning], 2, 6);
    constexpr int kWholeCounts[] = {3, 4, 7, 8, 3};
    constexpr uint8_t kFirstWhole = 0xea, kRepeated = 0xee;
    if (mark < kFirstWhole || mark > kRepeated) return kUnknown;
    return Ending(0, 0, kWholeCounts[mark - kFirstWhole], mark == kRepeated);
  }
  static double Frequent(uint8_t mark) {
    return mark < kFirstFrequent || mark >= kFirstGroup ? kUnknown : kFrequent[mark - kFirstFrequent];
  }

  // Of four bytes. What isn't known is no number, and costs what is drawn with it.
  double ShortReal() {
    const auto mark = rest_.Get<uint8_t>();
    if (mark < kShortFrequent.size()) return kShortFrequent[mark];
    const auto ending = [&](uint32_t known, int count) {
      return std::bit_cast<float>(known << 8 * count | static_cast<uint32_t>(BytesOf(count)));
    };
    if (mark < kFirstShortBeginning) return ending(mark < 0x40 ? mark + 0x07 : mark + 0x77, 3);
    if (mark < kNewName) return ending(kShortBeginnings[mark - kFirstShortBeginning], 2);
    constexpr uint8_t kThree = 0xea, kAll = 0xeb, kThreeRepeated = 0xee;
    if (mark == kAll) return std::bit_cast<float>(static_cast<uint32_t>(BytesOf(4)));
    if (mark != kThree && mark != kThreeRepeated) throw Unreadable{"an unknown number"};
    const auto bytes = static_cast<uint32_t>(BytesOf(3));
    return std::bit_cast<float>(bytes << 8 | (mark == kThreeRepeated ? bytes & 0xff : 0));
  }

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
      for (; left > 1; --left) definition.columns = std::min(most, definition.columns * dimension());
      return;
    }
    definition.rows = dimension();
    if (mark != kRowsOnly) definition.columns = mark == kTable ? dimension() : 1;
  }

  void Add(uint16_t name, Data::Form form, Data::Value value = {}) {
    Spend(sizeof(Data::Node));  // which may be a byte of the file, or none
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
    const Data::Range range{static_cast<uint32_t>(data_.numbers_.size()), static_cast<uint32_t>(count)};
    Add(definition.name, Data::Form::Numbers, {range});
    ReadNumbers(definition, count);
  }

  void ReadSingle(const Definition& definition) {
    if (definition.type == kTexts || definition.type == kNames) {
      const auto start = static_cast<uint32_t>(data_.section_.size() - rest_.left());
      const Data::Range range{start, static_cast<uint32_t>(TakeText().size())};
      return Add(definition.name, Data::Form::Text, {range});
    }
    Add(definition.name, Data::Form::Number, {.number = NumberOfType(definition.type)});
  }

  double NumberOfType(uint8_t type) {
    if (Passed(kNone)) return 0;
    if (type == kBytes) return Ahead() < kNewName ? rest_.Get<uint8_t>() : static_cast<double>(Whole());
    if (type == kShortReals) return ShortReal();
    return type == kReals ? Real() : static_cast<double>(Whole());
  }

  void ReadNumbers(const Definition& definition, size_t count) {
    std::vector<double>& numbers = data_.numbers_;
    const size_t start = numbers.size();
    while (numbers.size() - start < count) {
      const uint8_t mark = Ahead();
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
  return start == name.npos ? std::string_view() : name.substr(start + 1, name.rfind(')') - start - 1);
}

Field::Iterator Field::begin() const {
  const bool is_structure = data_ && data_->nodes_[place_].form == Data::Form::Structure;
  return is_structure ? Iterator(data_, place_ + 1) : end();
}
Field::Iterator Field::end() const { return Iterator(data_, data_ ? data_->nodes_[place_].end : 0); }
Field::Iterator& Field::Iterator::operator++() {
  place_ = data_->nodes_[place_].end;
  return *this;
}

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
  return numbers.empty() ? otherwise : ToWhole(numbers[0]);
}

}  // namespace kvn::kernel::creo
