#include "kernel/walk/scene_draft.h"

#include <gtest/gtest.h>

#include "kernel/graphics/cascade.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

TEST(SceneDraftTest, WhatFiltersLeaveOutIsHiddenInScenes) {
  const auto root = Make<ProductOccurrence>();
  root->part = Make<PartDefinition>();
  root->part->items = {Make<PointSet>(), Make<PointSet>()};
  GraphicEntity &hidden = *root->part->items[0], &shown = *root->part->items[1];
  const auto filter = Make<Filter>();
  filter->active = true;
  filter->entities = {&hidden};
  root->display_filters = {filter};
  const auto model = Make<ModelFile>();
  model->roots = {root};
  {
    const SceneDraft draft(model.get());
    ASSERT_TRUE(hidden.graphics());
    EXPECT_FALSE(hidden.graphics()->behaviour & GraphicsBehaviourShow);
    EXPECT_FALSE(shown.graphics());
  }
  EXPECT_FALSE(hidden.graphics());
}

TEST(SceneDraftTest, AnnotationsWaitForTheirViews) {
  const auto root = Make<ProductOccurrence>();
  root->part = Make<PartDefinition>();
  const auto view_of = [&](bool is_plane = false, bool is_default = false, bool has_visibility = true) {
    const auto annotation = Make<AnnotationItem>();
    annotation->markup = Make<Markup>();
    root->part->annotations.push_back(annotation);
    const auto view = Make<View>();
    view->annotations = {annotation};
    view->is_annotation_view = is_plane, view->is_default_view = is_default, view->has_visibility = has_visibility;
    return view;
  };
  const Ref<View> saved = view_of(), plane = view_of(true), first = view_of(false, true),
                  camera = view_of(false, false, false);
  const auto model = Make<ModelFile>();
  model->roots = {root};
  const auto shown = [&](const std::vector<Ref<View>>& views) {
    root->part->views = views;
    const SceneDraft draft(model.get());
    std::vector<bool> shown;
    for (const Markup* const markup : MarkupsOf(root->part->annotations))
      shown.push_back(Appearance().Below(*markup).IsVisible());
    return shown;
  };
  using Shown = std::vector<bool>;
  EXPECT_EQ(shown({}), Shown({true, true, true, true}));
  EXPECT_EQ(shown({plane}), Shown({true, true, true, true})) << "nothing else shows it";
  EXPECT_EQ(shown({saved, camera}), Shown({false, true, true, true})) << "the camera changes nothing about any";
  first->annotations.push_back(plane->annotations[0]);
  EXPECT_EQ(shown({saved, plane, first}), Shown({false, true, true, true})) << "it opens with the first";
  EXPECT_EQ(shown({saved, plane}), Shown({false, false, true, true}));
  for (const Markup* const markup : MarkupsOf(root->part->annotations)) EXPECT_FALSE(markup->graphics());
}

}  // namespace
}  // namespace kvn::kernel
