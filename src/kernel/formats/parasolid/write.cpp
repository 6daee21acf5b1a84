// A model as a transmit file. Its parts are bodies, and assemblies of their instances.
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/formats/parasolid/write_attributes.h"
#include "kernel/formats/parasolid/write_body.h"
#include "kernel/formats/shared/product_tree.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/error.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/model/scene_size.h"

namespace kvn::kernel {
namespace {

using namespace parasolid;

using Piece = ProductTree::Piece;
using Product = ProductTree::Product;
using Use = ProductTree::Use;

class PartWriter {
 public:
  PartWriter(const ProductTree& tree, double metre) : tree_(tree), metre_(metre), attributes_(nodes_, tree.layers) {}

  void Write(ProgressScope& progress) {
    // The first node stands for all.
    const bool is_one = tree_.roots.size() == 1;
    uint32_t root = 0;
    if (!is_one) root = nodes_.Add(NodeType::PointerBlock, {}, tree_.roots.size());
    else if (IsAssembly(tree_.products[tree_.roots[0]])) root = nodes_.Add(NodeType::Assembly);
    for (size_t i = 0; i < tree_.products.size(); ++i) {
      const Product& product = tree_.products[i];
      parts_.push_back(IsAssembly(product)      ? AddAssembly(product, is_one && i == tree_.roots[0] ? root : 0)
                       : product.pieces.empty() ? 0
                                                : AddBodyOf(product.pieces[0], product.name));
      if (progress.Step()) throw WriteFailure{};
    }
    size_t count = 0;
    for (const size_t product : tree_.roots) {
      if (parts_[product] == 0) continue;
      if (!is_one) nodes_.Set(root, "entries", count, parts_[product]);
      ++count;
    }
    if (!is_one) nodes_.Set(root, {"n_entries", count});
  }

  size_t CountLost() const { return static_cast<size_t>(std::ranges::count(parts_, 0)); }
  std::vector<std::vector<uint32_t>>& faces() { return faces_; }

  std::string File(bool is_text, const WriteOptions& options) const {
    const std::string& name = options.application;
    return nodes_.File(is_text, name.empty() ? "KVNLIBS" : name + " " + options.application_version);
  }

 private:
  // A single body is a part by itself.
  static bool IsAssembly(const Product& product) { return !product.uses.empty() || product.pieces.size() > 1; }

  // 0 for a body that can't be written.
  uint32_t AddBodyOf(const Piece& piece, const std::string& name) {
    const uint32_t before = nodes_.Last();
    try {
      const WrittenBody body = AddBody(nodes_, piece.shape, metre_);
      attributes_.AddName(body.node, name.empty() ? piece.item->name() : name);
      attributes_.AddLook(body.node, piece.look);
      for (const ProductTree::Face& face : piece.faces)
        for (const uint32_t node : body.NodesOf(TopoDS::Face(face.shape))) attributes_.AddFaceLook(node, face.look);
      attributes_.Finish(body.node);
      nodes_.Set(body.node, {"highest_node_id", nodes_.Identify(before)});
      CountFaces(body, piece.shape);
      return body.node;
    } catch (const GeometryError& error) {
      nodes_.Forget(before);
      Report(Severity::Warning, "A body is left out: " + piece.item->name() + " (" + error.what() + ")");
      return 0;
    }
  }

  // Readers take the order of their identifiers.
  void CountFaces(const WrittenBody& body, const TopoDS_Shape& shape) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(shape, TopAbs_FACE, faces);
    std::vector<uint32_t> all, firsts;
    for (int i = 1; i <= faces.Extent(); ++i) {
      uint32_t first = UINT32_MAX;
      for (const uint32_t node : body.NodesOf(TopoDS::Face(faces(i)))) {
        all.push_back(static_cast<uint32_t>(nodes_.Get(node, "node_id")));
        first = std::min(first, all.back());
      }
      firsts.push_back(first);
    }
    std::ranges::sort(all);
    for (uint32_t& first : firsts)
      first = face_count_ + static_cast<uint32_t>(std::ranges::lower_bound(all, first) - all.begin());
    face_count_ += static_cast<uint32_t>(all.size());
    faces_.push_back(std::move(firsts));
  }

