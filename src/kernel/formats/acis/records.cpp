/*
 * Turns the text or binary form of an ACIS file into one kind of typed tokens, so that readers of
 * records need not know which form it had. File reads the header first, since version, byte order
 * and width of numbers decide how the rest is read. It then walks the records once and notes where
 * records and definitions begin. Opening one reads its tokens again from that place into a Values,
 * a cursor that hands them out in order. Texts of tokens point into the content, which has to stay
 * in place while they are used.
 */
#include "kernel/formats/acis/records.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/whole.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::acis {
namespace {

// "ACIS BinaryFile" fills these bytes; "ASM BinaryFile" leaves the last one for a character that
// ReadBinaryHeader compares with '8'.
constexpr size_t kSignature = 15;

// Without the cast, bytes above 127 would be negative where char is signed, and letters beyond
// ASCII would count as blanks.
bool IsBlank(char c) { return static_cast<unsigned char>(c) <= ' '; }

void PassBlanks(std::string_view content, size_t& position) {
  while (position < content.size() && IsBlank(content[position])) ++position;
}

// Empty only at the end of the content. The position stays on the blank behind the word, so
// whoever reads counted bytes next has to step over that one blank.
std::string_view NextWord(std::string_view content, size_t& position) {
  PassBlanks(content, position);
  const size_t begin = position;
  while (position < content.size() && !IsBlank(content[position])) ++position;
  return content.substr(begin, position - begin);
}

// The whole word has to be a number, or there is none: "12a" gives nothing. from_chars takes no
// leading plus, so that goes first.
std::optional<double> NumberIn(std::string_view word) {
  double number = 0;
  if (word.starts_with('+')) word.remove_prefix(1);
  const auto end = std::from_chars(word.data(), word.data() + word.size(), number);
  if (end.ptr == word.data() + word.size() && !word.empty()) return number;
  // Before 2.1 some systems wrote numbers as their country has them.
  if (end.ptr == word.data() || *end.ptr != ',') return {};
  // For "2,5" parsing stops at the comma, which becomes a point, and the second try gives 2.5.
  // "1,2,3" ends as "1.2.3", which is no number.
  std::string other(word);
  other[end.ptr - word.data()] = '.';
  return NumberIn(other);
}

// NaN fails the comparisons, so whatever passes can be cast to an integer that holds `most`.
bool IsWhole(double number, double most) { return number >= 0 && number <= most && number == std::floor(number); }

// The position must not lie behind the end, or the difference would wrap around to a huge size.
std::string_view TakeBytes(std::string_view content, size_t& position, double size) {
  const std::string_view taken = content.substr(position, CheckedCount(size, content.size() - position));
  position += taken.size();
  return taken;
}

bool ReadText(std::string_view content, size_t& position, std::vector<Token>& tokens) {
  const std::string_view word = NextWord(content, position);
  if (word.empty()) return false;
  if (word == "{" || word == "}") {
    tokens.push_back({word == "{" ? Token::Open : Token::Close, 0, word});
  } else if (word == "#") {
    // A "#" ends the record only if nothing but blanks follows it on its line; otherwise it is a
    // plain word.
    size_t next = position;  // texts may have one too
    while (next < content.size() && IsBlank(content[next]) && content[next] != '\n') ++next;
    const bool is_end = next == content.size() || content[next] == '\n';
    tokens.push_back({is_end ? Token::End : Token::Word, 0, word});
  } else if (const std::optional<double> number = NumberIn(word)) {
    tokens.push_back({Token::Number, *number, word});
  } else if (word[0] == '$') {
    // "$12" links to 12; "$-1" and unreadable links give -1, which stands for no record.
    tokens.push_back({Token::Link, NumberIn(word.substr(1)).value_or(-1), word});
  } else if (const std::optional<double> size = word[0] == '@' ? NumberIn(word.substr(1)) : std::nullopt) {
    // In "@5 a b c" the position is on the blank after the 5. One step leads to the text, whose
    // five bytes are taken as they are, blanks included.
    position = std::min(position + 1, content.size());
    tokens.push_back({Token::Text, 0, TakeBytes(content, position, *size)});
  } else {
    tokens.push_back({Token::Word, 0, word});
  }
  return true;
}

}  // namespace

// --- values

const Token* Values::Ahead(size_t count) const {
  return at_ + count < tokens_.size() ? &tokens_[at_ + count] : nullptr;
}

