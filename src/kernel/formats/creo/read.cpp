#include "kernel/formats/creo/components.h"
#include "kernel/formats/creo/creo.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/neutral.h"
#include "kernel/formats/creo/solid_bodies.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace creo {
namespace {

constexpr double kInch = 25.4;

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source),
        options_(options),
        model_(model),
        sections_(source.Content(), source.budget().unpacked),
        texts_(sections_.Content("BasicText")) {}

  void Read() {
    model_.unit = Unit();
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    if (KindOf(source_.Head()) == "ASSEMBLY")
      FillOccurrence(ReadComponents(sections_, model_.unit), source_, options_, model_, *root);
    else AddBodies(*root);
    model_.roots = {root};
  }

 private:
  // Its factor tells how many inches it has.
  double Unit() const {
    for (const Field unit : texts_["Sld_BasicText"]["unit_arr"])
      if (unit.Whole("unit_type", -1) == 0 && unit.Number("factor") > 0) {
        model_.unit_from_cad = true;
        return unit.Number("factor") * kInch;
      }
    return options_.default_unit.value_or(1);
  }

  void AddBodies(ProductOccurrence& root) {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    if (options_.WantsBodies()) AddItems(ReadBodies(sections_, model_.unit).all, {}, *part);
    root.part = std::move(part);
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  const Sections sections_;
  const Data texts_;
};

}  // namespace
}  // namespace creo

void ReadCreo(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  const std::string_view kind = creo::KindOf(source.Head());
  if (kind == "NEUTRAL") creo::ReadNeutral(source, options, model);
  else if (kind == "PART" || kind == "ASSEMBLY") creo::Reader(source, options, model).Read();
  else throw ReadFailure{ReadStatus::NoReader};
}

}  // namespace kvn::kernel
