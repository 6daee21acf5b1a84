#include "kernel/object/heap.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <array>
#include <vector>

#include "kernel/object/entity.h"
#include "kernel/object/families.h"

namespace kvn::kernel {
namespace {

class Part final : public Of<GraphicEntity, Kind::PartDefinition> {
 public:
  Part* Clone() const { return new Part(*this); }
  std::array<char, 100> payload{};
};

TEST(HeapTest, HandlesNameLiveObjectsOnly) {
  auto* part = new Part;
  const Handle handle = heap::HandleOf(part);
  EXPECT_EQ(heap::Find(handle), part);
  EXPECT_EQ(heap::Find(0), nullptr);
  EXPECT_EQ(heap::Find(handle + 16), nullptr);
  int foreign;
  EXPECT_EQ(heap::Find(reinterpret_cast<Handle>(&foreign)), nullptr);
  delete part;
  EXPECT_EQ(heap::Find(handle), nullptr);
  auto* next = new Part;  // takes the same slot
  EXPECT_EQ(static_cast<void*>(next), static_cast<void*>(part));
  EXPECT_EQ(heap::Find(handle), nullptr);
  delete next;
}

TEST(HeapTest, NoOldHandleFitsAfterManyGenerations) {
  auto* part = new Part;
  const Handle first = heap::HandleOf(part);
  delete part;
  for (int i = 0; i < 70000; ++i) {
    auto* next = new Part;
    ASSERT_NE(heap::HandleOf(next), first);
    delete next;
  }
}

TEST(HeapTest, DeletesWhatNobodyHolds) {
  const size_t before = heap::LiveCount();
  const Ref<Part> held = Make<Part>();
  std::vector<Part*> parts;
  for (int i = 0; i < 5000; ++i) parts.push_back(new Part);
  EXPECT_EQ(heap::LiveCount(), before + 5001);
  heap::DeleteFreeStanding();
  EXPECT_EQ(heap::LiveCount(), before + 1);
}

TEST(HeapTest, WhatIsMadeAfterACallIsNoneOfItsFamily) {
  Ref<Part> within;
  {
    const heap::Call call;
    within = Make<Part>();
  }
  const Ref<Part> after = Make<Part>();
  EXPECT_NE(*heap::FamilyOf(within.get()), heap::kProcess);
  EXPECT_EQ(*heap::FamilyOf(after.get()), heap::kProcess);
}

class Link final : public Of<Object, Kind::Object> {
 public:
  Ref<Link> next;
};

TEST(HeapTest, LongChainsNeedNoDeepStack) {
  const size_t before = heap::LiveCount();
  Ref<Link> chain;
  for (int i = 0; i < 1'000'000; ++i) {
    auto link = Make<Link>();
    link->next = std::move(chain);
    chain = std::move(link);
  }
  chain = nullptr;
  EXPECT_EQ(heap::LiveCount(), before);
}

TEST(ObjectTest, OwnedTakesFreeStandingObjectsAndClonesOthers) {
  auto* part = new Part;
  part->set_name("bolt");
  Owned<Part> first, second;
  first.Reset(part);
  EXPECT_EQ(first.get(), part);
  second.Reset(part);
  EXPECT_NE(second.get(), part);
  EXPECT_EQ(second->name(), "bolt");
  const Ref<Part> counted = part;  // belongs to another: a copy
  EXPECT_NE(counted.get(), part);
}

TEST(ObjectTest, WeakReadsNullOnceTheObjectIsGone) {
  auto part = Make<Part>();
  const Weak<Part> weak = part.get();
  EXPECT_EQ(weak.get(), part.get());
  part = nullptr;
  EXPECT_EQ(weak.get(), nullptr);
}

TEST(ObjectTest, KindsDescendFromEachOther) {
  const auto part = Make<Part>();
  EXPECT_TRUE(part->IsKindOf(Kind::GraphicEntity));
  EXPECT_TRUE(part->IsKindOf(Kind::Entity));
  EXPECT_FALSE(part->IsKindOf(Kind::ProductOccurrence));
  EXPECT_EQ(As<Entity>(static_cast<Object*>(part.get())), part.get());
  EXPECT_EQ(InfoOf(Kind::Vertex).last, Kind::UniqueVertex);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need all addresses themselves
TEST(HeapDeathTest, WorksWhereAddressesAreLimited) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, whose heap is still to come
  const auto run = [] {
    const rlimit limit{size_t{1} << 30, size_t{1} << 30};
    setrlimit(RLIMIT_AS, &limit);
    const std::vector<char> others(size_t{1} << 28);
    for (int i = 0; i < 10'000; ++i) new Part;
    _exit(others[0]);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace kvn::kernel
