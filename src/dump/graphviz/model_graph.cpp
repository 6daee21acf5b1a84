/*
 * Turns a walk through a model into Graphviz text, one graph of the whole and, if asked for, one
 * for each root. A root is an occurrence that was not entered as a child, such as a prototype; its
 * text gathers in a Root while that is on top of the open stack. Entering an occurrence opens its
 * box and draws its part, leaving it hangs markups, children and views onto it and closes the box.
 * Links that may cross between roots wait in a text of their own. DrawModel runs the walk, then
 * Take joins the pieces.
 */
#include "dump/graphviz/model_graph.h"

#include <algorithm>
#include <deque>
#include <unordered_set>

#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/walk/model_walk.h"

namespace kvn::graphviz {
namespace {

using namespace kernel;

// Opens the brace that Take closes. Ranks run from left to right, so depth is counted in columns;
// compound lets a link with lhead end at the border of a box.
constexpr const char* kHeader =
    "digraph G\n{\nrankdir = LR;\ncompound = true;\n"
    "node[margin = 0, color = black, shape = record, fillcolor = invis, style = filled, fontname = \"Verdana\"];\n"
    "graph[splines = line];\n";
constexpr const char* kInvisible = "label = \"invis_cluster\"\nstyle = invis;\n";

// Keeps the first of equal pointers and drops null ones: a, null, b, a becomes a, b.
template <class T>
std::vector<const T*> Distinct(std::vector<const T*> list) {
  std::unordered_set<const T*> seen;
  std::erase_if(list, [&](const T* each) { return !each || !seen.insert(each).second; });
  return list;
}

std::vector<const Markup*> DistinctMarkupsOf(const std::vector<Ref<AnnotationEntity>>& annotations) {
  return Distinct(MarkupsOf(annotations));
}

// What the file of its graph is called, and links to that.
std::string GraphNameOf(const ProductOccurrence& occurrence, uint32_t number) {
  // The number keeps occurrences of the same name apart; an unnamed one with number 7 gets
  // ProductOccurrence_7. Take names the graphs by this and WritePrototype links to them, so both
  // have to use it.
  return FileName(occurrence.name().empty() ? "ProductOccurrence" : occurrence.name()) + "_" + std::to_string(number);
}

// A node whose label is a table. Its title is ready to stand in there.
DotText TableNode(Node node, const char* background, const std::string& title, const DotText& rows,
                  const char* title_look = "") {
  DotText text;
  text << node << "[shape=plaintext, label = <<TABLE BORDER=\"0\" CELLBORDER=\"1\" CELLSPACING=\"0\"";
  if (*background) text << " BGCOLOR=\"" << background << "\"";
  return text << ">\n<TR><TD" << title_look << ">" << title << "</TD></TR>\n" << rows << "</TABLE>>];\n";
}

// Seen in the picture is where the text of the link would be; who reads the graph as text learns what it means.
DotText HiddenLabel(const char* label) { return Text(", taillabel=\"", label, "\", fontcolor=\"invis\""); }

// The calls of the walk have to nest: children, prototype and external data of an occurrence come
// between its Enter and its Leave. Otherwise text would land in the wrong root or box.
class GraphWriter final : public Visitor {
 public:
  // The rows are bound to the members, not to the argument, so they see numbers that are given
  // later.
  GraphWriter(const ModelFile& model, const GraphOptions& options) : options_(options), rows_(options_, numbers_) {
    // Bodies are gathered before the walk, since a link may refer to the topology of an item that
    // is drawn later.
    for (const PartDefinition* part : model.Parts())
      for (const auto& item : part->items) FindBodies(*item);
  }

  using Visitor::Enter;
  using Visitor::Leave;
  bool Enter(ProductOccurrence& occurrence, const Where& where) override;
  void Leave(ProductOccurrence& occurrence, const Where& where) override;
  void Leave(RepresentationItem& item, const Where&) override;
  void Leave(ModelFile& model, const Where&) override;

  Graphs Take();

 private:
  // An occurrence with all that stands below it: a text for the graph of the model and one for its own.
  struct Root {
    const ProductOccurrence* occurrence;
    // Links to prototypes and external data go into alone directly, but for the whole graph into
    // links_. Without sub_graphs alone stays empty.
    DotText in_whole, alone;
    int depth;
    // Boxes now open below the root: those of children, and the ones around markups and children
    // where an occurrence also has views. Leave takes back what Enter added, and WriteChain reads
    // from it how deep the current occurrence stands.
    int open_clusters = 0;
  };
  struct Link {
    const Object* target;      // as the reference says it
    const Object* node;        // that stands for it
    const Object* occurrence;  // in which it stands, if the link says so
  };

