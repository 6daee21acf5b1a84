// From a DXF file to a model: a drawing with a sheet for the model, seen from above, and one for each paper. What
// stands out of the plane makes it a model in space too.
#include <algorithm>
#include <numbers>

#include "base/files.h"
#include "kernel/formats/dxf/blocks.h"
#include "kernel/formats/dxf/dxf.h"
#include "kernel/formats/dxf/space.h"
#include "kernel/formats/shared/drawings_in_space.h"
#include "kernel/model/filter.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel {
namespace dxf {
namespace {

bool IsEmpty(const DrawingBlock& block) {
  return block.entities.empty() && block.markups.empty() && block.blocks.empty();
}

Vec2 Flat(Vec3 point) { return {point.x, point.y}; }

// A horizontal line has no height, so an extent of 0 becomes 1 and the sheet keeps an area.
void SetSize(DrawingSheet& sheet, const Box& box) {
  sheet.size = {1, 1};
  if (box.IsEmpty()) return;
  const auto extent = [](double length) { return length > 0 ? length : 1; };
  sheet.corner = Flat(box.min);
  sheet.size = {extent(box.max.x - box.min.x), extent(box.max.y - box.min.y)};
}

// Puts together the sheets: first that of the model, then one for each layout in use. It keeps
// references to the content and the flat model, and its views show the model's block itself rather
// than a copy.
class DrawingBuilder {
 public:
  DrawingBuilder(Content& content, const FlatBlock& model, BlockBuilder& blocks)
      : content_(content), file_(content.file), model_(model), blocks_(blocks) {}

  // Null when nothing lies flat.
  Ref<DrawingModel> Build() {
    if (!model_.is_empty) AddSheet("Model", model_);
    std::vector<Record> layouts;
    for (const Record& record : file_.objects)
      if (record.type == "LAYOUT") layouts.push_back(record);
    // Sorted by the layouts' own numbers; equal ones stay in the order of the file.
    std::ranges::stable_sort(layouts, {}, [](const Record& layout) { return layout.Behind("AcDbLayout").Integer(71); });
    for (const Record& layout : layouts) AddLayout(layout);
    // Files without layouts may still have entities on paper, which get one sheet together.
    if (layouts.empty() && std::ranges::any_of(file_.entities, IsOnPaper)) AddPaper("Layout1", file_.entities, true);
    return drawing_->sheets.empty() ? nullptr : drawing_;
  }

 private:
  DrawingSheet& AddSheet(std::string name, const FlatBlock& content) {
    auto sheet = Make<DrawingSheet>();
    sheet->set_name(std::move(name));
    sheet->blocks.push_back(content.block);
    SetSize(*sheet, content.box);
    drawing_->sheets.push_back(sheet);
    return *sheet;
  }

  // The entities of the paper that was open last stand among those of the model, those of the others in a block.
  void AddLayout(const Record& layout) {
    const Record own = layout.Behind("AcDbLayout");
    const std::string block_name = UpperCase(file_.NameAt("BLOCK_RECORD", own.Text(330)));
    if (!block_name.starts_with("*PAPER_SPACE")) return;
    // The exact name is the open paper. Names with something behind it belong to the others, and
    // these need a block to take their entities from.
    const bool is_open = block_name == "*PAPER_SPACE";
    const Block* const block = file_.FindBlock(block_name);
    if (!is_open && !block) return;
    DrawingSheet& sheet = AddPaper(file_.TextOf(own.Text(1)), is_open ? file_.entities : block->records, is_open);
    // Whether a paper is empty is known only after it is built, so its sheet is taken away again.
    // The reference is invalid from there on, hence the return.
    if (sheet.views.empty() && IsEmpty(*sheet.blocks.front())) return drawing_->sheets.pop_back();  // never used
    // The variable is 0 when a paper was open instead of the model. The sheet has just been added,
    // so it is the last one.
    if (const Record* mode = file_.Variable("$TILEMODE"); is_open && mode && mode->Integer(70) == 0)
      drawing_->active_sheet = static_cast<uint32_t>(drawing_->sheets.size()) - 1;
    SetPaper(layout, sheet);
  }