const Token& Values::Next() {
  if (at_ >= tokens_.size()) throw Unreadable{"a record ends too early"};
  return tokens_[at_++];
}

// Passes a single value, or with an opening brace everything up to the one that closes it. An
// unclosed block runs into the end of the tokens, and Next throws.
void Values::PassBlock() {
  int depth = 0;
  do {
    const Token::Type type = Next().type;
    depth += type == Token::Open ? 1 : type == Token::Close ? -1 : 0;
  } while (depth > 0);
}

double Values::Number() {
  const Token& token = Next();
  if (token.type != Token::Number || !std::isfinite(token.number)) throw Unreadable{"number expected"};
  return token.number;
}

// Takes the number of a token of any type, so a word gives 0. The negated comparison refuses NaN
// too, and the limit keeps the cast within int; fractions are cut off.
int Values::Whole() {
  const double number = Next().number;
  if (!(std::abs(number) < 2e9)) throw Unreadable{"whole number expected"};
  return static_cast<int>(number);
}

// The limit is how many items of `size` tokens the rest can hold, so a damaged count is checked
// before anyone reserves room for it: with 12 tokens left and a size of 3 it is 4. The size must
// not be 0.
size_t Values::Count(size_t size) {
  const double count = Number();
  return CheckedCount(count, (tokens_.size() - at_) / size);
}

gp_XYZ Values::Triple() {
  const double x = Number(), y = Number(), z = Number();
  return {x, y, z};
}

std::string_view Values::Word() {
  const Token& token = Next();
  if (token.type != Token::Word) throw Unreadable{"word expected"};
  return token.text;
}

std::string_view Values::Text() {
  const Token& token = Next();
  if (token.type == Token::Text) return token.text;
  // Numbers of binary files have no text, hence no place in the content from which to go on.
  if (token.type != Token::Number || token.text.empty()) throw Unreadable{"text expected"};
  // Older files have but its length before it: its words were taken for values.
  const size_t begin = token.text.data() - content_.data() + token.text.size() + 1;
  if (begin > content_.size()) throw Unreadable{"text expected"};
  // In "5 a b c" the text starts one blank behind the 5 and is "a b c". The loop below then passes
  // the tokens a, b and c, which begin before its end.
  const std::string_view text = content_.substr(begin, CheckedCount(token.number, content_.size() - begin));
  while (at_ < tokens_.size() && tokens_[at_].text.data() < text.data() + text.size()) ++at_;
  return text;
}

// Passes other values until a link comes. Blocks are passed whole, so links inside them don't
// count; stepping back lets PassBlock see the opening brace and count it. Negative links give -1,
// and Next throws if no link is left.
int Values::Link() {
  while (Next().type != Token::Link)
    if (tokens_[at_ - 1].type == Token::Open) --at_, PassBlock();
  const double record = tokens_[at_ - 1].number;
  return IsWhole(record, 2e9) ? static_cast<int>(record) : -1;
}

bool Values::Is(std::string_view word) {
  const Token& token = Next();
  return token.type == Token::Word ? token.text == word : token.number != 0;
}

// Numbers are returned as they are and words by their place in the list, so the list has to be in
// the order of the numbers: the second word and the number 1 both give 1. Anything unknown is -1.
int Values::Choice(std::initializer_list<std::string_view> words) {
  const Token& token = Next();
  if (token.type != Token::Word) return IsWhole(token.number, 1000) ? static_cast<int>(token.number) : -1;
  const auto* const found = std::ranges::find(words, token.text);
  return found == words.end() ? -1 : static_cast<int>(found - words.begin());
}

Values Values::Spelled() {
  const std::string_view text = Text();
  std::vector<Token> tokens;
  for (size_t position = 0; ReadText(text, position, tokens);) {
  }
  // The text becomes the content of the new values, since Text works out places from the distance
  // between a token and the start of its content.
  return {std::move(tokens), text};
}

// --- tokens

enum class File::Tag : uint8_t {
  // The values are the bytes in the file and count up from here, so the order of the names must
  // not change.
  Byte = 2,
  Short,
  Whole,
  Float,
  Double,
  Text,
  LongerText,
  LongText,
  True,
  False,
  Link,
  Word,
  // This is 14, the same as kMore in ReadType.
  BeginOfWord,
  Open,
  Close,
  End,
  OtherLongText,
  Point,
  Direction,
  Choice,
  Pair,
  LongWhole
};

