// Assemblies whose parts come when the host wants to see them, and go again.
#include <filesystem>
#include <set>

#include "io_test.h"

namespace kvn::test {
namespace {

class IncrementalLoadTest : public IoTest {
 protected:
  void SetUp() override {
    IoTest::SetUp();
    for (const char* file : {"references.stpx", "part_box.stp", "part_rod.stp"})
      std::filesystem::copy_file(kModels + file, Path(file));
    const auto jt = Prepared<KVNRWParamsExportJTData>();
    EXPECT_EQ(api.KVNAsmModelFileExportToJTFile(IoTest::Load(kModels + "assembly.stp"), &jt, Path("whole.jt").c_str()),
              KVN_SUCCESS);
  }

  KVNResultCode LoadTree(const std::string& file, KVNEntityHandle* model) {
    KVNRWParamsLoadData parameters = KVNReadEverything();
    parameters.m_sIncremental.m_bIncrementalLoad = 1;
    const KVNResultCode code = api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, model);
    models_.push_back(*model);
    return code;
  }
  KVNResultCode Load(const std::string& file, const std::vector<KVNEntityHandle>& occurrences, KVNEntityHandle* model) {
    KVNRWParamsLoadData parameters = KVNReadEverything();
    parameters.m_sIncremental.m_pIncrementalTarget = Read(api.KVNAsmModelFileGet, *model).m_ppProductOccurrences[0];
    parameters.m_sIncremental.m_uiProductOccurrencesSize = static_cast<uint32_t>(occurrences.size());
    parameters.m_sIncremental.m_ppProductOccurrences = occurrences.data();
    return api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, model);
  }

  std::vector<KVNEntityHandle> Leaves(KVNEntityHandle model) {
    const auto& file = Read(api.KVNAsmModelFileGet, model);
    return LeavesBelow({file.m_ppProductOccurrences, file.m_ppProductOccurrences + file.m_uiProductOccurrencesSize});
  }
  std::vector<KVNEntityHandle> LeavesBelow(std::vector<KVNEntityHandle> open) {
    std::vector<KVNEntityHandle> leaves;
    while (!open.empty()) {
      const KVNEntityHandle next = open.back();
      open.pop_back();
      const auto& data = Read(api.KVNAsmProductOccurrenceGet, next);
      open.insert(open.end(), data.m_ppChildren, data.m_ppChildren + data.m_uiChildrenSize);
      if (data.m_uiChildrenSize == 0) leaves.push_back(next);
    }
    return leaves;
  }
  double Area(KVNEntityHandle model) {
    auto data = Prepared<KVNPhysicalPropertiesData>();
    api.KVNComputeModelFilePhysicalProperties(model, &data);
    return data.m_dArea;
  }
  uint32_t PartCount(KVNEntityHandle model) {
    uint32_t count = 0;
    EXPECT_EQ(api.KVNAsmModelFileCollectAllParts(model, &count, nullptr), KVN_SUCCESS);
    return count;
  }
};

// Parts may stand in files of their own, or all in one.
TEST_F(IncrementalLoadTest, TheTreeComesFirstAndThenWhatIsAskedFor) {
  for (const std::string& file : {Path("references.stpx"), Path("whole.jt")}) {
    const KVNEntityHandle whole = IoTest::Load(file);
    KVNEntityHandle model = nullptr;
    ASSERT_EQ(LoadTree(file, &model), KVN_SUCCESS) << file;
    EXPECT_EQ(PartCount(model), 0u) << file;
    const std::vector<KVNEntityHandle> leaves = Leaves(model);
    ASSERT_EQ(leaves.size(), Leaves(whole).size()) << file;

    const KVNEntityHandle given = model;
    double area = 0;
    for (const KVNEntityHandle leaf : leaves) {
      EXPECT_EQ(Load(file, {leaf}, &model), KVN_SUCCESS) << file;
      EXPECT_EQ(model, given);
      EXPECT_GE(Area(model), area) << file;  // a hidden one adds nothing
      area = Area(model);
    }
    EXPECT_NEAR(area, Area(whole), 1e-6 * area) << file;
  }
}

