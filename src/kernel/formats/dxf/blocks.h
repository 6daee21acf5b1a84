// Records as blocks of a drawing, seen from above.
#pragma once

#include <memory>

#include "kernel/drawing/drawing.h"
#include "kernel/formats/dxf/content.h"

namespace kvn::kernel::dxf {

struct FlatBlock {
  Ref<DrawingBlock> block = nullptr;
  Box box = {};
  bool stands_out = false;  // some of it isn't parallel to the sheet, and left out of the block
  bool is_empty = true;
};

class BlockBuilder {
 public:
  explicit BlockBuilder(Content& content);
  ~BlockBuilder();

  enum Choice : uint8_t { All, OfModel, OfPaper };  // records of both may stand together
  FlatBlock Build(std::span<const Record> records, Choice choice, const Look& around);

  // Of the drawing that a block shows instead of records of its own. Null where there is none, or it isn't to be had.
  BlockBuilder* OtherAt(const Block& block);
  Content& content() { return content_; }
  void ReportLeftOut() const;  // of all drawings

 private:
  struct OtherDrawing;
  std::unique_ptr<OtherDrawing> Open(const Block& block);
  const FlatBlock* BlockOf(const Block& block, const Look& around);  // null within itself
  void Add(const Record& record, std::span<const Record> vertices, const Look& around, FlatBlock& result);
  void AddInsert(const Record& record, const Look& look, FlatBlock& result,
                 std::span<const std::vector<Group>> texts = {});
  void AddCurve(const Curve& curve, const Look& look, FlatBlock& result);
  void AddHatch(const Record& record, const Look& look, FlatBlock& result);
  void AddSolid(const Record& record, const Look& look, FlatBlock& result);
  void AddNotedLeader(const Record& record, const Look& look, FlatBlock& result);
  void AddArrowOf(const Record& leader, const Look& look, FlatBlock& result);
  void AddArrow(const std::vector<Vec3>& line, double size, std::string_view block, const Look& look,
                FlatBlock& result);
  void AddPicture(const Record& record, const Look& look, FlatBlock& result);
  void AddArea(std::vector<Ref<Curve>> boundaries, FillMode mode, uint32_t pattern, const Look& look,
               FlatBlock& result);
  template <class T>
  void AddEntity(Ref<T> entity, const Look& look, FlatBlock& result);
  uint32_t SolidOf(uint32_t color);
  uint32_t HatchingOf(const Record& record, const Look& look, Vec2 place);
  uint32_t PictureOf(std::string_view definition);

  Content& content_;
  std::map<std::pair<const Block*, Look>, FlatBlock> blocks_;
  std::map<const Block*, std::unique_ptr<OtherDrawing>> others_;
  std::map<uint32_t, uint32_t> solids_;  // patterns by colour
  std::map<std::string_view, uint32_t> pictures_;
};

}  // namespace kvn::kernel::dxf
