/*
 * Turns flat drawings into meshes and annotations that lie in space. A maker walks through sheets
 * and nested blocks, passes look and placement down, and has each entity draw itself into a
 * temporary tessellation, whose items it sorts by layer and visibility. Each such layer collects
 * one mesh per kind and style, and its filled triangles are also noted on a pile of areas that all
 * layers share. At the end the layers move into a part, or into one new node each. The pile points
 * to the meshes, so it has to lower them before they move. A quota of corners limits it all.
 */
#include "kernel/formats/shared/drawings_in_space.h"

#include <algorithm>
#include <map>

#include "base/report.h"
#include "kernel/drawing/drawing.h"
#include "kernel/formats/load_budget.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/filled_area.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/flat_drawing.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/text.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMostOfHatch = 500'000;  // denser ones look solid
constexpr size_t kMostOfLine = 1000, kMostDashes = 500'000;
constexpr size_t kCornersOfText = 20;  // that take as much room

Vec2 Flat(Vec3 point) { return {point.x, point.y}; }

// As it is, or another one elsewhere.
Ref<Markup> MarkupAt(const Ref<Markup>& markup, const Matrix4x4& placement) {
  if (placement.IsIdentity()) return markup;
  // Without a tessellation that can be taken apart into items there is nothing to move, and the
  // result is null.
  auto items = markup->tessellation ? ItemsOf(*markup->tessellation) : std::nullopt;
  if (!items) return nullptr;
  for (DrawnItem& item : *items) {
    for (Vec3& point : item.points) point = placement.TransformPoint(point);
    // These have a placement of their own beside their points, which has to move along. Their own
    // one applies first.
    if (!item.numbers.empty() || item.kind == Drawing::Picture) item.placement = item.placement * placement;
  }
  Ref<Markup> moved;  // with the same meaning
  if (const auto* text = As<TextMarkup>(markup.get())) moved = Ref<Markup>(new TextMarkup(*text));
  else if (const auto* gdt = As<GdtMarkup>(markup.get())) moved = Ref<Markup>(new GdtMarkup(*gdt));
  else moved = Ref<Markup>(new Markup(*markup));
  moved->reading.reset();
  // The copy gets a new tessellation, because the markup in the block, which other placements may
  // show too, must keep its points.
  moved->tessellation = Make<TessellationMarkup>();
  moved->tessellation->label = markup->tessellation->label;
  Draw(*items, *moved->tessellation);
  return moved;
}

// What lies on a layer, or the hidden part of that.
class LayerContent {
 public:
  // Its areas join those of the other layers.
  explicit LayerContent(AreaPile& areas) : areas_(areas) {}

  void AddLine(std::span<const Vec3> points, uint16_t style) {
    SceneMesh& mesh = MeshOf(SceneMesh::Lines, style);
    for (size_t i = 0; i < points.size(); ++i) {
      // Each segment has two indexes, the point before and this one, which is added just below.
      // Three points in an empty mesh give 0 1, 1 2. A single point gives no segment.
      if (i > 0) mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()) - 1);
      if (i > 0) mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
      AddPoint(points[i], mesh);
    }
  }
  // One after the other, each with the points that it needs.
  void Add(SceneMesh::Kind kind, std::span<const Vec3> points, uint16_t style) {
    SceneMesh& mesh = MeshOf(kind, style);
    const size_t first = mesh.VertexCount();
    for (const Vec3 point : points) {
      mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
      AddPoint(point, mesh);
    }
    // The pile keeps a pointer to the mesh and the place where these triangles start. The mesh may
    // grow afterwards, but has to stay in the map until the areas are lowered.
    if (kind == SceneMesh::Triangles) areas_.Add(mesh, first, style);
  }
  void AddPicture(const Matrix4x4& placement, uint16_t style) {
    // The unit square as two triangles. The placement takes it to where the picture lies.
    constexpr Vec3 kCorners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    std::vector<Vec3> corners;
    for (const Vec3 corner : kCorners) corners.push_back(placement.TransformPoint(corner));
    Add(SceneMesh::Triangles, corners, style);
    // The same corners in the same order serve as texture points, two numbers for each vertex that
    // was just added.
    for (const Vec3 corner : kCorners)
      for (const double part : {corner.x, corner.y})
        MeshOf(SceneMesh::Triangles, style).texture_points.push_back(static_cast<float>(part));
  }
  void AddText(Ref<Markup> markup) {
    auto annotation = Make<AnnotationItem>();
    annotation->markup = std::move(markup);
    texts_.push_back(annotation);
  }

  void MoveTo(PartDefinition& part) {
    SceneBody body;
    std::vector<uint16_t> styles;
    for (auto& [key, mesh] : meshes_) {
      // The material is the place of the mesh's style in the list that goes along with the body:
      // the first mesh gets 0, the next one 1. The meshes are moved out, so this works once.
      mesh.material = static_cast<uint32_t>(styles.size());
      styles.push_back(key.second);
      body.meshes.push_back(std::move(mesh));
    }
    for (Ref<RepresentationItem>& item : ItemsOf(body, styles)) part.items.push_back(std::move(item));
    part.annotations.insert(part.annotations.end(), texts_.begin(), texts_.end());
  }

 private:
  SceneMesh& MeshOf(SceneMesh::Kind kind, uint16_t style) {
    SceneMesh& mesh = meshes_[{kind, style}];
    mesh.kind = kind, mesh.is_flat = true;
    return mesh;
  }
  static void AddPoint(Vec3 point, SceneMesh& mesh) {
    mesh.points.insert(mesh.points.end(), {point.x, point.y, point.z});
  }

  std::map<std::pair<SceneMesh::Kind, uint16_t>, SceneMesh> meshes_;  // by style
  AreaPile& areas_;
  std::vector<Ref<AnnotationEntity>> texts_;
};

}  // namespace

