// For tests that load models and write files: a folder of their own, and models that go at the end.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "host.h"

namespace kvn::test {

inline const std::string kModels = KVN_TEST_MODELS "/";

inline std::string Content(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

class IoTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    std::filesystem::create_directories(folder_);
  }
  void TearDown() override {
    for (const auto& release : releases_) release();
    for (KVNEntityHandle model : models_)
      if (IsAlive(model)) api.KVNAsmModelFileDelete(model);
    std::filesystem::remove_all(folder_);
    HostTest::TearDown();
  }

  KVNEntityHandle Load(const std::string& file) {
    const KVNRWParamsLoadData parameters = KVNReadEverything();
    KVNEntityHandle model = nullptr;
    EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, &model), KVN_SUCCESS) << file;
    return models_.emplace_back(model);
  }
  // Stays until the end of the test.
  template <class D>
  const D& Read(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
    const auto data = std::make_shared<D>(Prepared<D>());
    EXPECT_EQ(get(entity, data.get()), KVN_SUCCESS);
    releases_.push_back([=] { get(nullptr, data.get()); });
    return *data;
  }
  // What the first root of a model shows.
  KVNEntityHandle PartOf(KVNEntityHandle model) {
    const auto& file = Read(api.KVNAsmModelFileGet, model);
    return Read(api.KVNAsmProductOccurrenceGet, file.m_ppProductOccurrences[0]).m_pPartDefinition;
  }
  std::string Path(const std::string& name) const { return folder_ + name; }
  std::string Write(const std::string& name, const std::string& content) const {
    std::ofstream(Path(name), std::ios::binary) << content;
    return Path(name);
  }

  const std::string folder_ =
      std::filesystem::temp_directory_path() / ("kvn_io_test_" + std::to_string(getpid()) + "/");
  std::vector<KVNEntityHandle> models_;

 private:
  std::vector<std::function<void()>> releases_;
};

}  // namespace kvn::test
