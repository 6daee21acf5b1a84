// A model as a transmit file. Its parts are bodies, and assemblies of their instances.
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/parasolid/write_attributes.h"
#include "kernel/formats/parasolid/write_body.h"
#include "kernel/formats/shared/product_tree.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/scene_size.h"
#include "kernel/topology/placed_shape.h"

namespace kvn::kernel {
namespace {

using namespace parasolid;

using Piece = ProductTree::Piece;
using Product = ProductTree::Product;
using Use = ProductTree::Use;

// Write goes through the products once and adds a body or an assembly for each; File or Stream
// then gives the bytes. Bodies far from the origin are moved there, and an instance in an assembly
// puts them back.
class PartWriter {
 public:
  // With or without names and attributes.
  PartWriter(const ProductTree& tree, double metre, bool has_notes)
      : tree_(tree), metre_(metre), has_notes_(has_notes), attributes_(nodes_, tree.layers) {
    if (!has_notes) return;
    // Far pieces are known by their addresses in the tree, so the tree has to stay unchanged while
    // this object is in use. Without notes none are collected, and bodies stay where they were
    // modelled.
    for (const Product& product : tree.products)
      for (const Piece& piece : product.pieces)
        if (const std::optional<Vec3> place = FarPlaceOf(piece.shape, metre)) far_pieces_[&piece] = *place;
  }

  void Write(ProgressScope& progress) {
    // Null for several roots or none, which then need a block.
    const Product* const only = tree_.roots.size() == 1 ? &tree_.products[tree_.roots[0]] : nullptr;
    const bool is_assembly = only && (!only->uses.empty() || IsFar(*only));
    // The first node stands for all: a body, an assembly, or a block of these.
    const bool has_block = !only || (!is_assembly && only->pieces.size() > 1);
    // Block or root assembly come before everything else, because readers start from the first
    // node. A block has room for every piece or root; those that get lost only lower n_entries, so
    // 3 roots with one lost give 3 entries and a count of 2.
    const uint32_t block =
        has_block ? nodes_.Add(NodeType::PointerBlock, {}, only ? only->pieces.size() : tree_.roots.size()) : 0;
    const uint32_t root = is_assembly ? nodes_.Add(NodeType::Assembly) : 0;
    std::vector<uint32_t> tops;
    // parts_ grows by one with each product, and AddAssembly looks up used products in it. So the
    // tree has to list a product after those it uses.
    for (const Product& product : tree_.products) {
      if (has_block && &product == only) tops = AddBodies(product, BodyOf::PartOfFile);
      // With a block for a single product, the value only tells whether something was written: it
      // is 1 or 0, no number of a node.
      parts_.push_back(&product == only ? has_block ? !tops.empty() : AddPart(product, root) : AddPart(product, 0));
      if (progress.Step()) throw WriteFailure{};
    }
    if (!only)
      for (const size_t product : tree_.roots)
        if (parts_[product] != 0) tops.push_back(parts_[product]);
    if (!has_block) return;
    for (size_t i = 0; i < tops.size(); ++i) nodes_.Set(block, "entries", i, tops[i]);
    nodes_.Set(block, {"n_entries", tops.size()});
  }

  size_t CountLost() const { return static_cast<size_t>(std::ranges::count(parts_, 0)); }

  // Only for a writer that is done with, since it moves the positions out. They were gathered
  // during Write, which has to run before.
  BodyStream Stream() && {
    stream_.bytes = File(false, {});
    return std::move(stream_);
  }
  std::string File(bool is_text, const WriteOptions& options) const {
    const std::string& name = options.application;
    return nodes_.File(is_text, name.empty() ? "KVNLIBS" : name + " " + options.application_version);
  }

 private:
  // What a body is to the others of its part.
  enum class BodyOf { Alone, PartOfFile, Assembly };

  // 0 for a part that shows nothing.
  uint32_t AddPart(const Product& product, uint32_t assembly) {
    // A single far body needs an assembly too, since its place can be stated only by an instance.
    if (!product.uses.empty() || product.pieces.size() > 1 || IsFar(product)) return AddAssembly(product, assembly);
    return product.pieces.empty() ? 0 : AddBodyOf(product, product.pieces[0], BodyOf::Alone);
  }

  bool IsFar(const Product& product) const {
    return std::ranges::any_of(product.pieces, [&](const Piece& piece) { return far_pieces_.contains(&piece); });
  }

