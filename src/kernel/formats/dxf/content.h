// What the builders of sheets and of models in space have in common.
#pragma once

#include <map>
#include <set>

#include "kernel/formats/component_search.h"
#include "kernel/formats/dwg/drawing.h"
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

// What a drawing has in common with those that it shows.
struct Drawings {
  ComponentSearch search;
  std::map<std::string, std::string> files = {};  // of those that others show, by their names there
  std::set<std::string> missing = {};             // files
  int depth = 0;                                  // of blocks
};

// What is known of a file, and what becomes of it.
struct Content {
  // Another drawing may show this one by that name.
  Content(const Source& source, const LoadOptions& options, Drawings& drawings, const Content* host = nullptr,
          std::string name = {});

  // A file can ask for any amount of work with few lines. Throws ReadFailure when it goes too far.
  void Count();
  void LeaveOut(std::string_view type) { ++left_out[std::string(type)]; }
  void ReportLeftOut() const;

  // What notes and dimensions look like, their styles tell, unless they know better. Lengths count at the scale of the
  // style.
  const Group* StyledValue(const Record& note, int code) const;  // null where nothing is said
  double StyledNumber(const Record& note, int code, double usual) const;
  double StyledLength(const Record& note, int code, double usual) const;

  // What an insert shows. Dimensions that have no picture are drawn. Null where there is none.
  const Block* BlockOf(const Record& insert);

  // What comes first may be covered. Polylines have their vertices with them.
  std::vector<std::pair<const Record*, std::span<const Record>>> InDrawnOrder(std::span<const Record> records) const;

  // Blocks show blocks. Deeper ones are left out.
  struct Level {
    explicit Level(Content& content) : depth(content.drawings.depth) { ++depth; }
    ~Level() { --depth; }
    int& depth;
  };
  bool IsTooDeep() const { return drawings.depth > 40; }

  const Source& source;
  const LoadOptions& options;
  Drawings& drawings;
  const Content* const host;  // the drawing that shows this one; null for the one at the top
  Quota& points;              // of the load
  const File file;
  const double unit;  // in millimetres; 0 where the file says nothing
  Looks looks;
  Texts texts{file};
  Neighbours neighbours;
  std::map<std::string, int> left_out;
  std::unordered_map<std::string, const Record*> note_styles;  // by name in upper case
  std::unordered_map<uint64_t, uint64_t> order;  // handles whose place entities take that users moved up or down
  size_t count = 0;

 private:
  uint64_t PlaceOf(const Record& entity) const;

  struct DrawnBlock {
    dwg::Groups content;
    std::vector<Record> records;
    Block block;
  };
  std::unordered_map<const Group*, DrawnBlock> drawn_;  // by the groups of their dimensions
};

}  // namespace kvn::kernel::dxf
