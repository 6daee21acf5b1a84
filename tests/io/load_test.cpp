// Loading as a host does it: the codes in their order, what stands in the handle, files in memory, and a model to read.
#include <gmock/gmock.h>
#include <kvnlibs/helpers.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include <sys/resource.h>
#include <unistd.h>

#include "host.h"

namespace kvn::test {
namespace {

using testing::HasSubstr;

const std::string kModels = KVN_TEST_MODELS "/";
const auto kUntouched = reinterpret_cast<KVNEntityHandle>(0x10);

class LoadTest : public HostTest {
 protected:
  KVNResultCode Load(const std::string& file) {
    return api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters_, &model_);
  }
  std::string Write(const std::string& name, const std::string& content) {
    const auto path = std::filesystem::temp_directory_path() / ("kvn_load_test_" + std::to_string(getpid()) + name);
    std::ofstream(path) << content;
    files_.push_back(path);
    return path;
  }
  void TearDown() override {
    if (IsAlive(model_)) api.KVNAsmModelFileDelete(model_);
    for (const auto& file : files_) std::filesystem::remove(file);
    HostTest::TearDown();
  }

  KVNRWParamsLoadData parameters_ = KVNReadEverything();
  KVNEntityHandle model_ = kUntouched;
  std::vector<std::filesystem::path> files_;
};

TEST_F(LoadTest, ChecksInOrder) {
  const auto load = [&](const char* file, const KVNRWParamsLoadData* parameters) {
    return api.KVNAsmModelFileLoadFromFile(file, parameters, &model_);
  };
  EXPECT_EQ(load("a.stp", nullptr), KVN_INVALID_DATA_STRUCT_NULL);
  for (uint16_t* size :
       {&parameters_.m_usDataSize, &parameters_.m_sGeneral.m_usDataSize, &parameters_.m_sSpecifics.m_sIFC.m_usDataSize,
        &parameters_.m_sSpecifics.m_sStep.m_sValidationPropertiesThreshold.m_usDataSize,
        &parameters_.m_sIncremental.m_usDataSize}) {
    --*size;
    EXPECT_EQ(load(nullptr, &parameters_), KVN_INVALID_DATA_STRUCT_SIZE);
    ++*size;
  }
  parameters_.m_sSpecifics.m_sJT.m_usDataSize = 0;  // nobody's concern
  parameters_.m_sGeneral.m_iReadOption = 2;
  EXPECT_EQ(load(nullptr, &parameters_), KVN_LOAD_INVALID_FILE_NAME);
  EXPECT_EQ(load("a.stp", &parameters_), -10012);
  EXPECT_EQ(model_, kUntouched);
  parameters_.m_sGeneral.m_iReadOption = -5;
  EXPECT_EQ(load("/nothing/a.stp", &parameters_), KVN_LOAD_CANNOT_ACCESS_CADFILE);
  EXPECT_EQ(model_, nullptr);
  api.KVNDllTerminate();
  EXPECT_EQ(load("a.stp", &parameters_), KVN_INITIALIZE_NOT_CALLED);
  api.KVNDllInitialize(24, 0);
}

TEST_F(LoadTest, AnswersWhatAFileIs) {
  const struct {
    const char *name, *content;
    KVNResultCode code;
  } cases[] = {{"a.dwf", "(DWF V06.00)", KVN_LOAD_READER_NOT_IMPLEMENTED},
               {"a.CATPart", "V5_CFV2 and more", KVN_LOAD_CANNOT_LOAD_MODEL},
               {"a.CATPart", "nothing of the kind", KVN_LOAD_INVALID_FILE_FORMAT},
               {"a.stp", "", KVN_LOAD_INVALID_FILE_FORMAT},
               {"a.stp", "ISO-10303-21;\nHEADER;\n", KVN_LOAD_CANNOT_LOAD_MODEL},
               {"a.stl", "solid a\nfacet normal 0 0", KVN_LOAD_CANNOT_LOAD_MODEL}};
  const auto silent = [](const char*, const char*) { return 0; };
  api.KVNDllSetCallbacksReport(nullptr, silent, silent);
  for (const auto& [name, content, code] : cases) {
    model_ = kUntouched;
    EXPECT_EQ(Load(Write(name, content)), code) << name << ": " << content;
    EXPECT_EQ(model_, nullptr);
  }
  api.KVNDllSetCallbacksReport(nullptr, nullptr, nullptr);
}

TEST_F(LoadTest, RefusesIncrementalLoadsThatNoFormatCanDo) {
  parameters_.m_sIncremental.m_bIncrementalLoad = 1;
  EXPECT_EQ(Load(kModels + "assembly.stp"), KVN_LOAD_INVALID_READER_FOR_INCREMENTAL_LOAD);
  EXPECT_EQ(model_, kUntouched);
  const KVNEntityHandle occurrences[] = {kUntouched, kUntouched};
  parameters_.m_sIncremental.m_uiProductOccurrencesSize = 2;
  parameters_.m_sIncremental.m_ppProductOccurrences = occurrences;
  EXPECT_EQ(Load(kModels + "assembly.stp"), KVN_LOAD_CANNOT_LOAD_MODEL);

  auto empty = Prepared<KVNAsmModelFileData>();
  empty.m_dUnit = 1;
  ASSERT_EQ(api.KVNAsmModelFileCreate(&empty, &model_), KVN_SUCCESS);
  EXPECT_EQ(Load(Write("a.model", "V5_CFV2")), KVN_INVALID_ENTITY_TYPE);
  ASSERT_EQ(api.KVNAsmModelFileGet(model_, &empty), KVN_SUCCESS);
  parameters_.m_sIncremental.m_uiProductOccurrencesSize = 1;
  parameters_.m_sIncremental.m_ppProductOccurrences = empty.m_ppProductOccurrences;
  EXPECT_EQ(Load(Write("a.CATProduct", "V5_CFV2")), KVN_LOAD_CANNOT_LOAD_MODEL);
  EXPECT_TRUE(IsAlive(model_));  // a failed load leaves the model that it should have gone into
  api.KVNAsmModelFileGet(nullptr, &empty);
}

TEST_F(LoadTest, FilesInMemoryComeInChains) {
  std::ifstream file(kModels + "inches.stp");
  std::stringstream text;
  text << file.rdbuf();
  const std::string content = text.str();
  // Blocks as an export makes them: from the C heap.
  KVNChainedBuffer* chain = nullptr;
  for (size_t end = content.size(); end > 0;) {
    const size_t start = end > 1000 ? end - 1000 : 0;
    auto* const block = static_cast<KVNChainedBuffer*>(std::malloc(sizeof(KVNChainedBuffer)));
    *block = {chain, end - start, static_cast<uint8_t*>(std::malloc(end - start))};
    std::memcpy(block->pData, content.data() + start, end - start);
    chain = block, end = start;
  }
  char name[64];
  std::snprintf(name, sizeof name, "BUFFER:%016llX .stp", reinterpret_cast<unsigned long long>(chain));
  EXPECT_EQ(Load(name), KVN_SUCCESS);
  EXPECT_TRUE(IsAlive(model_));
  name[0] = 'b';
  KVNEntityHandle other = nullptr;
  EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(name, &parameters_, &other), KVN_LOAD_CANNOT_ACCESS_CADFILE);
  EXPECT_EQ(api.KVNChainedBufferFree(chain), KVN_SUCCESS);
  EXPECT_EQ(api.KVNChainedBufferFree(nullptr), KVN_SUCCESS);
}

