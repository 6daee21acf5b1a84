/*
 * Turns the nodes of a document into boxes, using the look that the style sheet gives each of
 * them, and lays them out on the page. Builder walks the tree: text and inline elements run into
 * the open paragraph of a flow, while blocks become flows of their own and tables become Table
 * boxes. Layout keeps these boxes with their fonts; Arrange has to come before Draw and Cells,
 * which use the places it sets. CellPlaces works apart from that, on rectangles alone, and finds
 * rows and columns in them.
 */
#include "pdf/page/html/layout.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"
#include "pdf/page/html/style_sheet.h"
#include "pdf/page/html/table.h"

namespace kvn::pdf::html {
namespace {

// A number that an attribute gives; 1 without one.
size_t CountOf(std::string_view text) {
  size_t count = 1;
  // Leaves count alone when no number is read, so "abc" and "-1" give 1. "3px" gives 3, and "0"
  // stays 0.
  std::from_chars(text.data(), text.data() + text.size(), count);
  return count;
}

std::string MarkerOf(TextLook::Marker marker, size_t number) {
  using Marker = TextLook::Marker;
  constexpr size_t kLetters = 26;
  switch (marker) {
    case Marker::None:
      return "";
    case Marker::Disc:
      return "\u2022";
    case Marker::Circle:
      return "\u25CB";
    case Marker::Square:
      return "\u25AA";
    case Marker::SmallLetter:
    case Marker::Letter:
      // There is one letter for each of 1 to 26: 3 gives "c.", while 0 and 27 fall through to
      // digits, as in "27.".
      if (number < 1 || number > kLetters) break;
      return {static_cast<char>((marker == Marker::Letter ? 'A' : 'a') + number - 1), '.'};
    case Marker::Number:
      break;
  }
  return std::to_string(number) + ".";
}

// Boxes for the elements of a text.
class Builder {
 public:
  Builder(const StyleSheet& sheet, Fonts& fonts) : sheet_(sheet), fonts_(fonts) {}

  // Adds the children of a node to the flow. The look around a text travels with each piece, while
  // the paragraph takes its own look from the piece that begins it. Inline elements come back here
  // with the same flow, so a bold word stays in the paragraph of its neighbours.
  void Fill(Flow& flow, const Node& parent, const TextLook& around) {
    for (const Node* const node : parent.children) {
      if (node->tag.empty()) flow.Text(around).Add(ValidText(node->text), around, fonts_.Find(around));
      else if (node->tag == "br") flow.Text(around).AddBreak(around, fonts_.Find(around));
      else if (node->tag == "wbr") flow.Text(around).Add("\u200B", around, fonts_.Find(around));
      else Add(flow, *node, sheet_.LookOf(*node, around));
    }
  }

 private:
  static std::string ValidText(const std::string& text) { return Utf8ToUtf16(text) ? text : ToUtf8(text); }

  void Add(Flow& flow, const Node& node, Look look) {
    // Leaves out the element with all that is in it.
    if (look.is_hidden) return;
    const double above = look.margin[Look::kTop], below = look.margin[Look::kBottom];
    if (node.tag == "table") {
      // An empty table isn't added, and so doesn't end the open paragraph.
      if (auto table = MakeTable(node, look); !table->is_empty()) flow.Add(std::move(table), above, below);
    } else if (node.tag == "img") {
      // No picture is drawn; its alternative text stands in the line instead.
      flow.Text(look).Add(ValidText(std::string(node.Attribute("alt"))), look, fonts_.Find(look));
    } else if (node.IsOneOf({"p",  "div", "h1", "h2", "h3",  "h4", "h5",         "h6",     "ul",      "ol",
                             "li", "dl",  "dt", "dd", "pre", "hr", "blockquote", "center", "section", "address"})) {
      // The marker of an item stands on the right then, so the indent that makes room for it has
      // to change sides.
      if (look.is_right_to_left && node.IsOneOf({"ul", "ol"}))
        std::swap(look.padding[Look::kLeft], look.padding[Look::kRight]);
      // A flow has no side margins of its own, so they are added to the padding: a margin of 10
      // and a padding of 5 move the content in by 15. The upper and lower margins go to Flow::Add,
      // where those of neighbours merge.
      for (const Look::Side side : {Look::kLeft, Look::kRight}) look.padding[side] += look.margin[side];
      flow.Add(MakeFlow(node, look), above, below);
    } else {
      Fill(flow, node, look);
    }
  }

  std::unique_ptr<Flow> MakeFlow(const Node& node, const Look& look) {
    auto flow = std::make_unique<Flow>(look);
    if (node.tag == "li") {
      // The place counts from 1, so with start="5" the third item gets 3 - 1 + 5 = 7. Without the
      // attribute CountOf gives 1 and the number is the place.
      const std::string marker = MarkerOf(look.marker, node.place - 1 + CountOf(node.parent->Attribute("start")));
      auto text = std::make_unique<Paragraph>(look);
      text->Add(marker, look, fonts_.Find(look));
      if (!marker.empty()) flow->SetMarker(std::move(text));
    }
    Fill(*flow, node, look);
    return flow;
  }

