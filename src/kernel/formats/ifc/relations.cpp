#include "kernel/formats/ifc/relations.h"

namespace kvn::kernel {

IfcRelations::IfcRelations(const IfcFile& file) {
  file.ForEach([&](std::string_view type, uint32_t id) {
    if (type.starts_with("IFCREL") || type == "IFCSTYLEDITEM" || type == "IFCMATERIALDEFINITIONREPRESENTATION")
      Add(file, type, id);
    else if (type == "IFCPROJECT") project = id;
  });
}

void IfcRelations::Add(const IfcFile& file, std::string_view type, uint32_t id) {
  const IfcEntity relation = file.At(id);
  const auto add_all = [&](Lists& lists, const IfcValue& objects, uint32_t what) {
    for (const IfcValue& object : objects.List()) lists[object.Reference()].push_back(what);
  };
  const auto at = [&](size_t i) { return relation[i].Reference(); };
  if (type == "IFCSTYLEDITEM") {
    styles[at(0)].push_back(id);
  } else if (type == "IFCMATERIALDEFINITIONREPRESENTATION") {
    for (const IfcValue& representation : relation[2].List())
      material_styles[at(3)].push_back(representation.Reference());
  } else if (type == "IFCRELAGGREGATES") {
    for (const IfcValue& part : relation[5].List()) parts[at(4)].push_back(part.Reference());
    relationships.push_back(id);
  } else if (type == "IFCRELCONTAINEDINSPATIALSTRUCTURE") {
    for (const IfcValue& part : relation[4].List()) parts[at(5)].push_back(part.Reference());
    relationships.push_back(id);
  } else if (type == "IFCRELVOIDSELEMENT") {
    openings[at(4)].push_back(at(5));
    relationships.push_back(id);
  } else if (type == "IFCRELDEFINESBYPROPERTIES") {
    add_all(properties, relation[4], at(5));
  } else if (type == "IFCRELDEFINESBYTYPE") {
    for (const IfcValue& set : file.At(relation[5])[5].List()) add_all(properties, relation[4], set.Reference());
  } else if (type == "IFCRELASSOCIATESMATERIAL") {
    add_all(materials, relation[4], at(5));
  } else if (type == "IFCRELFILLSELEMENT" || type.starts_with("IFCRELSPACEBOUNDARY") ||
             type == "IFCRELCONNECTSPATHELEMENTS") {
    relationships.push_back(id);
  }
}

const IfcRelations::Ids& IfcRelations::In(const Lists& lists, uint32_t id) {
  static const Ids kNone;
  const auto found = lists.find(id);
  return found == lists.end() ? kNone : found->second;
}

}  // namespace kvn::kernel
