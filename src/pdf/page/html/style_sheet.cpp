/*
 * Turns CSS into weighted rules and works out from them how an element of a document looks. The
 * constructor has Read cut the built-in defaults and then the caller's sheet into selectors and
 * declarations, sorts the rules by weight and files them under a key taken from their innermost
 * step. LookOf gathers the rules filed under the element's own keys, tests them with Selects and
 * runs their setters, the lightest first, so that the last one to write a property wins. Rules are
 * referred to by index, so rules_ must keep its order once the keys are built.
 */
#include "pdf/page/html/style_sheet.h"

#include <algorithm>
#include <tuple>

#include "base/lower_case.h"
#include "base/text.h"
#include "pdf/call.h"

namespace kvn::pdf::html {

using namespace css;

namespace {

// How elements look when nobody says otherwise. Lines of tables are single and cells stand close, as on drawings.
constexpr std::string_view kDefaults = R"(
  b, strong, th, h1, h2, h3, h4, h5, h6, dt { font-weight: bold }
  i, em, cite, var, dfn { font-style: italic }
  u, ins { text-decoration: underline }
  s, strike, del { text-decoration: line-through }
  code, tt, kbd, samp, pre { font-family: monospace }
  pre { white-space: pre }
  small { font-size: smaller } big { font-size: larger }
  sub { vertical-align: sub; font-size: 75% } sup { vertical-align: super; font-size: 75% }
  caption, center { text-align: center }
  td, th { padding: 0.75pt }
  p, ul, ol, dl, pre, blockquote { margin: 0.5em 0 }
  li ul, li ol { margin: 0 }
  ul, ol, dd, blockquote { padding-left: 1.25em }
  ol { list-style: decimal }
  h1 { font-size: 2em } h2 { font-size: 1.5em } h3 { font-size: 1.17em } h5 { font-size: 0.83em }
  h1, h2, h3, h4, h5, h6 { margin: 0.4em 0 }
  hr { border-top: 0.75pt solid gray; margin: 3pt 0 }
)";

// "odd", "3", "2n+1"
std::optional<std::pair<int, int>> PlacesOf(std::string_view text) {
  if (text == "odd") return {{2, 1}};
  if (text == "even") return {{2, 0}};
  std::string plain(text);
  std::erase(plain, ' ');
  const size_t n = plain.find('n');
  // The fallbacks count where no number can be read: "-" before the n stands for -1, nothing
  // before it for 1 and nothing after it for 0. Text with neither an n nor a number becomes {0,
  // -1}, a place that no element has, as places count from 1.
  const auto number = [](std::string_view digits, double otherwise) {
    const auto read = NumberOf(digits);
    return static_cast<int>(read ? read->value : digits == "-" ? -1 : otherwise);
  };
  if (n == plain.npos) return {{0, number(plain, -1)}};
  return {{number(std::string_view(plain).substr(0, n), 1), number(std::string_view(plain).substr(n + 1), 0)}};
}

}  // namespace

StyleSheet::Declarations StyleSheet::DeclarationsOf(std::string_view css) {
  Declarations declarations;
  for (const auto& [name, value] : css::DeclarationsOf(css)) {
    // Cuts the value at its first '!', so "red !important" leaves "red" with the flag set. Without
    // one, min turns npos into the full length.
    const size_t important = std::min(value.find("!"), value.size());
    const std::string_view plain = Trimmed(std::string_view(value).substr(0, important));
    const Setter set = SetterOf(name);
    if (set && !plain.empty() && plain != "inherit")
      declarations.push_back({set, std::string(plain), important < value.size()});
  }
  return declarations;
}