// Hosts may keep the index of a colour, and give it to another model.
TEST_F(LoadTest, LooksOfClosedModelsStayUntilNoModelIsOpen) {
  KVNEntityHandle tables = nullptr;
  ASSERT_EQ(api.KVNGlobalGetPointer(&tables), KVN_SUCCESS);
  const auto count = [&] { return KVNGot<KVNGlobalData>(api.KVNGlobalGet, tables)->m_uiColorsSize; };
  const auto load = [&](const char* color) {
    const std::string file = Write("box.wrl",
                                   "#VRML V2.0 utf8\nShape { geometry Box {} appearance Appearance { material Material "
                                   "{ diffuseColor " +
                                       std::string(color) + " } } }");
    KVNEntityHandle model = nullptr;
    EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters_, &model), KVN_SUCCESS);
    return model;
  };
  const uint32_t before = count();
  const KVNEntityHandle open = load("0 0 .125"), closed = load("0 .25 .5");
  const uint32_t last = 3 * count() - 3;
  auto color = Prepared<KVNGraphRgbColorData>();
  api.KVNAsmModelFileDelete(closed);
  EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(last, &color), KVN_SUCCESS);
  EXPECT_EQ(color.m_dGreen, 0.25);
  EXPECT_GT(count(), before);
  api.KVNAsmModelFileDelete(open);
  EXPECT_EQ(count(), before);
}