  static void SetPaper(const Record& layout, DrawingSheet& sheet) {
    constexpr double kInch = 25.4;
    // A sheet in inches is divided by 25.4: 297 mm become about 11.69.
    const double unit = layout.Integer(72) == 0 ? kInch : 1;  // all are given in millimetres
    Vec2 size{layout.Number(44) / unit, layout.Number(45) / unit};
    // Without a valid size there is no format, and the sheet keeps the extent of its contents.
    if (!(size.x > 0 && size.y > 0)) return;
    Vec2 margin{layout.Number(40) / unit, layout.Number(41) / unit};
    // Odd numbers stand for a quarter turn to either side, which swaps width and height; a half
    // turn does not.
    if (layout.Integer(73) % 2) std::swap(size.x, size.y), std::swap(margin.x, margin.y);  // turned
    sheet.format = Make<SheetFormat>();
    sheet.format->name = layout.Text(4).empty() ? "Paper" : std::string(layout.Text(4));
    sheet.format->size = size;
    // The origin lies inside the margins, so the corner of the paper is at their negative.
    sheet.corner = Vec2{} - margin;
  }

  // Records of the open paper are mixed with those of the model and have to be filtered; those in
  // a block of their own are taken whole.
  DrawingSheet& AddPaper(std::string name, std::span<const Record> records, bool among_others) {
    DrawingSheet& sheet = AddSheet(
        std::move(name),
        blocks_.Build(records, among_others ? BlockBuilder::OfPaper : BlockBuilder::All, content_.looks.OfSheet()));
    for (const Record& record : records)
      if (record.type == "VIEWPORT" && (IsOnPaper(record) || !among_others)) AddView(record, sheet);
    return sheet;
  }

  void AddView(const Record& record, DrawingSheet& sheet) {
    constexpr int kWholePaper = 1;
    const double width = record.Number(40), height = record.Number(41), shown = record.Number(45);
    // Skips the view that stands for the paper itself, those switched off, and those without a
    // size. A missing state counts as on.
    if (record.Integer(69) == kWholePaper || record.Integer(68, 1) == 0 || !(width > 0 && height > 0 && shown > 0))
      return;
    auto view = Make<DrawingView>();
    const Vec2 place = Flat(record.Point(10)), half{width / 2, height / 2};
    view->place = place;
    // A frame 100 high that shows 5000 of the model has a scale of 0.02.
    view->scale = height / shown;
    view->angle = record.Number(51) * std::numbers::pi / 180;
    // The middle is given as the turned view has it.
    const Vec2 middle = Flat(record.Point(12)), aim = Flat(record.Point(17));
    const double cos = std::cos(view->angle), sin = std::sin(view->angle);
    // Turns the middle back by the angle before adding the aim: at 90 degrees, (1, 0) becomes (0,
    // -1).
    view->target = aim + Vec2{middle.x * cos + middle.y * sin, middle.y * cos - middle.x * sin};
    view->clip_frame = Make<ClipFrame>();
    view->clip_frame->shape = Domain{{place.x - half.x, place.x + half.x}, {place.y - half.y, place.y + half.y}};
    const Vec3 direction = Normalized(record.Point(16, {0, 0, 1}));
    // The flat block is the model seen from above, so it fits no other direction. Other views keep
    // their frame but stay empty, and are noted as left out.
    if (direction.z > 1 - 1e-9) view->blocks.push_back(model_.block);
    else content_.LeaveOut("VIEWPORT");  // that looks from the side
    content_.looks.Of(record, content_.looks.OfSheet()).ApplyTo(*view);
    std::vector<std::string_view> frozen;  // layers, in this view only
    for (const Group& group : record.groups)
      if (group.code == 331) frozen.push_back(group.text);
    if (!frozen.empty()) {
      view->filter = Make<Filter>();
      view->filter->active = true;
      view->filter->layers = content_.looks.LayersAt(frozen);
    }
    sheet.views.push_back(std::move(view));
  }

