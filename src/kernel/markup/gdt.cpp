/*
 * Marks datums as targets and gathers what tolerances state. GdtMarkup::Rows joins what RowsOf
 * finds for each tolerance, while DatumLinks follows the datum chains itself. The pointers
 * returned own nothing.
 */
#include "kernel/markup/gdt.h"

namespace kvn::kernel {

void DatumMarkup::MakeTarget(bool with_diameter) {
  SetType(MarkupType::Datum, kTarget);
  has_diameter_ = with_diameter;
}

std::vector<const DrawingRow*> RowsOf(const Tolerance& tolerance) {
  std::vector<const DrawingRow*> rows;
  const auto* frame = As<FeatureControlFrame>(&tolerance);
  // The semantic frame replaces the drawn one, so a row stated by both isn't listed twice.
  if (frame && frame->semantic) frame = frame->semantic.get();
  if (!frame) return rows;
  for (const auto& row : frame->rows)
    if (const DrawingRow* const semantic = row->Semantic()) rows.push_back(semantic);
  return rows;
}

std::vector<const DrawingRow*> GdtMarkup::Rows() const {
  std::vector<const DrawingRow*> rows;
  for (const auto& tolerance : tolerances)
    if (tolerance)
      for (const DrawingRow* const row : RowsOf(*tolerance)) rows.push_back(row);
  return rows;
}

std::vector<MarkupLinkedItem*> GdtMarkup::DatumLinks() const {
  std::vector<MarkupLinkedItem*> links;
  for (const auto& tolerance : tolerances) {
    const auto* const frame = As<FeatureControlFrame>(tolerance.get());
    if (!frame) continue;
    // These are the frame's own rows, even where it has a semantic frame. A link that two datums
    // share is listed twice.
    for (const auto& row : frame->rows)
      if (const auto* drawn = As<DrawingRow>(row.get()))
        for (const auto& reference : {drawn->primary, drawn->secondary, drawn->tertiary})
          for (const RowDatum* datum = reference.get(); datum; datum = datum->next.get())
            if (datum->linked_item) links.push_back(datum->linked_item.get());
  }
  return links;
}

}  // namespace kvn::kernel
