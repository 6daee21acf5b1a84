#include "pdf/layout/bom_rows.h"

#include <map>
#include <set>

#include "pdf/layout/host_file.h"
#include "pdf/widgets/xml_look.h"

namespace kvn::pdf {
namespace {

using pugi::xml_node;

constexpr std::string_view kLevels = "#ZB7NBOMHierarchic";

bool IsHeader(const xml_node& row) { return FlagFromXml(row.attribute("is-header").value()); }

// Older descriptions have other names for these.
void RenameOldElements(const xml_node& table) {
  for (xml_node child : table.children())
    if (std::string_view(child.name()) == "rowstyles") child.set_name("styles");
    else if (std::string_view(child.name()) == "row") {
      for (xml_node cell : child.children()) cell.set_name("td");
      child.set_name("tr");
    }
}

// The style of all rows below the header; the default one when they differ.
std::string CommonStyle(const xml_node& table) {
  std::set<std::string> styles;
  for (const xml_node& row : table.children("tr"))
    if (!IsHeader(row)) styles.insert(row.attribute("style").value());
  return styles.size() == 1 ? *styles.begin() : "styledef";
}

std::vector<std::string> ColumnsOf(const xml_node& table) {
  std::vector<std::string> columns;
  for (const xml_node& column : table.child("coldefs").children())
    if (const std::string_view tag = column.name(); tag == "col" || tag == "column")
      columns.push_back(column.attribute("typename").value());
  return columns;
}

void SetCount(xml_node element, const char* attribute, size_t count) {
  if (pugi::xml_attribute found = element.attribute(attribute)) found = static_cast<unsigned>(count);
}

void AddNodes(xml_node row, const std::vector<std::string>& nodes) {
  if (nodes.empty()) return;
  xml_node list = row.append_child("components-uuids");
  list.append_attribute("component-uuids-nb") = static_cast<unsigned>(nodes.size());
  for (const std::string& node : nodes) list.append_child("component-uuid").append_attribute("id") = node.c_str();
}

std::string CellText(const std::string& column, const kernel::BomRow& row, const kernel::ComputedCells& computed,
                     const AttributeTable& nodes) {
  std::string_view name = column;
  if (name.starts_with(kLevels)) name.remove_prefix(kLevels.size());
  if (name == "#Computed #") return computed.number;
  if (name == "#Computed NAME") return computed.name;
  if (name == "#Computed QTY") return std::to_string(row.nodes.size());
  const auto node = row.nodes.empty() ? nodes.end() : nodes.find(row.nodes[0]);
  return node == nodes.end() ? std::string() : std::string(node->second.Value(column));
}

}  // namespace

void WriteRows(const std::vector<kernel::BomRow>& bill, const AttributeTable& nodes, xml_node table) {
  RenameOldElements(table);
  const std::string style = CommonStyle(table);
  const std::vector<std::string> columns = ColumnsOf(table);
  xml_node header;
  for (xml_node row = table.child("tr"), next; row; row = next) {
    next = row.next_sibling("tr");
    if (IsHeader(row)) header = row;
    else table.remove_child(row);
  }
  if (!header) {
    header = table.append_child("tr");
    header.append_attribute("is-header") = "true";
    for (const std::string& column : columns) header.append_child("td").text().set(column.c_str());
  }
  std::vector<std::string> alignments;
  for (const xml_node& cell : header.children("td")) alignments.push_back(cell.attribute("text-align").value());
  alignments.resize(std::max(alignments.size(), columns.size()));

  SetCount(table, "nb-rows", bill.size() + 1);
  const std::vector<kernel::ComputedCells> computed = ComputedCellsOf(bill);
  for (size_t i = 0; i < bill.size(); ++i) {
    xml_node row = table.append_child("tr");
    row.append_attribute("style") = style.c_str();
    for (size_t column = 0; column < columns.size(); ++column) {
      xml_node cell = row.append_child("td");
      if (!alignments[column].empty()) cell.append_attribute("text-align") = alignments[column].c_str();
      // Its spaces would not be read back from a text of spaces alone.
      cell.append_child(pugi::node_cdata).set_value(CellText(columns[column], bill[i], computed[i], nodes).c_str());
    }
    AddNodes(row, bill[i].nodes);
  }
}

// --- data files

namespace {

struct DataColumn {
  std::string attribute;
  bool is_visible;
};

struct DataFile {
  explicit DataFile(const std::string& path) : document(ReadHostFile(path)) {
    table = Needed(Needed(document, "ZB7NBoms"), "BOMTable");
    for (const xml_node& column : Needed(table, "coldefs").children("col")) {
      Require(static_cast<bool>(column.attribute("attributename")), KVNPDF_INVALID_DATA_FILE);
      if (FlagFromXml(column.attribute("is-key").value())) key = columns.size();
      columns.push_back({column.attribute("attributename").value(),
                         std::string_view(column.attribute("is-visible").value()) != "false"});
    }
    for (const xml_node& row : table.children("tr")) {
      if (std::string_view(row.attribute("is-header").value()) == "true") header = rows.size();
      std::vector<std::string>& texts = rows.emplace_back();
      for (const xml_node& cell : row.children("td")) texts.push_back(cell.text().get());
    }
  }

