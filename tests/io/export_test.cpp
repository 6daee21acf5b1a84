// What every export has to stand, and what hosts read back.
#include <gmock/gmock.h>
#include <pthread.h>

#include <filesystem>
#include <functional>
#include <optional>

#include "io_test.h"

namespace kvn::test {
namespace {

using testing::HasSubstr;

// Without a size the export gets no structure at all.
struct Row {
  const char* name;
  std::function<KVNResultCode(KVNEntityHandle model, std::optional<int> size, const char* file)> write;
  int size = 0;          // of the structure; 0 for exports without one
  bool is_whole = true;  // smaller sizes are refused
  KVNResultCode code = KVN_SUCCESS;
};
void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

template <class D, class... More>
Row RowOf(const char* name, KVNResultCode (*write)(KVNEntityHandle, const D*, const char*, More*...), bool is_whole,
          KVNResultCode code = KVN_SUCCESS) {
  const auto call = [=](KVNEntityHandle model, std::optional<int> size, const char* file) {
    D data{};
    data.m_usDataSize = static_cast<uint16_t>(size.value_or(0));
    return write(model, size ? &data : nullptr, file, static_cast<More*>(nullptr)...);
  };
  return {name, call, sizeof(D), is_whole, code};
}

const Row kRows[] = {
    RowOf("Prc", api.KVNAsmModelFileExportToPrcFile, true),
    RowOf("Step", api.KVNAsmModelFileExportToStepFile, true),
    RowOf("Iges", api.KVNAsmModelFileExportToIgesFile, true),
    RowOf("Acis", api.KVNAsmModelFileExportToAcisFile, true),
    RowOf("Parasolid", api.KVNAsmModelFileExportToParasolidFile, true),
    RowOf("Jt", api.KVNAsmModelFileExportToJTFile, false),
    RowOf("Stl", api.KVNAsmModelFileExportToStlFile, false),
    RowOf("U3d", api.KVNAsmModelFileExportToU3DFile, false),
    RowOf("3mf", api.KVNAsmModelFileExportTo3mfFile, false),
    RowOf("X3d", api.KVNAsmModelFileExportToX3dFile, false),
    RowOf("Obj", api.KVNAsmModelFileExportToObjFile, false),
    RowOf("Fbx", api.KVNAsmModelFileExportToFbxFile, false),
    RowOf("Gltf", api.KVNAsmModelFileExportToGltfFile, false),
    RowOf("Wqs", api.KVNAsmModelFileExportToWQSFile, true),
    {"Vrml", [](auto model, auto, auto file) { return api.KVNAsmModelFileExportToVrmlFile(model, file); }},
    {"Nvf", [](auto model, auto, auto file) { return api.KVNAsmModelFileExportToNVFFile(model, nullptr, file); }, 0,
     true, KVN_ERROR},
};

class EveryExport : public IoTest, public testing::WithParamInterface<Row> {};

TEST_P(EveryExport, ChecksInOrderAndKeepsOldFilesWhenItFails) {
  const Row& row = GetParam();
  const KVNEntityHandle model = Load(kModels + "inches.stp");
  const std::string path = Write("old", "what was there");
  const char* const file = path.c_str();
  const auto write = [&](KVNEntityHandle entity, const char* target) { return row.write(entity, row.size, target); };

  EXPECT_EQ(write(nullptr, file), KVN_INVALID_ENTITY_NULL);
  auto filter_data = Prepared<KVNAsmFilterData>();
  KVNEntityHandle filter;
  ASSERT_EQ(api.KVNAsmFilterCreate(&filter_data, &filter), KVN_SUCCESS);
  EXPECT_EQ(write(filter, file), KVN_INVALID_ENTITY_TYPE);
  api.KVNEntityDelete(filter);
  if (row.size) {
    EXPECT_EQ(row.write(model, std::nullopt, file), KVN_INVALID_DATA_STRUCT_NULL);
    EXPECT_EQ(row.write(model, row.size + 1, file), KVN_INVALID_DATA_STRUCT_SIZE);
    const KVNResultCode shorter = row.write(model, row.size - 1, Path("shorter").c_str());
    EXPECT_EQ(shorter, row.is_whole ? KVN_INVALID_DATA_STRUCT_SIZE : row.code);
  }
  EXPECT_EQ(write(model, nullptr), KVN_WRITE_INVALID_FILE_NAME);
  EXPECT_EQ(write(model, Path("nothing/here").c_str()), KVN_WRITE_INVALID_FILE_NAME);
  EXPECT_EQ(write(model, folder_.c_str()), -10408) << "a folder";
  EXPECT_EQ(write(model, "/dev/null"), -10408) << "no regular file";
  EXPECT_EQ(write(model, Path(std::string(300, 'x')).c_str()), KVN_WRITE_INVALID_FILE_NAME);
  static int32_t stop;  // the library keeps looking at it
  stop = 1;
  api.KVNDllSetCallbacksProgress(nullptr, nullptr, nullptr, nullptr, nullptr, &stop);
  EXPECT_EQ(write(model, file), row.code == KVN_SUCCESS ? KVN_WRITE_ERROR : row.code);
  stop = 0;
  EXPECT_EQ(Content(path), "what was there");

  EXPECT_EQ(write(model, file), row.code);
  EXPECT_EQ(Content(path) == "what was there", row.code != KVN_SUCCESS);
  api.KVNDllTerminate();
  EXPECT_EQ(write(nullptr, file), KVN_INITIALIZE_NOT_CALLED);
  api.KVNDllInitialize(24, 0);
}

// Occurrences one below the other; the last shows what the model does.
KVNEntityHandle Chain(KVNEntityHandle model, int levels) {
  auto file = Prepared<KVNAsmModelFileData>();
  EXPECT_EQ(api.KVNAsmModelFileGet(model, &file), KVN_SUCCESS);
  KVNEntityHandle top = file.m_ppProductOccurrences[0];
  auto father = Prepared<KVNAsmProductOccurrenceData>();
  father.m_uiChildrenSize = 1, father.m_ppChildren = &top;
  for (int i = 1; i < levels; ++i) {
    KVNEntityHandle made = nullptr;
    EXPECT_EQ(api.KVNAsmProductOccurrenceCreate(&father, &made), KVN_SUCCESS);
    top = made;
  }
  api.KVNAsmModelFileGet(nullptr, &file);
  file = Prepared<KVNAsmModelFileData>();
  file.m_dUnit = 1, file.m_uiProductOccurrencesSize = 1, file.m_ppProductOccurrences = &top;
  KVNEntityHandle chain = nullptr;
  EXPECT_EQ(api.KVNAsmModelFileCreate(&file, &chain), KVN_SUCCESS);
  return chain;
}

// As hosts do that have many threads.
void OnSmallStack(std::function<void()> call) {
  pthread_attr_t small;
  pthread_t thread;
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, 512 * 1024);
  const auto run = [](void* call) -> void* { return (*static_cast<std::function<void()>*>(call))(), nullptr; };
  ASSERT_EQ(pthread_create(&thread, &small, run, &call), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&small);
}

#if defined(__SANITIZE_ADDRESS__)
constexpr int kDeep = 200;  // calls take many times the stack there
#else
constexpr int kDeep = 1001;
#endif

TEST_P(EveryExport, WritesNoAssemblyThatIsTooDeepToBeRead) {
  const Row& row = GetParam();
  if (row.code != KVN_SUCCESS) return;
  const KVNEntityHandle box = Load(kModels + "part_box.stp");
  const std::string path = Path("deep.") + row.name;
  const KVNEntityHandle deep = models_.emplace_back(Chain(box, kDeep));
  ASSERT_EQ(row.write(deep, row.size, path.c_str()), KVN_SUCCESS);
  const KVNRWParamsLoadData everything = KVNReadEverything();
  KVNEntityHandle read = nullptr;
  const KVNResultCode code = api.KVNAsmModelFileLoadFromFile(path.c_str(), &everything, &read);
  const std::string_view name = row.name;
  const bool can_be_read = name != "Acis" && name != "X3d" && name != "Wqs";
  EXPECT_TRUE(code == KVN_SUCCESS || !can_be_read) << code;
  if (read) models_.push_back(read);
  OnSmallStack([&] { EXPECT_EQ(row.write(deep, row.size, path.c_str()), KVN_WRITE_ERROR); });
  const KVNEntityHandle deeper = models_.emplace_back(Chain(deep, 1000));
  EXPECT_EQ(row.write(deeper, row.size, path.c_str()), KVN_WRITE_ERROR);
}

INSTANTIATE_TEST_SUITE_P(Io, EveryExport, testing::ValuesIn(kRows), [](const auto& info) { return info.param.name; });

class ExportTest : public IoTest {};

TEST_F(ExportTest, StepVariantsAndApplicationTexts) {
  const KVNEntityHandle model = Load(kModels + "inches.stp");
  auto data = Prepared<KVNRWParamsExportStepData>();
  const std::string path = Path("a.stp");
  data.m_eStepFormat = 3;
  EXPECT_EQ(api.KVNAsmModelFileExportToStepFile(model, &data, path.c_str()), KVN_INVALID_DATA);
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
  data.m_eStepFormat = kKVNStepAP242;
  EXPECT_EQ(api.KVNAsmModelFileExportToStepFile(model, &data, path.c_str()), KVN_SUCCESS);
  EXPECT_THAT(Content(path), HasSubstr("'Orvix Travex 24.0.0'"));
  data.m_pcApplicationName = "Host";
  data.m_pcApplicationVersion = "7";
  EXPECT_EQ(api.KVNAsmModelFileExportToStepFile(model, &data, path.c_str()), KVN_SUCCESS);
  EXPECT_THAT(Content(path), AllOf(HasSubstr("'Host 7'"), HasSubstr("'AP242_MANAGED")));
}

TEST_F(ExportTest, AcisTextInMemory) {
  const KVNEntityHandle model = Load(kModels + "inches.stp");
  const auto data = Prepared<KVNRWParamsExportAcisData>();
  KVNChainedBuffer* buffer = nullptr;
  EXPECT_EQ(api.KVNAsmModelFileExportToAcisBuffer(nullptr, &data, &buffer), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNAsmModelFileExportToAcisBuffer(model, &data, nullptr), KVN_WRITE_ERROR);
  EXPECT_EQ(buffer, nullptr);
  ASSERT_EQ(api.KVNAsmModelFileExportToAcisBuffer(model, &data, &buffer), KVN_SUCCESS);
  const std::string text(reinterpret_cast<char*>(buffer->pData), buffer->uiSize);
  EXPECT_TRUE(text.starts_with("400 0 1 0\n"));
  EXPECT_TRUE(text.ends_with("End-of-ACIS-data\n"));
  api.KVNChainedBufferFree(buffer);
  EXPECT_EQ(api.KVNRepresentationItemExportToAcisBuffer(model, &buffer, 0), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(ExportTest, U3dFilesComeBackFromMemory) {
  const auto data = Prepared<KVNRWParamsExportU3DData>();
  const std::string path = Path("inches.u3d");
  ASSERT_EQ(api.KVNAsmModelFileExportToU3DFile(Load(kModels + "inches.stp"), &data, path.c_str()), KVN_SUCCESS);
  const std::string bytes = Content(path);
  const auto load = [](const char* bytes, size_t size, KVNEntityHandle* model) {
    return api.KVNAsmModelFileLoadFromU3dStream(bytes, static_cast<uint32_t>(size), model);
  };
  KVNEntityHandle model = nullptr;
  EXPECT_EQ(load(bytes.data(), bytes.size(), &model), KVN_SUCCESS);
  ASSERT_TRUE(IsAlive(model));
  models_.push_back(model);
  EXPECT_EQ(load(bytes.data(), bytes.size() / 2, &model), KVN_LOAD_CANNOT_LOAD_MODEL);
  EXPECT_EQ(model, nullptr);
  EXPECT_EQ(load(nullptr, 0, &model), KVN_LOAD_INVALID_FILE_FORMAT);
}

TEST_F(ExportTest, ParasolidDataInMemory) {
  const KVNEntityHandle model = Load(kModels + "inches.stp");
  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  KVNChainedBuffer* buffer = nullptr;
  EXPECT_EQ(api.KVNAsmModelFileExportToParasolidBuffer(nullptr, &data, &buffer), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNAsmModelFileExportToParasolidBuffer(model, &data, nullptr), KVN_WRITE_ERROR);
  EXPECT_EQ(buffer, nullptr);
  char name[40];
  std::snprintf(name, sizeof name, "BUFFER:%p", static_cast<void*>(&buffer));
  ASSERT_EQ(api.KVNAsmModelFileExportToParasolidFile(model, &data, name), KVN_SUCCESS);
  ASSERT_NE(buffer, nullptr);
  std::snprintf(name, sizeof name, "BUFFER:%p .x_t", static_cast<void*>(buffer));
  EXPECT_TRUE(Load(name));
  api.KVNChainedBufferFree(buffer);
}

TEST_F(ExportTest, ItemsAsBinaryParasolidFiles) {
  auto data = Prepared<KVNRiPointSetData>();
  auto point = Prepared<KVNVector3dData>();
  point.m_dX = 2;
  data.m_uiPointsSize = 1;
  data.m_asPoints = &point;
  KVNEntityHandle item = nullptr;
  ASSERT_EQ(api.KVNRiPointSetCreate(&data, &item), KVN_SUCCESS);
  const std::string path = Path("point.x_b");
  EXPECT_EQ(api.KVNRepresentationItemExportToParasolidFile(item, path.c_str(), 25.4), KVN_SUCCESS);
  EXPECT_EQ(api.KVNEntityDelete(item), KVN_SUCCESS);
  EXPECT_THAT(Content(path), HasSubstr("FORMAT=binary"));
  Load(path);
}

}  // namespace
}  // namespace kvn::test
