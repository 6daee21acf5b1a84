// The product occurrences of a described assembly. They stand side by side in the text, each behind those that it
// refers to by number.
#pragma once

#include <pugixml.hpp>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kernel/formats/xml/part_files.h"
#include "kernel/formats/xml/styles.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

// The content of an occurrence in another unit is scaled to that of what it stands in; unless its place does so
// already, since the text comes from such a model, or since it stands in another one too.
void AdaptUnit(ProductOccurrence& occurrence, double unit);

class OccurrenceReader {
 public:
  OccurrenceReader(const DescribedStyles& styles, PartFiles& files) : styles_(styles), files_(files) {}

  // Whether there is one now: not for an element that stands for nothing, or that refers to what isn't there.
  bool Read(pugi::xml_node element);

  // Those that no other refers to, in the order of the text.
  std::vector<Ref<ProductOccurrence>> Roots() const;

 private:
  struct Element;

  bool ReadLeaf(const Element& element);
  bool ReadNode(const Element& element);
  Ref<ProductOccurrence> NewNode(const Element& element) const;
  bool AddChildren(const Element& element, const std::vector<int>& ids);
  bool AddReferences(const Element& element, ProductOccurrence& occurrence, bool is_new);
  void MapChildren(int id);
  bool SetLook(const Element& element, ProductOccurrence& occurrence, const ProductOccurrence* referenced) const;
  ProductOccurrence* At(int id) const;

  const DescribedStyles& styles_;
  PartFiles& files_;
  std::unordered_map<int, Ref<ProductOccurrence>> occurrences_;
  std::unordered_map<int, std::vector<int>> children_;
  std::vector<int> read_;
  std::unordered_set<int> referenced_;
};

}  // namespace kvn::kernel
