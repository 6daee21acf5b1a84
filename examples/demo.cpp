// Shows what the library does with a model, as a host sees it, and writes it to other formats.
//
//   demo [model]
#include <kvnlibs/loader.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "demo_pdf.h"

namespace {

KVNInterface kvn;

// What a Get function tells of an entity. The library's memory in it goes back at the end.
template <class Data>
class Got {
 public:
  using Get = KVNResultCode (*)(KVNEntityHandle, Data*);

  Got(Get get, KVNEntityHandle entity) : get_(get), data_() {
    data_.m_usDataSize = sizeof data_;
    if constexpr (requires { data_.m_sBoundingBox; }) {
      data_.m_sBoundingBox.m_usDataSize = sizeof(KVNBoundingBoxData);
      data_.m_sBoundingBox.m_sMin.m_usDataSize = data_.m_sBoundingBox.m_sMax.m_usDataSize = sizeof(KVNVector3dData);
    }
    code_ = entity ? get(entity, &data_) : KVN_INVALID_ENTITY_NULL;
  }
  ~Got() { get_(nullptr, &data_); }
  Got(const Got&) = delete;
  Got& operator=(const Got&) = delete;

  const Data* operator->() const { return &data_; }
  explicit operator bool() const { return code_ == KVN_SUCCESS; }