// Empty for selectors of sorts that select nothing here.
std::vector<StyleSheet::Step> StyleSheet::SelectorOf(std::string_view text) {
  std::vector<Step> selector;
  std::string spaced;
  // Blanks around '>' let "ul>li" split into the same three parts as "ul > li".
  for (const char c : text) spaced.append(c == '>' ? " > " : std::string(1, c));
  bool is_child = false;
  for (std::string_view part : Split(spaced, kBlanks)) {
    if (part == ">") {
      is_child = true;
      continue;
    }
    Step& step = selector.emplace_back();
    // The flag holds for this step alone, so the next one is a descendant again unless another '>'
    // precedes it.
    step.is_child = std::exchange(is_child, false);
    while (!part.empty()) {
      // Takes one piece off the front: "td.num:first-child" falls into "td", ".num" and
      // ":first-child". The search starts at 1 because the sign at 0 belongs to the piece itself.
      // A piece with brackets runs to its ')', or the '+' in "2n+1" would end it.
      const size_t end = part[0] == ':' && part.find('(') != part.npos
                             ? std::min(part.find(')'), part.size() - 1) + 1
                             : std::min(part.find_first_of(".#:[+~", 1), part.size());
      const std::string_view name = part.substr(0, end);
      part.remove_prefix(end);
      if (name[0] == '.') step.classes.emplace_back(name.substr(1));
      else if (name[0] == '#') step.id = name.substr(1);
      else if (name == ":first-child") step.first = 1;
      else if (name == ":last-child") step.is_last = true;
      else if (name.starts_with(":nth-child(") && name.ends_with(')')) {
        const auto places = PlacesOf(Lower(Trimmed(name.substr(11, name.size() - 12))));
        std::tie(step.every, step.first) = *places;
      } else if (name.find_first_of(":[+~") != name.npos) return {};
      else if (name != "*") step.tag = Lower(name);
    }
  }
  return selector;
}

// Ids count 10000, classes and places 100, tags 1. So "td.num:first-child" weighs 1 + 100 * 2 =
// 201, and "*" adds nothing.
size_t StyleSheet::WeightOf(const std::vector<Step>& selector) {
  size_t weight = 0;
  for (const Step& step : selector)
    weight += (step.id.empty() ? 0 : 10000) + 100 * (step.classes.size() + (step.every || step.first || step.is_last)) +
              (step.tag.empty() ? 0 : 1);
  return weight;
}

void StyleSheet::Read(std::string_view css, size_t weight) {
  for (size_t at = 0; (at = std::min(css.find_first_not_of(" \t\r\n\f;", at), css.size())) < css.size();) {
    // An @ rule either ends at a ';' or opens a block, so whichever sign comes first decides.
    // Elsewhere a '}' that comes before a '{' fails the check below.
    const size_t open = FindSign(css, css[at] == '@' ? "{;" : "{}", at);
    if (open < css.size() && css[open] == ';') {  // a rule for the sheet
      at = open + 1;
      continue;
    }
    Require(open < css.size() && css[open] == '{', KVNPDF_HTML_STYLE_ERROR);
    size_t close = open;
    // The test close == open lets the loop start at depth 0, and its first pass counts the opening
    // brace. Inner blocks raise the depth, so an @ rule is passed over together with the rules
    // inside it.
    for (int depth = 0; depth != 0 || close == open;) {
      depth += css[close] == '{' ? 1 : -1;
      if (depth == 0) break;
      close = FindSign(css, "{}", close + 1);
      Require(close < css.size(), KVNPDF_HTML_STYLE_ERROR);
    }
    const std::string_view head = css.substr(at, open - at), body = css.substr(open + 1, close - open - 1);
    at = close + 1;
    if (head[0] == '@') continue;  // for screens, whole pages or fonts to load
    declarations_.push_back(DeclarationsOf(body));
    for (const std::string_view part : Split(head, ","))
      if (std::vector<Step> selector = SelectorOf(part); !selector.empty()) {
        const size_t own = WeightOf(selector);
        // Selectors of one list, as in "td, th", share an entry of declarations_ but are weighed
        // one by one.
        rules_.push_back({std::move(selector), weight + own, declarations_.size() - 1});
      }
  }
}

constexpr size_t kAuthor = size_t{1} << 32;  // what the sheet says weighs more than any default

StyleSheet::StyleSheet(std::string_view css) {
  Read(kDefaults, 0);
  Read(css::WithoutComments(css), kAuthor);
  // Stable, so of two rules with equal weight the one read later is applied later and wins. The
  // keys below store positions in the sorted vector, so sorting must come first.
  std::ranges::stable_sort(rules_, {}, &Rule::weight);
  for (size_t i = 0; i < rules_.size(); ++i) {
    const Step& element = rules_[i].selector.back();
    const std::string key = !element.id.empty()        ? '#' + element.id
                            : !element.classes.empty() ? '.' + element.classes[0]
                                                       : element.tag;
    rules_by_key_[key].push_back(i);
  }
}

