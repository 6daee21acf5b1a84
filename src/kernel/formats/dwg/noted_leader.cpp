/*
 * Turns a leader with a note or a block into DXF groups, nested as the entity itself is: the
 * context holds leaders, each of these its lines, and then one note or one block. Numbers come
 * from entry.data, but handles from a reader of their own in Entry, so each of the two has its own
 * order to keep. Values that aren't put out are still read, since a skipped ReadHandle would give
 * each later handle the wrong meaning, and a skipped number would shift the data.
 */
#include "kernel/formats/dwg/noted_leader.h"

namespace kvn::kernel::dwg {
namespace {

// Brackets part the groups, since the same codes mean other things in them.
class Writer {
 public:
  Writer(Entry& entry, Release release, Output& output)
      : entry_(entry), data_(entry.data), out_(output), is_new_(release >= R2010), release_(release) {}

  void Write() {
    // Only from R2010 on does a number stand before the context.
    if (is_new_) data_.Short();
    out_.PutText(100, "AcDbMLeader");
    WriteContent();
    entry_.ReadHandle();  // its style
    data_.Long();
    out_.Put(170, data_.Short());
    entry_.ReadColor(), entry_.ReadHandle();
    data_.Long(), data_.Flag(), data_.Flag(), data_.Number();
    out_.PutHandle(342, entry_.ReadHandle());
    data_.Number(), data_.Short();
    entry_.ReadHandle();
    for (int i = 0; i < 4; ++i) data_.Short();
    entry_.ReadColor(), data_.Flag();
    entry_.ReadHandle(), entry_.ReadColor();
    data_.Point(), data_.Number(), data_.Short(), data_.Flag();
    // Older releases have a list of flags and handles here, which has to be passed to get to the
    // texts of the block.
    if (release_ < R2010)
      for (size_t count = data_.Count(1); count > 0; --count) data_.Flag(), entry_.ReadHandle();
    for (size_t count = data_.Count(4); count > 0; --count) {  // texts of the block
      out_.PutHandle(330, entry_.ReadHandle()), out_.PutText(302, entry_.ReadText());
      data_.Short(), data_.Number();
    }
  }

 private:
  void WriteContent() {
    out_.PutText(300, "CONTEXT_DATA{");
    for (size_t count = data_.Count(16); count > 0; --count) WriteLeader();
    out_.Put(40, data_.Number()), out_.PutPoint(10, data_.Point());
    out_.Put(41, data_.Number()), out_.Put(140, data_.Number()), out_.Put(145, data_.Number());
    for (int i = 0; i < 4; ++i) data_.Short();
    const bool has_note = data_.Flag();
    if (has_note) WriteNote();
    else if (data_.Flag()) WriteBlock();
    for (int i = 0; i < 3; ++i) data_.Point();
    data_.Flag();
    if (is_new_) data_.Short(), data_.Short();
    out_.PutText(301, "}");
  }

  void WriteLeader() {
    out_.PutText(302, "LEADER{");
    out_.Put(290, data_.Flag()), out_.Put(291, data_.Flag());
    out_.PutPoint(10, data_.Point()), out_.PutPoint(11, data_.Point());
    // Two points for each break, hence 12 as the least number of bits, against 6 for the single
    // points in WriteLine.
    for (size_t breaks = data_.Count(12); breaks > 0; --breaks) data_.Point(), data_.Point();
    data_.Long();
    out_.Put(40, data_.Number());
    for (size_t lines = data_.Count(6); lines > 0; --lines) WriteLine();
    if (is_new_) data_.Short();
    out_.PutText(303, "}");
  }

  void WriteLine() {
    out_.PutText(304, "LEADER_LINE{");
    for (size_t points = data_.Count(6); points > 0; --points) out_.PutPoint(10, data_.Point());
    // A further number and the list of breaks follow only if this count is above zero.
    if (data_.Long() > 0) {
      data_.Long();
      for (size_t breaks = data_.Count(12); breaks > 0; --breaks) data_.Point(), data_.Point();
    }
    data_.Long();
    // Newer lines carry a look of their own. It is read for each line, or the next one would begin
    // in the middle of it.
    if (is_new_) {
      data_.Short();
      entry_.ReadColor(), entry_.ReadHandle();
      data_.Long(), data_.Number();
      entry_.ReadHandle();
      data_.Long();
    }
    out_.PutText(305, "}");
  }

  void WriteNote() {
    out_.PutText(304, entry_.ReadText());
    data_.Point();
    out_.PutHandle(340, entry_.ReadHandle());
    out_.PutPoint(12, data_.Point()), out_.PutPoint(13, data_.Point());
    // Four numbers in a row, which go out as 42, 43, 44 and 45.
    for (int code = 42; code <= 45; ++code) out_.Put(code, data_.Number());
    data_.Short(), entry_.ReadColor();
    out_.Put(171, data_.Short());
    data_.Short(), entry_.ReadColor();
    data_.Number(), data_.Long(), data_.Flag(), data_.Flag(), data_.Short(), data_.Flag();
    data_.Number(), data_.Number(), data_.Flag();
    for (size_t columns = data_.Count(2); columns > 0; --columns) data_.Number();
    data_.Flag(), data_.Flag();
  }

  void WriteBlock() {
    // Put out only for a block, never for a note.
    out_.Put(296, 1);
    out_.PutHandle(341, entry_.ReadHandle());
    data_.Point();
    out_.PutPoint(15, data_.Point()), out_.PutPoint(16, data_.Point());
    out_.Put(46, data_.Number());
    entry_.ReadColor();
    // Passed over, so that WriteContent finds its three closing points next.
    for (int i = 0; i < 16; ++i) data_.Number();
  }

  Entry& entry_;
  Bits& data_;
  Output& out_;
  const bool is_new_;
  const Release release_;
};

}  // namespace

void WriteNotedLeader(Entry& entry, Release release, Output& output) { Writer(entry, release, output).Write(); }

}  // namespace kvn::kernel::dwg
