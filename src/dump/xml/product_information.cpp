#include "dump/xml/product_information.h"

#include <cstdio>

#include "base/text.h"
#include "dump/xml/entity_elements.h"
#include "kernel/formats/described/names.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::xml {
namespace {

using namespace kernel;
using kernel::xml::kId, kernel::xml::kProductOccurrence;
using ClassId = std::array<uint32_t, 4>;

template <size_t N>
const char* NameOf(const char* const (&names)[N], uint32_t value, const char* otherwise) {
  return value < N ? names[value] : otherwise;
}

std::string IdList(const std::vector<uint32_t>& ids) {
  std::string text;
  for (uint32_t id : ids) text.append(text.empty() ? "" : " ").append(std::to_string(static_cast<int32_t>(id)));
  return text;
}

std::string TextOf(const ClassId& id) {
  char text[64];
  std::snprintf(text, sizeof text, "%04x %04x %04x %04x", id[0], id[1], id[2], id[3]);
  return text;
}

struct InformationWriter {
  const Ids& ids;
  XmlWriter& xml;

  void operator()(const SolidWorksInformation& slw) const {
    xml.Element("ProductInformationSLW", [&] {
      xml.Attribute("IndexCfg", slw.configuration)
          .AttributeUnlessEmpty("CfgName", slw.configuration_name)
          .AttributeUnlessEmpty("NodeSlwID", slw.node);
      for (const auto& attachment : slw.attachments)
        xml.Element("Attachement", [&] {
          xml.Attribute("ConfigID", attachment.configuration)
              .Attribute("RiIndex", attachment.item)
              .AttributeUnlessEmpty("ReplacedFilePath", attachment.replaced_file);
          for (const std::string& path : attachment.path)
            xml.Element("PathInAssembly", [&] { xml.Attribute("Path", path); });
        });
    });
  }

  void operator()(const Catia4Information& cat) const {
    static constexpr const char* kFileTypes[] = {"model", "sessionModel", "session", "export"};
    xml.Element("ProductInformationCat", [&] {
      xml.Attribute("CatiaFileType", NameOf(kFileTypes, cat.file_type, "unknown"))
          .Attribute("ModelNumber", cat.model_number)
          .Attribute("Workspace", cat.workspace)
          .Attribute("TypeWorkspace", cat.workspace_type)
          .AttributeUnlessEmpty("ModelName", cat.model)
          .AttributeUnlessEmpty("User", cat.user)
          .AttributeUnlessEmpty("Datm", cat.date)
          .AttributeUnlessEmpty("Timem", cat.time)
          .AttributeUnlessEmpty("Version", cat.version)
          .AttributeUnlessEmpty("Release", cat.release);
    });
  }

  void operator()(const Catia5Information& cv5) const {
    xml.Element("ProductInformationCV5", [&] {
      xml.AttributeUnlessEmpty("RootFilePath", cv5.root_file)
          .Attribute("RootModificationTime", cv5.root_modification_time)
          .Attribute("RootUpdateIndex", cv5.root_update_index)
          .Attribute("CurrentAsmProductIdentifier", cv5.product_identifier)
          .Attribute("NotUpdatedAsmProductIdentifier", cv5.outdated_product_identifier)
          .Attribute("CLSID", TextOf(cv5.class_id))
          .Attribute("ProductInError", cv5.in_error)
          .Attribute("HasCGMInformation", cv5.has_cgm)
          .Attribute("FromCATPart", cv5.from_part)
          .AttributeUnlessEmpty("Version", cv5.version)
          .AttributeUnlessEmpty("PartNumber", cv5.part_number);
    });
  }

