// A DXF file, or another drawing, as records: each begins with its type and goes on with values, and a code tells what
// each value is.
#pragma once

#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/allowance.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::dxf {

struct Group {
  int code;
  std::string_view text;  // of binary files only what is text there, and chunks of bytes
  double number;          // 0 where there is none
};

struct Record {
  std::string_view type;
  std::span<const Group> groups;

  const Group* Find(int code) const;  // the first; null when there is none
  bool Has(int code) const { return Find(code); }
  double Number(int code, double otherwise = 0) const;
  int Integer(int code, int otherwise = 0) const;
  std::string_view Text(int code) const;
  uint64_t Handle(int code) const;  // names an object; 0 for none
  // The x has this code, y and z those 10 and 20 above it.
  Vec3 Point(int code, Vec3 otherwise = {}) const;
  std::vector<double> Numbers(int code) const;
  std::vector<Vec3> Points(int code) const;
  // What stands behind a marker of a subclass, up to the next one; all where there is none.
  Record Behind(std::string_view subclass) const;
};
// As the methods above read them, of some groups only.
std::vector<Vec3> PointsOf(std::span<const Group> groups, int code);
uint64_t HandleOf(const Group& group);

struct Block {
  std::string_view name;
  Vec3 base;
  std::span<const Record> records;
  std::string_view path;    // of the drawing that it shows instead; else empty
  bool is_overlay = false;  // which only the drawing at the top shows
  bool is_level = false;    // as the plane of its insert
};

class File {
 public:
  File(std::string_view content, Allowance& allowance);  // throws ReadFailure
  File(const File&) = delete;

  const Record* Variable(std::string_view name) const;  // of the header
  std::string TextOf(std::string_view raw) const;       // in UTF-8, special characters resolved
  std::string BytesOf(const Group& chunk) const;

  std::vector<Record> tables, objects;
  std::span<const Record> entities, stored;       // data of other programs for entities and objects
  std::unordered_map<std::string, Block> blocks;  // by name in upper case

  bool HasAny(std::string_view type) const;  // record
  const Block* FindBlock(std::string_view name) const;
  // Of an entry in a table; empty for none.
  std::string_view NameAt(std::string_view table, std::string_view handle) const;

 private:
  void ReadText(std::string_view content);
  void ReadBinary(std::string_view content);
  void DrawPictures();
  void SplitRecords();
  void ReadBlocks(std::span<const Record> records);

  std::vector<Group> groups_;
  std::deque<std::string> texts_, drawn_texts_;  // of groups that don't stand in the file
  std::vector<Record> records_;
  std::unordered_map<std::string_view, Record> variables_;
  int code_page_ = 0;  // 0: UTF-8
  bool is_binary_ = false;
};

// Each from its type, with the code 0, up to the next one.
std::vector<Record> RecordsOf(std::span<const Group> groups);

std::string UpperCase(std::string_view text);

}  // namespace kvn::kernel::dxf
