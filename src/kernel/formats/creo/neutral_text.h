// The lines of a neutral file: "5 surface(bspl_srf) ->" is a structure, and those of a higher level below it are its
// fields. Arrays repeat their name: "2 edges [14]" is followed by fourteen times "3 edges".
#pragma once

#include <string_view>
#include <vector>

namespace kvn::kernel::creo {

class Text {
 public:
  explicit Text(std::string_view content);

  struct Line {
    int level;
    std::string_view name, value;  // without the place in an array
    size_t end;                    // of its fields
  };
  const Line& At(size_t line) const { return lines_[line]; }

  // The first line, which all others belong to, has no fields of its own. 0 for what isn't there or is null.
  size_t Find(size_t line, std::string_view field) const;
  bool Has(size_t line, std::string_view field) const { return Find(line, field) != 0; }
  // The elements of an array, or all fields with that name.
  std::vector<size_t> All(size_t line, std::string_view field) const;
  std::vector<size_t> FieldsOf(size_t line) const;

  // Throw Unreadable when there are fewer.
  std::vector<double> Numbers(size_t line, std::string_view field, size_t least = 1) const;
  double Number(size_t line, std::string_view field) const { return Numbers(line, field)[0]; }
  int Whole(size_t line, std::string_view field) const;
  // Of a field itself; none for texts and structures.
  std::vector<double> NumbersAt(size_t field) const;

 private:
  std::vector<Line> lines_;
  mutable size_t room_;  // for numbers that are written once for many
};

}  // namespace kvn::kernel::creo
