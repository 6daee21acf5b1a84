// Text of a graph as GraphViz reads it. Numbers are short: they are for people.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::graphviz {

// What stands in the names of the text is never taken for its syntax, and what no SVG may hold is left out.
std::string Quoted(std::string_view text);     // between quotation marks
std::string HtmlText(std::string_view text);   // in labels; control characters are shown
std::string PlainHtml(std::string_view text);  // the same with slashes and quotation marks as they are
// A name of a file in the folder of the graphs, and of a link to it.
std::string FileName(std::string_view name);

struct Node {
  uint32_t number;
  std::string_view suffix = {};
};

class DotText {
 public:
  DotText& operator<<(std::string_view text) { return text_.append(text), *this; }
  DotText& operator<<(const char* text) { return text_.append(text), *this; }
  DotText& operator<<(const DotText& text) { return text_.append(text.text_), *this; }
  DotText& operator<<(std::integral auto number) { return text_.append(std::to_string(number)), *this; }
  DotText& operator<<(bool flag) { return *this << (flag ? "true" : "false"); }
  DotText& operator<<(double number);
  DotText& operator<<(const kernel::Vec3& v) { return *this << "(" << v.x << ", " << v.y << ", " << v.z << ")"; }
  DotText& operator<<(Node node) { return *this << "Node_" << node.number << node.suffix; }

  bool empty() const { return text_.empty(); }
  const std::string& str() const { return text_; }

 private:
  std::string text_;
};

template <class... Parts>
DotText Text(const Parts&... parts) {
  DotText text;
  (text << ... << parts);
  return text;
}
// A row of a table with one cell.
template <class... Parts>
DotText Row(const Parts&... parts) {
  return Text(R"(<TR><TD ALIGN="LEFT">)", parts..., "</TD></TR>\n");
}
// The same around a table of its own.
inline DotText Nested(const DotText& table) { return Text(R"(<TR><TD CELLPADDING="0">)", table, "</TD></TR>\n"); }

std::string HexColor(kernel::Color color);
const char* ReadableOn(kernel::Color background);  // the colour of a text

}  // namespace kvn::graphviz