  void FindBodies(const RepresentationItem& item);
  // Gives the entity a number if it has none yet, so even naming a node in a link changes
  // numbers_.
  Node NodeOf(const Object& entity, std::string_view suffix = {}) { return {numbers_.Of(entity), suffix}; }
  Root& Current() { return *open_.back(); }
  void Write(const DotText& text) {
    Current().in_whole << text;
    WriteAlone(text);
  }
  void WriteAlone(const DotText& text) {
    if (options_.sub_graphs) Current().alone << text;
  }

  int DepthOf(const ProductOccurrence& occurrence);
  // Is 0 with views switched off, so Enter, Leave and DepthOf agree on which boxes and columns
  // there are.
  size_t ViewsOf(const ProductOccurrence& occurrence) const { return options_.views ? occurrence.views.size() : 0; }
  void WriteReferences(const ProductOccurrence& occurrence, DotText& rows);
  void WritePrototype(const ProductOccurrence& occurrence, const ProductOccurrence& prototype);
  void WriteExternalData(const ProductOccurrence& occurrence, const ProductOccurrence& external_data);
  void WriteChain(const ProductOccurrence& occurrence, const ProductOccurrence& target);
  void WriteBranch(const Object& father, const Object& entity, const char* label, DotText& spine);

  void WritePart(const ProductOccurrence& occurrence, const PartDefinition& part);
  DotText PartNode(const PartDefinition& part);
  DotText PartCluster(const PartDefinition& part);
  DotText ItemCluster(const RepresentationItem& item, DotText& links);
  DotText MarkupNode(const Markup& markup);
  DotText ViewNode(const View& view, bool is_constrained);
  DotText ViewDetails(const View& view) const;
  DotText FilterText(const Filter& filter) const;

  Link Resolve(const MarkupLinkedItem& link) const;
  const Object* NodeFor(const Object* target) const;
  DotText PortRow(const char* title, size_t port, const Object* target) const;
  void WriteLinks(const Object& from, size_t port, const MarkupLinkedItem& link, const char* kind, bool is_constrained);

