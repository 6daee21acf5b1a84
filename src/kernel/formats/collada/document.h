// The elements of a COLLADA file, which refer to each other by their ids, and the lists of numbers in them.
#pragma once

#include <string_view>
#include <vector>

#include "kernel/formats/shared/xml_tree.h"

namespace kvn::kernel {

class ColladaDocument {
 public:
  // Throws ReadFailure for malformed text.
  explicit ColladaDocument(std::string_view content) : tree_(content, "id") {}

  pugi::xml_node root() const { return tree_.root(); }
  // "#wheel"; null for what isn't in this file.
  pugi::xml_node Find(std::string_view reference) const;
  // What the attribute refers to.
  pugi::xml_node Target(pugi::xml_node element, const char* attribute = "url") const {
    return Find(element.attribute(attribute).value());
  }

 private:
  const XmlTree tree_;
};

template <class T>
T NumberOr(pugi::xml_node element, T otherwise) {
  const std::vector<T> numbers = NumbersIn<T>(element.text().get());
  return numbers.empty() ? otherwise : numbers[0];
}
size_t IndexOr(pugi::xml_attribute attribute, size_t otherwise);

// Groups of numbers: points, colours, times.
class ColladaValues {
 public:
  // The values of a "source" element; none for anything else.
  explicit ColladaValues(pugi::xml_node source);

  size_t count() const { return count_; }
  size_t dimension() const { return stride_; }
  // Null where there is none.
  const double* At(size_t i) const { return i < count_ ? &numbers_[offset_ + i * stride_] : nullptr; }

 private:
  std::vector<double> numbers_;
  size_t offset_ = 0, stride_ = 1, count_ = 0;
};

}  // namespace kvn::kernel
