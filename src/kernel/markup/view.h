// Saved views: which annotations are shown, from where, cut by what.
#pragma once

#include <string_view>
#include <vector>

#include "kernel/graphics/scene.h"
#include "kernel/markup/markup.h"
#include "kernel/model/filter.h"

namespace kvn::kernel {

class View final : public Of<GraphicEntity, Kind::View> {
 public:
  View();
  ~View() override;

  std::vector<Ref<AnnotationEntity>> annotations;
  std::vector<Ref<MarkupLinkedItem>> linked_items;
  std::vector<Ref<Filter>> display_filters;  // each once
  Ref<SurfacePlane> plane;
  Owned<SceneDisplayParameters> scene_display_parameters;
  bool is_annotation_view = false;
  bool is_default_view = false;

  // A PDF document added it to those of its model, with this attribute.
  static constexpr std::string_view kPdfView = "PDF Type View";
  bool IsFromPdf() const;

  // Copies have that of the view that they were made from, in whose place they stand where both could be shown.
  uint64_t origin;

  // Of all markups of the model, only those of its annotations are seen.
  bool HidesOtherMarkups() const { return is_annotation_view || has_visibility; }

  // Which parts of the view are to be used; a reader clears what its file left out.
  bool has_camera = true;
  bool has_visibility = true, has_colors = true;  // of annotations and linked items; writers take one for both
  bool has_section = true;
  bool has_placements = true;  // of linked items
  bool has_rest = true;
};

}  // namespace kvn::kernel