  pugi::xml_document document;
  xml_node table;
  std::vector<DataColumn> columns;
  std::optional<size_t> key;  // the column by which rows find their nodes
  std::vector<std::vector<std::string>> rows;
  size_t header = 0;
};

// The nodes that have the key of a row, by its text.
std::map<std::string_view, std::vector<std::string>> NodesByKey(const DataFile& data, const AttributeTable& nodes) {
  std::map<std::string_view, std::vector<std::string>> by_key;
  if (!data.key) return by_key;
  for (const auto& [id, node] : nodes)
    if (const std::string_view value = node.Value(data.columns[*data.key].attribute); !value.empty())
      by_key[value].push_back(id);
  return by_key;
}

// The description follows where the file has other columns.
void SetColumns(std::vector<DataColumn> columns, xml_node table) {
  std::erase_if(columns, [](const DataColumn& column) { return !column.is_visible; });
  if (ColumnsOf(table).size() == columns.size()) return;
  xml_node definitions = table.child("coldefs");
  definitions.remove_children();
  for (const DataColumn& column : columns) {
    xml_node added = definitions.append_child("column");
    added.append_attribute("typename") = column.attribute.c_str();
    added.append_attribute("width") = 1.0 / double(columns.size());
  }
}

void CopyAttributes(const xml_node& from, xml_node to) {
  for (const pugi::xml_attribute& attribute : from.attributes()) to.append_copy(attribute);
}

// With the looks of another one, which may be null.
xml_node AddRow(xml_node table, const xml_node& like, const std::vector<DataColumn>& columns,
                const std::vector<std::string>& texts) {
  xml_node row = table.append_child("tr"), like_cell = like.child("td");
  CopyAttributes(like, row);
  for (size_t column = 0; column < columns.size(); ++column) {
    if (!columns[column].is_visible) continue;
    xml_node cell = row.append_child("td");
    CopyAttributes(like_cell, cell);
    cell.append_child(pugi::node_cdata).set_value(column < texts.size() ? texts[column].c_str() : "");
    if (const xml_node next = like_cell.next_sibling("td")) like_cell = next;
  }
  return row;
}

}  // namespace

bool ReadRows(const std::string& path, const AttributeTable& nodes, xml_node table) {
  const DataFile data(path);
  const auto by_key = NodesByKey(data, nodes);
  RenameOldElements(table);
  // Rows keep their looks; new ones look like the last.
  std::vector<xml_node> old;
  for (const xml_node& row : table.children("tr")) old.push_back(row);
  bool is_complete = true;
  for (size_t i = 0; i < data.rows.size(); ++i) {
    const std::vector<std::string>& texts = data.rows[i];
    is_complete &= texts.size() >= data.columns.size();
    xml_node row = AddRow(table, old.empty() ? xml_node() : old[std::min(i, old.size() - 1)], data.columns, texts);
    row.remove_attribute("is-header");
    if (i == data.header) row.append_attribute("is-header") = "true";
    else if (data.key && *data.key < texts.size())
      if (const auto found = by_key.find(texts[*data.key]); found != by_key.end()) AddNodes(row, found->second);
  }
  for (const xml_node& row : old) table.remove_child(row);
  SetColumns(data.columns, table);
  SetCount(table, "nb-rows", data.rows.size());
  SetCount(table, "nb-cols", data.columns.size());
  return is_complete;
}

}  // namespace kvn::pdf
