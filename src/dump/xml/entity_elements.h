// What any entity of a model says of itself in an XML text.
#pragma once

#include <span>
#include <string>

#include "base/xml.h"
#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"
#include "kernel/object/entity.h"

namespace kvn::xml {

// With so many digits, separated by blanks.
std::string Joined(std::span<const double> numbers, int digits);

// With all digits.
std::string MatrixText(const kernel::Matrix4x4& matrix);

// The handle of the object in this process.
std::string AddressOf(const kernel::Object& object);

// Attributes of the open element.
void WriteNameAndGraphics(const kernel::Entity& entity, XmlWriter& xml);
void WriteLook(const kernel::Style& style, XmlWriter& xml);

// Elements within the open one.
void WriteTransformation(const std::string& matrix, XmlWriter& xml);
void WriteUserData(const kernel::Entity& entity, XmlWriter& xml);
enum class FiberOrder { OfDumps, OfInterface };  // of the constants of fibres
void WritePhysicalMaterial(const kernel::GraphicEntity& entity, XmlWriter& xml, FiberOrder order = FiberOrder::OfDumps);

// The tables that styles and colours are numbered by.
void WriteGlobalData(XmlWriter& xml);

}  // namespace kvn::xml
