#include "kernel/object/distinct_attributes.h"

#include <gmock/gmock.h>

namespace kvn::kernel {
namespace {

std::vector<std::string> TextsOf(const std::vector<Ref<Attribute>>& list) {
  std::vector<std::string> texts;
  for (const auto& attribute : list) {
    texts.push_back(TextOf(attribute->title));
    for (const AttributeValue& value : attribute->values)
      if (const auto* const text = std::get_if<std::string>(&value.value)) texts.back() += "=" + *text;
  }
  return texts;
}

TEST(DistinctAttributes, HaveNothingTwiceAndKeepTheirOrder) {
  std::vector<Ref<Attribute>> list{Make<Attribute>("material", "steel")};
  DistinctAttributes distinct(list);
  for (const char* material : {"brass", "steel", "brass"}) distinct.Add(Make<Attribute>("material", material));
  distinct.Add(Make<Attribute>("color", "brass"));
  EXPECT_THAT(TextsOf(list), testing::ElementsAre("material=steel", "material=brass", "color=brass"));
}

// A few hundred packed kilobytes can have so many. Comparing each with all others took minutes.
TEST(DistinctAttributes, MayBeMany) {
  constexpr int kCount = 100'000;
  std::vector<Ref<Attribute>> list;
  DistinctAttributes distinct(list);
  for (int round = 0; round < 2; ++round)
    for (int i = 0; i < kCount; ++i) distinct.Add(Make<Attribute>("note", std::to_string(i)));
  EXPECT_EQ(list.size(), size_t{kCount});
}

}  // namespace
}  // namespace kvn::kernel