class FlatContent::Maker {
 public:
  // All three are kept as references and have to outlive the maker.
  Maker(const MeshParameters& parameters, Quota& corners, AreaPile& areas)
      : parameters_(parameters), areas_(areas), corners_(corners) {}

  void Add(const DrawingModel& drawing) {
    const auto has_views = [](const auto& sheet) { return !sheet->views.empty(); };
    // As soon as one sheet has no views, those with views are left out. If all have views, all of
    // them are shown, since nothing would be left otherwise.
    const bool is_all_views = std::ranges::all_of(drawing.sheets, has_views);
    const Appearance look = Appearance().Below(drawing);
    for (const auto& sheet : drawing.sheets)
      if (is_all_views || !has_views(sheet)) Add(*sheet, look.Below(*sheet));
  }

  void Add(const DrawingBlock& block, const Appearance& above, const Matrix4x4& around) {
    const Appearance look = above.Below(block);
    const CoordinateSystem* const system = block.coordinate_system();
    // The block's own transformation applies first, then that of what is around it. Inner blocks
    // get the product, so placements add up on the way down.
    const Matrix4x4 placement = system && system->transformation ? system->transformation->ToMatrix() * around : around;
    for (const auto& entity : block.entities) {
      // The entity draws itself as it would for a host, and the result is taken apart into items
      // again. So no kind of entity needs code of its own here.
      auto drawing = Make<TessellationMarkup>();
      MarkupWriter writer(*drawing);
      entity->Draw(writer, parameters_);
      if (const auto items = ItemsOf(*drawing))
        for (const DrawnItem& item : *items) Add(item, look.Below(*entity), placement);
    }
    for (const auto& markup : block.markups) {
      // A text counts as a fixed 20 corners, however long it is. When the quota is used up, the
      // inner blocks are skipped as well.
      if (!Take(kCornersOfText)) return;
      if (Ref<Markup> moved = MarkupAt(markup, placement)) LayerOf(look.Below(*markup)).AddText(std::move(moved));
    }
    for (const auto& inner : block.blocks)
      if (!is_full_) Add(*inner, look, placement);
  }

  void Finish(PartDefinition& part) {
    for (const auto& [layer, is_shown] : order_) {
      // The part may have items already, and those of earlier layers too. Only the ones that this
      // layer adds get its look.
      const size_t before = part.items.size();
      layers_.at({layer, is_shown}).MoveTo(part);
      for (size_t i = before; i < part.items.size(); ++i) SetLook(layer, is_shown, *part.items[i]);
    }
  }

  void Finish(ProductOccurrence& root) {
    for (const auto& [layer, is_shown] : order_) {
      auto node = Make<ProductOccurrence>();
      node->part = Make<PartDefinition>();
      node->part->needs_box = true;
      layers_.at({layer, is_shown}).MoveTo(*node->part);
      // A layer comes into being before it's known whether an item leaves anything on it, so some
      // are empty and get no node.
      if (node->part->items.empty() && node->part->annotations.empty()) continue;
      const auto named = std::ranges::find(root.layers, layer, &Layer::index);
      node->set_name(named == root.layers.end() ? "Drawing" : named->name);
      SetLook(layer, is_shown, *node);
      root.AddChild(node.get());
    }
  }

  bool is_full() const { return is_full_; }

 private:
  void Add(const DrawingSheet& sheet, const Appearance& look) {
    Matrix4x4 placement;
    if (right_end_) {
      constexpr double kGap = 0.1;  // of its width
      // The first sheet stays where it is. If it ends at 420 and the next is 420 wide with its
      // corner at 0, that one moves by 420 + 42 = 462 and ends at 882.
      placement = Matrix4x4(Placement{{*right_end_ + kGap * sheet.Size().x - sheet.corner.x, 0, 0}});
    }
    right_end_ = placement.TransformPoint({sheet.corner.x + sheet.Size().x, 0, 0}).x;
    if (sheet.own_block) Add(*sheet.own_block, look, placement);
    for (const auto& block : sheet.blocks) Add(*block, look, placement);
  }

