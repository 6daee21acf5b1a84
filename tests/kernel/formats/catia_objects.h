// The containers of CATIA V5 documents that list objects with their properties.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace kvn::kernel {

struct CatiaSetting {
  uint32_t kind = 0;
  std::string measure, value;
};

// Such as a product, a component, where it stands, or a feature of a part.
struct CatiaObject {
  uint32_t number = 0;
  std::string name;
  uint32_t father = 0;
  uint32_t document = 0, prototype = 0;  // what it is a use of
  std::vector<std::pair<std::string, std::string>> texts = {};
  std::vector<std::pair<std::string, std::vector<uint32_t>>> lists = {};
  std::vector<double> place = {};
  std::optional<bool> is_active = {};
  std::string shown = {}, own = {};  // its looks
  uint32_t kind = 1;                 // where it is no use of anything
  uint32_t catalog = 0;              // the document that the kind comes from, told by its first object
  uint32_t listed_catalog = 0;       // the same, told by a list of all kinds
  std::optional<CatiaSetting> setting = {};
  std::string painted = {};  // the look of what a part has
  uint32_t time = 0;         // of its last change
  std::vector<std::pair<std::string, std::vector<double>>> numbers = {};
  std::vector<std::pair<std::string, uint32_t>> links = {};  // objects of other containers
  std::optional<double> distance = {};  // an annotation of the older kind, so far before its view; it links to its text
};

std::string CatiaNumber(uint32_t value);
std::string CatiaNumber(double value);

// Before release 17 one after the other; its records have the same still.
enum class ObjectForm : uint8_t { Plain, FirstRecords, Records };
std::string CatiaObjects(const std::vector<CatiaObject>& objects, ObjectForm form = ObjectForm::Records);

}  // namespace kvn::kernel
