// Symbols with a meaning of their own: balloons, roughness, fasteners, locators, measurement points, weldings.
//
// Members that are only numbered carry what the source system gave; they are kept as they are.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "kernel/markup/markup.h"
#include "kernel/markup/text.h"

namespace kvn::kernel {

struct TextWithFont {
  std::string font, text;
};

class BalloonMarkup final : public MarkupOf<Kind::BalloonMarkup, MarkupType::Balloon> {
 public:
  std::array<std::string, 2> texts;
  std::vector<std::string> more_texts;
  uint32_t code = 0;
  double value = 0;
  Ref<TextProperties> text_properties;
};

class RoughnessMarkup final : public MarkupOf<Kind::RoughnessMarkup, MarkupType::Roughness> {
 public:
  uint32_t roughness_type = 0;
  std::array<uint32_t, 2> codes{};
  std::array<std::string, 9> texts;  // eight around the symbol, and its own
  Ref<TextProperties> text_properties;
};

class FastenerMarkup final : public MarkupOf<Kind::FastenerMarkup, MarkupType::Fastener> {
 public:
  std::array<double, 8> values{};  // four pairs
  std::array<Vec3, 3> vectors{};
  std::array<std::string, 4> texts;
  std::vector<std::string> text_list1, text_list2;
  Ref<TextProperties> text_properties;
};

class LocatorMarkup final : public MarkupOf<Kind::LocatorMarkup, MarkupType::Locator> {
 public:
  std::array<uint32_t, 6> codes{};
  double value = 0;
  uint8_t flags = 0;
  std::array<Vec3, 4> vectors{};
  std::array<std::string, 2> texts, fonts;  // a font for each text
  std::vector<TextWithFont> more_texts;
  Ref<TextProperties> text_properties;
};

class MeasurementPointMarkup final : public MarkupOf<Kind::MeasurementPointMarkup, MarkupType::MeasurementPoint> {
 public:
  uint32_t code = 0;
  std::array<Vec3, 4> vectors{};
  std::string text;
  std::vector<TextWithFont> more_texts;
  Ref<TextProperties> text_properties;
};

class LineWeldingMarkup final : public MarkupOf<Kind::LineWeldingMarkup, MarkupType::Welding, 1> {
 public:
  uint32_t code = 0;
  std::array<uint32_t, 2> codes1{}, codes2{};  // of two groups
  std::array<std::string, 7> texts1, texts2;
  std::vector<std::string> text_list1, text_list2;
  Ref<TextProperties> text_properties;
};

class SpotWeldingMarkup final : public MarkupOf<Kind::SpotWeldingMarkup, MarkupType::Welding, 2> {
 public:
  std::array<uint32_t, 2> codes{};
  bool flag = false;
  double value = 0;
  std::array<Vec3, 3> vectors{};
  std::array<std::string, 3> texts;
  std::vector<std::string> more_texts;
  Ref<TextProperties> text_properties;
};

}  // namespace kvn::kernel