template <class T>
T File::Take(size_t& position) const {
  // substr throws behind the end, so the start is held to the end, and Bytes gets an empty rest
  // there.
  const auto value = Bytes(content_.substr(std::min(position, content_.size())), is_swapped_).Get<T>();
  position += sizeof(T);
  return value;
}

double File::TakeWhole(size_t& position) const {
  return has_long_numbers_ ? static_cast<double>(Take<int64_t>(position)) : Take<int32_t>(position);
}

bool File::Read(size_t& position, std::vector<Token>& tokens) const {
  return is_binary_ ? ReadBinary(position, tokens) : ReadText(content_, position, tokens);
}

// One call may add two or three tokens, as points, directions and pairs are split into plain
// numbers like those of the text form.
bool File::ReadBinary(size_t& position, std::vector<Token>& tokens) const {
  if (position >= content_.size()) return false;
  const auto tag = Take<Tag>(position);
  const int numbers = tag == Tag::Point || tag == Tag::Direction ? 3 : tag == Tag::Pair ? 2 : 0;
  for (int i = 0; i < numbers; ++i) tokens.push_back({Token::Number, Take<double>(position)});
  if (numbers == 0) tokens.push_back(TakeToken(tag, position));
  return true;
}

Token File::TakeToken(Tag tag, size_t& position) const {
  const auto number = [](auto value) { return Token{Token::Number, static_cast<double>(value)}; };
  const auto text = [&](Token::Type type, double size) {
    return Token{type, 0, Full(TakeBytes(content_, position, size), type)};
  };
  switch (tag) {
    case Tag::Byte:
      return number(Take<uint8_t>(position));
    case Tag::Short:
      return number(Take<int16_t>(position));
    case Tag::Whole:
      return number(TakeWhole(position));
    case Tag::LongWhole:
      return number(Take<int64_t>(position));
    case Tag::Float:
      return number(Take<float>(position));
    case Tag::Double:
      return number(Take<double>(position));
    case Tag::Text:
      return text(Token::Text, Take<uint8_t>(position));
    case Tag::LongerText:
      return text(Token::Text, Take<uint16_t>(position));
    case Tag::LongText:
    case Tag::OtherLongText:
      return text(Token::Text, Take<uint32_t>(position));
    case Tag::Word:
    case Tag::BeginOfWord:
      return text(Token::Word, Take<uint8_t>(position));
    case Tag::True:
    case Tag::False:
      return {Token::Choice, tag == Tag::True ? 1. : 0.};
    case Tag::Choice:
      return {Token::Choice, TakeWhole(position)};
    case Tag::Link:
      return {Token::Link, TakeWhole(position)};
    case Tag::Open:
      return {Token::Open};
    case Tag::Close:
      return {Token::Close};
    case Tag::End:
      return {Token::End};
    default:
      // Without knowing the tag there is no telling how long its value is, so nothing behind it
      // can be read either.
      throw Unreadable{"unknown value"};
  }
}

// --- the file

// Some systems write a name once, with a key behind it, and then the key alone.
static size_t KeySize(Token::Type type) { return type == Token::Text ? 2 : 5; }

// With a key size of 2, "abc%1" gives "abc" and a later "%1" alone is looked up and gives "abc"
// again. A key not yet learned is returned as it stands.
std::string_view File::Full(std::string_view name, Token::Type type) const {
  const size_t size = KeySize(type);
  if (!has_keys_ || name.size() < size || name[name.size() - size] != '%') return name;
  if (name.size() > size) return name.substr(0, name.size() - size);
  const auto known = names_by_key_.find(name);
  return known == names_by_key_.end() ? name : known->second;
}

// The key is found right behind the name in the content, so the token's text must point there. If
// a key comes twice, the first name stays.
void File::Learn(const Token& token) {
  const size_t end = token.text.data() - content_.data() + token.text.size();
  if (has_keys_ && !token.text.empty() && content_.substr(end).starts_with('%'))
    names_by_key_.try_emplace(content_.substr(end, KeySize(token.type)), token.text);
}

std::string_view File::CountedText(size_t& position) const {
  std::string_view size = NextWord(content_, position);
  if (size.starts_with('@')) size.remove_prefix(1);
  position = std::min(position + 1, content_.size());
  return TakeBytes(content_, position, NumberIn(size).value_or(-1));
}