  void Add(const DrawnItem& item, const Appearance& look, const Matrix4x4& placement) {
    // The one on top makes items without points count too.
    if (!Take(item.points.size() + 1)) return;
    LayerContent& layer = LayerOf(look);
    std::vector<Vec3> points;
    for (const Vec3 point : item.points) points.push_back(placement.TransformPoint(point));
    const uint16_t style = Tables().AddStyle(look.style);
    switch (item.kind) {
      case Drawing::Polyline:
        // This gets the look and not the finished style, as it may have to take the line pattern
        // out first.
        return AddLine(points, look.style, layer);
      case Drawing::Points:
        return layer.Add(SceneMesh::Points, points, style);
      case Drawing::FillPattern:
        return Fill(item, placement, style, layer);
      case Drawing::Picture:
        return layer.AddPicture(item.placement * placement, StyleOfPicture(item.codes.at(0)));
      default:
        return;
    }
  }

  // Few programs draw dashes, but hidden edges aren't visible ones.
  void AddLine(std::span<const Vec3> points, Style look, LayerContent& layer) {
    const LinePattern* const pattern = Tables().line_patterns.At(look.pattern);
    // A line may take up to 1000 dashes, or what is left of those for the whole drawing: after
    // 499,400 there are 600. Without a result it is added in one piece and keeps its pattern.
    const auto dashes = pattern && pattern->values.real_length
                            ? DashesOf(points, pattern->values.lengths, std::min(kMostOfLine, dashes_left_))
                            : std::nullopt;
    if (!dashes) return layer.AddLine(points, Tables().AddStyle(look));
    // The gaps are in the geometry now. With the pattern still in the style, the dashes would be
    // dashed once more.
    look.pattern = kNoIndex;
    const uint16_t style = Tables().AddStyle(look);
    for (const std::vector<Vec3>& dash : *dashes) layer.AddLine(dash, style);
    dashes_left_ -= std::min(dashes->size(), dashes_left_);
  }

  // The codes are the pattern, the mode, a flag, and the sizes of the outlines.
  void Fill(const DrawnItem& item, const Matrix4x4& placement, uint16_t style, LayerContent& layer) {
    Outlines outlines;
    size_t at = 0;
    for (size_t i = 3; i < item.codes.size(); ++i) {
      std::vector<Vec2>& outline = outlines.emplace_back();
      // Sizes 4 and 3 give the points 0 to 3 and 4 to 6. Where the sizes ask for more points than
      // there are, the outline ends with the last one.
      for (const size_t end = std::min(at + item.codes[i], item.points.size()); at < end; ++at)
        outline.push_back(Flat(item.points[at]));
    }
    outlines = OutlinesOf(std::move(outlines), static_cast<FillMode>(item.codes.at(1)));
    // Outlines are filled and hatched flat, in the coordinates of the item, and only the results
    // are placed. So the distances of a hatching grow with its block.
    const auto in_space = [&](Vec2 point) { return placement.TransformPoint({point.x, point.y, 0}); };
    const auto fill = [&](uint16_t color) {
      std::vector<Vec3> corners;
      for (const Triangle2& triangle : FillPolygons(outlines))
        for (const Vec2 corner : triangle) corners.push_back(in_space(corner));
      layer.Add(SceneMesh::Triangles, corners, color);
    };
    // The access to code 1 above has thrown already if there are fewer than two codes, so this one
    // exists.
    const FillPattern* const pattern = Tables().fill_patterns.At(item.codes[0]);
    if (const auto* solid = As<SolidPattern>(pattern)) return fill(StyleOf(*solid, style));
    const auto* hatching = As<HatchingPattern>(pattern);
    if (!hatching) return;
    for (const HatchLines& lines : hatching->lines) {
      // Lines without a style of their own take that of the area.
      Style look = *Tables().StyleAt(lines.style == Graphics::kNone ? style : lines.style);
      // Nor are bricks squares.
      const LinePattern* const dashes = Tables().line_patterns.At(look.pattern);
      const bool is_cut = dashes && dashes->values.real_length;
      if (is_cut) look.pattern = kNoIndex;
      const uint16_t color = Tables().AddStyle(look);
      const auto pieces =
          LinesWithin(outlines, lines, is_cut ? dashes->values.lengths : std::vector<float>(), kMostOfHatch);
      // Too dense a hatching becomes a solid area in the color of these lines. The return drops
      // the other sets of lines, which it would cover or be covered by.
      if (!pieces) return fill(color);
      std::vector<Vec3> points;
      for (const Vec2 point : *pieces) points.push_back(in_space(point));
      // Hatch lines are paid for by their own points, as a small outline can hold very many. Two
      // points in a row make one line.
      if (Take(points.size())) layer.Add(SceneMesh::Lines, points, color);
    }
  }