  std::vector<uint32_t> AddBodies(const Product& product, BodyOf role) {
    std::vector<uint32_t> bodies;
    for (const Piece& piece : product.pieces) {
      const uint32_t body = AddBodyOf(product, piece, role);
      if (body) bodies.push_back(body);
      // AddAssembly gets just the numbers of the bodies, so the place is kept by them here.
      if (const auto far = far_pieces_.find(&piece); body && far != far_pieces_.end()) far_bodies_[body] = far->second;
    }
    return bodies;
  }

  // 0 for a body that can't be written.
  uint32_t AddBodyOf(const Product& product, const Piece& piece, BodyOf role) {
    // Marks where the nodes of this body begin: Forget goes back to it when the geometry fails,
    // and Identify starts from it.
    const uint32_t before = nodes_.Last();
    try {
      const auto far = far_pieces_.find(&piece);
      TopLoc_Location to_origin;  // one for all: faces are known by theirs
      if (far != far_pieces_.end()) to_origin = TrsfOf(Matrix4x4(Placement{far->second * -1}));
      // A body placed at 5000 is moved by -5000 here, and its instance moves it by 5000 again. Its
      // faces below get the same location, as NodesOf wouldn't find them otherwise.
      const TopoDS_Shape shape = piece.shape.Moved(to_origin);
      const WrittenBody body = AddBody(nodes_, shape, metre_);
      if (has_notes_) Describe(body.node, product, *piece.item, role);
      attributes_.AddLook(body.node, piece.look);
      for (const ProductTree::Face& face : piece.faces)
        for (const uint32_t node : body.NodesOf(TopoDS::Face(face.shape.Moved(to_origin))))
          attributes_.AddFaceLook(node, face.look);
      attributes_.Finish(body.node);
      // Comes after all attributes are finished, and before CountPieces, which reads the
      // identifiers.
      nodes_.Set(body.node, {"highest_node_id", nodes_.Identify(before)});
      CountPieces(body, shape);
      return body.node;
    } catch (const GeometryError& error) {
      nodes_.Forget(before);
      Report(Severity::Warning, "A body is left out: " + piece.item->name() + " (" + error.what() + ")");
      return 0;
    }
  }

  // Other systems show the name of a part, which a single body has. What the part says holds for each of its bodies.
  void Describe(uint32_t body, const Product& product, const RepresentationItem& item, BodyOf role) {
    // A lone body "Solid1" of a product "Bracket" gets the name "Bracket" and keeps "Solid1" as
    // its body name. As one of several in a file, it is named "Solid1" and has "Bracket" as its
    // part name.
    const bool has_part_name = role == BodyOf::Alone && !product.name.empty();
    attributes_.AddAttributes(body, item.attributes());
    // In an assembly, the assembly node itself gets what the product says.
    if (role != BodyOf::Assembly) attributes_.AddAttributes(body, product.attributes);
    if (const double density = DensityOf(item, product.part); density >= 0) attributes_.AddDensity(body, density);
    if (has_part_name && !item.name().empty() && item.name() != product.name)
      attributes_.AddBodyName(body, item.name());
    if (role == BodyOf::PartOfFile) attributes_.AddPartName(body, product.name);
    attributes_.AddName(body, has_part_name ? product.name : item.name());
  }

  // The item's own material goes before that of its part. A missing part, graphics or material
  // just leads on to the next, and -1 means that neither has a density.
  static double DensityOf(const RepresentationItem& item, const PartDefinition* part) {
    for (const GraphicEntity* const entity :
         {static_cast<const GraphicEntity*>(&item), static_cast<const GraphicEntity*>(part)})
      if (const Graphics* const graphics = entity ? entity->graphics() : nullptr)
        if (const PhysicalMaterial* const material = Tables().physical_materials.At(graphics->physical_material))
          return material->values.density;
    return -1;
  }

  // Adds one list of faces and one of edges for each body, in the order in which the bodies are
  // written. Within a list, the order is that of MapShapes.
  void CountPieces(const WrittenBody& body, const TopoDS_Shape& shape) {
    TopTools_IndexedMapOfShape faces, edges;
    TopExp::MapShapes(shape, TopAbs_FACE, faces), TopExp::MapShapes(shape, TopAbs_EDGE, edges);
    std::vector<std::vector<uint32_t>> nodes_of_faces, nodes_of_edges;
    for (int i = 1; i <= faces.Extent(); ++i) nodes_of_faces.push_back(body.NodesOf(TopoDS::Face(faces(i))));
    for (int i = 1; i <= edges.Extent(); ++i) {
      const int* const node = body.edges.Seek(edges(i));
      // Makes a list of one node, or of none for an edge that wasn't written, for which PlacesOf
      // then gives kNoIndex.
      nodes_of_edges.emplace_back(node != nullptr, node ? static_cast<uint32_t>(*node) : 0);
    }
    stream_.faces.push_back(PlacesOf(nodes_of_faces, stream_.face_count));
    stream_.edges.push_back(PlacesOf(nodes_of_edges, stream_.edge_count));
  }

