/*
 * Reads one record that holds a whole leader with its note, and translates it into lines, arrow
 * and the groups that a separate text or insert would have. Reader walks through the groups once
 * and keeps track of the bracket it is in, because a code means something else on each level.
 * Lines are gathered while their leader is open and get their common end when it closes. Note and
 * insert are collected side by side, and those that the record does not flag as present are
 * dropped at the end. Reading moves the result out, so a Reader serves for one call.
 */
#include "kernel/formats/dxf/noted_leader.h"

#include <numbers>

namespace kvn::kernel::dxf {
namespace {

// The record holds groups of groups, in brackets of their own, where the same codes mean other things.
class Reader {
 public:
  Reader(const Record& record, const File& file) : record_(record.Behind("AcDbMLeader")), file_(file) {}

  NotedLeader Read() {
    enum Level { Outside, Context, Leader, Line } level = Outside;
    for (const Group& group : record_.groups) {
      const bool opens = group.text.ends_with('{');
      // Brackets are tested before contents. Some codes open one only with '{' at the end of their
      // text; without it they are plain values, as 302 is outside.
      if (group.code == 300 && opens) {
        level = Context;
      } else if (group.code == 302 && opens) {
        level = Leader;
        // A leader may lack an end or a way, and must not inherit those of the one before it.
        first_line_ = result_.lines.size(), end_ = way_ = {}, way_length_ = 0, has_end_ = has_way_ = false;
      } else if (group.code == 304 && opens && level == Leader) {
        // Directly in the context, 304 is the text of the note, so it opens a line within a leader
        // only.
        level = Line;
        result_.lines.emplace_back();
      } else if (group.code == 305) {
        level = Leader;
      } else if (group.code == 303) {
        FinishLeader();
        level = Context;
      } else if (group.code == 301) {
        level = Outside;
      } else if (level == Context) {
        ReadNote(group);
      } else if (level == Leader) {
        ReadEnd(group);
      } else if (level == Line) {
        ReadPoint(group);
      } else if (group.code == 330) {
        definition_ = group.text;
      } else if (group.code == 302) {
        // The definition comes in an earlier group, so each text is paired with the last 330 seen
        // outside the brackets.
        result_.texts.push_back({definition_, {1, group.text, 0}});
      } else if (group.code == 342 && group.text != "0") {
        result_.arrow = group.text;
      } else if (group.code == 170 && group.number == 0) {
        result_.lines.clear();  // invisible
      }
    }
    // Groups such as height and place can be there without a text or an insert to use them.
    if (!has_note_) result_.note.clear();
    if (!has_insert_) result_.insert.clear();
    return std::move(result_);
  }

 private:
  void ReadNote(const Group& group) {
    // Pairs of the code in this record and the one that a paragraph of its own has for the same
    // value.
    static constexpr std::pair<int, int> kCodes[] = {{304, 1}, {41, 40}, {43, 41}, {45, 44}, {171, 71}, {12, 10},
                                                     {22, 20}, {32, 30}, {13, 11}, {23, 21}, {33, 31}};
    for (const auto& [code, own] : kCodes)
      if (code == group.code) result_.note.push_back({own, group.text, group.number});
    if (group.code == 340) result_.note.push_back({7, file_.NameAt("STYLE", group.text), 0});
    has_note_ |= group.code == 304;

    static constexpr std::pair<int, int> kInsertCodes[] = {{15, 10}, {25, 20}, {35, 30}, {16, 41}, {26, 42}, {36, 43}};
    for (const auto& [code, own] : kInsertCodes)
      if (code == group.code) result_.insert.push_back({own, {}, group.number});
    // Given in radians here, while the insert's own angle is in degrees.
    if (group.code == 46) result_.insert.push_back({50, {}, group.number * 180 / std::numbers::pi});
    if (group.code == 341) result_.insert.push_back({2, file_.NameAt("BLOCK_RECORD", group.text), 0});
    has_insert_ |= group.code == 296 && group.number != 0;
    if (group.code == 140) result_.arrow_size = group.number;
  }

  // Where the lines of a leader come together, and the short way from there to the note.
  void ReadEnd(const Group& group) {
    static constexpr double Vec3::*kParts[] = {&Vec3::x, &Vec3::y, &Vec3::z};
    // The tens pick the axis and the ones pick the vector: 21 gives axis 1 and rest 1, the y of
    // the way.
    const int axis = group.code / 10 - 1;
    if (axis >= 0 && axis < 3 && group.code % 10 == 0) end_.*kParts[axis] = group.number;
    if (axis >= 0 && axis < 3 && group.code % 10 == 1) way_.*kParts[axis] = group.number;
    if (group.code == 40) way_length_ = group.number;
    if (group.code == 290) has_end_ = group.number != 0;
    if (group.code == 291) has_way_ = group.number != 0;
  }

  void ReadPoint(const Group& group) {
    std::vector<Vec3>& points = result_.lines.back();
    // Code 10 starts a new point, and the other two complete it; they are ignored before the first
    // one.
    if (group.code == 10) points.push_back({group.number, 0, 0});
    if (group.code == 20 && !points.empty()) points.back().y = group.number;
    if (group.code == 30 && !points.empty()) points.back().z = group.number;
  }

  void FinishLeader() {
    // Starts at the first line of this leader, since those before it already have their ends.
    // Points run from the arrow to the note, so the common end goes behind them, and the far side
    // of the short way last.
    for (size_t i = first_line_; i < result_.lines.size(); ++i) {
      if (has_end_) result_.lines[i].push_back(end_);
      if (has_end_ && has_way_) result_.lines[i].push_back(end_ + way_ * way_length_);
    }
  }

  const Record record_;
  const File& file_;
  NotedLeader result_;
  size_t first_line_ = 0;
  Vec3 end_, way_;
  double way_length_ = 0;
  bool has_end_ = false, has_way_ = false, has_note_ = false, has_insert_ = false;
  std::string_view definition_;
};

}  // namespace

NotedLeader NotedLeaderOf(const Record& record, const File& file) { return Reader(record, file).Read(); }

}  // namespace kvn::kernel::dxf
