// CSS as far as tables on pages need it: selectors of tags, classes and ids one inside the other, and declarations.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pdflib/shapes.h"

namespace kvn::pdf {

using Properties = std::map<std::string, std::string, std::less<>>;

// In small letters, shorthands for borders, paddings and backgrounds taken apart.
void AddDeclarations(std::string_view css, Properties& properties);

struct Element {
  std::string tag, id;
  std::vector<std::string> classes;
};

class StyleSheet {
 public:
  // May stand in a style element. What isn't understood is skipped, as browsers do.
  explicit StyleSheet(std::string_view css);

  // What the rules say about the last element, which stands inside those before it.
  void Apply(const std::vector<Element>& path, Properties& properties) const;

 private:
  struct Rule {
    std::vector<Element> selector;  // outermost first
    size_t weight;
    Properties properties;
  };
  std::vector<Rule> rules_;  // the weightiest last
};

// Values of properties.
namespace css {

std::optional<double> NumberOf(std::string_view text);
// In whole points; nothing for parts of something else.
std::optional<int> LengthOf(std::string_view text);
std::optional<pdflib::Color> ColorOf(std::string_view text);
// The first family of the list that is here, else a plain one that every viewer has.
std::string FontOf(std::string_view families, bool is_bold, bool is_italic);

}  // namespace css

}  // namespace kvn::pdf