  const GraphOptions options_;
  Numbers numbers_;
  const EntityRows rows_;
  // From a body to the first item found with it, which stands for references to its topology.
  std::unordered_map<const BrepData*, const RepresentationItem*> bodies_;
  // A deque, because open_, root_of_ and drawn_parts_ keep pointers to its elements, and growth at
  // the end doesn't move them.
  std::deque<Root> roots_;
  // The roots being walked, the innermost last. A prototype met inside another root goes on top
  // and is taken off when it is left.
  std::vector<Root*> open_;
  std::unordered_map<const ProductOccurrence*, const Root*> root_of_;  // of each occurrence that was entered
  std::unordered_map<const PartDefinition*, const Root*> drawn_parts_;
  std::unordered_set<const ProductOccurrence*> chained_;
  std::unordered_map<const ProductOccurrence*, int> depths_;
  DotText links_;  // between the roots, and what else ends the graph of the model
};

void GraphWriter::FindBodies(const RepresentationItem& item) {
  if (const auto* brep = As<BrepModel>(&item); brep && brep->brep) bodies_.emplace(brep->brep.get(), brep);
  if (const auto* plane = As<PlaneItem>(&item); plane && plane->brep) bodies_.emplace(plane->brep.get(), plane);
  if (const auto* set = As<ItemSet>(&item))
    for (const auto& member : set->items()) FindBodies(*member);
}

// --- occurrences

bool GraphWriter::Enter(ProductOccurrence& occurrence, const Where& where) {
  // A prototype may be met from many occurrences, but is drawn once; a second box would repeat the
  // name of the first.
  if (root_of_.contains(&occurrence)) return false;
  const ProductOccurrence* const father = where.occurrence;
  // An occurrence without a father, or reached as his prototype or external data, starts a root. A
  // child is written into the root of its father.
  const bool is_child = father && &occurrence != father->prototype() && &occurrence != father->external_data();
  const Node node = NodeOf(occurrence);
  if (!is_child) open_.push_back(&roots_.emplace_back(Root{&occurrence, {}, {}, DepthOf(occurrence)}));
  root_of_.emplace(&occurrence, open_.back());

  DotText text;
  // Graphviz draws a subgraph as a box if its name starts with cluster. The brace stays open until
  // Leave.
  text << "subgraph cluster" << node.number << "\n{\n";
  if (is_child) {
    ++Current().open_clusters;
    text << kInvisible;
  } else {
    const ProductInformation* const information = occurrence.information();
    text << "label = \"" << Quoted(information ? information->file : "") << "\"\n";
  }

  DotText rows = rows_.Details(occurrence);
  if (options_.looks) WriteReferences(occurrence, rows);
  const std::string title = "<b>" + HtmlText(Quoted(rows_.PlainTitle(occurrence))) + "</b>";
  const bool is_internal = occurrence.flags & ProductInternal;
  text << TableNode(node, is_child ? "lightyellow2" : "lightblue", title, rows, is_internal ? " COLOR=\"red\"" : "");

  Write(text);

  const size_t views = ViewsOf(occurrence);
  const size_t others = DistinctMarkupsOf(occurrence.annotations).size() + occurrence.children().size();
  // The part takes the place behind the node. Without one an invisible node holds that place, but
  // only if markups, children or views hang on the occurrence.
  if (const PartDefinition* part = occurrence.part.get()) WritePart(occurrence, *part);
  else if (others + views != 0)
    Write(Text(node, " -> POcc_invis_", node.number, " [style = invis];\nPOcc_invis_", node.number,
               "[height = 2, style = invis];\n"));
  // Beside views, the markups and children get an invisible box of their own. It has to be open
  // before the walk comes to the children, and Leave closes it under the same condition.
  if (views && others) {
    ++Current().open_clusters;
    Write(Text("subgraph cluster", node.number, "_children\n{\n", kInvisible));
  }
  return true;
}

// A row for each entity that looks otherwise below the occurrence, and a link to it.
void GraphWriter::WriteReferences(const ProductOccurrence& occurrence, DotText& rows) {
  // The index is the port in the row and at the start of the link, so the two must stay in step. A
  // reference whose target has no node keeps its row but gets no link.
  for (size_t i = 0; i < occurrence.entity_references.size(); ++i) {
    const EntityReference& reference = *occurrence.entity_references[i];
    const Object* const target = reference.target();
    rows << "<TR><TD CELLPADDING=\"0\" PORT=\"port" << i << "\">Entity Ref " << i << " : "
         << rows_.TitleWithType(target) << "</TD></TR>\n";
    const Object* const shown = NodeFor(target);
    if (!shown) continue;
    links_ << NodeOf(occurrence) << ":port" << i << " -> " << NodeOf(*shown)
           << " [color = blue, splines = curved, constraint = false, taillabel=\"po_reference\"";
    const DotText looks = LooksTable(reference, target);
    if (looks.empty()) links_ << ", fontcolor=\"invis\"];\n";
    else links_ << ", headlabel = < " << looks << ">];\n";
  }
}

// By now the prototype, external data and children have been walked, so the current root is that
// of this occurrence again. The order matters: chains while the box is open, then markups and
// children, then views, which need the numbers of the markups.
void GraphWriter::Leave(ProductOccurrence& occurrence, const Where&) {
  const Node node = NodeOf(occurrence);
  if (occurrence.prototype()) WritePrototype(occurrence, *occurrence.prototype());
  if (occurrence.external_data()) WriteExternalData(occurrence, *occurrence.external_data());

  const std::vector<const Markup*> markups = DistinctMarkupsOf(occurrence.annotations);
  const bool has_views = ViewsOf(occurrence) != 0;
  const bool has_others = !markups.empty() || !occurrence.children().empty();
  const Node fake = NodeOf(occurrence, "_childrenfake"), children = NodeOf(occurrence, "_children");
  DotText text, spine;
  // With one markup, one child and one view, the first line runs from the point _childrenfake
  // through the points of markup and child. The line of the views runs from the node through the
  // view's point to the point _children, and an arrow joins that to _childrenfake.
  if (has_views && has_others) {
    text << fake << " [shape = point];\n";
    spine << fake;
    if (!occurrence.prototype() && !occurrence.external_data())
      text << "POcc_invis_" << node.number << "_children[style = invis]; \n"
           << fake << " -> POcc_invis_" << node.number << "_children [style = invis];\n";
  } else {
    spine << node;
  }
  Write(text);
  for (const Markup* markup : markups) {
    Write(MarkupNode(*markup));
    WriteBranch(occurrence, *markup, "markup", spine);
  }
  // The boxes of the children are already written; here they are just hung onto the line.
  for (const auto& child : occurrence.children()) WriteBranch(occurrence, *child, "child", spine);
  constexpr const char* kSpine = " [arrowhead = none, constraint = false];\n";
  if (has_others) {
    Write(spine << kSpine);
    if (has_views) {
      --Current().open_clusters;
      Write(Text("}\n"));
    }
  }
  if (has_views) {
    spine = Text(node);
    for (const auto& view : occurrence.views) {
      numbers_.Of(*view);
      Write(ViewNode(*view, false));
      WriteBranch(occurrence, *view, "view", spine);
    }
    if (has_others) {
      Write(Text(children, " [shape = point];\n", children, " -> ", fake, " [arrowhead = open];\n"));
      spine << " -> " << children;
    }
    Write(spine << kSpine);
  }
  Write(Text("}\n"));

  // A child goes back one box and leaves the root open for its father; the rest is for the root
  // itself.
  if (Current().occurrence != &occurrence) {
    --Current().open_clusters;
    return;
  }
  // Has to come before the pop, since WriteAlone writes to the current root.
  if (options_.looks && options_.sub_graphs && Tables().color_count() != 0)
    WriteAlone(
        Text("ColorTable_", node.number,
             "[shape=plaintext, label=<<TABLE BORDER=\"0\" CELLBORDER=\"1\" CELLSPACING=\"0\" BGCOLOR=\"white\">\n",
             ColorRows(3), "</TABLE>>];\n"));
  open_.pop_back();
}

// Hangs a node onto the line that runs from its father along all that stands below him.
void GraphWriter::WriteBranch(const Object& father, const Object& entity, const char* label, DotText& spine) {
  // The line passes through a point for each entity, and a short arrow leads from there to its
  // node. The direct link from the father is transparent and has no say in the layout.
  const Node node = NodeOf(entity), fake = NodeOf(entity, "_fake");
  spine << " -> " << fake;
  Write(Text(fake, " [shape = point];\n", fake, " -> ", node, " [arrowhead = open];\n"));
  links_ << NodeOf(father) << " -> " << node << " [constraint=false, color=\"transparent\"" << HiddenLabel(label)
         << "];\n";
}

// In the graph of its own the occurrence stands beside a short form of the prototype, which leads to the other graph.
void GraphWriter::WritePrototype(const ProductOccurrence& occurrence, const ProductOccurrence& prototype) {
  const Node node = NodeOf(prototype);
  // The bracket is left open, as the two graphs end it differently: only in the root's own graph
  // does the link shape the layout.
  const DotText link = Text(NodeOf(occurrence), " -> ", node, " [color = red, style = dashed");
  WriteAlone(Text(link, HiddenLabel("prototype"), "];\n"));
  links_ << link << ", constraint=false" << HiddenLabel("prototype") << "];\n";
  // The prototype must have been entered by now, as at() throws for an unknown one. It may stand
  // as a child in some root; then it gets no chain, its address is the graph of that root, and it
  // is gray80 instead of lightblue.
  const ProductOccurrence* const root = root_of_.at(&prototype)->occurrence;
  if (root == &prototype) WriteChain(occurrence, prototype);
  if (!options_.sub_graphs) return;

  DotText text;
  text << node << "[shape = Mrecord]\n"
       << node << "[URL = \"" << GraphNameOf(*root, NodeOf(*root).number) << ".svg\"];\n"
       << node << "[fillcolor = " << (root == &prototype ? "lightblue" : "gray80") << "];\n"
       << TableNode(node, "lightyellow2", HtmlText(Quoted(rows_.PlainTitle(prototype))), rows_.Identifiers(prototype));
  if (prototype.flags & ProductInternal) text << node << "[color = red];\n";
  if (const PartDefinition* part = prototype.part.get())
    text << PartNode(*part) << node << " -> " << NodeOf(*part) << " [shape=none" << HiddenLabel("part") << "];\n";
  WriteAlone(text);
}

void GraphWriter::WriteExternalData(const ProductOccurrence& occurrence, const ProductOccurrence& external_data) {
  const DotText link =
      Text(NodeOf(occurrence), " -> ", NodeOf(external_data), " [color = red, penwidth=2, arrowhead=empty");
  WriteAlone(Text(link, HiddenLabel("external"), "];\n"));
  links_ << link << ", constraint=false" << HiddenLabel("external") << "];\n";
  WriteChain(occurrence, external_data);
}

// Invisible nodes that push the target behind everything that stands below the current root.
void GraphWriter::WriteChain(const ProductOccurrence& occurrence, const ProductOccurrence& target) {
  // The first occurrence left that uses the target pushes it back; later ones add nothing.
  if (!chained_.insert(&target).second) return;
  DotText text, previous = Text(NodeOf(occurrence));
  // Fills the columns up to the end of the root. At depth 4, a child directly below the root, with
  // no views in either, has one open box, so 4 - 1 - 1 = 2 invisible nodes follow. At 0 or less
  // the occurrence is linked to the target directly.
  for (int i = 0; i < Current().depth - Current().open_clusters - 1; ++i) {
    const DotText next = Text(NodeOf(occurrence), "_invis", i);
    text << previous << " -> " << next << " [style = invis]; \n" << next << "[style = invis]; \n";
    previous = next;
  }
  Write(text);
  links_ << previous << " -> " << NodeOf(target) << " [style = invis]; \n";
}

// How many columns the occurrence takes with all below it.
int GraphWriter::DepthOf(const ProductOccurrence& occurrence) {
  // Works from the bottom up without recursion: an occurrence stays on the path until the depths
  // of its children are known, then gets its own.
  std::vector<const ProductOccurrence*> path{&occurrence};
  while (!path.empty()) {
    const ProductOccurrence& current = *path.back();
    const size_t length = path.size();
    int deepest = 0;
    for (const auto& child : current.children()) {
      if (const auto known = depths_.find(child.get()); known != depths_.end())
        deepest = std::max(deepest, known->second);
      else path.push_back(child.get());
    }
    if (path.size() > length) continue;  // those first
    path.pop_back();
    if (ViewsOf(current)) ++deepest;
    // With a part it is at least 3 columns. A leaf with nothing has 1, a leaf with a part 3, the
    // father of that leaf 4, or 5 if he has views.
    depths_[&current] = deepest < 2 && current.part ? 3 : deepest + 1;
  }
  return depths_.at(&occurrence);
}

// --- parts and their items

// The first occurrence has the part in its box. From the others a link leads there; it stands outside of all boxes,
// else it would pull the part into theirs.
void GraphWriter::WritePart(const ProductOccurrence& occurrence, const PartDefinition& part) {
  const auto [drawn, is_new] = drawn_parts_.try_emplace(&part, open_.back());
  const Node node = NodeOf(part);
  const DotText link =
      Text(NodeOf(occurrence), " -> ", node, " [shape=none,lhead=cluster", node.number, HiddenLabel("part"), "];\n");
  if (is_new) return Write(Text(PartCluster(part), link));
  links_ << link;
  // If the part's box is in this root, its own graph has it too and can link to it. Otherwise that
  // graph gets the short node of the part, and a link without lhead, as there is no box to end at.
  if (drawn->second == open_.back()) WriteAlone(link);
  else WriteAlone(Text(PartNode(part), NodeOf(occurrence), " -> ", node, " [shape=none", HiddenLabel("part"), "];\n"));
}

DotText GraphWriter::PartNode(const PartDefinition& part) {
  return TableNode(NodeOf(part), "", rows_.Title(part), Text(rows_.Identifiers(part), rows_.Looks(part)));
}

DotText GraphWriter::PartCluster(const PartDefinition& part) {
  // An edge written in a subgraph makes its ends members of it. So links wait until the inner
  // boxes are closed, else the part's node would be pulled into the boxes of its items.
  DotText text, links;
  const Node node = NodeOf(part);
  const bool has_views = options_.views && !part.views.empty();
  const auto open = [&](const char* cluster) {
    text << "subgraph cluster_" << cluster << "_" << node.number << "\n{\n";
  };
  const auto open_group = [&](const char* cluster, size_t count, const char* what) {
    open(cluster);
    text << "label = \"" << count << what << "\"\ncolor = invis;\nfillcolor = invis;\n";
  };

  text << "subgraph cluster" << node.number << "\n{\nlabel = \"\"\nstyle = filled;\nfillcolor = lightgrey;\n"
       << PartNode(part);
  // First a plain node in the part's box. ViewNode gives the same node its table at the end, when
  // the markups have their numbers.
  if (has_views)
    for (const auto& view : part.views)
      text << NodeOf(*view) << " [label=\"View " << NodeOf(*view).number << "\"];\n"
           << node << " -> " << NodeOf(*view) << " [constraint=false, color=\"transparent\"" << HiddenLabel("view")
           << "];\n";
  // Views or items open the outer box, annotations alone don't. The same flag closes it, so the
  // braces match.
  const bool has_items = has_views || !part.items.empty();
  if (has_items) open("Items");
  if (!part.annotations.empty()) {
    const std::vector<const Markup*> markups = DistinctMarkupsOf(part.annotations);
    open_group("Annots", markups.size(), " Annotations");
    for (const Markup* markup : markups) {
      text << MarkupNode(*markup);
      links << node << " -> " << NodeOf(*markup) << " [color=\"transparent\"" << HiddenLabel("markup") << "];\n";
    }
    text << "}\n";
  }
  if (!part.items.empty()) {
    open_group("RIs", part.items.size(), " Rep Items");
    for (const auto& item : part.items) {
      links << node << " -> " << NodeOf(*item) << " [color=\"transparent\"" << HiddenLabel("RI") << "];\n";
      text << ItemCluster(*item, links);
    }
    text << "}\n";
  }
  if (has_items) text << "}\n";
  text << links;
  if (has_views)
    for (const auto& view : part.views) text << ViewNode(*view, true);
  // Drawings are just counted: for two of them the node says 2 Drawing.
  if (!part.drawings.empty())
    text << node << "_Drawing[label=\"" << part.drawings.size() << " Drawing\",fillcolor=green3];\n";
  return text << "}\n";
}

// Only the names of the nodes; the items themselves follow behind the part.
DotText GraphWriter::ItemCluster(const RepresentationItem& item, DotText& links) {
  // Calls itself for the members of a set, so nested sets give nested boxes. The arrows from the
  // points and the line through them go to links, which PartCluster writes once these boxes are
  // closed.
  const Node node = NodeOf(item);
  const auto* const set = As<ItemSet>(&item);
  if (!set) return Text(node, ";\n");
  DotText text, spine = Text(node);
  text << "subgraph cluster" << node.number << "\n{\n" << kInvisible << node << ";\n";
  for (const auto& member : set->items()) {
    const Node inner = NodeOf(*member), fake = NodeOf(*member, "_fake");
    spine << " -> " << fake;
    text << fake << " [shape = point];\n";
    links << fake << " -> " << inner << " [arrowhead = open];\n";
    text << ItemCluster(*member, links);
    text << node << " -> " << inner << " [constraint=false, color=\"transparent\"" << HiddenLabel("RI") << "];\n";
  }
  links << spine << " [arrowhead = none, constraint = false];\n"
        << node << " -> RISet_invis_" << node.number << " [style = invis];\n";
  return text << "RISet_invis_" << node.number << "[style = invis];\n}\n";
}

// Gives a table to a node that PartCluster has only named. This stands outside the part's box, but
// the node remains a member of the box in which it was named.
void GraphWriter::Leave(RepresentationItem& item, const Where&) {
  const Node node = NodeOf(item);
  DotText rows = rows_.Identifiers(item);
  const CoordinateSystem* const system = item.coordinate_system();
  if (options_.details && system && system->transformation) rows << Nested(PlacementTable(*system->transformation));
  rows << rows_.Attributes(item) << rows_.Looks(item);
  Write(TableNode(node, "green3", rows_.TitleWithType(&item), rows));
}

// --- markups and views

GraphWriter::Link GraphWriter::Resolve(const MarkupLinkedItem& link) const {
  // A link without a target of its own means the occurrence. Then both are the same, and
  // WriteLinks draws one link instead of two.
  const Object* const occurrence = link.occurrence.get();
  const Object* const target = link.target() ? link.target() : occurrence;
  return {target, NodeFor(target), occurrence};
}

const Object* GraphWriter::NodeFor(const Object* target) const {
  // A piece of topology has no node; the item with its body stands for it. Null if FindBodies met
  // no such body, and the callers then leave out the link.
  const auto* const piece = As<ReferenceOnTopology>(target);
  if (!piece) return target;
  const auto body = bodies_.find(piece->brep.get());
  return body == bodies_.end() ? nullptr : body->second;
}

// The row for port 2 is named port2, so the link that starts there has to be given the same
// number.
DotText GraphWriter::PortRow(const char* title, size_t port, const Object* target) const {
  return Text("<TR ALIGN=\"LEFT\" ><TD CELLPADDING=\"0\" ALIGN=\"LEFT\" PORT=\"port", port, "\">", title, port, " : ",
              rows_.TitleWithType(target), "</TD></TR>\n");
}

void GraphWriter::WriteLinks(const Object& from, size_t port, const MarkupLinkedItem& item, const char* kind,
                             bool is_constrained) {
  const Link link = Resolve(item);
  if (!link.node) return;
  // Leaves the bracket open; what follows has to close it.
  const auto start = [&](const Object& to, const char* color, const char* end) {
    links_ << NodeOf(from) << ":port" << port << " -> " << NodeOf(to) << " [color = " << color
           << ", splines=true, splines=curved, taillabel=\"" << kind << end << "\"";
  };
  // An entity inside an occurrence gets a second link, to the occurrence. From a markup the two
  // are labelled markup_target and markup_reference.
  if (link.occurrence && link.node != link.occurrence) {
    start(*link.occurrence, "blueviolet", "_target");
    links_ << ", fontcolor=\"invis\", constraint=false];\n";
  }
  start(*link.node, "blue", "_reference");
  if (!is_constrained) links_ << ", constraint=false";

  const DotText looks = LooksTable(item, link.target);
  const CoordinateSystem* const system = item.coordinate_system.get();
  // An HTML-like label holds one table, so placement and looks together are put into an outer one.
  // With neither, the tail label is hidden.
  if (system && system->transformation) {
    const DotText placement = PlacementTable(*system->transformation);
    links_ << ", headlabel = < ";
    if (looks.empty()) links_ << placement;
    else
      links_ << "<TABLE BORDER=\"0\" CELLSPACING=\"0\" CELLPADDING=\"0\">\n<TR><TD>" << looks << "</TD></TR>\n<TR><TD>"
             << placement << "</TD></TR></TABLE>\n";
    links_ << ">];\n";
  } else if (looks.empty()) {
    links_ << ", fontcolor=\"invis\"];\n";
  } else {
    links_ << ", headlabel = < " << looks << ">];\n";
  }
}

// Adds to links_ besides returning the node, so each call for a markup writes its links again.
DotText GraphWriter::MarkupNode(const Markup& markup) {
  const Node node = NodeOf(markup);
  DotText rows;
  rows << rows_.Identifiers(markup) << rows_.Attributes(markup) << rows_.Looks(markup);
  if (options_.looks)
    for (size_t i = 0; i < markup.linked_items.size(); ++i) {
      const MarkupLinkedItem& link = *markup.linked_items[i];
      rows << PortRow("LinkedItem ", i, Resolve(link).target);
      WriteLinks(markup, i, link, "markup", false);
    }
  return TableNode(node, "darkorchid1", rows_.TitleWithType(&markup), rows);
}

DotText GraphWriter::ViewNode(const View& view, bool is_constrained) {
  const Node node = NodeOf(view);
  DotText rows;
  rows << rows_.Identifiers(view);
  if (options_.details) rows << ViewDetails(view);
  rows << rows_.Attributes(view);
  if (options_.looks) {
    // Annotations and linked items share one count of ports: if two annotations are shown they
    // take 0 and 1, and the first linked item takes 2.
    size_t port = 0;
    for (const Markup* markup : DistinctMarkupsOf(view.annotations)) {
      // Without a number the markup hasn't been drawn. NodeOf would number it here, and the link
      // would lead to a node without a table.
      if (!numbers_.Find(markup)) continue;
      rows << PortRow("Annotation ", port, markup);
      links_ << node << ":port" << port++ << " -> " << NodeOf(*markup) << " [color = invis"
             << HiddenLabel("view_reference") << ", constraint=false];\n";
    }
    for (const auto& link : view.linked_items) {
      rows << PortRow("LinkedItem ", port, Resolve(*link).target);
      WriteLinks(view, port++, *link, "view", is_constrained);
    }
  }
  return TableNode(node, "cyan", rows_.Title(view), rows);
}

DotText GraphWriter::ViewDetails(const View& view) const {
  DotText rows;
  if (view.is_default_view) rows << "<TR><TD>Default View</TD></TR>\n";
  if (view.is_annotation_view) rows << "<TR><TD>Annotation View</TD></TR>\n";
  const SceneDisplayParameters* const scene = view.scene_display_parameters.get();
  // A view may lack the scene or its camera; then the whole camera table is left out.
  if (const Camera* camera = scene ? scene->camera.get() : nullptr) {
    rows << "<TR><TD>\n<TABLE BORDER=\"0\" CELLSPACING=\"0\" CELLPADDING=\"0\">\n<TR><TD>Camera</TD><TD>"
            "<TABLE BORDER=\"0\" CELLSPACING=\"0\" CELLPADDING=\"0\" CELLBORDER=\"1\">\n";
    if (camera->is_orthographic) rows << "<TR><TD>Orthographic</TD></TR>\n";
    rows << Row("Location = ", camera->location) << Row("Look at = ", camera->look_at) << Row("Up = ", camera->up)
         << Row("XFOV = ", camera->x_fov) << Row("YFOV = ", camera->y_fov) << Row("Far = ", camera->z_far)
         << Row("Near = ", camera->z_near);
    if (camera->aspect_ratio != 1) rows << Row("Ratio = ", camera->aspect_ratio);
    rows << "</TABLE>\n</TD></TR></TABLE>\n</TD></TR>\n";
  }
  for (const auto& filter : view.display_filters) rows << "<TR><TD>Filter " << FilterText(*filter) << "</TD></TR>\n";
  return rows;
}

DotText GraphWriter::FilterText(const Filter& filter) const {
  const auto mode = [](bool is_inclusive) { return is_inclusive ? " <i>(Inclusive)</i>" : " <i>(Exclusive)</i>"; };
  DotText text, entities;
  text << "Filter ";
  if (filter.active) text << " <i>(Active) = </i>";
  // Empty targets are skipped; if no other is left, neither names nor their mode are written.
  for (const Target& target : filter.entities)
    if (target.get()) entities << (entities.empty() ? "" : ", ") << rows_.Title(*target.get());
  if (!entities.empty()) text << entities << mode(filter.includes_entities);
  if (filter.layers.empty()) return text;
  text << (entities.empty() ? "" : " ;") << " <i>Layers</i>: ";
  // Layers 1, 2, 3, 7 become 1-3, 7: next stops at index 3, since 7 isn't 3 + 1. The list isn't
  // sorted first, so a run has to be stored in rising order to be found.
  for (size_t i = 0, next; i < filter.layers.size(); i = next) {  // runs of layers
    for (next = i + 1; next < filter.layers.size() && filter.layers[next] == filter.layers[next - 1] + 1;) ++next;
    text << (i ? ", " : "") << filter.layers[i];
    if (next - i > 1) text << "-" << filter.layers[next - 1];
  }
  return text << mode(filter.includes_layers);
}

// --- the whole

void GraphWriter::Leave(ModelFile& model, const Where&) {
  if (!options_.looks) return;
  // The roots are closed by now and there is no current one to write to, so this goes to links_
  // and ends the whole graph. The roots' own graphs go without it.
  links_
      << "subgraph cluster_modelfile\n{\n"
      << GlobalTables()
      << "ModelFile[shape=plaintext, label=<<TABLE BORDER=\"0\" CELLBORDER=\"1\" CELLSPACING=\"0\" BGCOLOR=\"white\">\n"
         "<TR><TD><b>Model Data</b></TD></TR>\n"
      << ModellerRow(model.modellers.empty() ? 0 : model.modellers.front())
      << Row("Unit = ", model.unit, model.unit_from_cad ? " (From CAD)" : "") << "</TABLE>>];\n}\n";
}

Graphs GraphWriter::Take() {
  Graphs graphs;
  graphs.whole = kHeader;
  // The root entered last comes first, so a prototype's root stands before the one it was reached
  // from.
  for (auto root = roots_.rbegin(); root != roots_.rend(); ++root) {
    graphs.whole += root->in_whole.str();
    if (options_.sub_graphs)
      graphs.parts.push_back(
          {GraphNameOf(*root->occurrence, NodeOf(*root->occurrence).number), kHeader + root->alone.str() + "}\n"});
  }
  // Links stand behind the roots and outside their boxes, so they pull no node into a box. The
  // brace closes the one in kHeader.
  graphs.whole += links_.str() + "}\n";
  return graphs;
}

}  // namespace

// Take has to wait for the end of the walk, as the roots and links_ grow until then.
Graphs DrawModel(ModelFile& model, const GraphOptions& options) {
  GraphWriter writer(model, options);
  ModelWalk(writer, {.as_stored = true}).Visit(model);
  return writer.Take();
}

}  // namespace kvn::graphviz
