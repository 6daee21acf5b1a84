/*
 * Gives colours and described materials a place in the scene and answers with their index. A
 * described material is resolved in steps: a document ties it to a domain, the domain names a file
 * of values, and one of those may name a picture, found through a document as well. Documents are
 * read on first need and the results are kept by file and id, so the same request gives the same
 * index again.
 */
#include "kernel/formats/3dxml/materials.h"

#include "kernel/formats/shared/xml.h"

namespace kvn::kernel {

// The size before the append is the index that a new material gets.
uint32_t Materials3dxml::Of(const Color& color, float alpha) {
  const auto [known, is_new] =
      colors_.try_emplace({color.red, color.green, color.blue, alpha}, static_cast<uint32_t>(scene_.materials.size()));
  if (is_new) {
    SceneMaterial& material = scene_.materials.emplace_back();
    material.diffuse = color, material.alpha = alpha;
  }
  return known->second;
}

uint32_t Materials3dxml::Of(const Target3dxml& target) {
  // kNoIndex goes in first, so a target that leads nowhere is looked up once and answers kNoIndex
  // from then on.
  const auto [known, is_new] = materials_.try_emplace(target.Key(), kNoIndex);
  if (!is_new) return known->second;
  ReadDocument(target.file);
  const auto domain = domain_of_.find(target.Key());
  const auto described = domain == domain_of_.end() ? domains_.end() : domains_.find(domain->second);
  if (described == domains_.end()) return kNoIndex;
  SceneMaterial material = ReadValues(described->second);
  known->second = static_cast<uint32_t>(scene_.materials.size());
  scene_.materials.push_back(std::move(material));
  return known->second;
}

// An instance of a description belongs to each material.
void Materials3dxml::ReadDocument(const std::string& file) {
  // Marked before reading, so a file that can't be had isn't asked for again.
  if (!documents_.insert(file).second) return;
  const std::optional<std::string> text = neighbours_(file);
  if (!text) return;
  // The key of the material around an instance. IsAggregatedBy has to come before IsInstanceOf for
  // the link to land under it.
  std::string father;
  for (XmlReader xml(*text); xml.Next();) {
    const auto key = [&] { return Target3dxmlOf(xml.Text("id"), file).Key(); };
    if (xml.IsStart("MaterialDomain"))
      domains_.emplace(key(), Domain{xml.Text("name"), Target3dxmlOf(xml.Text("associatedFile"), file)});
    else if (xml.IsStart("CATRepresentationImage"))
      pictures_.emplace(key(), Target3dxmlOf(xml.Text("associatedFile"), file).file);
    else if (xml.IsStart("MaterialDomainInstance")) father.clear();
    else if (xml.IsStart("IsAggregatedBy")) father = Target3dxmlOf(xml.Content(), file).Key();
    else if (xml.IsStart("IsInstanceOf")) domain_of_.emplace(father, Target3dxmlOf(xml.Content(), file).Key());
  }
}

// Without readable text the material keeps its default values and still gets an index from Of.
SceneMaterial Materials3dxml::ReadValues(const Domain& domain) {
  SceneMaterial material;
  const std::optional<std::string> text = neighbours_(domain.file.file);
  if (!text || !text->starts_with('<')) return material;
  const auto color_of = [](std::string_view value) -> std::optional<Color> {
    // "[0.8,0.2,0.1]" loses its first bracket here, and the last one ends the numbers: three
    // parts.
    const std::vector<double> parts = Numbers3dxml(value.substr(value.starts_with('[')));
    if (parts.size() != 3) return {};
    return Color{static_cast<float>(parts[0]), static_cast<float>(parts[1]), static_cast<float>(parts[2])};
  };
  for (XmlReader xml(*text); xml.Next();) {
    if (!xml.IsStart("Attr")) continue;
    const std::string_view name = xml.Raw("Name"), value = xml.Raw("Value");
    if (name == "DiffuseColor") material.diffuse = color_of(value);
    else if (name == "Transparency") material.alpha = 1 - static_cast<float>(xml.Number("Value").value_or(0));
    else if (name == "TextureImage" && !value.empty())
      material.picture = PictureAt(Target3dxmlOf(value, domain.file.file));
  }
  return material;
}

uint32_t Materials3dxml::PictureAt(const Target3dxml& picture) {
  // The picture can be found only after the document that lists it has been read.
  ReadDocument(picture.file);
  const auto file = pictures_.find(picture.Key());
  return file == pictures_.end() ? kNoIndex : scene_.PictureAt(file->second, neighbours_);
}

}  // namespace kvn::kernel
