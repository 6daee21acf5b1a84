/*
 * Checks how annotations settle which markups views show: as soon as one view of a set has
 * annotations, all of them hide the markups of others, and a last view made from a model's
 * annotations lists just those that are shown.
 */
#include "kernel/formats/shared/saved_view.h"

#include <gtest/gtest.h>

#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

Ref<AnnotationItem> NewAnnotation() {
  auto item = Make<AnnotationItem>();
  item->markup = Make<Markup>();
  return item;
}

TEST(SavedViewTest, ViewsWithoutAnnotationsHideThoseOfOthers) {
  const Ref<View> front = MakeSavedView("Front", Make<Camera>()), top = MakeSavedView("Top", Make<Camera>());
  SettleAnnotations({front, top});
  EXPECT_FALSE(front->HidesOtherMarkups() || top->HidesOtherMarkups()) << "they tell nothing of annotations";
  front->annotations = {NewAnnotation()};
  // Settled again, since the second view has to change too although it has none.
  SettleAnnotations({front, top});
  EXPECT_TRUE(front->HidesOtherMarkups() && top->HidesOtherMarkups());
}

TEST(SavedViewTest, LastViewLeavesHiddenAnnotationsHidden) {
  const Ref<AnnotationItem> shown = NewAnnotation(), hidden = NewAnnotation();
  SetShow(*hidden->markup, false);
  const Ref<View> view = LastView({shown, hidden}, {{0, 0, 0}, {1, 1, 1}}, {});
  EXPECT_EQ(view->annotations, std::vector<Ref<AnnotationEntity>>{shown});
}

}  // namespace
}  // namespace kvn::kernel