TEST_F(IncrementalLoadTest, UnloadedPartsAreGoneUntilTheyAreAskedForAgain) {
  for (const std::string& file : {Path("references.stpx"), Path("whole.jt")}) {
    KVNEntityHandle model = IoTest::Load(file);
    const double area = Area(model);
    const uint32_t parts = PartCount(model);
    const std::vector<KVNEntityHandle> leaves = Leaves(model);
    EXPECT_EQ(api.KVNAsmModelFileUnloadParts(model, 1, &leaves[1]), KVN_SUCCESS);
    EXPECT_LT(Area(model), area - 1e-6) << file;
    EXPECT_EQ(Load(file, {leaves[1]}, &model), KVN_SUCCESS);
    EXPECT_NEAR(Area(model), area, 1e-6 * area) << file;
    EXPECT_EQ(PartCount(model), parts) << file << ": others still show the same part";

    EXPECT_EQ(api.KVNAsmModelFileUnloadParts(model, static_cast<uint32_t>(leaves.size()), leaves.data()), KVN_SUCCESS);
    EXPECT_EQ(PartCount(model), 0u) << file;
    EXPECT_EQ(Load(file, leaves, &model), KVN_SUCCESS);
    EXPECT_NEAR(Area(model), area, 1e-6 * area) << file;
    EXPECT_EQ(PartCount(model), parts) << file;
  }
}

TEST_F(IncrementalLoadTest, WhatCantBeLoadedLeavesTheModelAsItWas) {
  const std::string file = Path("references.stpx");
  KVNEntityHandle model = nullptr;
  ASSERT_EQ(LoadTree(file, &model), KVN_SUCCESS);
  const std::vector<KVNEntityHandle> leaves = Leaves(model);
  const KVNEntityHandle root = Read(api.KVNAsmModelFileGet, model).m_ppProductOccurrences[0];
  EXPECT_EQ(Load(file, {root}, &model), KVN_LOAD_INVALID_PARAMETERS_FOR_INCREMENTAL_LOAD);
  EXPECT_EQ(Load(file, Leaves(IoTest::Load(file)), &model), KVN_LOAD_INVALID_PARAMETERS_FOR_INCREMENTAL_LOAD);

  const KVNEntityHandle given = model;
  std::filesystem::remove(Path("part_box.stp"));
  EXPECT_EQ(Load(file, leaves, &model), KVN_LOAD_MISSING_COMPONENTS);
  EXPECT_EQ(PartCount(model), 1u) << "the rods are there";

  const std::string jt = Path("whole.jt");
  ASSERT_EQ(LoadTree(jt, &model), KVN_SUCCESS);
  Write("whole.jt", Content(jt).substr(0, 200));
  const KVNEntityHandle tree = model;
  EXPECT_EQ(Load(jt, Leaves(model), &model), KVN_LOAD_CANNOT_LOAD_MODEL);
  EXPECT_EQ(model, tree);
  EXPECT_TRUE(IsAlive(tree) && IsAlive(given));
  EXPECT_EQ(PartCount(tree), 0u);
}

// A subassembly with its parts in one file, beside a part in another.
TEST_F(IncrementalLoadTest, FilesThatAreGoneCostTheirOwnPartsOnly) {
  std::string top = Content(Path("references.stpx"));
  const std::string rod = "part_rod.stp";
  top.replace(top.find(rod), rod.size(), "whole.jt");
  Write("top.stpx", top);
  const std::string file = Path("top.stpx");
  for (const bool is_there : {true, false}) {
    KVNEntityHandle model = nullptr;
    ASSERT_EQ(LoadTree(file, &model), KVN_SUCCESS);
    std::vector<KVNEntityHandle> leaves;
    for (KVNEntityHandle leaf : Leaves(model)) {
      while (const KVNEntityHandle content = Read(api.KVNAsmProductOccurrenceGet, leaf).m_pExternalData) leaf = content;
      std::ranges::copy(LeavesBelow({leaf}), std::back_inserter(leaves));
    }
    ASSERT_GT(leaves.size(), 3u);
    if (!is_there) std::filesystem::remove(Path("whole.jt"));
    EXPECT_EQ(Load(file, leaves, &model), is_there ? KVN_SUCCESS : KVN_LOAD_MISSING_COMPONENTS);
    if (is_there) EXPECT_GT(PartCount(model), 1u);
    else EXPECT_EQ(PartCount(model), 1u);
  }
}

}  // namespace
}  // namespace kvn::test