  uint32_t AddAssembly(const Product& product, uint32_t assembly) {
    std::vector<uint32_t> bodies;
    for (const Piece& piece : product.pieces)
      if (const uint32_t body = AddBodyOf(piece, piece.item->name())) bodies.push_back(body);
    const auto is_there = [&](const Use& use) { return parts_[use.product] != 0; };
    if (bodies.empty() && std::ranges::none_of(product.uses, is_there)) return 0;
    const uint32_t before = nodes_.Last();
    if (!assembly) assembly = nodes_.Add(NodeType::Assembly);
    for (const FieldName& field : {FieldName("state"), FieldName("type")}) nodes_.Set(assembly, {field, 1});
    nodes_.Set(assembly, {"res_size", kSizeOfSpace});
    nodes_.Set(assembly, {"res_linear", kLinearResolution});
    uint32_t last = 0;
    const auto add = [&](uint32_t part) {
      const uint32_t instance = AddInstance(part, assembly);
      if (last) nodes_.Set(last, {"next_in_part", instance}), nodes_.Set(instance, {"prev_in_part", last});
      else nodes_.Set(assembly, {"sub_instance", instance});
      return last = instance;
    };
    for (const uint32_t body : bodies) add(body);
    for (const Use& use : product.uses) {
      if (!is_there(use)) continue;
      const uint32_t instance = add(parts_[use.product]);
      if (!use.placement.IsIdentity()) nodes_.Set(instance, {"transform", AddTransform(use.placement, instance)});
      attributes_.AddName(instance, use.occurrence->name());
      attributes_.AddLook(instance, use.look);
    }
    attributes_.AddName(assembly, product.name);
    attributes_.Finish(assembly);
    nodes_.Set(assembly, {"highest_node_id", nodes_.Identify(before)});
    return assembly;
  }

  uint32_t AddInstance(uint32_t part, uint32_t assembly) {
    const uint32_t instance = nodes_.Add(NodeType::Instance, {{"type", 1}, {"part", part}, {"assembly", assembly}});
    const auto next = static_cast<uint32_t>(nodes_.Get(part, "ref_instance"));
    if (next) nodes_.Set(instance, {"next_of_part", next}), nodes_.Set(next, {"prev_of_part", instance});
    nodes_.Set(part, {"ref_instance", instance});
    return instance;
  }

  // The matrix of a file is for columns, ours for rows.
  uint32_t AddTransform(const Matrix4x4& placement, uint32_t instance) {
    enum Parts { kMoves = 1, kTurns = 2 };
    const std::array<double, 16>& m = placement.m;
    const gp_XYZ move = gp_XYZ(m[12], m[13], m[14]) * metre_;
    const uint32_t node =
        nodes_.Add(NodeType::Transform, {{"owner", instance}, {"translation_vector", move}, {"scale", 1}});
    int parts = move.SquareModulus() > 0 ? kMoves : 0;
    for (int row = 0; row < 3; ++row)
      for (int column = 0; column < 3; ++column) {
        const double value = m[4 * column + row];
        nodes_.Set(node, "rotation_matrix", 3 * row + column, value);
        if (value != (row == column)) parts |= kTurns;
      }
    nodes_.Set(node, {"flag", parts});
    return node;
  }

  const ProductTree& tree_;
  const double metre_;
  WrittenNodes nodes_;
  WrittenAttributes attributes_;
  std::vector<uint32_t> parts_;               // by product; 0 for one that shows nothing
  std::vector<std::vector<uint32_t>> faces_;  // of each body, by their places among all
  uint32_t face_count_ = 0;
};

std::string Written(const ProductTree& tree, double unit, const WriteOptions& options, bool is_text) {
  PartWriter writer(tree, unit / 1000);
  ProgressScope progress("Writing Parasolid", static_cast<int32_t>(tree.products.size()));
  writer.Write(progress);
  RequireShown(writer.CountLost() < tree.products.size());
  return writer.File(is_text, options);
}

ProductTree TreeOf(const ModelFile& model, const WriteOptions& options) {
  return ProductTree(model, options.meshes_as_bodies ? ProductTree::Meshes::AsFaces : ProductTree::Meshes::LeftOut);
}

bool IsText(const std::string& path) {
  const size_t dot = path.rfind('.');
  const std::string_view extension = dot == std::string::npos ? "" : std::string_view(path).substr(dot);
  return extension != ".x_b" && extension != ".X_B" && extension != ".xmt_bin";
}

}  // namespace

void WriteParasolid(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  if (!files.main().Write(Written(TreeOf(model, options), model.unit, options, IsText(files.path()))))
    throw WriteFailure{};
}

std::string ToParasolid(const ModelFile& model, const WriteOptions& options) {
  if (!NodeCountOf(model)) throw WriteFailure{};
  return Written(TreeOf(model, options), model.unit, options, true);
}

std::string ToParasolid(const RepresentationItem& item, double unit, const std::string& path) {
  return Written(ProductTree(item, {}), unit, {}, IsText(path));
}

std::optional<BodyStream> ToBodyStream(const ProductTree& bodies, double unit) {
  PartWriter writer(bodies, unit / 1000);
  ProgressScope progress("Writing Parasolid", static_cast<int32_t>(bodies.products.size()));
  writer.Write(progress);
  if (writer.CountLost() > 0) return {};
  return BodyStream{writer.File(false, {}), std::move(writer.faces())};
}

}  // namespace kvn::kernel
