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

TEST(SavedViewTest, AnnotationsOfSomeViewsAreHiddenInOthers) {
  const Ref<AnnotationItem> everywhere = NewAnnotation(), in_one = NewAnnotation(), in_none = NewAnnotation();
  const Ref<View> front = MakeSavedView("Front", Make<Camera>()), top = MakeSavedView("Top", Make<Camera>());
  front->annotations = {everywhere, in_one};
  top->annotations = {everywhere};
  SettleAnnotations({front, top});
  EXPECT_TRUE(IsShown(*everywhere) && IsShown(*in_none));
  EXPECT_FALSE(IsShown(*in_one));
  EXPECT_TRUE(front->HidesOtherMarkups() && top->HidesOtherMarkups());
}

}  // namespace
}  // namespace kvn::kernel
