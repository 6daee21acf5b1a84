// Parts and assemblies are made of named sections. A table behind the text at the start of the file lists them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel::creo {

// Blanks stand between words, and lines are filled up with "#" and backslashes.
std::vector<std::string_view> WordsOf(std::string_view line);

// "PART", "ASSEMBLY", "NEUTRAL", "DRAWING": what a file is, in its first line.
std::string_view KindOf(std::string_view file);

class Sections {
 public:
  struct Entry {
    std::string_view name, content;
    size_t unpacked_size;  // 0 where it isn't known
    bool is_encrypted;
  };

  // Throws Unreadable where there is no table. What is packed counts against the allowance.
  Sections(std::string_view file, Allowance& allowance);

  // Of the first whose name begins like this: many end in their version. Empty where there is none; throws Unreadable
  // for one that is damaged or encrypted.
  std::string Content(std::string_view name) const;
  std::string Content(const Entry& entry) const;
  // All whose names begin like this.
  std::vector<const Entry*> All(std::string_view name) const;
  // Until 2011 all is that has to do with geometry.
  bool IsEncrypted(std::string_view name) const;
  Allowance& allowance() const { return allowance_; }

 private:
  void ReadTables(size_t table);
  void ReadOldTable(size_t table);
  void Add(const std::vector<std::string_view>& row, bool is_old);
  const Entry* Find(std::string_view name) const;

  const std::string_view file_;
  Allowance& allowance_;
  size_t base_ = 0;  // places are counted from here
  std::vector<Entry> entries_;
};

}  // namespace kvn::kernel::creo