void File::ReadHeader() {
  const auto number = [&] {
    const std::optional<double> number = NumberIn(NextWord(content_, begin_));
    if (!number) throw Unreadable{"number expected"};
    return *number;
  };
  version_ = ToWhole(std::clamp(number(), 0., 1e6));
  stated_count_ = number();
  number(), number();  // of bodies, and flags
  if (version_ < 200) return;
  // Found before the texts are read, because a wrong length may carry begin_ anywhere.
  const size_t line = content_.find('\n', begin_);
  try {
    for (std::string_view& text : origin_) text = CountedText(begin_);
    is_asm_ = origin_[1].starts_with("ASM");
    unit_ = number();
  } catch (const Unreadable&) {  // wrong lengths are frequent where text was converted
    // Goes on at the end of the line after the first, where the unit is the next number.
    begin_ = std::min(content_.find('\n', std::min(line, content_.size() - 1) + 1), content_.size());
    unit_ = number();
  }
  number(), number();  // tolerances
  // Looked at with a position of its own, so that begin_ stays put if the word already belongs to
  // the first record.
  size_t next = begin_;
  if (const std::string_view word = NextWord(content_, next); word == "T" || word == "F") {
    begin_ = next;
    if (word == "T") CountedText(begin_);  // a signature
  }
}

void File::ReadBinaryHeader() {
  is_binary_ = true;
  is_asm_ = content_.starts_with("ASM");
  size_t position = kSignature;
  const int version = Take<int32_t>(position);
  // A version read in the wrong byte order falls outside this range: 700 is 0x000002BC, and
  // reversed 0xBC020000, which is negative.
  is_swapped_ = version < 0 || version > 1'000'000;
  constexpr int kNumbers = 4;
  // Four numbers of 4 bytes end at 15 + 16 = 31. If a text with some length starts there, the
  // numbers are short; if not, from version 200 on, they are taken to have 8 bytes.
  size_t text = kSignature + kNumbers * sizeof(int32_t);
  const bool has_text = Take<Tag>(text) == Tag::Text && Take<char>(text) != 0;
  has_long_numbers_ = is_asm_ ? content_[kSignature - 1] == '8' : version >= 200 && !has_text;
  begin_ = kSignature;
  // Read once more, now that width and byte order are known.
  version_ = static_cast<int>(std::clamp(TakeWhole(begin_), 0., 1e6));
  stated_count_ = TakeWhole(begin_);
  for (int i = 2; i < kNumbers; ++i) TakeWhole(begin_);
  if (version_ < 200) return;
  std::vector<Token> values;
  for (int i = 0; i < 6; ++i) Read(begin_, values);
  // A point or pair among the six would add more tokens, so the size is checked as well as the
  // types.
  if (values.size() != 6 || values[0].type != Token::Text || values[3].type != Token::Number)
    throw Unreadable{"header"};
  unit_ = values[3].number;
  for (size_t i = 0; i < origin_.size(); ++i) origin_[i] = values[i].text;
  has_keys_ = values[0].text == "SpaceClaim";
  size_t next = begin_;
  if (Read(next, values) && values.back().type == Token::Choice) {
    begin_ = next;
    if (values.back().number != 0) Read(begin_, values);  // a signature
  }
}

// Empty at the end of the file.
std::string_view File::ReadType(size_t& position, int& number) {
  std::vector<Token> tokens;
  std::string type;
  constexpr char kMore = 14;
  for (bool is_open = true; is_open;) {
    // Checked before Read moves the position: a word with this tag has another one behind it, and
    // the parts are joined by hyphens.
    is_open = is_binary_ && position < content_.size() && content_[position] == kMore;
    if (!Read(position, tokens)) return {};
    const Token& token = tokens.back();
    // A number before the type is the record's own, written with or without a minus: -3 gives 3.
    // The type is still to come, so the loop goes on.
    if (token.type == Token::Number && type.empty()) {  // records may have numbers of their own
      number = ToWhole(std::min(std::abs(token.number), 2e9));
      is_open = true;
      continue;
    }
    if (token.type != Token::Word) throw Unreadable{"record expected"};
    if (is_binary_) Learn(token);
    if (!type.empty()) type += '-';
    type += token.text;
  }
  // Equal types share one string in types_, and the records keep views of it.
  return *types_.insert(std::move(type)).first;
}

