#include "kernel/formats/assimp/assimp.h"

#include <assimp/config.h>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <assimp/Importer.hpp>
#include <assimp/ProgressHandler.hpp>


#include "base/progress.h"
#include "base/text.h"
#include "kernel/formats/archive.h"
#include "kernel/formats/assimp/checks.h"
#include "kernel/formats/assimp/convert.h"
#include "kernel/formats/assimp/files.h"

namespace kvn::kernel {
namespace {

class Progress final : public Assimp::ProgressHandler {
 public:
  explicit Progress(ProgressScope& scope) : scope_(scope) {}

  // The answer is ignored by most importers, so stopping takes an exception.
  bool Update(float part) override {
    if (part > 0 ? scope_.SetPosition(static_cast<int32_t>(part * 100)) : IsBreakRequested()) throw ReadFailure{};
    return true;
  }

 private:
  ProgressScope& scope_;
};

void ReadFile(const Source& source, const Neighbours& neighbours, const LoadOptions& options,
              const AssimpFormat& format, ModelFile& model) {
  ProgressScope progress("Reading mesh file", 100);
  Assimp::Importer importer;
  const std::string name = source.Title() + format.extension;
  importer.SetIOHandler(new AssimpFiles(name, source.Content(), neighbours));
  importer.SetProgressHandler(new Progress(progress));
  importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false);
  importer.SetPropertyBool(AI_CONFIG_IMPORT_NO_SKELETON_MESHES, true);
  importer.SetPropertyBool(AI_CONFIG_IMPORT_COLLADA_IGNORE_UP_DIRECTION, true);
  importer.SetPropertyBool(AI_CONFIG_IMPORT_COLLADA_USE_COLLADA_NAMES, true);
  const aiScene* const scene = importer.ReadFile(name, aiProcess_Triangulate | aiProcess_ValidateDataStructure);
  if (!scene || !scene->mRootNode || IsBreakRequested()) throw ReadFailure{};
  FillModel(Convert(*scene, format, source.Title(), neighbours), options, model);
}

void ReadFile(const Source& source, const LoadOptions& options, const AssimpFormat& format, ModelFile& model) {
  ReadFile(source, NeighboursOnDisk(source, options), options, format, model);
}

}  // namespace

void ReadDae(const Source& source, const LoadOptions& options, ModelFile& model) {
  CheckDae(source.Content());
  ReadFile(source, options, {.extension = ".dae", .root_scales_to_metres = true}, model);
}

void ReadFbx(const Source& source, const LoadOptions& options, ModelFile& model) {
  CheckFbx(source.Content());
  ReadFile(source, options, {.extension = ".fbx"}, model);
}

void ReadKmz(const Source& source, const LoadOptions& options, ModelFile& model) {
  auto scene = Unzip(source.Content(), [](std::string_view name) { return name.ends_with(".dae"); });
  if (!scene) throw ReadFailure{};
  CheckDae(*scene);
  ReadFile(Source::Memory(source.Title() + ".dae", std::move(*scene)), NeighboursInArchive(source.Content()), options,
           {.extension = ".dae", .root_scales_to_metres = true}, model);
}

void ReadObj(const Source& source, const LoadOptions& options, ModelFile& model) {
  ReadFile(source, options, {.extension = ".obj"}, model);
}

}  // namespace kvn::kernel
