// CSS as far as tables on pages need it: selectors of tags, classes and ids one inside the other, and declarations.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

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

}  // namespace kvn::pdf
