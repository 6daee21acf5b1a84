/*
 * Fills the tables that entities point into by index and checks sharing, limits and reuse of
 * places. Some tests use a table of their own; others go through the setters on an entity, which
 * work on the one shared table behind Tables(). Because equal entries are shared, setting one
 * property gives the entity another style index where needed. Entries may go only when no entity
 * can still refer to them.
 */
#include "kernel/graphics/tables.h"

#include <gmock/gmock.h>

#include <cmath>

#include "kernel/model/items.h"
#include "kernel/object/families.h"

namespace kvn::kernel {
namespace {

TEST(GraphicsTables, EqualEntriesAreStoredOnce) {
  GraphicsTables tables;
  EXPECT_EQ(tables.AddColor({0.1f, 0.2f, 0.3f}), 0u);
  // A colour's index counts floats, three to a colour, so the second one is 3.
  EXPECT_EQ(tables.AddColor({0.3f, 0.2f, 0.1f}), 3u);
  EXPECT_EQ(tables.AddColor({0.1f, 0.2f, 0.3f}), 0u);
  // Values are limited to 0..1, and -0 must count as 0 although its bits differ.
  EXPECT_EQ(tables.AddColor({2, -1, -0.0f}), tables.AddColor({1, 0, 0}));

  Style red, transparent_red;
  red.color = transparent_red.color = 0;
  transparent_red.has_transparency = true;
  EXPECT_EQ(tables.AddStyle(red), 0);
  EXPECT_EQ(tables.AddStyle(transparent_red), 1);
  EXPECT_EQ(tables.AddStyle(red), 0);

  EXPECT_EQ(tables.AddMaterial({0, 0, 0, 0}), tables.AddMaterial({0, 0, 0, 0}));
  const uint32_t steel = tables.AddMaterial({0, 0, 0, 0}, "steel");
  EXPECT_NE(steel, tables.AddMaterial({0, 0, 0, 0}, "brass"));
  EXPECT_EQ(tables.materials.At(steel)->name(), "steel");
  EXPECT_EQ(tables.AddLinePattern({{1, 2}, 0, false}), tables.AddLinePattern({{1, 2}, 0, false}));
  EXPECT_NE(tables.AddLinePattern({{1, 2}, 0, false}), tables.AddLinePattern({{2, 1}, 0, false}));
}

TEST(GraphicsTables, AFullStyleTableKeepsWhatItHas) {
  GraphicsTables tables;
  Style style;
  // A style index has 16 bits and kNone is reserved, so exactly kNone styles fit, numbered from 0.
  // The changing colour index keeps them distinct.
  for (uint32_t i = 0; i < Graphics::kNone; ++i) {
    style.color = i * 3;
    ASSERT_EQ(tables.AddStyle(style), i);
  }
  style.color = Graphics::kNone * 3;
  EXPECT_EQ(tables.AddStyle(style), Graphics::kNone);
  style.color = 0;
  EXPECT_EQ(tables.AddStyle(style), 0);
}

TEST(GraphicsTables, BadIndexesFindNothing) {
  GraphicsTables tables;
  tables.AddColor({});
  // Index 0 is the only colour; 1 and 2 point into the middle of it and 3 past its end.
  for (uint32_t index : {1u, 2u, 3u, kNoIndex}) EXPECT_EQ(tables.ColorAt(index), nullptr) << index;
  EXPECT_EQ(tables.StyleAt(0), nullptr);
  // A texture that stands on itself, as a damaged file may say.
  TextureApplicationValues itself;
  itself.material = 0;
  tables.AddTextureApplication(itself);
  EXPECT_EQ(tables.MaterialAt(0), nullptr);
}

TEST(GraphicsTables, SettingOneThingLeavesTheOthers) {
  auto item = Make<ItemSet>();
  SetColor(*item, {1, 0, 0});
  SetTransparency(*item, 100);
  SetLayer(*item, 7);
  SetColor(*item, {0, 1, 0});
  SetShow(*item, false);
  const Style* style = Tables().StyleAt(item->graphics()->style);
  ASSERT_TRUE(style);
  EXPECT_EQ(ColorOf(*style), (Color{0, 1, 0}));
  EXPECT_EQ(style->transparency, 100);
  EXPECT_EQ(item->graphics()->layer, 7);
  EXPECT_EQ(item->graphics()->behaviour, 0);
  // A material set later takes over: the colour is now read from it.
  SetMaterial(*item, Tables().AddMaterial({kNoIndex, Tables().AddColor({0, 0, 1})}));
  EXPECT_EQ(ColorOf(*Tables().StyleAt(item->graphics()->style)), (Color{0, 0, 1}));
}

TEST(GraphicsTables, AreEmptiedOnlyWhenNothingCanReferToThem) {
  auto item = Make<ItemSet>();
  SetColor(*item, {1, 0, 0});
  Tables().Flush();
  // The living item still holds an index, so Flush must keep the styles. The table is shared by
  // the process, so the empty result further down also needs that no other test has left an entity
  // alive.
  EXPECT_GT(Tables().styles.size(), 0u);
  item = nullptr;
  Tables().Flush();
  EXPECT_EQ(Tables().styles.size(), 0u);
  EXPECT_EQ(Tables().color_count(), 0u);
}

// A host may always have some model open, and know an index from any.
TEST(GraphicsTables, PlacesChangeHandsOnlyWhereManyAreTaken) {
  const auto make = [](int number) {
    const heap::Call call;
    auto item = Make<ItemSet>();
    SetColor(*item, {number / 200000.f, 0, 1});
    return item;
  };
  const auto number_of = [](uint16_t style) {
    const Style* const found = Tables().StyleAt(style);
    // Undoes the division in make: the numbers stay below 100000, so red stays under 0.5 and
    // rounding recovers them exactly.
    return found && ColorOf(*found) ? std::lround(ColorOf(*found)->red * 200000) : -1;
  };
  const Ref<ItemSet> always = make(1);
  // The item dies with this statement; only its index is remembered.
  const uint16_t known = make(2)->graphics()->style;
  Ref<ItemSet> copy;
  for (int i = 3; i < 100000; ++i) {
    const Ref<ItemSet> item = make(i);
    ASSERT_EQ(number_of(item->graphics()->style), i);
    if (i == 50000) {
      const heap::Call call;
      heap::Call::Meet(*heap::FamilyOf(always.get())), heap::Call::Meet(*heap::FamilyOf(item.get()));
      copy = Make<ItemSet>(*item);
    }
    if (i % 100 == 0) Tables().FreeUnused();
    if (i == 1000) {
      // No entity uses this style by now, yet its place is not given away while few are taken.
      EXPECT_EQ(number_of(known), 2);
    }
  }
  EXPECT_EQ(number_of(always->graphics()->style), 1);
  EXPECT_EQ(number_of(copy->graphics()->style), 50000);
  // Almost 100000 styles were made, more than 16 bits can number, so places must have been reused.
  EXPECT_LT(Tables().styles.size(), 33000u);
}

}  // namespace
}  // namespace kvn::kernel
