#include "kernel/walk/markup_meaning.h"

#include <gmock/gmock.h>

#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"

namespace kvn::test {
namespace {

using kernel::Make;
using testing::ElementsAre;

std::vector<std::string> Lines(const kernel::Markup& markup, const kernel::ModelFile& model) {
  std::vector<std::string> lines;
  for (const auto& [title, value] : kernel::MarkupMeaning(markup, model).lines) lines.push_back(title + " = " + value);
  return lines;
}

TEST(MarkupMeaningTest, DimensionsHaveTheUnitOfTheirFormat) {
  const struct {
    double model_unit;
    uint32_t modeller, kind, unit;
    std::string value, name;
  } cases[] = {{1.005, 0, 1, 0, "25.400000", "mm"}, {1.02, 0, 1, 0, "25.400000", ""},
               {25.4, 0, 1, 1, "25.400000", "mm"},  {1, 0, 1, 2, "1.000000", "inch"},
               {1, 2, 2, 0, "25.400000", "degree"}, {1, 3, 2, 0, "1455.312800", "degree"}};
  for (const auto& test : cases) {
    auto model = Make<kernel::ModelFile>();
    model->unit = test.model_unit;
    model->modellers = {test.modeller};
    auto dimension = Make<kernel::DimensionMarkup>();
    dimension->value = 25.4;
    dimension->first_value = Make<kernel::DimensionValue>();
    dimension->first_value->format = Make<kernel::DimensionValueFormat>();
    dimension->first_value->format->kind_of_value = test.kind;
    dimension->first_value->format->unit = test.unit;
    EXPECT_THAT(Lines(*dimension, *model),
                ElementsAre("Markup Type = DIMENSION", " Dimension type = Distance", " Value = " + test.value,
                            " Tol sup = 0.000000", " Tol inf = 0.000000", " Unit = " + test.name));
  }
}

TEST(MarkupMeaningTest, FramesAreToldRowByRow) {
  const auto model = Make<kernel::ModelFile>();
  auto row = Make<kernel::DrawingRow>();
  row->text = "0.2";
  row->primary = Make<kernel::RowDatum>();
  row->primary->label = "A";
  row->primary->modifier = static_cast<kernel::ToleranceModifier>(7);
  row->primary->next = Make<kernel::RowDatum>();
  row->primary->next->label = "B";
  auto drawn = Make<kernel::DraftingRow>();
  drawn->characteristic = kernel::GeometricCharacteristic::Flatness;
  auto frame = Make<kernel::FeatureControlFrame>();
  frame->rows = {row, drawn};
  const auto gdt = Make<kernel::GdtMarkup>();
  gdt->tolerances = {frame, Make<kernel::Tolerance>()};
  EXPECT_THAT(Lines(*gdt, *model),
              ElementsAre("Markup Type = GD&T", " Geometric characteristic = None", " Tolerance Unit = mm",
                          " Tolerance Value = 0.2", " Primary Datum Ref. = A", "   Datum Modifier = Unexpected",
                          "    CombinedDatum = true", "   next = B", " --------------------- = ---------------------",
                          " Geometric characteristic = Flatness", " Details = No semantic content",
                          "--------------------- = ---------------------", "GD&T = No Semantic"));
  EXPECT_THAT(kernel::MarkupMeaning(*gdt, *model).datums, ElementsAre("A"));
}

}  // namespace
}  // namespace kvn::test
