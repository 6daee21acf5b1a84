/*
 * Builds a tree of nodes from HTML text in one pass, repairing the nesting as it goes. The
 * constructor eats the text from the front of a view and sorts each piece into comment,
 * declaration, end tag, start tag or text. Start tags go to Open and end tags to Close, which work
 * on open_, the stack of elements that still take content; new nodes become children of its last
 * entry. The text of style elements is gathered apart from the tree. Parents, children and the
 * stack hold plain pointers into nodes_, so its elements must stay where they are while it grows.
 */
#include "pdf/page/html/document.h"

#include <algorithm>
#include <charconv>

#include "base/lower_case.h"
#include "base/text.h"

namespace kvn::pdf::html {
namespace {

constexpr std::string_view kBlanks = " \t\r\n\f";
constexpr size_t kDeepest = 100;  // what is nested deeper stands in the last element that isn't

constexpr std::pair<std::string_view, char16_t> kCharacters[] = {
#include "pdf/page/html/characters.inc"
};

// A count past the end takes all that is left, so the npos of a search that found nothing can be
// passed as it is.
void Skip(std::string_view& text, size_t count) { text.remove_prefix(std::min(count, text.size())); }

std::string Utf8Of(uint32_t code) {
  // Numbers from 0x80 to 0x9F mean Windows-1252 here, as in browsers: &#150; is the dash U+2013
  // and no control character.
  if (code >= 0x80 && code < 0xA0) return FromCodePage(std::string(1, static_cast<char>(code)), 1252).value_or("");
  std::u16string units(1, static_cast<char16_t>(code));
  // A pair of surrogates: 0xD7C0 is 0xD800 less the 0x40 that 0x10000 >> 10 gives. 0x1F600 becomes
  // 0xD83D and 0xDE00.
  if (code >= 0x10000)
    units = {static_cast<char16_t>(0xD7C0 + (code >> 10)), static_cast<char16_t>(0xDC00 + (code & 0x3FF))};
  return Utf16ToUtf8(units).value_or("\uFFFD");
}

// Of "deg" or "#176"; empty for what means none.
std::string NamedCharacter(std::string_view name) {
  if (!name.starts_with('#')) {
    // The binary search needs characters.inc to be sorted by name.
    const auto* const found =
        std::ranges::lower_bound(kCharacters, name, {}, &std::pair<std::string_view, char16_t>::first);
    return found != std::end(kCharacters) && found->first == name ? Utf8Of(found->second) : "";
  }
  const bool is_hex = name.size() > 1 && Lower(name[1]) == 'x';
  uint32_t code = 0;
  // Reads up to the first sign that is no digit, so "#xB0" and "#176" both give 176. Without
  // digits, or when the number is too large, code stays 0 and the result is empty.
  std::from_chars(name.data() + (is_hex ? 2 : 1), name.data() + name.size(), code, is_hex ? 16 : 10);
  return code > 0 && code < 0x110000 ? Utf8Of(code) : "";
}

std::string Decoded(std::string_view text) {
  std::string decoded;
  while (!text.empty()) {
    const size_t sign = std::min(text.find('&'), text.size());
    decoded += text.substr(0, sign);
    Skip(text, sign);
    if (text.empty()) break;
    constexpr size_t kLongest = 10;
    // The window holds the "&" and the ";" too, which leaves 8 signs for the name. What isn't
    // closed within it is plain text.
    const size_t end = text.substr(0, kLongest).find(';');
    const std::string character = end == text.npos ? "" : NamedCharacter(text.substr(1, end - 1));
    decoded += character.empty() ? "&" : character;
    // An unknown name costs only its "&", and the rest is read on as text. What was decoded isn't
    // looked at again: "&amp;lt;" gives "&lt;".
    Skip(text, character.empty() ? 1 : end + 1);
  }
  return decoded;
}

// From the name on to behind the sign that ends the tag.
Node ReadTag(std::string_view& html) {
  Node element;
  const auto read_name = [&](std::string_view ends) {
    // The search starts at 1, so a name takes at least one sign. An attribute that begins with a
    // stray "=" would otherwise hold the loop in place.
    const size_t end = std::min(html.find_first_of(ends, 1), html.size());
    std::string name = Lower(html.substr(0, end));
    Skip(html, end);
    return name;
  };
  element.tag = read_name(" \t\r\n\f/>");
  while (true) {
    Skip(html, html.find_first_not_of(" \t\r\n\f/"));
    if (html.empty() || html[0] == '>') break;
    auto& [name, value] = element.attributes.emplace_back(read_name(" \t\r\n\f/>="), "");
    const size_t next = std::min(html.find_first_not_of(kBlanks), html.size());
    // Without a "=" the attribute keeps its empty value, and the next sign begins another one.
    if (!html.substr(next).starts_with('=')) continue;
    Skip(html, next + 1);
    Skip(html, html.find_first_not_of(kBlanks));
    const bool is_quoted = html.starts_with('"') || html.starts_with('\'');
    const size_t end = std::min(is_quoted ? html.find(html[0], 1) : html.find_first_of(" \t\r\n\f>"), html.size());
    // is_quoted counts as 0 or 1 to leave out the quotes: for "a b" in quotes end is 4, the value
    // is the 3 signs from 1 on, and 5 are skipped. A quote that isn't closed takes all the rest.
    value = Decoded(html.substr(is_quoted, end - is_quoted));
    Skip(html, end + is_quoted);
  }
  Skip(html, 1);
  return element;
}

bool IsLetter(char c) { return Lower(c) >= 'a' && Lower(c) <= 'z'; }

}  // namespace

// A missing attribute and an empty one look the same. Of several with one name the first counts.
// The view points into the node and lives no longer than its attributes.
std::string_view Node::Attribute(std::string_view name) const {
  const auto found = std::ranges::find(attributes, name, &std::pair<std::string, std::string>::first);
  return found == attributes.end() ? std::string_view() : Trimmed(found->second);
}

bool Node::IsOneOf(std::initializer_list<std::string_view> tags) const {
  return std::ranges::find(tags, tag) != tags.end();
}

Document::Document(std::string_view html) {
  // The root stays at the bottom of the stack: Close and CloseTo stop above it, so open_.back()
  // can be used without asking.
  open_ = {&nodes_.emplace_back()};
  open_[0]->tag = "body";
  if (constexpr std::string_view kMark = "\uFEFF"; html.starts_with(kMark)) Skip(html, kMark.size());
  while (!html.empty()) {
    // For a "<" at the very end the blank stands in, which makes it text.
    const char next = html.size() > 1 ? html[1] : ' ';
    if (html.starts_with("<!--")) {
      const size_t end = html.find("-->", 4);
      Skip(html, end == html.npos ? html.size() : end + 3);
    } else if (html[0] == '<' && (next == '!' || next == '?')) {
      Skip(html, std::min(html.find('>'), html.size() - 1) + 1);
    } else if (html[0] == '<' && next == '/') {
      Skip(html, 2);
      const std::string tag = html.empty() ? "" : ReadTag(html).tag;
      // The bounds keep an end tag inside its table or cell: a "</div>" in a cell doesn't end a
      // div around the table, and a "</tr>" ends no row of an outer table.
      if (tag == "table") Close({tag}, {});
      else if (tag == "tr" || tag == "td" || tag == "th" || tag == "thead" || tag == "tbody" || tag == "tfoot")
        Close({tag}, {"table"});
      else Close({tag}, {"table", "td", "th"});
    } else if (html[0] == '<' && IsLetter(next)) {
      Skip(html, 1);
      Node element = ReadTag(html);
      if (!element.IsOneOf({"style", "script", "title"})) {
        Open(std::move(element));
        continue;
      }
      size_t end = 0;  // of a text that is none to show
      // Tags within these are no tags, so only their own end tag stops the search. It is left for
      // the next round, where Close finds nothing open for it. Without one the rest of the
      // document is taken.
      while (end < html.size() &&
             !(html[end] == '<' && Lower(html.substr(end, element.tag.size() + 2)) == "</" + element.tag))
        ++end;
      if (element.tag == "style") css_ += html.substr(0, end);
      Skip(html, end);
    } else {
      // Starting at 1 takes in a "<" that begins no tag: "a < b" becomes the two texts "a " and "<
      // b".
      const size_t end = std::min(html.find('<', 1), html.size());
      // What stands between the rows and cells of a table belongs nowhere.
      if (!open_.back()->IsOneOf({"table", "thead", "tbody", "tfoot", "tr", "colgroup"}))
        Append("").text = Decoded(html.substr(0, end));
      Skip(html, end);
    }
  }
}

// Adds to the last open element but doesn't open the new one; that is up to the caller. Only
// elements are counted for place, from 1 on, so texts between list items don't shift their
// numbers.
Node& Document::Append(std::string_view tag) {
  Node& parent = *open_.back();
  Node& node = nodes_.emplace_back();
  node.tag = tag;
  node.parent = &parent;
  if (!tag.empty()) node.place = ++parent.elements;
  parent.children.push_back(&node);
  return node;
}

bool Document::IsInTable() const { return std::ranges::find(open_, "table", &Node::tag) != open_.end(); }

// Leaves the nearest of these open, and nothing within it.
void Document::CloseTo(Tags tags) {
  while (open_.size() > 1 && !open_.back()->IsOneOf(tags)) open_.pop_back();
}

// The nearest of these with all that is in it, unless it stands outside of a bound.
void Document::Close(Tags tags, Tags bounds) {
  // Goes from the innermost element outwards and stops before index 0, the root. When neither a
  // tag nor a bound is met, nothing changes, so a stray end tag does no harm.
  for (size_t i = open_.size(); --i > 0;) {
    if (open_[i]->IsOneOf(tags)) return open_.resize(i);
    if (open_[i]->IsOneOf(bounds)) return;
  }
}

// What is missing around a part of a table is understood, and what it can't stand in ends before it.
void Document::OpenInTable(std::string_view tag) {
  // From here on a table is open, so each CloseTo below ends at the nearest one at the latest. A
  // "td" alone in the body gets a table, a tbody and a tr around it; one that follows an open cell
  // ends that cell.
  if (!IsInTable()) open_.push_back(&Append("table"));
  const bool is_cell = tag == "td" || tag == "th";
  if (is_cell || tag == "tr") {
    if (is_cell) CloseTo({"table", "thead", "tbody", "tfoot", "tr"});
    else CloseTo({"table", "thead", "tbody", "tfoot"});
    if (open_.back()->tag == "table") open_.push_back(&Append("tbody"));
    if (is_cell && open_.back()->tag != "tr") open_.push_back(&Append("tr"));
  } else if (tag == "col") {
    CloseTo({"table", "colgroup"});
  } else {
    CloseTo({"table"});
  }
}

void Document::Open(Node element) {
  // A body tag makes no node. Its attributes go to the root, which was there before it.
  if (element.tag == "body") nodes_.front().attributes = std::move(element.attributes);
  if (element.IsOneOf({"html", "head", "body", "meta", "link"})) return;
  if (element.IsOneOf({"td", "th", "tr", "thead", "tbody", "tfoot", "caption", "colgroup", "col"}))
    OpenInTable(element.tag);
  // The closing from here on has to come before Append, which puts the node into whatever is open
  // last. A table straight between rows ends the table it stands in; one in a cell is nested.
  if (element.tag == "table" && open_.back()->IsOneOf({"table", "thead", "tbody", "tfoot", "tr"})) Close({"table"}, {});
  // A new item ends the one before, but not an item around a nested list, since the ul or ol
  // between them is a bound.
  if (element.tag == "li") Close({"li"}, {"ul", "ol", "table", "td", "th"});
  if (element.IsOneOf({"p", "div", "ul", "ol", "table", "h1", "h2", "h3", "h4", "h5", "h6", "hr", "pre"}))
    Close({"p"}, {"table", "td", "th", "li", "div"});
  Node& node = Append(element.tag);
  node.attributes = std::move(element.attributes);
  // Elements without content have no end tag and would swallow all that follows if they were
  // opened.
  if (open_.size() < kDeepest && !node.IsOneOf({"br", "hr", "img", "col", "wbr", "input"})) open_.push_back(&node);
}

}  // namespace kvn::pdf::html
