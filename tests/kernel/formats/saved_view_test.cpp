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

bool IsShown(const AnnotationItem& item) { return Appearance().Below(*item.markup).IsVisible(); }

TEST(SavedViewTest, AnnotationsOfViewsAreHiddenOutside) {
  const Ref<AnnotationItem> in_view = NewAnnotation(), in_none = NewAnnotation();
  const Ref<View> front = MakeSavedView("Front", Make<Camera>()), top = MakeSavedView("Top", Make<Camera>());
  front->annotations = {in_view};
  SettleAnnotations({front, top});
  HideOutsideViews({front, top});
  EXPECT_TRUE(IsShown(*in_none));
  EXPECT_FALSE(IsShown(*in_view));
  EXPECT_TRUE(front->HidesOtherMarkups() && top->HidesOtherMarkups());

  const Ref<AnnotationItem> on_plane = NewAnnotation();
  const Ref<View> plane = MakeSavedView("Plane", Make<Camera>());
  plane->is_annotation_view = true;
  plane->annotations = {on_plane};
  HideOutsideViews({plane});
  EXPECT_TRUE(IsShown(*on_plane)) << "nothing else shows it";
  HideOutsideViews({plane, front});
  EXPECT_FALSE(IsShown(*on_plane));
}

TEST(SavedViewTest, LastViewLeavesHiddenAnnotationsHidden) {
  const Ref<AnnotationItem> shown = NewAnnotation(), hidden = NewAnnotation();
  SetShow(*hidden->markup, false);
  const Ref<View> view = LastView({shown, hidden}, {{0, 0, 0}, {1, 1, 1}}, {});
  EXPECT_EQ(view->annotations, std::vector<Ref<AnnotationEntity>>{shown});
}

}  // namespace
}  // namespace kvn::kernel
