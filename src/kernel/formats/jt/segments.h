// The segments of a file that is being written, behind a list that tells where they are.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "kernel/formats/jt/graph_output.h"

namespace kvn::kernel::jt {

class Segments {
 public:
  explicit Segments(int major) : major_(major) {}

  // Equal contents stand in the file once.
  GraphOutput::Segment Add(SegmentType type, std::string_view content);
  // The elements of most segments are packed together.
  GraphOutput::Segment AddPacked(SegmentType type, std::string_view elements);

  // All of them; the graph is the one that readers begin with.
  void Write(OutputFile& file, std::string_view version, const GraphOutput::Segment& graph) const;

 private:
  struct Entry {
    Guid name;
    SegmentType type;
    size_t start;
    uint32_t size;
  };

  size_t AddressSize() const { return major_ >= 10 ? 8 : 4; }
  void PutAddress(Output& out, size_t address) const;
  void Put(const Guid& name, SegmentType type, std::string_view content);

  const int major_;
  std::set<GraphOutput::Segment> known_;
  std::vector<Entry> entries_;
  std::vector<std::string> segments_;
  size_t size_ = 0;
};

}  // namespace kvn::kernel::jt
