/*
 * Makes a flat product structure from the component instances among the objects of the model
 * stream. ReadOldComponents goes through the object store once; for an instance it reads the
 * record, then the place, then the foreign object, which leads to a file name from the second
 * stream. The values have no names, so they must be taken in just this order. One instance that
 * can't be told ends the whole read with ReadFailure: callers get all components or none.
 */
#include "kernel/formats/nx/old_components.h"

#include <cmath>

#include "base/text.h"
#include "kernel/formats/nx/file.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/nx/references.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/placement.h"

namespace kvn::kernel::nx {
namespace {

// Row by row. The last number divides: files of components may have another unit.
Matrix4x4 ReadPlace(StoredInput& in, double unit) {
  // The columns are the axes and the origin: the first four numbers are the x of the three axes
  // and of the origin, then come those for y and z.
  Vec3 axes[3], origin;
  for (double Vec3::*const row : {&Vec3::x, &Vec3::y, &Vec3::z}) {
    for (Vec3& axis : axes) axis.*row = in.Number();
    origin.*row = in.Number() * unit;
  }
  constexpr double kSkew = 1e-3;
  double factor = 0;
  const bool is_plain = in.Number() == 0 && in.Number() == 0 && in.Number() == 0 && (factor = in.Number()) > 0;
  // Only a turn and a shift pass. The third axis must be the cross product of the others, so
  // mirrored and scaled places fail, as does a last row that doesn't begin with three zeros.
  if (!is_plain || Distance(Cross(axes[0], axes[1]), axes[2]) > kSkew || std::abs(Length(axes[0]) - 1) > kSkew ||
      std::abs(Length(axes[1]) - 1) > kSkew)
    throw ReadFailure{};
  // With a unit of 25.4 and a last number of 2, a stored 10 becomes 254 and then 127.
  return MatrixOf(axes[0], axes[1], axes[2], origin * (1 / factor));
}

}  // namespace

ProductStructure ReadOldComponents(std::string_view model, std::string_view references, double unit,
                                   LoadBudget& budget) {
  ProductStructure components;
  // ReadPlace has already brought the origins to millimetres.
  components.unit = 1;
  const std::string_view section = ComponentSection(model);
  constexpr std::string_view kAssembly = "UGS::OCC";
  if (section.find(kAssembly) == section.npos) return components;
  const ObjectStore store(section);
  std::vector<std::string> files;
  for (size_t i = 0; i < store.objects().size(); ++i) {
    const std::string_view kind = store.objects()[i].kind;
    if (kind != "OCC_instance" && !(kind.starts_with("OCC::") && kind.ends_with("Instance"))) continue;
    // Read at the first instance, so that a model without any doesn't need the references.
    if (files.empty()) files = FilesOfForeign(references, budget);
    StoredInput in(store, i);
    // The place can only be found when everything before it was understood.
    if (!ReadRecord(in).is_whole) throw ReadFailure{};
    for (int k = 0; k < 4; ++k) in.Short();
    ProductStructure::Use& use = components.roots.emplace_back();
    use.place = ReadPlace(in, unit);
    in.Object();  // the assembly
    const std::optional<uint32_t> part = in.ForeignObject();
    const uint32_t file = part ? store.FileOfForeign(*part) : kNoIndex;
    if (file >= files.size()) throw ReadFailure{};
    UnigraphicsInformation information;
    information.instance_file = ToUtf8(files[file]);
    information.instance_tag = store.objects()[i].number;
    // Without a backslash rfind gives npos, and npos + 1 is 0, so the whole text stays. A file
    // "parts\a.b.prt" gives the name "a.b", a file "bolt" gives "bolt".
    const std::string name = information.instance_file.substr(information.instance_file.rfind('\\') + 1);
    information.name = use.name = name.substr(0, name.rfind('.'));
    TakeCopy(use.name, budget), TakeCopy(information.instance_file, budget);
    // Has to come before the information is moved away below. Uses of the same file ask for the
    // same product.
    use.product = components.ProductIn(information.instance_file);
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
  }
  return components;
}

}  // namespace kvn::kernel::nx