TEST_F(LoadTest, MissingComponentsComeWithAModel) {
  const std::string path = Write("references.stp", [] {
    std::stringstream text;
    text << std::ifstream(kModels + "references.stp").rdbuf();
    return text.str();
  }());
  static std::string warnings;
  warnings.clear();
  api.KVNDllSetCallbacksReport(
      nullptr, [](const char*, const char* text) { return warnings += text, 0; }, nullptr);
  EXPECT_EQ(Load(path), KVN_LOAD_MISSING_COMPONENTS);
  EXPECT_TRUE(IsAlive(model_));
  EXPECT_THAT(warnings, HasSubstr("part_rod.stp"));
  api.KVNAsmModelFileDelete(model_);

  KVNRWParamsSearchDirData folder{sizeof folder, kModels.c_str(), nullptr, 0};
  const KVNRWParamsSearchDirData* const folders[] = {&folder};
  parameters_.m_sAssembly.m_uiSearchDirectoriesSize = 1;
  parameters_.m_sAssembly.m_ppSearchDirectories = folders;
  EXPECT_EQ(Load(path), KVN_SUCCESS);
  api.KVNDllSetCallbacksReport(nullptr, nullptr, nullptr);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need all addresses themselves
TEST_F(LoadTest, WorksWhereAddressesAreLimited) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, without the addresses of other tests
  const auto run = [&](bool is_in_use) {
    if (is_in_use) Load(kModels + "inches.stp");
    const rlimit limit{size_t{2} << 30, size_t{2} << 30};
    setrlimit(RLIMIT_AS, &limit);
    _exit(Load(kModels + "assembly.stp"));
  };
  for (const bool is_in_use : {false, true}) EXPECT_EXIT(run(is_in_use), testing::ExitedWithCode(KVN_SUCCESS), "");
}
#endif

TEST_F(LoadTest, AModelCanBeReadThroughTheInterface) {
  ASSERT_EQ(Load(kModels + "assembly.stp"), KVN_SUCCESS);
  auto file = Prepared<KVNAsmModelFileData>();
  ASSERT_EQ(api.KVNAsmModelFileGet(model_, &file), KVN_SUCCESS);
  EXPECT_EQ(file.m_eModellerType, kKVNFormatStep);
  EXPECT_EQ(file.m_bUnitFromCAD, 1);
  EXPECT_EQ(file.m_dUnit, 1);
  auto top = Prepared<KVNAsmProductOccurrenceData>(), box = Prepared<KVNAsmProductOccurrenceData>(),
       product = Prepared<KVNAsmProductOccurrenceData>();
  ASSERT_EQ(api.KVNAsmProductOccurrenceGet(file.m_ppProductOccurrences[0], &top), KVN_SUCCESS);
  ASSERT_EQ(top.m_uiChildrenSize, 4u);
  ASSERT_EQ(api.KVNAsmProductOccurrenceGet(top.m_ppChildren[2], &box), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmProductOccurrenceGet(box.m_pPrototype, &product), KVN_SUCCESS);
  auto part = Prepared<KVNAsmPartDefinitionData>();
  ASSERT_EQ(api.KVNAsmPartDefinitionGet(product.m_pPartDefinition, &part), KVN_SUCCESS);
  EXPECT_NEAR(part.m_sBoundingBox.m_sMax.m_dZ - part.m_sBoundingBox.m_sMin.m_dZ, 3, 1e-6);
  auto item = Prepared<KVNRiRepresentationItemData>();
  ASSERT_EQ(api.KVNRiRepresentationItemGet(part.m_ppRepItems[0], &item), KVN_SUCCESS);
  EXPECT_TRUE(item.m_pTessBase);

  uint32_t count = 0;
  KVNAsmLayerData* layers = nullptr;
  ASSERT_EQ(api.KVNAsmProductOccurrenceGetLayerList(top.m_ppChildren[2], &count, &layers), KVN_SUCCESS);
  ASSERT_EQ(count, 2u);
  EXPECT_STREQ(layers[0].m_pcLayerName, "17");
  EXPECT_EQ(layers[0].m_usLayer, 17);
  EXPECT_STREQ(layers[1].m_pcLayerName, "sheets");
  api.KVNAsmProductOccurrenceGetLayerList(nullptr, &count, &layers);
  api.KVNAsmPartDefinitionGet(nullptr, &part);
  for (auto* data : {&top, &box, &product}) api.KVNAsmProductOccurrenceGet(nullptr, data);
  api.KVNAsmModelFileGet(nullptr, &file);
}

}  // namespace
}  // namespace kvn::test
