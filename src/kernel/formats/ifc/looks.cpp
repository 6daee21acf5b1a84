#include "kernel/formats/ifc/looks.h"

namespace kvn::kernel {
namespace {

constexpr int kDeepest = 8;  // real files take three steps from an item to its colour

}  // namespace

Look IfcLooks::OfItem(uint32_t item) const {
  for (int depth = 0; depth < 100; ++depth) {
    for (const uint32_t styled : IfcRelations::In(relations_.styles, item))
      if (const Look look = OfStyles(file_.At(styled)[1], 0); look.color) return look;
    // What was cut has the colour of what it was cut from.
    if (!file_.TypeOf(item).starts_with("IFCBOOLEAN")) break;
    item = file_.At(item)[1].Reference();
  }
  return {};
}

Look IfcLooks::OfStyles(const IfcValue& styles, int depth) const {
  if (depth > kDeepest) return {};
  for (const IfcValue& reference : styles.List()) {
    const IfcEntity style = file_.At(reference);
    if (style.type == "IFCPRESENTATIONSTYLEASSIGNMENT") {
      if (const Look look = OfStyles(style[0], depth + 1); look.color) return look;
    } else if (style.type == "IFCSURFACESTYLE") {
      if (const Look look = OfStyles(style[2], depth + 1); look.color) return look;
    } else if (style.type == "IFCSURFACESTYLERENDERING" || style.type == "IFCSURFACESTYLESHADING") {
      const IfcEntity color = file_.At(style[0]);
      const auto part = [&](size_t i) { return static_cast<float>(color[i].Number()); };
      Look look;
      look.color = Color{part(1), part(2), part(3)};
      look.alpha = static_cast<float>(1 - style[1].Number());
      return look;
    }
  }
  return {};
}

Look IfcLooks::OfMaterial(uint32_t object) const {
  for (const uint32_t material : IfcRelations::In(relations_.materials, object))
    if (const Look look = OfMaterials(material, 0); look.color) return look;
  return {};
}

// A material by itself, or a list, layers or constituents of some: the first with a colour counts.
Look IfcLooks::OfMaterials(uint32_t id, int depth) const {
  if (depth > kDeepest) return {};
  for (const uint32_t representation : IfcRelations::In(relations_.material_styles, id))
    for (const IfcValue& styled : file_.At(representation)[3].List())
      if (const Look look = OfStyles(file_.At(styled)[1], 0); look.color) return look;
  const IfcEntity material = file_.At(id);
  if (!material.type.starts_with("IFCMATERIAL") || material.type == "IFCMATERIAL") return {};
  for (const IfcValue& argument : material.arguments) {
    std::vector<IfcValue> references = argument.List();
    references.push_back(argument);
    for (const IfcValue& reference : references)
      if (const uint32_t below = reference.Reference())
        if (const Look look = OfMaterials(below, depth + 1); look.color) return look;
  }
  return {};
}

}  // namespace kvn::kernel
