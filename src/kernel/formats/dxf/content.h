// What the builders of sheets and of models in space have in common.
#pragma once

#include <map>

#include "kernel/formats/dxf/looks.h"
#include "kernel/formats/dxf/texts.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/neighbours.h"

namespace kvn::kernel::dxf {

// Goes through the records: f(record, vertices), where the vertices are those behind a polyline.
template <class F>
void ForEachRecord(std::span<const Record> records, F&& f) {
  for (size_t i = 0; i < records.size();) {
    const Record& record = records[i++];
    const size_t first = i;
    if (record.type == "POLYLINE")
      while (i < records.size() && records[i].type == "VERTEX") ++i;
    f(record, records.subspan(first, i - first));
  }
}

// Entities of the paper stand among those of the model.
inline bool IsOnPaper(const Record& record) { return record.Integer(67) == 1; }

// Where inserts show their block, one for each of their rows and columns.
std::vector<Matrix4x4> PlacementsOf(const Record& insert, const Block& block);

bool IsInsert(const Record& record);

// What is known of a file, and what becomes of it.
struct Content {
  explicit Content(const Source& source, const LoadOptions& options);

  // A file can ask for any amount of work with few lines. Throws ReadFailure when it goes too far.
  void Count();
  void LeaveOut(std::string_view type) { ++left_out[std::string(type)]; }
  void ReportLeftOut() const;

  // What notes look like, their styles tell, unless they know better. Lengths count at the scale of the style.
  const Record* StyleOf(const Record& note) const;  // null without one
  double StyledLength(const Record& note, int code, double usual) const;

  // Blocks show blocks. Deeper ones are left out.
  struct Level {
    explicit Level(Content& content) : content(content) { ++content.depth; }
    ~Level() { --content.depth; }
    Content& content;
  };
  bool IsTooDeep() const { return depth > 40; }

  Quota& points;  // of the load
  const File file;
  const double unit;  // in millimetres; 0 where the file says nothing
  Looks looks{file};
  Texts texts{file};
  Neighbours neighbours;
  std::map<std::string, int> left_out;
  std::unordered_map<std::string, const Record*> note_styles;  // by name in upper case
  size_t count = 0;
  int depth = 0;
};

}  // namespace kvn::kernel::dxf