void File::ReadRecords() try {
  std::vector<Token> tokens;
  bool in_order = true;
  std::vector<int> numbers;
  for (size_t position = begin_;;) {
    // Records without a number of their own follow on from the one before.
    int number = numbers.empty() ? 0 : numbers.back() + 1;
    const std::string_view type = ReadType(position, number);
    is_cut_ = type.empty() && stated_count_ != Count();  // nothing else marks the end of some
    if (type.empty() || type.starts_with("End-of-") || type.starts_with("Begin-of-")) break;  // former states follow
    in_order &= number == Count();
    numbers.push_back(number);
    // Added before its values are read, so a record that breaks off midway is still counted.
    records_.push_back({type, position});
    tokens.clear();
    for (size_t begin = position; Read(position, tokens); begin = position) {
      const Token& token = tokens.back();
      if (token.type == Token::End) break;
      if (is_binary_ && (token.type == Token::Word || token.type == Token::Text)) Learn(token);
      const bool opens = tokens.size() > 1 && tokens[tokens.size() - 2].type == Token::Open;
      // Definitions are numbered from 0 in the order they appear, across all records and nested
      // ones too. `begin` is where the word itself starts, so Definition reads it first.
      if (opens && token.type == Token::Word && token.text != "ref") definitions_.push_back(begin);
    }
    if (tokens.empty() || tokens.back().type != Token::End) throw Unreadable{"the file ends"};
  }
  // Links name records by number, while everything else here uses their place. Only where the two
  // differ is the table filled: numbers 5 and 7 lead to places 0 and 1. ValuesAt takes an empty
  // table to mean that they agree.
  for (int i = 0; !in_order && i < Count(); ++i) places_.try_emplace(numbers[i], i);
} catch (const Unreadable&) {
  // The records found so far stay usable.
  is_cut_ = true;
}

File::File(std::string_view content) : content_(content) {
  if (content.starts_with("ACIS BinaryFile") || content.starts_with("ASM BinaryFile")) ReadBinaryHeader();
  else ReadHeader();
  // Needs begin_ and the layout of numbers from the header. Damage among the records only sets
  // is_cut_, while an unreadable header throws out of the constructor.
  ReadRecords();
}

std::string_view File::TypeOf(int record) const {
  return record >= 0 && record < Count() ? records_[record].type : std::string_view();
}

// Serves records and definitions alike. A definition starts behind its opening brace, so the depth
// falls below 0 at its own closing brace: in "a { b } }" it goes 0, 1, 1, 0, -1. That last token
// is dropped.
Values File::ValuesAt(size_t position) const {
  std::vector<Token> tokens;
  for (int depth = 0; Read(position, tokens);) {
    const Token::Type type = tokens.back().type;
    depth += type == Token::Open ? 1 : type == Token::Close ? -1 : 0;
    if (type != Token::End && depth >= 0) continue;
    tokens.pop_back();
    break;
  }
  if (!places_.empty())
    for (Token& token : tokens)
      if (token.type == Token::Link) {
        const auto place = places_.find(ToWhole(token.number));
        // A link to a number that no record has becomes -1, like a link to nothing.
        token.number = place == places_.end() ? -1 : place->second;
      }
  return {std::move(tokens), content_};
}

int File::FirstAttributeOf(int record) const try {
  return record < 0 || record >= Count() ? -1 : ValuesAt(records_[record].begin).Link();
} catch (const Unreadable&) {
  return -1;
}

// From version 700 on the number stands right behind the first link, which OpenAttribute has
// passed.
int File::NumberOf(int record) const {
  if (version_ < 700) return -1;
  Values values = OpenAttribute(record);
  return values.Ahead() && values.Ahead()->type == Token::Number ? values.Whole() : -1;
}

// Passes only the link to the first attribute, so the links of an attribute to its neighbours and
// owner come next.
Values File::OpenAttribute(int record) const {
  if (record < 0 || record >= Count()) throw Unreadable{"missing record"};
  Values values = ValuesAt(records_[record].begin);
  values.Link();
  return values;
}

Values File::Open(int record) const {
  Values values = OpenAttribute(record);
  // Passes the record's number as well, since Link skips whatever stands before the next link.
  if (version_ >= 700) values.Link();
  return values;
}

Values File::Definition(int number) const {
  if (number < 0 || static_cast<size_t>(number) >= definitions_.size()) throw Unreadable{"missing definition"};
  return ValuesAt(definitions_[number]);
}

}  // namespace kvn::kernel::acis
