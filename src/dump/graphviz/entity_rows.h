// What the nodes of a graph say of their entities: rows of a table.
#pragma once

#include <unordered_map>

#include "dump/graphviz/dot_text.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::graphviz {

struct GraphOptions {
  bool looks = false;    // and what references and links lead to
  bool details = false;  // identifiers, flags, units, placements, files
  bool attributes = false;
  bool sub_graphs = false;  // a file of its own for each root, prototype and referenced file
  bool views = false;
};

// Numbers of entities, from 1 in the order in which they were met.
class Numbers {
 public:
  uint32_t Of(const kernel::Object& object) {
    return numbers_.try_emplace(&object, static_cast<uint32_t>(numbers_.size() + 1)).first->second;
  }
  uint32_t Find(const kernel::Object* object) const {  // 0 for none
    const auto found = numbers_.find(object);
    return found == numbers_.end() ? 0 : found->second;
  }

 private:
  std::unordered_map<const kernel::Object*, uint32_t> numbers_;
};

class EntityRows {
 public:
  EntityRows(const GraphOptions& options, const Numbers& numbers) : options_(options), numbers_(numbers) {}

  // The entity's name, else its type and number. All are ready to stand in a label but for the plain one.
  std::string PlainTitle(const kernel::Object& entity) const;
  std::string Title(const kernel::Object& entity) const;
  std::string TitleWithType(const kernel::Object* entity) const;

  // Empty where there is nothing to tell, or the options don't ask for it.
  DotText Identifiers(const kernel::Entity& entity) const;
  DotText Attributes(const kernel::Entity& entity) const;
  DotText Looks(const kernel::Object& entity) const;
  DotText Details(const kernel::ProductOccurrence& occurrence) const;

 private:
  const GraphOptions& options_;
  const Numbers& numbers_;
};

DotText PlacementTable(const kernel::Transformation& transformation);
// Colour, material and behaviour of an entity, as far as they differ from those of the other.
DotText LooksTable(const kernel::Object& entity, const kernel::Object* reference);

// The tables that looks are numbered by, as nodes in a cluster.
DotText GlobalTables();
DotText ColorRows(uint32_t step);  // of the whole table; the step from one shown index to the next
DotText ModellerRow(uint32_t modeller);

}  // namespace kvn::graphviz