  static uint16_t StyleOf(const SolidPattern& pattern, uint16_t around) {
    if (pattern.color == kNoIndex) return around;
    Style style;
    style.has_material = pattern.has_material, style.color = pattern.color;
    // The color comes from the pattern, but the area stays as transparent as what it belongs to.
    if (const Style* const outer = Tables().StyleAt(around))
      style.has_transparency = outer->has_transparency, style.transparency = outer->transparency;
    return Tables().AddStyle(style);
  }

  uint16_t StyleOfPicture(uint32_t index) {
    // An index without a picture is remembered as well, with no style, so it's looked up once.
    const auto [known, is_new] = pictures_.try_emplace(index, Graphics::kNone);
    const Picture* const picture = Tables().pictures.At(index);
    if (!is_new || !picture) return known->second;
    SceneMaterial material;
    // The 0 is the place in the list of one picture that is passed below, not the index in the
    // tables.
    material.diffuse = Color{1, 1, 1}, material.picture = 0;
    known->second = SceneStyles({{picture->name(), picture->values}}).Of(material);
    return known->second;
  }

  static void SetLook(uint16_t layer, bool is_shown, GraphicEntity& entity) {
    if (!is_shown) SetShow(entity, false);
    if (layer != Graphics::kNone) SetLayer(entity, layer);
  }

  // Blocks that show blocks can ask for any number. A half stays for what else the load reads.
  bool Take(size_t count) {
    // A request may take at most half of what is left at that moment: of 1000, 500 pass, and then
    // 251 of the other 500 don't. Once it is full it stays so, even for smaller requests, so what
    // is drawn ends at one point instead of having holes.
    is_full_ |= count > corners_.left() / 2;
    if (!is_full_) corners_.Take(count);
    return !is_full_;
  }
  LayerContent& LayerOf(const Appearance& look) {
    // A layer with both shown and hidden entities has two contents. Entries of a map don't move
    // when others join, so references to them, and the pile's pointers to their meshes, stay
    // valid.
    const std::pair key(look.layer, look.IsVisible());
    const auto [layer, is_new] = layers_.try_emplace(key, areas_);
    if (is_new) order_.push_back(key);
    return layer->second;
  }

  const MeshParameters& parameters_;
  AreaPile& areas_;
  std::map<std::pair<uint16_t, bool>, LayerContent> layers_;  // by number, and whether it is shown
  std::vector<std::pair<uint16_t, bool>> order_;              // of their first entity
  std::map<uint32_t, uint16_t> pictures_;                     // their styles
  std::optional<double> right_end_;                           // of the last sheet
  Quota& corners_;
  size_t dashes_left_ = kMostDashes;
  bool is_full_ = false;
};

void ShowDrawingsInSpace(ProductOccurrence& root, const MeshParameters& parameters, Quota& corners) {
  if (!root.part || root.part->drawings.empty()) return;
  AreaPile areas;
  FlatContent::Maker maker(parameters, corners, areas);
  for (const auto& drawing : root.part->drawings) maker.Add(*drawing);
  // This has to come before the maker finishes, which moves the meshes away that the pile points
  // to.
  areas.Lower();
  maker.Finish(root);
  if (maker.is_full()) Report(Severity::Warning, "The drawing shows too much for all of it to lie in space too");
}

FlatContent::FlatContent(const MeshParameters& parameters, Quota& corners, AreaPile& areas)
    : maker_(std::make_unique<Maker>(parameters, corners, areas)) {}
// These are defined here, where the maker is a complete type. A move passes on the pointer alone,
// so the meshes stay where the pile knows them.
FlatContent::FlatContent(FlatContent&&) noexcept = default;
FlatContent::~FlatContent() = default;

bool FlatContent::Add(const DrawingBlock& block, const Matrix4x4& placement) {
  // Nothing is above the block, so it starts from an empty look. After the first block that didn't
  // fit, the result is false for all later ones too.
  maker_->Add(block, {}, placement);
  return !maker_->is_full();
}

void FlatContent::MoveTo(PartDefinition& part) { maker_->Finish(part); }

bool AddInSpace(const DrawingBlock& block, const Matrix4x4& placement, const MeshParameters& parameters,
                PartDefinition& part, Quota& corners) {
  AreaPile areas;
  FlatContent content(parameters, corners, areas);
  const bool is_whole = content.Add(block, placement);
  // What did fit is moved to the part even when the block isn't whole.
  content.MoveTo(part);
  return is_whole;
}

}  // namespace kvn::kernel