  std::unique_ptr<Table> MakeTable(const Node& node, Look look) {
    // The table's look is the ground for its sections, rows and cells. A vertical place or a
    // raised line from the text around the table must not reach them through it.
    look.place = TextLook::Place::Middle;
    look.rise = 0;
    auto table = std::make_unique<Table>(look);
    for (const Node* const child : node.children) {
      if (child->tag == "caption") table->SetCaption(MakeFlow(*child, sheet_.LookOf(*child, look)));
      if (child->tag == "col") AddColumns(*table, *child, look);
      if (child->tag != "colgroup") continue;
      // A colgroup without elements describes columns by its own width and span; otherwise the
      // columns in it do.
      if (child->elements == 0) AddColumns(*table, *child, look);
      for (const Node* const column : child->children) AddColumns(*table, *column, look);
    }
    // Heads stand first and feet last, wherever they are written.
    for (const std::string_view part : {"thead", "tbody", "tfoot"})
      for (const Node* const child : node.children) {
        if (child->tag != part) continue;
        const Look section = sheet_.LookOf(*child, look);
        if (section.is_hidden) continue;
        table->BeginSection();
        for (const Node* const row : child->children) AddRow(*table, *row, section);
        table->EndSection();
      }
    return table;
  }

  void AddColumns(Table& table, const Node& node, const TextLook& around) {
    table.AddColumns(sheet_.LookOf(node, around).width, CountOf(node.Attribute("span")));
  }

  void AddRow(Table& table, const Node& node, const Look& section) {
    const Look row = sheet_.LookOf(node, section);
    if (row.is_hidden) return;
    table.AddRow(row.height);
    for (const Node* const cell : node.children) {
      Look look = sheet_.LookOf(*cell, row);
      if (look.is_hidden) continue;
      // Rows and sections hand their background to the cells. The nearest one wins: the cell's
      // own, then the row's, then the section's.
      if (!look.background) look.background = row.background ? row.background : section.background;
      Flow content;  // what is around the text belongs to the cell
      Fill(content, *cell, look);
      table.AddCell(
          {look, std::move(content), CountOf(cell->Attribute("colspan")), CountOf(cell->Attribute("rowspan"))});
    }
  }

  const StyleSheet& sheet_;
  Fonts& fonts_;
};

}  // namespace

// Held by pointer, so the fonts and boxes keep their addresses when a Layout is moved. The fonts
// are declared first and so are destroyed after the boxes.
struct Layout::Data {
  explicit Data(const pdflib::Document& document) : fonts(document) {}
  Fonts fonts;
  Flow all;
};

Layout::Layout(const pdflib::Document& document, const Document& html, const StyleSheet& sheet) {
  const Look look = sheet.LookOf(html.root(), TextLook());
  data_ = std::make_unique<Data>(document);
  // The builder is needed only here; the boxes stay in the data. The root's look passes to its
  // content, but the outermost flow has no frame, so none is drawn for the body.
  Builder(sheet, data_->fonts).Fill(data_->all, html.root(), look);
}
// Defined here because Data must be complete where it is destroyed.
Layout::Layout(Layout&&) noexcept = default;
Layout::~Layout() = default;

double Layout::Arrange(double width) { return data_->all.Arrange(width); }

void Layout::Draw(pdflib::Content& content, double x, double y) const { data_->all.Draw(content, x, y); }

// The rectangles are relative to the upper left corner of the layout, so what lies below it has
// negative y.
std::vector<pdflib::Rectangle> Layout::Cells() const {
  std::vector<pdflib::Rectangle> cells;
  data_->all.AddCells(0, 0, cells);
  return cells;
}

// Numbers the distinct left edges from left to right and the distinct upper edges from top to
// bottom. Edges have to be equal to the last bit to count as one. With left edges at 0, 50 and 100
// there are three columns, and a cell from 0 to 100 belongs to the first alone, as only its left
// edge counts.
CellPlaces::CellPlaces(std::vector<pdflib::Rectangle> cells) {
  constexpr double kLeast = 2;  // what is smaller is no cell but a gap or a line
  std::erase_if(cells, [](const pdflib::Rectangle& cell) { return cell.width() <= kLeast || cell.height() <= kLeast; });
  std::map<double, int> columns;
  std::map<double, int, std::greater<>> rows;
  // All edges must be known before the first is numbered, so this only makes the entries. The
  // small ones are gone by now and take no numbers.
  for (const pdflib::Rectangle& cell : cells) columns[cell.left] = rows[cell.top] = 0;
  for (auto& [left, number] : columns) number = ++columns_;
  for (auto& [top, number] : rows) number = ++rows_;
  for (const pdflib::Rectangle& cell : cells) cells_.emplace(std::pair(rows[cell.top], columns[cell.left]), cell);
}

// A row of -1 means the whole column and a column of -1 the whole row; the result is the rectangle
// around all cells that fit, or nothing without any. Two cells from 0 to 50 and from 50 to 120
// give 0 to 120.
std::optional<pdflib::Rectangle> CellPlaces::Find(int row, int column) const {
  std::optional<pdflib::Rectangle> all;
  for (auto cell = row == -1 ? cells_.begin() : cells_.lower_bound({row, column}); cell != cells_.end(); ++cell) {
    const auto& [place, r] = *cell;
    // The cells are sorted by row, then column, so those wanted stand together from lower_bound on
    // and the first other one ends the search. The cells of one column are scattered, so there all
    // have to be looked at.
    if (row != -1 && (place.first != row || (column != -1 && place.second != column))) break;
    if (row == -1 && place.second != column) continue;
    all = all ? pdflib::Rectangle{std::min(all->left, r.left), std::min(all->bottom, r.bottom),
                                  std::max(all->right, r.right), std::max(all->top, r.top)}
              : r;
  }
  return all;
}

}  // namespace kvn::pdf::html
