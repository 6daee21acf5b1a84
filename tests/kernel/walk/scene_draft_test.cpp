#include "kernel/walk/scene_draft.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace kvn::kernel
