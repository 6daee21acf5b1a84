// The global table of fill patterns.
#include <kvnlibs/graphics.h>

#include "frame/fields.h"
#include "kernel/tessellation/tessellation.h"
#include "model/table_functions.h"

namespace kvn {

// The array of lines that KVNGlobalGetGraphHatchingPatternData allocates.
template <>
inline constexpr std::tuple kAllocated<KVNGraphHatchingPatternData>{&KVNGraphHatchingPatternData::m_psHatchLines};

namespace {

using kernel::DottingPattern;
using kernel::FillPattern;
using kernel::HatchingPattern;
using kernel::SolidPattern;
using kernel::VPicturePattern;

// One record serves both directions: called as a function it fills the structure from the pattern,
// and through Builds it makes a pattern from the structure. A field added here therefore reaches
// the Get and the Insert function together.
constexpr Record kDotting{Value{&KVNGraphDottingPatternData::m_dPitch, &DottingPattern::pitch},
                          Value{&KVNGraphDottingPatternData::m_bZigZag, &DottingPattern::zig_zag},
                          Value{&KVNGraphDottingPatternData::m_uiColorIndex, &DottingPattern::color},
                          Value{&KVNGraphDottingPatternData::m_uiNextPatternIndex, &FillPattern::next}};

constexpr Record kSolid{Value{&KVNGraphSolidPatternData::m_bMaterial, &SolidPattern::has_material},
                        Value{&KVNGraphSolidPatternData::m_uiRgbColorIndex, &SolidPattern::color},
                        Value{&KVNGraphSolidPatternData::m_uiNextPatternIndex, &FillPattern::next}};

// The tessellation is an object behind a handle, so it takes a Link where plain fields take a
// Value.
constexpr Record kVPicture{Link{&KVNGraphVPicturePatternData::m_pMarkupTess, &VPicturePattern::tessellation},
                           Value{&KVNGraphVPicturePatternData::m_uiNextPatternIndex, &FillPattern::next}};

// Each line structure begins with its own size, so it has to be set for every element. The kvn::
// prefix reaches the conversions for start and direction, which this overload would otherwise
// hide.
KVNGraphHatchingPatternLineData ToHost(const kernel::HatchLines& lines) {
  return {sizeof(KVNGraphHatchingPatternLineData), kvn::ToHost(lines.start), kvn::ToHost(lines.direction), lines.offset,
          lines.style};
}
// The pattern keeps the offset as a float and the style in 16 bits. An offset thus comes back with
// float precision, and a style index must not exceed 65535 to come back unchanged.
kernel::HatchLines FromHost(const KVNGraphHatchingPatternLineData& data) {
  return {kvn::FromHost(data.m_sStart), kvn::FromHost(data.m_sDirection), static_cast<float>(data.m_dOffset),
          static_cast<uint16_t>(data.m_uiStyleIndex)};
}

template <class Pattern, class D, class Fill>
KVNResultCode GetPattern(uint32_t index, D* data, const Fill& fill) noexcept {
  return GetEntry(
      index, data, kernel::kNoIndex, [](uint32_t index) { return Tables().fill_patterns.At(index); },
      KVN_INVALID_PATTERN_INDEX,
      [&](const FillPattern& pattern, D& data) {
        // An entry of another pattern type gets its own code, distinct from the one passed above
        // for the index. The cast below relies on this test.
        Require(kernel::Is<Pattern>(&pattern), KVN_BASEWITHGRAPHICS_BAD_ENTITY_TYPE);
        fill(static_cast<const Pattern&>(pattern), data);
      });
}

template <class D, class Build>
KVNResultCode InsertPattern(const D* data, uint32_t* index, Build&& build) noexcept {
  // The pattern is built before Add is called, so a builder that fails leaves the table without a
  // new entry.
  return InsertEntry(data, index, Tables().fill_patterns,
                     [&](const D& data) { return Tables().fill_patterns.Add(build(data)); });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGlobalGetFillPatternType(uint32_t index, KVNEntityType* type) {
  return Enter([&] {
    Require(type, KVN_INVALID_ENTITY_NULL);
    // The lock is held until the type has been read, because the pattern pointer refers to an
    // entry of the shared table.
    const std::lock_guard lock(kernel::tables_mutex);
    const FillPattern* pattern = Tables().fill_patterns.At(index);
    // An index without an entry gives KVN_ERROR here, while GetPattern passes
    // KVN_INVALID_PATTERN_INDEX.
    Require(pattern, KVN_ERROR);
    *type = static_cast<KVNEntityType>(kernel::InfoOf(pattern->kind()).public_type);
  });
}

KVNResultCode KVNGlobalGetGraphDottingPatternData(uint32_t index, KVNGraphDottingPatternData* data) {
  return GetPattern<DottingPattern>(index, data, kDotting);
}
KVNResultCode KVNGlobalInsertGraphDottingPattern(const KVNGraphDottingPatternData* data, uint32_t* index) {
  return InsertPattern(data, index, kDotting.Builds<DottingPattern>());
}

KVNResultCode KVNGlobalGetGraphSolidPatternData(uint32_t index, KVNGraphSolidPatternData* data) {
  return GetPattern<SolidPattern>(index, data, kSolid);
}
KVNResultCode KVNGlobalInsertGraphSolidPattern(const KVNGraphSolidPatternData* data, uint32_t* index) {
  return InsertPattern(data, index, kSolid.Builds<SolidPattern>());
}

KVNResultCode KVNGlobalGetGraphHatchingPatternData(uint32_t index, KVNGraphHatchingPatternData* data) {
  return GetPattern<HatchingPattern>(
      index, data, [](const HatchingPattern& pattern, KVNGraphHatchingPatternData& data) {
        // Lines are converted one by one. The lambda is needed because ToHost is overloaded and
        // its bare name can't be passed as an argument.
        CopyArray(pattern.lines, data.m_psHatchLines, data.m_uiSize, [](const auto& lines) { return ToHost(lines); });
        data.m_uiNextPatternIndex = pattern.next;
      });
}
KVNResultCode KVNGlobalInsertGraphHatchingPattern(const KVNGraphHatchingPatternData* data, uint32_t* index) {
  return InsertPattern(data, index, [](const KVNGraphHatchingPatternData& data) {
    auto pattern = kernel::Make<HatchingPattern>();
    // The lines are appended in the order of the array, and the Get function returns them in that
    // order.
    for (const auto& lines : ArrayOf(data.m_psHatchLines, data.m_uiSize)) pattern->lines.push_back(FromHost(lines));
    // The index of the next pattern is stored as given, without looking it up in the table.
    pattern->next = data.m_uiNextPatternIndex;
    return pattern;
  });
}

KVNResultCode KVNGlobalGetGraphVPicturePatternData(uint32_t index, KVNGraphVPicturePatternData* data) {
  return GetPattern<VPicturePattern>(index, data, kVPicture);
}
KVNResultCode KVNGlobalInsertGraphVPicturePattern(const KVNGraphVPicturePatternData* data, uint32_t* index) {
  return InsertPattern(data, index, [](const KVNGraphVPicturePatternData& data) {
    // The markup tessellation is mandatory, so this function tests it before handing over to the
    // builder, where the dotting and solid patterns use theirs directly.
    Require(data.m_pMarkupTess, KVN_INVALID_ENTITY_NULL);
    return kVPicture.Builds<VPicturePattern>()(data);
  });
}