  Content& content_;
  const File& file_;
  const FlatBlock& model_;
  BlockBuilder& blocks_;
  Ref<DrawingModel> drawing_ = Make<DrawingModel>();
};

// Thickness is compared with the size of the model, so that tiny differences in height, as from
// rounding, do not make a flat drawing a model in space.
bool IsInSpace(const FlatBlock& model) {
  return model.stands_out || (!model.box.IsEmpty() && model.box.max.z - model.box.min.z > 1e-6 * model.box.Diagonal());
}

// Relies on AddSheet, which gives each sheet a first block.
bool ShowsAny(const ProductOccurrence& root) {
  const auto has_any = [](const auto& sheet) { return !IsEmpty(*sheet->blocks.at(0)); };
  return !root.children().empty() || (root.part && std::ranges::any_of(root.part->drawings.at(0)->sheets, has_any));
}

// Hosts ask the model for its files: the layers of other drawings stand below one node for each.
void GroupByFile(const std::map<std::string, std::string>& files, ProductOccurrence& root) {
  // The keys are views into the names in files, which outlives this map.
  std::map<std::string_view, Ref<ProductOccurrence>> nodes;
  for (const auto& [name, path] : files) {
    auto node = Make<ProductOccurrence>();
    node->set_name(name);
    node->EditInformation().file = path;
    nodes.emplace(name, std::move(node));
  }
  std::vector<ProductOccurrence*> children;
  for (const auto& layer : root.children()) {
    // "house|walls" goes below the node "house". Layers without a '|', or with a name before it
    // that is no known file, stay directly below the root.
    const size_t end = layer->name().find('|');
    const auto node = end == std::string::npos ? nodes.end() : nodes.find(layer->name().substr(0, end));
    if (node == nodes.end()) children.push_back(layer.get());
    else node->second->AddChild(layer.get());
  }
  for (const auto& [name, node] : nodes) children.push_back(node.get());
  root.SetChildren(children);
}

// And for those that it lacks.
void AddMissing(const std::set<std::string>& files, ProductOccurrence& root) {
  for (const std::string& file : files) {
    auto node = Make<ProductOccurrence>();
    // The node shows the bare file name, while the whole reference is kept as its original file.
    node->set_name(SplitPath(file).name);
    node->EditInformation().original_file = file;
    node->read_mode = ReadMode::Failed;
    node->load_status = ProductStatus::MissingComponents;
    root.AddChild(node.get());
  }
}

}  // namespace
}  // namespace dxf

// The flat model is built first, since both the drawing and the decision for space need it. Blocks
// open other drawings on the way and note found and missing files in drawings, so nodes for these
// are made after the building. The drawing is handed over at the very end: a failure before that
// adds no root to the model.
void ReadDxf(const Source& source, const LoadOptions& options, ModelFile& model) {
  dxf::Drawings drawings{ComponentSearch(options, source.path())};
  dxf::Content content(source, options, drawings);
  dxf::BlockBuilder blocks(content);
  const dxf::Look plain = content.looks.OfSheet();
  const dxf::FlatBlock flat = blocks.Build(content.file.entities, dxf::BlockBuilder::OfModel, plain);

  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  if (auto drawing = dxf::DrawingBuilder(content, flat, blocks).Build()) {
    root->part = Make<PartDefinition>();
    root->part->drawings.push_back(std::move(drawing));
  }
  root->layers = content.looks.layers();
  // A model in space is built from the blocks; a flat one shows its sheets in space instead, and
  // only then are layers grouped by file.
  if (dxf::IsInSpace(flat)) dxf::SpaceBuilder(blocks, *options.mesh).Fill(*root, plain);
  else ShowDrawingsInSpace(*root, *options.mesh, content.points), dxf::GroupByFile(drawings.files, *root);
  dxf::AddMissing(drawings.missing, *root);
  model.lacks_files = !drawings.missing.empty();
  blocks.ReportLeftOut();
  // Fails only if something was left out and nothing else is there to show; a drawing that is
  // simply empty still opens.
  if (!content.left_out.empty() && !dxf::ShowsAny(*root)) throw ReadFailure{};

  // The file's own unit goes first, then the one from the options, then 1.
  model.unit = content.unit > 0 ? content.unit : options.default_unit.value_or(1);
  model.unit_from_cad = content.unit > 0;
  model.roots.push_back(std::move(root));
}

}  // namespace kvn::kernel