bool StyleSheet::Fits(const Step& step, const Node& element) {
  if (!step.tag.empty() && step.tag != element.tag) return false;
  if (!step.id.empty() && step.id != element.Attribute("id")) return false;
  if (step.every != 0 || step.first != 0) {
    // With every = 2 and first = 1, place 3 gives beyond = 2, which divides evenly into 1 step,
    // and fits. With every = -1 and first = 3, place 4 gives 1 / -1 = -1 and doesn't fit, so only
    // places 1 to 3 do.
    const long beyond = static_cast<long>(element.place) - step.first;
    if (step.every == 0 ? beyond != 0 : beyond % step.every != 0 || beyond / step.every < 0) return false;
  }
  if (step.is_last && element.parent && element.place != element.parent->elements) return false;
  if (step.classes.empty()) return true;
  const std::vector<std::string_view> classes = Split(element.Attribute("class"), kBlanks);
  return std::ranges::all_of(
      step.classes, [&](const std::string& name) { return std::ranges::find(classes, name) != classes.end(); });
}

bool StyleSheet::Selects(const std::vector<Step>& selector, const Node& element) {
  if (!Fits(selector.back(), element)) return false;
  // Inwards out. Where a chain of children breaks, the nearest element that could be anywhere is sought further out.
  size_t step = selector.size() - 1, free_step = 0;
  const Node *at = &element, *free_at = nullptr;
  // For "ul > li b", the nearest li around the b is tried first. If its parent is no ul, the
  // search returns to the step of b and goes on from the parent of that li. Without a descendant
  // step to return to, a mismatch is final.
  while (step > 0) {
    if (!selector[step].is_child) {
      free_step = step;
      free_at = at->parent;
    }
    at = at->parent;
    while (at && !Fits(selector[step - 1], *at)) {
      if (!free_at) return false;
      step = free_step;
      at = free_at = free_at->parent;
    }
    if (!at) return false;
    --step;
  }
  return true;
}

Look StyleSheet::LookOf(const Node& element, const TextLook& around) const {
  Look look;
  // Only the TextLook part is taken over; sizes, margins, borders and background start from their
  // defaults.
  static_cast<TextLook&>(look) = around;
  std::vector<const Declaration*> important;
  const auto apply = [&](const Declarations& declarations) {
    for (const Declaration& declaration : declarations)
      if (declaration.is_important) important.push_back(&declaration);
      else declaration.set(look, declaration.value, around);
  };
  // Grids have a rule for each row and column, so only those are looked at that may fit.
  std::vector<size_t> candidates;
  const auto add = [&](const std::string& key) {
    if (const auto found = rules_by_key_.find(key); found != rules_by_key_.end())
      candidates.insert(candidates.end(), found->second.begin(), found->second.end());
  };
  // A rule is filed under one thing its element must have, so looking up the tag, the id, each
  // class and "" finds all that can fit. Sorting the indexes then restores the order of weight.
  add(""), add(std::string(element.tag)), add('#' + std::string(element.Attribute("id")));
  for (const std::string_view name : Split(element.Attribute("class"), kBlanks)) add('.' + std::string(name));
  std::ranges::sort(candidates);
  candidates.erase(std::ranges::unique(candidates).begin(), candidates.end());  // a class may be named twice
  bool has_attributes = false;
  for (const size_t candidate : candidates) {
    const Rule& rule = rules_[candidate];
    // Attributes come after the defaults and before the first rule of the sheet, whether or not
    // that rule fits, so they beat the former and yield to the latter.
    if (rule.weight >= kAuthor && !std::exchange(has_attributes, true)) TakeAttributes(element, look, around);
    if (Selects(rule.selector, element)) apply(declarations_[rule.declarations]);
  }
  if (!has_attributes) TakeAttributes(element, look, around);
  // Kept in a variable because important holds pointers into it until the last loop has run.
  const Declarations own = DeclarationsOf(css::WithoutComments(element.Attribute("style")));
  apply(own);
  for (const Declaration* declaration : important) declaration->set(look, declaration->value, around);
  return look;
}

}  // namespace kvn::pdf::html
