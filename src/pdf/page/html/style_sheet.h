// CSS as far as tables on pages need it, and the looks that it gives to the elements of a text.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "pdf/page/html/document.h"
#include "pdf/page/html/look.h"

namespace kvn::pdf::html {

class StyleSheet {
 public:
  // May stand in a style element. Properties and selectors that aren't known are skipped, as browsers do. Throws
  // Refused for what is no CSS: blocks, comments or texts without end, and text outside of rules.
  explicit StyleSheet(std::string_view css);

  Look LookOf(const Node& element, const TextLook& around) const;

 private:
  struct Declaration {
    Setter set;
    std::string value;
    bool is_important;
  };
  using Declarations = std::vector<Declaration>;

  // One element of a selector.
  struct Step {
    std::string tag, id;
    std::vector<std::string> classes;
    int every = 0, first = 0;  // place among its neighbours: first, first + every, ...; any when both are 0
    bool is_last = false;
    bool is_child = false;  // of that before it, else anywhere within
  };
  struct Rule {
    std::vector<Step> selector;  // outermost first
    size_t weight;
    size_t declarations;
  };

  static Declarations DeclarationsOf(std::string_view css);
  static std::vector<Step> SelectorOf(std::string_view text);
  static size_t WeightOf(const std::vector<Step>& selector);
  static bool Fits(const Step& step, const Node& element);
  static bool Selects(const std::vector<Step>& selector, const Node& element);
  void Read(std::string_view css, size_t weight);

  std::vector<Rule> rules_;  // the weightiest last
  // By what the element must have: "#id", ".class", "tag" or "".
  std::map<std::string, std::vector<size_t>> rules_by_key_;
  std::vector<Declarations> declarations_;
};

}  // namespace kvn::pdf::html
