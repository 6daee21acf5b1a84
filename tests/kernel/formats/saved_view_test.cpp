#include "kernel/formats/shared/saved_view.h"

#include <gtest/gtest.h>

#include "kernel/graphics/cascade.h"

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
}

}  // namespace
}  // namespace kvn::kernel