  // Readers count pieces of one kind through all bodies, by the order of their identifiers in each.
  std::vector<uint32_t> PlacesOf(const std::vector<std::vector<uint32_t>>& nodes_of_pieces, uint32_t& count) const {
    std::vector<uint32_t> all, places;
    for (const std::vector<uint32_t>& nodes : nodes_of_pieces) {
      places.push_back(kNoIndex);
      for (const uint32_t node : nodes) {
        all.push_back(static_cast<uint32_t>(nodes_.Get(node, "node_id")));
        places.back() = std::min(places.back(), all.back());
      }
    }
    std::ranges::sort(all);
    // An identifier that several pieces share must be counted once, or all places behind it would
    // be too high.
    all.erase(std::unique(all.begin(), all.end()), all.end());
    for (uint32_t& place : places)
      if (place != kNoIndex) place = count + static_cast<uint32_t>(std::ranges::lower_bound(all, place) - all.begin());
    count += static_cast<uint32_t>(all.size());
    return places;
  }

  uint32_t AddAssembly(const Product& product, uint32_t assembly) {
    const std::vector<uint32_t> bodies = AddBodies(product, BodyOf::Assembly);
    const auto is_there = [&](const Use& use) { return parts_[use.product] != 0; };
    // Decided before a node is added, so that an empty product leaves nothing behind and its users
    // skip it.
    if (bodies.empty() && std::ranges::none_of(product.uses, is_there)) return 0;
    // Taken after the bodies, which have identifiers of their own.
    const uint32_t before = nodes_.Last();
    if (!assembly) assembly = nodes_.Add(NodeType::Assembly);
    for (const FieldName& field : {FieldName("state"), FieldName("type")}) nodes_.Set(assembly, {field, 1});
    nodes_.Set(assembly, {"res_size", kSizeOfSpace});
    nodes_.Set(assembly, {"res_linear", kLinearResolution});
    uint32_t last = 0;
    // Links the instances both ways in the order they are added. The assembly itself points at the
    // first only.
    const auto add = [&](uint32_t part) {
      const uint32_t instance = AddInstance(part, assembly);
      if (last) nodes_.Set(last, {"next_in_part", instance}), nodes_.Set(instance, {"prev_in_part", last});
      else nodes_.Set(assembly, {"sub_instance", instance});
      return last = instance;
    };
    for (const uint32_t body : bodies) {
      const uint32_t instance = add(body);
      if (const auto far = far_bodies_.find(body); far != far_bodies_.end())
        nodes_.Set(instance, {"transform", AddTransform(Matrix4x4(Placement{far->second}), instance)});
    }
    for (const Use& use : product.uses) {
      if (!is_there(use)) continue;
      const uint32_t instance = add(parts_[use.product]);
      if (!use.placement.IsIdentity()) nodes_.Set(instance, {"transform", AddTransform(use.placement, instance)});
      attributes_.AddAttributes(instance, use.occurrence->attributes());
      attributes_.AddName(instance, use.occurrence->name());
      attributes_.AddLook(instance, use.look);
    }
    attributes_.AddAttributes(assembly, product.attributes);
    // Without uses, this is a part of several bodies or a far one, and so has a part name.
    if (product.uses.empty()) attributes_.AddPartName(assembly, product.name);
    attributes_.AddName(assembly, product.name);
    attributes_.Finish(assembly);
    nodes_.Set(assembly, {"highest_node_id", nodes_.Identify(before)});
    return assembly;
  }

  uint32_t AddInstance(uint32_t part, uint32_t assembly) {
    const uint32_t instance = nodes_.Add(NodeType::Instance, {{"type", 1}, {"part", part}, {"assembly", assembly}});
    // Puts the new instance in front of the others of that part. After A and then B, ref_instance
    // is B, B's next is A, and A's previous is B.
    const auto next = static_cast<uint32_t>(nodes_.Get(part, "ref_instance"));
    if (next) nodes_.Set(instance, {"next_of_part", next}), nodes_.Set(next, {"prev_of_part", instance});
    nodes_.Set(part, {"ref_instance", instance});
    return instance;
  }

