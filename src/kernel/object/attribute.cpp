#include "kernel/object/attribute.h"

namespace kvn::kernel {

std::string TextOf(const Title& title) {
  const auto* code = std::get_if<uint32_t>(&title);
  return code ? std::to_string(*code) : std::get<std::string>(title);
}

Attribute::Attribute(Title title) : title(std::move(title)) {}

Attribute::Attribute(Title title, std::string text) : title(std::move(title)) {
  values.push_back({{}, std::move(text)});
}

Attribute::~Attribute() = default;

bool Attribute::operator==(const Attribute& other) const { return title == other.title && values == other.values; }

bool Attribute::IsReserved() const {
  const auto* text = std::get_if<std::string>(&title);
  return text && text->find("__PRC_RESERVED_ATTRIBUTE") != std::string::npos;
}

bool Attribute::IsListed() const {
  const auto* text = std::get_if<std::string>(&title);
  return !text || (!text->empty() && !IsReserved());
}

}  // namespace kvn::kernel
