#include "kernel/formats/write.h"

#include <algorithm>
#include <cerrno>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/module.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

OutputFile& OutputFiles::Beside(const std::string& name) {
  return *files_.emplace_back(std::make_unique<OutputFile>(SplitPath(path_).folder + name));
}

bool OutputFiles::AreOpen() const {
  return std::all_of(files_.begin(), files_.end(), [](const auto& file) { return file->IsOpen(); });
}

bool OutputFiles::Commit() {
  // The main file comes last: whoever finds it finds the others too.
  return AreOpen() && std::all_of(files_.rbegin(), files_.rend(), [](const auto& file) { return file->Commit(); });
}

namespace {

void ReportWhatIsLeftOut(const ModelFile& model, std::string_view family) {
  constexpr std::string_view kAnimated[] = {"PRC", "U3D", "GL", "FBX"};
  const bool has_animations = std::ranges::find(kAnimated, family) != std::end(kAnimated);
  bool drawings = false, animations = false;
  for (const ProductOccurrence* occurrence : model.Occurrences()) {
    drawings |= family != "PRC" && occurrence->part && !occurrence->part->drawings.empty();
    animations |= !has_animations && occurrence->animations;
  }
  if (drawings) Report(Severity::Warning, "The format has no drawings: they are left out");
  if (animations) Report(Severity::Warning, "The format has no animations: they are left out");
}

}  // namespace

WriteStatus Write(const ModelFile& model, uint32_t format, const std::string& path, const WriteOptions& options) {
  const std::span<const Format> formats = Formats();
  const auto row =
      std::find_if(formats.begin(), formats.end(), [&](const Format& row) { return row.code == format && row.write; });
  if (row == formats.end()) return WriteStatus::NoWriter;
  OutputFiles files(path);
  if (!files.AreOpen()) {
    Report(Severity::Error, "No file can be made there: " + path);
    return WriteStatus::CannotOpen;
  }
  errno = 0;
  try {
    row->write(model, options, files);
    if (!IsBreakRequested() && files.Commit()) {
      ReportWhatIsLeftOut(model, row->family);
      return WriteStatus::Written;
    }
  } catch (const WriteFailure&) {
  } catch (const Interrupted&) {
  }
  const bool is_full = errno == ENOSPC;
  if (!IsBreakRequested())
    Report(Severity::Error, (is_full ? "The disk is full: " : "The model can't be written whole: ") + path);
  return is_full ? WriteStatus::DiskFull : WriteStatus::CannotWrite;
}

Ref<Tessellation> MeshToWrite(RepresentationItem& item, const MeshParameters* mesh) {
  const auto* const model = As<BrepModel>(&item);
  const bool is_made_anew = mesh && model && model->brep;
  Ref<Tessellation> result(is_made_anew ? nullptr : item.tessellation());  // made now when it was deferred
  if (!result && (model || Is<CurveItem>(&item))) {
    const Ref<RepresentationItem> copy(item.Clone());  // the item stays as it was
    if (copy->Tessellate(mesh ? *mesh : MeshParameters())) result = copy->tessellation();
  }
  if (IsBreakRequested()) throw WriteFailure{};
  return result;
}

}  // namespace kvn::kernel
