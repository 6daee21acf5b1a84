#include "kernel/formats/ifc/looks.h"

#include "base/lower_case.h"
#include "base/report.h"

namespace kvn::kernel {
namespace {

constexpr int kDeepest = 8;  // real files take three steps from an item to its colour

// What the inner one doesn't say comes from around it.
void Complete(const Look& outer, Look& look) {
  if (!look.color) look.color = outer.color, look.alpha = outer.alpha;
  if (!look.curve_color) look.curve_color = outer.curve_color;
  if (look.layer == Graphics::kNone) look.layer = outer.layer;
  look.hidden |= outer.hidden;
}

}  // namespace

IfcLooks::IfcLooks(const IfcFile& file, const IfcRelations& relations) : file_(file), relations_(relations) {
  LayerNumbers numbers;
  for (const uint32_t id : relations.layers) {
    const IfcEntity layer = file.At(id);
    Look look;
    look.layer = numbers.NumberOf(layer[0].Text());
    look.hidden = layer[4].Is("F") || layer[5].Is("T");  // off or frozen
    for (const IfcValue& item : layer[2].List()) on_layers_[item.Reference()] = look;
  }
  layers_ = numbers.Release();
  if (relations.has_textures) Report(Severity::Warning, "Textures of IFC files are left out");
}

Look IfcLooks::OfItem(const std::vector<uint32_t>& users) const {
  Look look;
  for (uint32_t item : users) {
    for (int depth = 0; depth < 100 && item; ++depth) {
      for (const uint32_t styled : IfcRelations::In(relations_.styles, item))
        Complete(OfStyles(file_.At(styled)[1], 0), look);
      if (const auto layer = on_layers_.find(item); layer != on_layers_.end()) Complete(layer->second, look);
      // What was cut has the colour of what it was cut from.
      const std::string_view type = file_.TypeOf(item);
      item = type.starts_with("IFCBOOLEAN") ? file_.At(item)[1].Reference()
             : type == "IFCCSGSOLID"        ? file_.At(item)[0].Reference()
                                            : 0;
    }
  }
  return look;
}

std::optional<Color> IfcLooks::ColorOf(const IfcValue& reference) const {
  const IfcEntity color = file_.At(reference);
  const auto part = [&](size_t i) { return static_cast<float>(color[i].Number()); };
  if (color.type == "IFCCOLOURRGB") return Color{part(1), part(2), part(3)};
  return DraughtingColor(Lower(color[0].Text()));
}

Look IfcLooks::OfStyles(const IfcValue& styles, int depth) const {
  Look look;
  if (depth > kDeepest) return look;
  for (const IfcValue& reference : styles.List()) {
    const IfcEntity style = file_.At(reference);
    if (style.type == "IFCPRESENTATIONSTYLEASSIGNMENT") {
      Complete(OfStyles(style[0], depth + 1), look);
    } else if (style.type == "IFCSURFACESTYLE") {
      Complete(OfStyles(style[2], depth + 1), look);
    } else if (style.type == "IFCCURVESTYLE") {
      if (!look.curve_color) look.curve_color = ColorOf(style[3]);
    } else if (!look.color && (style.type == "IFCSURFACESTYLERENDERING" || style.type == "IFCSURFACESTYLESHADING")) {
      look.color = ColorOf(style[0]);
      look.alpha = static_cast<float>(1 - style[1].Number());
    }
  }
  return look;
}

Look IfcLooks::OfMaterial(uint32_t object) const {
  for (const uint32_t owner : {object, relations_.TypeOf(object)})
    for (const uint32_t material : IfcRelations::In(relations_.materials, owner))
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

std::vector<Look> IfcLooks::OfFaces(uint32_t item) const {
  std::vector<Look> looks;
  const IfcRelations::Ids& maps = IfcRelations::In(relations_.color_maps, item);
  if (maps.empty()) return looks;
  const IfcEntity map = file_.At(maps[0]);
  const std::vector<IfcValue> colors = file_.At(map[2])[0].List();
  for (const double index : map[3].Numbers()) {
    Look& look = looks.emplace_back();
    if (!(index >= 1 && index <= static_cast<double>(colors.size()))) continue;
    const std::vector<double> color = colors[static_cast<size_t>(index) - 1].Numbers();
    if (color.size() != 3) continue;
    look.color = Color{static_cast<float>(color[0]), static_cast<float>(color[1]), static_cast<float>(color[2])};
    look.alpha = static_cast<float>(map[1].Number(1));
  }
  return looks;
}

}  // namespace kvn::kernel
