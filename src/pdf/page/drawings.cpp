// Lines, rectangles, arcs and curves on pages.
#include <kvnlibs/pdf_page.h>

#include "pdf/call.h"
#include "pdflib/content.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

template <class D>
pdflib::PathStyle StyleOf(const D& data) {
  pdflib::PathStyle style;
  style.stroke = FromHost(data.m_sColor);
  if constexpr (requires { data.m_pFillColor; })
    if (data.m_pFillColor) style.fill = FromHost(*data.m_pFillColor);
  style.line_width = std::max(data.m_dWidth - 1, 0.0);
  style.cap = pdflib::PathStyle::kSquare;
  if (const KVNPDFDashPatternData* const pattern = data.m_pDashPattern) {
    constexpr uint32_t kMostDashes = 11;
    const auto lengths = ArrayOf(pattern->m_pdValues, std::min(pattern->m_uiNbValues, kMostDashes));
    style.dashes.assign(lengths.begin(), lengths.end());
    style.dash_phase = pattern->m_dPhase;
  } else if (data.m_dDashSize != 0 && data.m_dGapSize != 0) {
    style.dashes = {data.m_dDashSize, data.m_dGapSize};
  }
  return style;
}

// Pieces of a path. The first of a path moves to its start, the others go on where the path is.

void Add(const KVNPDFLineData& line, bool first, pdflib::Path& path) {
  if (first) path.MoveTo(line.m_dX1, line.m_dY1);
  path.LineTo(line.m_dX2, line.m_dY2);
}

void Add(const KVNPDFRectangleData& rectangle, bool, pdflib::Path& path) {
  const KVNPDFRectDoubleData& r = rectangle.m_sRect;
  path.MoveTo(r.m_dX1, r.m_dY2).LineTo(r.m_dX1, r.m_dY1).LineTo(r.m_dX2, r.m_dY1).LineTo(r.m_dX2, r.m_dY2).Close();
}

void Add(const KVNPDFArcData& arc, bool first, pdflib::Path& path) {
  if (first) path.MoveTo(arc.m_dStartX, arc.m_dStartY);
  path.ArcTo(arc.m_dStartX, arc.m_dStartY, arc.m_dEndX, arc.m_dEndY, arc.m_dCenterX, arc.m_dCenterY);
}

void Add(const KVNPDFBezierCurveData& curve, bool first, pdflib::Path& path) {
  Require(curve.m_iNbPoints > 0 && curve.m_iNbPoints % 3 == 1 && curve.m_pdPoints, KVN_INVALID_DATA);
  const double* p = curve.m_pdPoints;
  if (first) path.MoveTo(p[0], p[1]);
  for (int32_t i = 1; i < curve.m_iNbPoints; i += 3, p += 6) path.CurveTo(p[2], p[3], p[4], p[5], p[6], p[7]);
}

// The records of one kind in a composite path, used in their order. A host that gives no count has as many as its
// segments ask for.
template <class D>
class Pieces {
 public:
  Pieces(const D* records, uint32_t count) : next_(records), left_(count ? count : ~0u) {}
  const D& Next() {
    Require(next_ && left_-- > 0, KVN_INVALID_DATA);
    return *next_++;
  }

 private:
  const D* next_;
  uint32_t left_;
};

void Add(const KVNPDFCompositePathData& composite, bool, pdflib::Path& path) {
  Pieces lines(composite.m_psLines, composite.m_uiNbLines);
  Pieces arcs(composite.m_psArcs, composite.m_uiNbArcs);
  Pieces curves(composite.m_psBezierCurves, composite.m_uiNbBezierCurves);
  Require(composite.m_iNbSegments >= 0, KVN_INVALID_DATA);
  bool first = true;
  for (const uint32_t type : ArrayOf(composite.m_peSegmentTypes, composite.m_iNbSegments)) {
    if (type == kKVNPDFSegmentLine) Add(lines.Next(), first, path);
    else if (type == kKVNPDFSegmentArc) Add(arcs.Next(), first, path);
    else if (type == kKVNPDFSegmentBezier) Add(curves.Next(), first, path);
    first = false;
  }
}

template <class D>
KVNResultCode Draw(KVNPDFPage page, const D* data) noexcept {
  return Call([&] {
    const Page& object = Need<Page>(page);
    Require(data, KVN_INVALID_ENTITY_NULL);
    CheckData(data);
    pdflib::Path path;
    Add(*data, true, path);
    object.page.content().End().Draw(path, StyleOf(*data));
  });
}

}  // namespace

KVNResultCode KVNPDFPageDrawLine(KVNPDFPage page, const KVNPDFLineData* data) { return Draw(page, data); }
KVNResultCode KVNPDFPageDrawRectangle(KVNPDFPage page, const KVNPDFRectangleData* data) { return Draw(page, data); }
KVNResultCode KVNPDFPageDrawArc(KVNPDFPage page, const KVNPDFArcData* data) { return Draw(page, data); }
KVNResultCode KVNPDFPageDrawBezierCurve(KVNPDFPage page, const KVNPDFBezierCurveData* data) { return Draw(page, data); }
KVNResultCode KVNPDFPageDrawCompositePath(KVNPDFPage page, const KVNPDFCompositePathData* data) {
  return Draw(page, data);
}
