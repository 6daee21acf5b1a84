#include "dump/xml/entity_elements.h"

#include <algorithm>
#include <charconv>

#include "dump/xml/physical_constants.h"
#include "kernel/formats/described/names.h"
#include "kernel/graphics/tables.h"

namespace kvn::xml {
namespace {

using namespace kernel::xml;
using kernel::Color;

void WriteTitle(const kernel::Title& title, XmlWriter& xml) {
  if (const auto* number = std::get_if<uint32_t>(&title)) xml.Attribute("Title", *number);
  else xml.AttributeUnlessEmpty("Title", std::get<std::string>(title));
}

struct ValueWriter {
  XmlWriter& xml;
  void operator()(std::monostate) const {}
  void operator()(int32_t value) const { xml.Attribute("Type", "Int").Attribute("Value", value); }
  void operator()(const kernel::RealValue& real) const { xml.Attribute("Type", "Real").Attribute("Value", real.value); }
  void operator()(kernel::TimeValue time) const {
    xml.Attribute("Type", "Time").Attribute("Value", static_cast<int32_t>(time.seconds));
  }
  void operator()(const std::string& text) const {
    xml.Attribute("Type", "String").AttributeUnlessEmpty("Value", text);
  }
};

void WriteMaterialLook(const kernel::Style& style, XmlWriter& xml) {
  auto& tables = kernel::Tables();
  const kernel::Material* const material = tables.MaterialAt(style.color);
  if (!material) return;
  const kernel::MaterialValues values = tables.Complete(material->values);
  for (uint32_t color : {values.emissive, values.diffuse, values.ambient, values.specular})
    if (!tables.ColorAt(color)) return;
  const auto write = [&](const char* name, uint32_t index, double alpha) {
    const Color& color = *tables.ColorAt(index);
    xml.Attribute(name, Joined(std::array<double, 4>{color.red, color.green, color.blue, alpha}, 3));
  };
  const bool has_alpha = style.has_transparency;
  write("Emisive", values.emissive, has_alpha ? values.emissive_alpha : 1);
  write("Diffuse", values.diffuse, has_alpha ? style.transparency / 255.0 : 1);
  write("Specular", values.specular, has_alpha ? values.specular_alpha : 1);
  xml.Attribute("Shiness", double{values.shininess});
  if (has_alpha) xml.Attribute(kTransparency, "true");
}

void WriteColorTable(XmlWriter& xml) {
  const auto& tables = kernel::Tables();
  const uint32_t size = 3 * tables.color_count();
  if (size == 0) return;
  std::string data;
  for (uint32_t index = 0; index < size; index += 3) {
    const Color& color = *tables.ColorAt(index);
    for (float component : {color.red, color.green, color.blue}) {
      char text[64];
      const char* const end = std::to_chars(text, std::end(text), double{component}, std::chars_format::fixed, 15).ptr;
      const std::string_view number(text, end - text);
      data.append(number.substr(0, number.find_last_not_of('0') + 1)) += ' ';  // the point stays
    }
  }
  data.pop_back();
  xml.Element(kColorTable, [&] { xml.Attribute(kSize, size).Attribute(kData, data); });
}

}  // namespace

std::string Joined(std::span<const double> numbers, int digits) {
  std::string text;
  for (double number : numbers) {
    char buffer[64];
    char* const end = std::to_chars(buffer, buffer + sizeof buffer, number, std::chars_format::general, digits).ptr;
    if (!text.empty()) text += ' ';
    text.append(buffer, end);
  }
  return text;
}

std::string MatrixText(const kernel::Matrix4x4& matrix) { return Joined(matrix.m, 19); }

std::string AddressOf(const kernel::Object& object) {
  std::string text(16, '0');
  kernel::Handle rest = kernel::heap::HandleOf(&object);
  for (auto digit = text.rbegin(); rest != 0; rest >>= 4) *digit++ = "0123456789ABCDEF"[rest & 15];
  return text;
}

void WriteNameAndGraphics(const kernel::Entity& entity, XmlWriter& xml) {
  xml.AttributeUnlessEmpty(kName, entity.name());
  if (entity.persistent_id() != 0) xml.Attribute(kPersistentId, entity.persistent_id());
  const auto* const graphic = kernel::As<kernel::GraphicEntity>(&entity);
  if (const kernel::Graphics* graphics = graphic ? graphic->graphics() : nullptr)
    xml.Attribute(kLayer, graphics->layer)
        .Attribute(kStyle, graphics->style)
        .Attribute(kBehaviour, graphics->behaviour);
}

void WriteLook(const kernel::Style& style, XmlWriter& xml) {
  if (style.has_material) return WriteMaterialLook(style, xml);
  constexpr float kGrey = 192 / 255.0f;
  const Color* const color = kernel::Tables().ColorAt(style.color);
  const auto [red, green, blue] = color ? *color : Color{kGrey, kGrey, kGrey};
  xml.Attribute("RGB", Joined(std::array<double, 3>{red, green, blue}, 3));
  if (style.has_transparency) xml.Attribute(kTransparency, "true");
}

void WriteTransformation(const std::string& matrix, XmlWriter& xml) {
  xml.Element(kTransformation, [&] { xml.Attribute(kMatrix, matrix); });
}

void WriteUserData(const kernel::Entity& entity, XmlWriter& xml) {
  for (const auto& attribute : entity.attributes()) {
    if (!attribute->IsListed()) continue;
    xml.Element("UserData", [&] {
      WriteTitle(attribute->title, xml);
      for (const kernel::AttributeValue& value : attribute->values)
        xml.Element("UserValue", [&] {
          WriteTitle(value.title, xml);
          std::visit(ValueWriter{xml}, value.value);
        });
    });
  }
}

void WritePhysicalMaterial(const kernel::GraphicEntity& entity, XmlWriter& xml, FiberOrder order) {
  xml.Element("KVNMiscMaterialPropertiesData", [&] {
    const kernel::Graphics* const graphics = entity.graphics();
    const auto* const material =
        graphics ? kernel::Tables().physical_materials.At(graphics->physical_material) : nullptr;
    xml.Attribute("m_dDensity", material ? material->values.density : -1.0);
    if (!material) return;
    const kernel::PhysicalMaterialValues& values = material->values;
    xml.AttributeUnlessEmpty("m_pcMaterialName", values.name);
    const PhysicalConstants& constants = kPhysicalConstants[values.kind];
    if (constants.names.empty()) return;
    xml.Element(constants.element, [&] {
      for (size_t i = 0; i < constants.names.size(); ++i) {
        const bool is_dumped_fiber =
            values.kind == kernel::PhysicalMaterialValues::Fiber && order == FiberOrder::OfDumps;
        const size_t position = is_dumped_fiber ? kFiberOrder[i] : i;
        xml.Attribute(constants.names[position], values.constants[position]);
      }
    });
  });
}

void WriteGlobalData(XmlWriter& xml) {
  const std::lock_guard lock(kernel::tables_mutex);
  auto& tables = kernel::Tables();
  xml.Element(kGlobalData, [&] {
    WriteColorTable(xml);
    for (uint32_t i = 0; i < tables.materials.size(); ++i) {
      const auto* const material = kernel::As<kernel::Material>(tables.materials.At(i));
      if (!material) continue;  // a texture
      const kernel::MaterialValues values = tables.Complete(material->values);
      xml.Element("MaterialTable", [&] {
        xml.Attribute("AmbientAlpha", double{values.ambient_alpha})
            .Attribute("DiffuseAlpha", double{values.diffuse_alpha})
            .Attribute("EmissiveAlpha", double{values.emissive_alpha})
            .Attribute("SpecularAlpha", double{values.specular_alpha})
            .Attribute("Shininess", double{values.shininess})
            .Attribute("AmbientIndice", values.ambient)
            .Attribute("DiffuseIndice", values.diffuse)
            .Attribute("EmissiveIndice", values.emissive)
            .Attribute("SpecularIndice", values.specular);
      });
    }
    for (uint32_t i = 0; i < tables.styles.size(); ++i) {
      const kernel::Style& style = *tables.StyleAt(i);
      xml.Element(kStyle, [&] {
        xml.Attribute(style.has_material ? kMaterialIndex : kColorIndex, style.color);
        if (style.has_transparency && style.transparency != 255) xml.Attribute(kTransparency, style.transparency);
        xml.Attribute(kWidth, double{style.width});
      });
    }
  });
}

}  // namespace kvn::xml