 private:
  Get get_;
  Data data_;
  KVNResultCode code_;
};

std::string NameOf(KVNEntityHandle entity) {
  const Got<KVNRootBaseData> base(kvn.KVNRootBaseGet, entity);
  return base && base->m_pcName ? base->m_pcName : "(no name)";
}

struct Counts {
  uint32_t faces = 0, triangles = 0;
  Counts& operator+=(Counts other) { return faces += other.faces, triangles += other.triangles, *this; }
};

Counts CountItem(KVNEntityHandle item) {
  KVNMeshData mesh{};
  mesh.m_usDataSize = sizeof mesh;
  Counts counts;
  if (kvn.KVNRiComputeMesh(item, nullptr, &mesh, nullptr) == KVN_SUCCESS) {
    counts.faces = mesh.m_uiFacesSize;
    for (uint32_t i = 0; i < mesh.m_uiFacesSize; ++i) counts.triangles += mesh.m_puiFaceCounts[i] / 3;
  }
  kvn.KVNRiComputeMesh(nullptr, nullptr, &mesh, nullptr);
  return counts;
}

// The part of an occurrence is its own or that of its prototype.
Counts CountPart(KVNEntityHandle occurrence) {
  const Got<KVNAsmProductOccurrenceData> data(kvn.KVNAsmProductOccurrenceGet, occurrence);
  Counts counts;
  if (!data) return counts;
  if (!data->m_pPartDefinition) return CountPart(data->m_pPrototype);
  const Got<KVNAsmPartDefinitionData> part(kvn.KVNAsmPartDefinitionGet, data->m_pPartDefinition);
  for (uint32_t i = 0; i < part->m_uiRepItemsSize; ++i) counts += CountItem(part->m_ppRepItems[i]);
  return counts;
}

void AddTo(std::vector<PartRow>& parts, const std::string& name, Counts counts) {
  for (PartRow& part : parts)
    if (part.name == name && part.triangles == counts.triangles) return void(++part.count);
  parts.push_back({name, 1, counts.faces, counts.triangles});
}

Counts PrintTree(KVNEntityHandle occurrence, int depth, std::vector<PartRow>& parts) {
  const Got<KVNAsmProductOccurrenceData> data(kvn.KVNAsmProductOccurrenceGet, occurrence);
  Counts counts = CountPart(occurrence);
  const std::string line = std::string(2 * depth, ' ') + NameOf(occurrence);
  if (counts.faces) AddTo(parts, NameOf(occurrence), counts);
  if (counts.faces) std::printf("%-40s %6u faces %8u triangles\n", line.c_str(), counts.faces, counts.triangles);
  else std::printf("%s%s\n", line.c_str(), data->m_eProductLoadStatus == 5 ? "  (file not found)" : "");
  for (uint32_t i = 0; i < data->m_uiChildrenSize; ++i) counts += PrintTree(data->m_ppChildren[i], depth + 1, parts);
  if (data->m_pExternalData) counts += PrintTree(data->m_pExternalData, depth + 1, parts);
  return counts;
}

template <class Data>
Data Sized() {
  Data data{};
  data.m_usDataSize = sizeof data;
  return data;
}

// Writes the model to other formats, beside the library.
void Export(KVNEntityHandle model, const std::string& title, const std::vector<PartRow>& parts) {
  const std::filesystem::path folder = "build/demo";
  std::filesystem::create_directories(folder);
  const auto write = [&](const char* extension, auto&& export_to) {
    const std::string path = folder / (title + extension);
    const KVNResultCode code = export_to(path.c_str());
    if (code != KVN_SUCCESS) std::printf("%s: %s\n", path.c_str(), kvn.KVNMiscGetErrorMsg(code));
    else std::printf("%-40s %6.0f KB\n", path.c_str(), std::filesystem::file_size(path) / 1000.);
  };
  const auto prc = Sized<KVNRWParamsExportPrcData>();
  const auto step = Sized<KVNRWParamsExportStepData>();
  const auto gltf = Sized<KVNRWParamsExportGltfData>();
  auto stl = Sized<KVNRWParamsExportStlData>();
  stl.m_bStlSwitch = 1;  // binary
  stl.m_eTessellationLevelOfDetail = kKVNTessellationMedium;
  stl.m_eUnit = 2;  // millimetres
  std::printf("\nWritten:\n");
  write(".prc", [&](auto path) { return kvn.KVNAsmModelFileExportToPrcFile(model, &prc, path, nullptr); });
  write(".stp", [&](auto path) { return kvn.KVNAsmModelFileExportToStepFile(model, &step, path); });
  write(".stl", [&](auto path) { return kvn.KVNAsmModelFileExportToStlFile(model, &stl, path); });
  write(".pdf", [&](auto path) { return WritePdf(kvn, model, title, parts, path); });
  write(".glb", [&](auto path) { return kvn.KVNAsmModelFileExportToGltfFile(model, &gltf, path); });
}

int ShowModel(const char* file) {
  const KVNRWParamsLoadData parameters = KVNReadEverything();
  KVNEntityHandle model = nullptr;
  const KVNResultCode code = kvn.KVNAsmModelFileLoadFromFile(file, &parameters, &model);
  if (code != KVN_SUCCESS) std::fprintf(stderr, "%s: %s\n", file, kvn.KVNMiscGetErrorMsg(code));
  if (!model) return 1;
  std::vector<PartRow> parts;
  {
    const Got<KVNAsmModelFileData> data(kvn.KVNAsmModelFileGet, model);
    std::printf("\n%s, 1 unit = %g mm\n\n", file, data->m_dUnit);
    Counts counts;
    for (uint32_t i = 0; i < data->m_uiProductOccurrencesSize; ++i)
      counts += PrintTree(data->m_ppProductOccurrences[i], 0, parts);
    std::printf("\n%-40s %6u faces %8u triangles\n", "In all", counts.faces, counts.triangles);
  }
  Export(model, std::filesystem::path(file).stem(), parts);
  kvn.KVNAsmModelFileDelete(model);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (const int missing = KVNLoadInterface(&kvn, KVNGetProcAddress, KVN_SERIALISED)) {
    std::fprintf(stderr, "The library lacks %d functions of its header.\n", missing);
    return 1;
  }
  kvn.KVNDllInitialize(24, 0);
  int32_t major, minor;
  const char* build;
  kvn.KVNDllGetVersion(&major, &minor);
  kvn.KVNDllGetBuildInformation(&build);
  std::printf("KVNLIBS %d.%d: %s\n", major, minor, build);
  const int result = ShowModel(argc > 1 ? argv[1] : "examples/models/pulley_block.stp");
  kvn.KVNDllTerminate();
  return result;
}
