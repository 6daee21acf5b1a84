// Drawings: sheets, views, blocks, and what is drawn in these.
#include <kvnlibs/drawing.h>

#include <algorithm>

#include "frame/fields.h"
#include "kernel/drawing/drawing.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/part_definition.h"

namespace kvn {
namespace {

using kernel::ClipFrame;
using kernel::Curve;
using kernel::DrawingBlock;
using kernel::DrawingCurve;
using kernel::DrawingModel;
using kernel::DrawingPicture;
using kernel::DrawingSheet;
using kernel::DrawingVertices;
using kernel::DrawingView;
using kernel::FilledArea;
using kernel::Make;
using kernel::OperatorBlock;
using kernel::SheetFormat;

using ModelData = KVNDrawingModelData;
using FormatData = KVNDrawingSheetFormatData;
using SheetData = KVNDrawingSheetData;
using ViewData = KVNDrawingViewData;
using FrameData = KVNDrawingClipFrameData;
using BlockData = KVNDrawingBlockBasicData;
using OperatorData = KVNDrawingBlockOperatorData;
using CurveData = KVNDrawingCurveData;
using AreaData = KVNDrawingFilledAreaData;
using PictureData = KVNDrawingPictureData;
using VerticesData = KVNDrawingVerticesData;

// Like the records after it, this one is both the filler for a getter and, through Builds, the
// maker of a new entity for the creator. What the two directions cannot share is left out and
// handled in the functions themselves.
constexpr Record kModel{Links{&ModelData::m_uiDrwSheetsSize, &ModelData::m_ppDrwSheets, &DrawingModel::sheets},
                        Value{&ModelData::m_uiActiveSheet, &DrawingModel::active_sheet}};

constexpr Record kFormat{Text{&FormatData::m_pcName, &SheetFormat::name},
                         Geometry{&FormatData::m_sSize, &SheetFormat::size}};

// The size listed here is the one stored with the sheet. The creator relies on it, but
// KVNDrawingSheetGet overwrites it with the result of Size(). The sheet's own block is marked as
// readable only, unlike the ordinary blocks.
constexpr Record kSheet{Link{&SheetData::m_pFormat, &DrawingSheet::format},
                        Links{&SheetData::m_uiDrwBlocksSize, &SheetData::m_ppDrwBlocks, &DrawingSheet::blocks},
                        Links{&SheetData::m_uiDrwViewsSize, &SheetData::m_ppDrwViews, &DrawingSheet::views},
                        GetOnly{Link{&SheetData::m_pOwnBlock, &DrawingSheet::own_block}},
                        Geometry{&SheetData::m_sSize, &DrawingSheet::size},
                        Geometry{&SheetData::m_sPlacement, &DrawingSheet::corner},
                        Value{&SheetData::m_dScale, &DrawingSheet::scale},
                        ExactFlag{&SheetData::m_bFlag, &DrawingSheet::flag},
                        Value{&SheetData::m_usValue1, &DrawingSheet::value1},
                        Value{&SheetData::m_usValue2, &DrawingSheet::value2}};

// The type of the view is not listed because the structure and the entity count it differently;
// the getter and the creator convert it by hand.
constexpr Record kView{Links{&ViewData::m_uiDrwBlocksSize, &ViewData::m_ppDrwBlocks, &DrawingView::blocks},
                       Link{&ViewData::m_pOwnBlock, &DrawingView::own_block},
                       Link{&ViewData::m_pFilter, &DrawingView::filter},
                       Link{&ViewData::m_pClipFrame, &DrawingView::clip_frame},
                       Geometry{&ViewData::m_sPlacement1, &DrawingView::place},
                       Geometry{&ViewData::m_sPlacement2, &DrawingView::target},
                       Value{&ViewData::m_dScale, &DrawingView::scale},
                       Value{&ViewData::m_dParameter, &DrawingView::angle},
                       Texts{&ViewData::m_uiTextsSize, &ViewData::m_ppcTexts, &DrawingView::references}};

// Only the two flags can be mapped directly. The shape is a variant that may hold a rectangle or a
// curve, so the clip frame functions choose the field to read or write.
constexpr Record kFrameFlags{ExactFlag{&FrameData::m_bFlag1, &ClipFrame::flag1},
                             ExactFlag{&FrameData::m_bFlag2, &ClipFrame::flag2}};

// A template over the structure, because basic and operator blocks name these six fields alike but
// are different types. The entity side needs only one form: an operator block is used through the
// same DrawingBlock members.
template <class D>
constexpr Record kContent{Links{&D::m_uiDrwEntitiesSize, &D::m_ppDrwEntities, &DrawingBlock::entities},
                          Links{&D::m_uiMarkupsSize, &D::m_ppMarkups, &DrawingBlock::markups},
                          Links{&D::m_uiDrwBlocksSize, &D::m_ppDrwBlocks, &DrawingBlock::blocks}};

// Holds an index and not the image itself, so there is nothing to allocate and no kAllocated entry
// for it. The creator reports the index to the picture table separately.
constexpr Record kPicture{Value{&PictureData::m_uiPictureIndex, &DrawingPicture::picture},
                          Geometry{&PictureData::m_sPlacement1, &DrawingPicture::corner},
                          Geometry{&PictureData::m_sPlacement2, &DrawingPicture::size}};

constexpr Record kVertices{
    Geometries{&VerticesData::m_uiVerticesSize, &VerticesData::m_pVertices, &DrawingVertices::points}};

}  // namespace

// Specialisations have to stand in an enclosing namespace and before the first use of the template
// for their type, hence the break between the two unnamed namespaces.
template <>
inline constexpr std::tuple kAllocated<ModelData> = kModel.Allocated();
template <>
inline constexpr std::tuple kAllocated<FormatData> = kFormat.Allocated();
template <>
inline constexpr std::tuple kAllocated<SheetData> = kSheet.Allocated();
template <>
inline constexpr std::tuple kAllocated<ViewData> = kView.Allocated();
template <>
inline constexpr std::tuple kAllocated<BlockData> = kContent<BlockData>.Allocated();
template <>
inline constexpr std::tuple kAllocated<OperatorData> = kContent<OperatorData>.Allocated();
// Written out by hand because filled areas have no record; it names the one array that
// KVNDrawingFilledAreaGet allocates.
template <>
inline constexpr std::tuple kAllocated<AreaData>{&AreaData::m_ppBoundaries};
template <>
inline constexpr std::tuple kAllocated<VerticesData> = kVertices.Allocated();

namespace {

// The lower bound for the sides of a sheet and for the absolute value of a scale. It refuses zero
// and anything too close to it.
constexpr double kSmallest = 1e-12;

// The functions of drawings have a code of their own for a missing handle to fill.
template <class D, class Build>
KVNResultCode CreateDrawn(const D* data, KVNEntityHandle* entity, Build&& build) noexcept {
  // The code is replaced only when the output pointer is missing. The same code coming from the
  // builder, for instance for a sheet format without a name, is passed on unchanged because the
  // output pointer is then present.
  const KVNResultCode code = Create(data, entity, build);
  return !entity && code == KVN_INVALID_ENTITY_NULL ? KVN_INVALID_DATA_STRUCT_NULL : code;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

// --- sheets and views

KVNResultCode KVNDrawingModelGet(KVNEntityHandle drawing, ModelData* data) {
  return Get<DrawingModel>(drawing, data, kModel);
}

KVNResultCode KVNDrawingModelCreate(const ModelData* data, KVNEntityHandle* drawing) {
  return CreateDrawn(data, drawing, kModel.Builds<DrawingModel>());
}

KVNResultCode KVNDrawingSheetFormatGet(KVNEntityHandle format, FormatData* data) {
  return Get<SheetFormat>(format, data, kFormat);
}

KVNResultCode KVNDrawingSheetFormatCreate(const FormatData* data, KVNEntityHandle* format) {
  return CreateDrawn(data, format, [](const FormatData& data) {
    // Both a null and an empty name are refused, and this is tested before the record builds
    // anything.
    Require(data.m_pcName && *data.m_pcName, KVN_INVALID_ENTITY_NULL);
    return kFormat.Builds<SheetFormat>()(data);
  });
}

KVNResultCode KVNDrawingSheetGet(KVNEntityHandle sheet, SheetData* data) {
  return Get<DrawingSheet>(sheet, data, [](const DrawingSheet& sheet, SheetData& data) {
    kSheet(sheet, data);
    // Has to follow the record, whose stored size it replaces with the one that the sheet works
    // out.
    data.m_sSize = ToHost(sheet.Size());
  });
}

KVNResultCode KVNDrawingSheetCreate(const SheetData* data, KVNEntityHandle* sheet) {
  return CreateDrawn(data, sheet, [](const SheetData& data) {
    // A size is needed only when no format is given. Both sides must then reach the smallest
    // length, so a negative side fails too. With a format, even a size of 0 by 0 passes.
    Require(data.m_pFormat || (data.m_sSize.m_dX >= kSmallest && data.m_sSize.m_dY >= kSmallest),
            KVN_DRW_SHEET_INVALID_SIZE);
    // The order of the tests decides which error a caller sees when several things are wrong:
    // first the size, then what the record checks, then the scale.
    kSheet.Check(data);
    // The absolute value is tested, so a negative scale is allowed and only one near zero is
    // refused.
    Require(std::abs(data.m_dScale) >= kSmallest, KVN_DRW_SHEET_INVALID_SCALE);
    return kSheet.Builds<DrawingSheet>()(data);
  });
}

KVNResultCode KVNDrawingViewGet(KVNEntityHandle view, ViewData* data) {
  return Get<DrawingView>(view, data, [](const DrawingView& view, ViewData& data) {
    kView(view, data);
    // The entity counts types from -1 and the structure from 0, so a stored -1 is shown as 0 and a
    // stored 12 as 13. The creator subtracts the 1 again.
    data.m_eType = static_cast<uint32_t>(view.type + 1);
  });
}

KVNResultCode KVNDrawingViewCreate(const ViewData* data, KVNEntityHandle* view) {
  return CreateDrawn(data, view, [](const ViewData& data) {
    constexpr uint32_t kLastType = 13;
    kView.Check(data);
    NeedOrNull<kernel::View>(data.m_pMarkupView);
    Require(std::abs(data.m_dScale) >= kSmallest, KVN_DRW_VIEW_INVALID_SCALE);
    // The unsigned type is limited before the conversion below, so the stored type lies between -1
    // and 12.
    Require(data.m_eType <= kLastType, KVN_DRW_VIEW_INVALID_TYPE);
    auto view = kView.Builds<DrawingView>()(data);
    view->type = static_cast<int32_t>(data.m_eType) - 1;
    // Empty names are dropped after the build, so a view made here never adds one to
    // KVNDrawingGetReferencesList. The remaining names keep their order.
    std::erase(view->references, "");
    return view;
  });
}

KVNResultCode KVNDrawingClipFrameGet(KVNEntityHandle frame, FrameData* data) {
  return Get<ClipFrame>(frame, data, [](const ClipFrame& frame, FrameData& data) {
    kFrameFlags(frame, data);
    data.m_usValue = frame.value;
    // The kind is simply the position of the alternative in the variant. The order of the
    // alternatives must therefore match the clip constants that the creator compares with;
    // reordering them would change what callers read.
    data.m_eKind = static_cast<uint32_t>(frame.shape.index());
    if (const auto* rectangle = std::get_if<kernel::Domain>(&frame.shape)) data.m_sRectangle = ToHost(*rectangle);
    if (const auto* curve = std::get_if<kernel::Ref<Curve>>(&frame.shape)) data.m_pCurve = HandleOf(*curve);
  });
}

KVNResultCode KVNDrawingClipFrameCreate(const FrameData* data, KVNEntityHandle* frame) {
  return CreateDrawn(data, frame, [](const FrameData& data) {
    Require(data.m_eKind <= kKVNDrawingClipCurve, KVN_ERROR);
    // The curve is resolved before the frame is made, and only for the curve kind, for which a
    // null handle is an error. For the other kinds the curve field is not looked at.
    Curve* const curve = data.m_eKind == kKVNDrawingClipCurve ? &Need<Curve>(data.m_pCurve) : nullptr;
    auto frame = kFrameFlags.Builds<ClipFrame>()(data);
    // A kind that is neither rectangle nor curve leaves the shape as a new frame has it.
    if (data.m_eKind == kKVNDrawingClipRectangle) frame->shape = FromHost(data.m_sRectangle);
    if (curve) frame->shape = kernel::Ref<Curve>(curve);
    return frame;
  });
}

KVNResultCode KVNDrawingGetReferencesList(KVNEntityHandle part, uint32_t* count, char*** names) {
  return Enter([&] {
    Require(count && names, KVN_INVALID_DATA_STRUCT_NULL);
    // A null part asks for release. Each name is a separate allocation, so the names are freed
    // first and the array that holds them last. The count is read here, so the caller must pass
    // the one received with the array; a null array is skipped without reading any names.
    if (!part) {
      for (uint32_t i = 0; *names && i < *count; ++i) FreeAllocated((*names)[i]);
      FreeAllocated(std::exchange(*names, nullptr));
      return;
    }
    // The views point into the names held by the drawings, which is enough because nothing changes
    // these before CopyTexts runs.
    std::vector<std::string_view> references;
    // Collects the names of every view on every sheet, each name once and in the order first met:
    // views with A, B and B, C give A, B, C. The search is linear, so the cost grows with the
    // square of the number of different names.
    for (const auto& drawing : Need<kernel::PartDefinition>(part).drawings)
      for (const auto& sheet : drawing->sheets)
        for (const auto& view : sheet->views)
          for (const std::string& name : view->references)
            if (std::ranges::find(references, name) == references.end()) references.push_back(name);
    *count = 0, *names = nullptr;
    CopyTexts(references, *names, *count);
  });
}

// --- blocks

KVNResultCode KVNDrawingBlockBasicGet(KVNEntityHandle block, BlockData* data) {
  return Get<DrawingBlock>(block, data, kContent<BlockData>);
}

KVNResultCode KVNDrawingBlockBasicCreate(const BlockData* data, KVNEntityHandle* block) {
  return CreateDrawn(data, block, kContent<BlockData>.Builds<DrawingBlock>());
}

KVNResultCode KVNDrawingBlockOperatorGet(KVNEntityHandle block, OperatorData* data) {
  return Get<OperatorBlock>(block, data, [](const OperatorBlock& block, OperatorData& data) {
    // The shared content comes from the record; the view and the type exist only for operator
    // blocks. The type is shifted by one, as for views.
    kContent<OperatorData>(block, data);
    data.m_pDrwView = HandleOf(block.view);
    data.m_eOperatorType = static_cast<uint32_t>(block.type + 1);
  });
}

KVNResultCode KVNDrawingBlockOperatorCreate(const OperatorData* data, KVNEntityHandle* block) {
  return CreateDrawn(data, block, [](const OperatorData& data) {
    constexpr uint32_t kLastType = 2;
    kContent<OperatorData>.Check(data);
    auto* const view = NeedOrNull<DrawingView>(data.m_pDrwView);
    // Values 0 to 2 are accepted and stored as -1 to 1. The view handle has been resolved by now,
    // so a wrong one is reported ahead of a wrong type.
    Require(data.m_eOperatorType <= kLastType, KVN_DRW_OPERATOR_INVALID_TYPE);
    auto block = kContent<OperatorData>.Builds<OperatorBlock>()(data);
    block->view = view;
    block->type = static_cast<int32_t>(data.m_eOperatorType) - 1;
    return block;
  });
}

KVNResultCode KVNDrawingBlockPushMiscCascadedAttributes(KVNEntityHandle attributes, KVNEntityHandle block,
                                                        uint32_t entity_index, KVNEntityHandle father) {
  return Enter([&] {
    // Missing attributes or a missing block are no error: the call succeeds and changes nothing.
    // Handles of a wrong type still fail below.
    if (!attributes || !block) return;
    const auto& entities = Need<DrawingBlock>(block).entities;
    auto& target = Need<kernel::CascadedAttributes>(attributes);
    const auto* const above = NeedOrNull<kernel::CascadedAttributes>(father);
    // A copy, not a reference, so the result stays right even if the father and the target are the
    // same entity. Without a father the cascade starts from a default appearance.
    const kernel::Appearance appearance = above ? above->appearance : kernel::Appearance();
    // An index past the last entity is allowed and passes on the father's appearance unchanged.
    // With three entities, indices 0 to 2 combine it with that entity, and 3 or more do not.
    target.appearance = entity_index < entities.size() ? appearance.Below(*entities[entity_index]) : appearance;
  });
}

// --- what is drawn

KVNResultCode KVNDrawingCurveGet(KVNEntityHandle curve, CurveData* data) {
  return Get<DrawingCurve>(curve, data, [](const DrawingCurve& curve, CurveData& data) {
    data.m_pCurve = HandleOf(curve.curve);
    data.m_sInterval = ToHost(curve.interval);
    data.m_pPlane = HandleOf(curve.plane);
  });
}

KVNResultCode KVNDrawingCurveCreate(const CurveData* data, KVNEntityHandle* curve) {
  return CreateDrawn(data, curve, [](const CurveData& data) {
    auto& shape = Need<Curve>(data.m_pCurve);
    // Exactly one of two cases is accepted: a 2D curve without a plane, or a curve that is not 2D
    // together with a plane. The raw handle is enough for this test; the next line checks its
    // type.
    Require(shape.is_2d == !data.m_pPlane, KVN_DRW_CURVE_INVALID_DIMENSION);
    auto* const plane = NeedOrNull<kernel::SurfacePlane>(data.m_pPlane);
    const kernel::Interval interval = FromHost(data.m_sInterval);
    // An empty interval means that none was given, so it skips the range test. Any other must be
    // one that the curve reaches.
    Require(interval.IsEmpty() || Reaches(shape, interval), KVN_DRW_CURVE_BAD_INTERVAL);
    auto curve = Make<DrawingCurve>(&shape);
    curve->plane = plane;
    // With an empty interval, the new curve keeps the one it was constructed with.
    if (!interval.IsEmpty()) curve->interval = interval;
    return curve;
  });
}

KVNResultCode KVNDrawingFilledAreaGet(KVNEntityHandle area, AreaData* data) {
  return Get<FilledArea>(area, data, [](const FilledArea& area, AreaData& data) {
    data.m_eMode = static_cast<uint32_t>(area.mode);
    data.m_uiValue = area.pattern;
    data.m_bFlag = area.flag;
    CopyHandles(area.boundaries, data.m_ppBoundaries, data.m_uiBoundariesSize);
  });
}

KVNResultCode KVNDrawingFilledAreaCreate(const AreaData* data, KVNEntityHandle* area) {
  return CreateDrawn(data, area, [](const AreaData& data) {
    Require(data.m_eMode <= static_cast<uint32_t>(kernel::FillMode::All), KVN_DRW_FILLEDAREA_INVALID_MODE);
    std::vector<Curve*> boundaries;
    // Every boundary is checked for type and then for being closed before the area is made, so one
    // open curve refuses the whole call. No boundaries at all is accepted by this loop.
    for (KVNEntityHandle boundary : ArrayOf(data.m_ppBoundaries, data.m_uiBoundariesSize)) {
      boundaries.push_back(&Need<Curve>(boundary));
      Require(IsClosed(*boundaries.back()), KVN_DRW_FILLEDAREA_CLOSED_BOUNDARY);
    }
    auto area = Make<FilledArea>();
    area->boundaries = RefsTo(boundaries);
    area->mode = static_cast<kernel::FillMode>(data.m_eMode);
    area->pattern = data.m_uiValue;
    kernel::Tables().fill_patterns.Use(area->pattern);
    // Only the value 1 sets the flag; other nonzero values count as false.
    area->flag = data.m_bFlag == 1;
    return area;
  });
}

KVNResultCode KVNDrawingPictureGet(KVNEntityHandle picture, PictureData* data) {
  return Get<DrawingPicture>(picture, data, kPicture);
}

KVNResultCode KVNDrawingPictureCreate(const PictureData* data, KVNEntityHandle* picture) {
  return CreateDrawn(data, picture, [](const PictureData& data) {
    // Use comes before the build, so if it throws, no picture has been made.
    kernel::Tables().pictures.Use(data.m_uiPictureIndex);
    return kPicture.Builds<DrawingPicture>()(data);
  });
}

KVNResultCode KVNDrawingVerticesGet(KVNEntityHandle vertices, VerticesData* data) {
  return Get<DrawingVertices>(vertices, data, kVertices);
}

KVNResultCode KVNDrawingVerticesCreate(const VerticesData* data, KVNEntityHandle* vertices) {
  return CreateDrawn(data, vertices, [](const VerticesData& data) {
    constexpr uint32_t kMostPoints = 268'435'455;
    // The count is limited before the record reads the array, so an excessive one is refused
    // without touching the points.
    Require(data.m_uiVerticesSize <= kMostPoints, KVN_DRW_VERTICES_CANNOT_CREATE);
    return kVertices.Builds<DrawingVertices>()(data);
  });
}
