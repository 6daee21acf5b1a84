// An ACIS file, text or binary, as records that name each other by number.
#pragma once

#include <array>
#include <gp_XYZ.hxx>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::acis {

struct Token {
  enum Type : uint8_t { Number, Choice, Word, Text, Link, Open, Close, End };
  Type type;
  double number = 0;           // of links and choices too
  std::string_view text = {};  // as it stands in the file; empty for numbers of binary ones
};

// The values of a record, or of a definition within one. Whatever isn't as expected throws Unreadable.
class Values {
 public:
  Values(std::vector<Token> tokens, std::string_view content) : tokens_(std::move(tokens)), content_(content) {}

  const Token* Ahead(size_t count = 0) const;  // null behind the last one
  void Pass(size_t count = 1) { at_ += count; }
  void PassBlock();  // a definition, or a single value
  size_t position() const { return at_; }
  void GoTo(size_t position) { at_ = position; }

  double Number();
  int Whole();
  size_t Count(size_t size);  // how many things follow that have so many values at least
  gp_XYZ Triple();
  std::string_view Word();
  std::string_view Text();
  int Link();  // the next record that is referred to, -1 for none; passes all before it
  // Old files number what later ones have words for, and binary ones choices.
  bool Is(std::string_view word);
  int Choice(std::initializer_list<std::string_view> words);
  Values Spelled();  // those that some binary files have in a text

 private:
  const Token& Next();

  std::vector<Token> tokens_;
  std::string_view content_;
  size_t at_ = 0;
};

class File {
 public:
  explicit File(std::string_view content);  // throws Unreadable
  File(const File&) = delete;

  int Count() const { return static_cast<int>(records_.size()); }
  // Its own kind stands first: "plane-surface". Empty when there is no such record.
  std::string_view TypeOf(int record) const;
  int FirstAttributeOf(int record) const;  // -1 for none
  int NumberOf(int record) const;          // by which others know it; -1 for none
  // Behind what all records begin with, and what all but attributes have then.
  Values OpenAttribute(int record) const;
  Values Open(int record) const;
  Values Definition(int number) const;  // what "{ ref 7 }" stands for, from its name on

  int version() const { return version_; }  // 700 for 7.0
  bool is_asm() const { return is_asm_; }
  std::optional<double> unit() const { return unit_; }  // in millimetres
  // The system that wrote it, the version of the kernel there, and when that was. Empty in the oldest files.
  const std::array<std::string_view, 3>& origin() const { return origin_; }
  bool is_cut() const { return is_cut_; }

 private:
  struct Entry {
    std::string_view type;
    size_t begin;  // of its values
  };
  void ReadHeader();
  void ReadBinaryHeader();
  void ReadRecords();
  std::string_view ReadType(size_t& position, int& number);
  void Learn(const Token& token);
  std::string_view Full(std::string_view name, Token::Type type) const;

  // The next token, or the three of a point. False at the end of the file.
  bool Read(size_t& position, std::vector<Token>& tokens) const;
  bool ReadBinary(size_t& position, std::vector<Token>& tokens) const;
  enum class Tag : uint8_t;  // what stands before each value of a binary file
  Token TakeToken(Tag tag, size_t& position) const;
  template <class T>
  T Take(size_t& position) const;
  double TakeWhole(size_t& position) const;
  std::string_view CountedText(size_t& position) const;
  Values ValuesAt(size_t position) const;

  const std::string_view content_;
  bool is_binary_ = false, is_asm_ = false, is_cut_ = false;
  bool has_long_numbers_ = false, is_swapped_ = false, has_keys_ = false;  // of binary files
  int version_ = 0;
  double stated_count_ = 0;
  std::optional<double> unit_;
  std::array<std::string_view, 3> origin_;
  size_t begin_ = 0;  // of the records
  std::vector<Entry> records_;
  std::unordered_map<int, int> places_;  // by number, where records don't stand in order
  std::vector<size_t> definitions_;
  std::unordered_set<std::string> types_;
  std::unordered_map<std::string_view, std::string_view> names_by_key_;
};

}  // namespace kvn::kernel::acis