  // The matrix of a file is for columns, ours for rows.
  uint32_t AddTransform(const Matrix4x4& placement, uint32_t instance) {
    enum Parts { kMoves = 1, kTurns = 2 };
    const std::array<double, 16>& m = placement.m;
    // Far places are in units of the model as well, so both kinds of callers rely on this scaling.
    // With a unit of 1, metre_ is 0.001 and a move of 250 becomes 0.25.
    const gp_XYZ move = gp_XYZ(m[12], m[13], m[14]) * metre_;
    const uint32_t node =
        nodes_.Add(NodeType::Transform, {{"owner", instance}, {"translation_vector", move}, {"scale", 1}});
    int parts = move.SquareModulus() > 0 ? kMoves : 0;
    for (int row = 0; row < 3; ++row)
      for (int column = 0; column < 3; ++column) {
        // Swaps rows and columns. For a quarter turn about z, m[1] is 1 and m[4] is -1; they end
        // up at positions 3 and 1.
        const double value = m[4 * column + row];
        nodes_.Set(node, "rotation_matrix", 3 * row + column, value);
        // Compared exactly with the identity. The flag is 1 for a move, 2 for a turn and 3 for
        // both.
        if (value != (row == column)) parts |= kTurns;
      }
    nodes_.Set(node, {"flag", parts});
    return node;
  }

  const ProductTree& tree_;
  const double metre_;
  const bool has_notes_;
  std::unordered_map<const Piece*, Vec3> far_pieces_;  // which assemblies place there: the format wants bodies near 0
  std::unordered_map<uint32_t, Vec3> far_bodies_;      // that were made of them
  // Has to be declared before attributes_, which the constructor builds on it.
  WrittenNodes nodes_;
  WrittenAttributes attributes_;
  std::vector<uint32_t> parts_;  // by product; 0 for one that shows nothing
  BodyStream stream_;            // without bytes
};

std::string Written(const ProductTree& tree, double unit, const WriteOptions& options, bool is_text) {
  PartWriter writer(tree, unit / 1000, true);
  ProgressScope progress("Writing Parasolid", static_cast<int32_t>(tree.products.size()));
  writer.Write(progress);
  // Lost parts are accepted as long as one product shows something. An empty tree doesn't meet
  // this either, as 0 < 0 is false.
  RequireShown(writer.CountLost() < tree.products.size());
  return writer.File(is_text, options);
}

ProductTree TreeOf(const ModelFile& model, const WriteOptions& options) {
  return ProductTree(model, options.meshes_as_bodies ? ProductTree::Meshes::AsFaces : ProductTree::Meshes::LeftOut);
}

bool IsText(const std::string& path) {
  const size_t dot = path.rfind('.');
  const std::string_view extension = dot == std::string::npos ? "" : std::string_view(path).substr(dot);
  // Text is the default, also for a path without a dot. The comparison is exact: ".X_B" is binary,
  // ".XMT_BIN" is text.
  return extension != ".x_b" && extension != ".X_B" && extension != ".xmt_bin";
}

}  // namespace

void WriteParasolid(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  if (!files.main().Write(Written(TreeOf(model, options), model.unit, options, IsText(files.path()))))
    throw WriteFailure{};
}

std::string ToParasolid(const ModelFile& model, const WriteOptions& options) {
  // Stops before a tree is built for a model that has no nodes.
  if (!NodeCountOf(model)) throw WriteFailure{};
  return Written(TreeOf(model, options), model.unit, options, true);
}

// The path only decides between text and binary by its extension; nothing is written to it.
std::string ToParasolid(const RepresentationItem& item, double unit, const std::string& path) {
  return Written(ProductTree(item, {}), unit, {}, IsText(path));
}

std::optional<BodyStream> ToBodyStream(const ProductTree& bodies, double unit) {
  PartWriter writer(bodies, unit / 1000, false);
  ProgressScope progress("Writing Parasolid", static_cast<int32_t>(bodies.products.size()));
  writer.Write(progress);
  // A single lost body makes the whole stream useless to callers, who match bodies with products
  // by their order.
  if (writer.CountLost() > 0) return {};
  return std::move(writer).Stream();
}

}  // namespace kvn::kernel