  void operator()(const UnigraphicsInformation& ug) const {
    xml.Element("ProductInformationUg", [&] {
      xml.AttributeUnlessEmpty("FileName", ug.file)
          .AttributeUnlessEmpty("InstanceFileName", ug.instance_file)
          .AttributeUnlessEmpty("RefSet", ug.reference_set)
          .AttributeUnlessEmpty("PartUID", ug.part_uid)
          .Attribute("InstanceTag", ug.instance_tag);
      if (!ug.promoted_bodies.empty())
        xml.Element("PromotedBodies", [&] {
          for (const auto& [tag, body] : ug.promoted_bodies)
            xml.Element("PromotedBody",
                        [&] { xml.Attribute("BaseTag", body.base_tag).Attribute("BodyId", body.body); });
        });
      const auto write_sets = [&](const char* element, const char* list, const auto& sets) {
        for (const auto& [name, ids] : sets)
          xml.Element(element, [&] { xml.Attribute("Refset", name).Attribute(list, IdList(ids)); });
      };
      write_sets("ChildrenByRefset", "ChildrenIds", ug.children);
      write_sets("SolidsByRefset", "SolidsIds", ug.solids);
    });
  }

  void operator()(const ProEInformation& proe) const {
    xml.Element("ProductInformationProe", [&] {
      xml.Attribute("Accuracy", proe.accuracy)
          .AttributeUnlessEmpty("PartName", proe.part)
          .Attribute("ProEMemberType", static_cast<int32_t>(proe.member_type))
          .Attribute("ProEMemberId", static_cast<int32_t>(proe.member))
          .Attribute("IsXprOrXas", proe.is_external)
          .Attribute("HasFamilyTable", proe.has_family_table)
          .Attribute("HasBooleanOperation", proe.has_boolean_operation)
          .Attribute("HasFlexibleComponent", proe.has_flexible_component);
      if (proe.transformation) WriteTransformation(MatrixText(Matrix4x4(*proe.transformation)), xml);
      if (proe.exploded_products.empty()) return;
      xml.Element("ExplodedProducts", [&] {
        for (const auto& product : proe.exploded_products) {
          if (!product.get()) continue;
          const auto found = ids.find(product.get());
          xml.Element(kProductOccurrence, [&] { xml.Attribute(kId, found == ids.end() ? 0 : found->second); });
        }
      });
    });
  }

  void operator()(const InventorInformation& inv) const {
    static constexpr const char* kFileTypes[] = {"none", "iam", "ipt"};
    xml.Element("ProductInformationInv", [&] {
      xml.Attribute("Type", NameOf(kFileTypes, inv.file_type, "none"));
      if (inv.file_type != 0) xml.Attribute("CLSID", TextOf(inv.class_id));
      xml.Attribute("NodeID", static_cast<int32_t>(inv.node))
          .AttributeUnlessEmpty("OccurrenceIDs", IdList(inv.occurrences))
          .AttributeUnlessEmpty("FlexibleOccurrenceIDs", IdList(inv.flexible_occurrences))
          .Attribute("IsSubstituted", inv.is_substituted);
    });
  }

  void operator()(const JtInformation& jt) const {
    xml.Element("ProductInformationJT", [&] { xml.Attribute("ValidDisplayFields", jt.valid_display_fields); });
  }
};

}  // namespace

void WriteModellerInformation(const ProductInformation& information, const Ids& ids, XmlWriter& xml) {
  if (information.specific) std::visit(InformationWriter{ids, xml}, *information.specific);
}

void WriteV5Information(const ProductInformation& information, XmlWriter& xml) {
  static const Catia5Information kNone;
  const auto* const specific = information.Specific<Catia5Information>();
  const Catia5Information& cv5 = specific ? *specific : kNone;
  const auto id = [&](size_t word) { return std::to_string(static_cast<int32_t>(cv5.class_id[word])); };
  xml.Element("V5ProductInformation", [&] {
    xml.Attribute("ModifTime", cv5.root_modification_time)
        .Attribute("CLSID", id(0) + ' ' + id(1) + ' ' + id(2) + ' ' + id(3));
    // The code of the first character, as readers of these texts know it.
    if (const auto version = Utf8ToUtf16(cv5.version); version && !version->empty())
      xml.Attribute("Version", static_cast<uint32_t>(version->front()));
    xml.Attribute("IsFromPArt", cv5.from_part ? "true" : "false")
        .Attribute("CurrentAsmPoIentifier", cv5.product_identifier);
  });
}

}  // namespace kvn::xml
