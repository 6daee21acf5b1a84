// The entities of an IGES file, read where they stand in its text.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel {

// The parameters of one entity, in turn. Missing ones are 0. Never leaves the entity.
class IgesValues {
 public:
  IgesValues(std::string_view text, char separator, char end) : text_(text), separator_(separator), end_(end) {}
  double Number();
  double Needed();  // throws where none is left
  int Whole();
  int Count(int most = 1000000);      // a whole number of things that follow; throws if the text can't hold them
  std::string_view Value();           // also the content of 4Htext
  void Expect(size_t numbers) const;  // throws if the text can't hold so many
  void Pass(int count) {
    while (count-- > 0) Value();
  }
  bool AtEnd() const { return at_ >= text_.size() || text_[at_] == end_; }

 private:
  std::string_view text_;
  char separator_, end_;
  size_t at_ = 0;
};

// An IGES file of fixed columns. Entities count from 1 in the order of their directory entries, which the file
// itself numbers 1, 3, 5...
class IgesText {
 public:
  explicit IgesText(std::string_view content);

  struct Entity {
    int type = 0, form = 0;
    int first_line = 0, lines = 0;  // of its parameters
    int matrix = 0;                 // number in the file, as are all references
    int color = 0;                  // negative: a reference
    int level = 0;                  // likewise
    std::string label;              // up to eight characters
    bool hidden = false;
    bool dependent = false;  // exists for its parent only
  };
  int Count() const { return static_cast<int>(entities_.size()); }
  const Entity& At(int entity) const { return entities_[entity]; }
  int Find(int reference) const;  // the entity, 0 for none
  IgesValues Values(int entity) const;
  std::vector<int> PropertiesOf(int entity) const;
  std::optional<double> Unit() const { return unit_; }  // in millimetres, where the file states one
  bool IsCut() const { return !is_complete_; }          // the file ends too early

 private:
  void ReadLine(std::string_view line);
  void ReadGlobal();

  std::string start_, global_, directory_, parameters_;  // the sections' columns without sequence numbers
  std::vector<int> owners_;                              // of the lines of parameters
  std::vector<Entity> entities_;
  char separator_ = ',', end_ = ';';
  std::optional<double> unit_;
  bool is_complete_ = false;
};

}  // namespace kvn::kernel
