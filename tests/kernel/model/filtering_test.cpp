#include <gmock/gmock.h>

#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

// A car with a shell and two wheels, which share their part: a rim on layer 1 and a tyre on layer 2.
class FilteringTest : public testing::Test {
 protected:
  FilteringTest() {
    const auto add = [](const Ref<PartDefinition>& part, const char* name, uint16_t layer) {
      const auto item = Make<PointSet>();
      item->set_name(name);
      if (layer != Graphics::kNone) SetLayer(*item, layer);
      part->items.push_back(item);
    };
    add(wheel, "rim", 1), add(wheel, "tyre", 2);
    car->part = Make<PartDefinition>();
    add(car->part, "shell", Graphics::kNone);
    for (const auto& occurrence : {left, right}) occurrence->part = wheel, car->AddChild(occurrence.get());
    model->roots = {car};
    filter->active = true;
  }

  // With "L:" or "R:" for those of the wheels.
  std::string Seen(const Place& above = {}) const {
    std::string seen;
    ForEachOccurrence(
        *model,
        [&](const ProductOccurrence& occurrence, const Place& place) {
          ForEachItem(*occurrence.part, place.Below(*occurrence.part), [&](const auto& item, const Place& place) {
            const char* const side = &occurrence == left.get() ? "L:" : &occurrence == right.get() ? "R:" : "";
            if (place.appearance.IsVisible()) seen += side + item.name() + " ";
          });
          return true;
        },
        above);
    return seen;
  }

  // The same whoever has the filter.
  std::string SeenThroughFilter() {
    car->display_filters = {filter};
    const std::string seen = Seen();
    car->display_filters.clear();
    car->entity_filter.Reset(filter->Clone());
    EXPECT_EQ(Seen(), seen);
    car->entity_filter.Reset();
    const auto view = Make<View>();
    view->display_filters = {filter};
    EXPECT_EQ(Seen(Place(*view)), seen);
    return seen;
  }

  Ref<PartDefinition> wheel = Make<PartDefinition>();
  Ref<ProductOccurrence> car = Make<ProductOccurrence>(), left = Make<ProductOccurrence>(),
                         right = Make<ProductOccurrence>();
  Ref<ModelFile> model = Make<ModelFile>();
  Ref<Filter> filter = Make<Filter>();
};

TEST_F(FilteringTest, EntitiesWithAllBelowThem) {
  filter->entities = {left.get()};
  EXPECT_EQ(SeenThroughFilter(), "shell R:rim R:tyre ");
  filter->includes_entities = true;
  EXPECT_EQ(SeenThroughFilter(), "L:rim L:tyre ") << "what it stands in is seen, but nothing else of it";
  filter->entities = {wheel->items[0].get()};
  EXPECT_EQ(SeenThroughFilter(), "L:rim R:rim ");
  filter->active = false;
  EXPECT_EQ(SeenThroughFilter(), "shell L:rim L:tyre R:rim R:tyre ");
}

TEST_F(FilteringTest, LayersOfWhatIsDrawn) {
  filter->layers = {2};
  EXPECT_EQ(SeenThroughFilter(), "shell L:rim R:rim ");
  filter->includes_layers = true;
  EXPECT_EQ(SeenThroughFilter(), "L:tyre R:tyre ");
  filter->includes_entities = true;  // none is named
  EXPECT_EQ(SeenThroughFilter(), "L:tyre R:tyre ");
  filter->entities = {right.get()};
  EXPECT_EQ(SeenThroughFilter(), "R:tyre ") << "both have to agree";
}

TEST_F(FilteringTest, NothingThatIsLeftOutInsists) {
  wheel->items[0]->EditGraphics().behaviour |= GraphicsBehaviourShowSonHerit;
  filter->entities = {left.get()};
  EXPECT_EQ(SeenThroughFilter(), "shell R:rim R:tyre ");
}

}  // namespace
}  // namespace kvn::kernel
