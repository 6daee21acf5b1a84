// Threads that each have models of their own use the plain functions side by side.
#include <functional>
#include <thread>

#include "io/io_test.h"

namespace kvn::test {
namespace {

using Export = std::function<KVNResultCode(KVNEntityHandle, const char*)>;

template <class D>
Export With(KVNResultCode (*write)(KVNEntityHandle, const D*, const char*)) {
  return [=](KVNEntityHandle model, const char* path) {
    const D data = Prepared<D>();
    return write(model, &data, path);
  };
}

// What a thread finds in its model: the same text each time.
std::string Use(const std::string& file, const Export& write, const std::string& target) {
  const KVNRWParamsLoadData parameters = KVNReadEverything();
  KVNEntityHandle model = nullptr;
  auto size = Prepared<KVNPhysicalPropertiesData>();
  std::string found = std::to_string(api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, &model));
  found += ' ' + std::to_string(api.KVNComputeModelFilePhysicalProperties(model, &size));
  found += ' ' + std::to_string(size.m_dArea) + ' ' + std::to_string(size.m_dVolume);
  found += ' ' + std::to_string(write(model, target.c_str()));
  return found + ' ' + std::to_string(api.KVNAsmModelFileDelete(model));
}

TEST_F(IoTest, ThreadsWorkOnModelsOfTheirOwn) {
  const std::pair<const char*, Export> work[] = {{"assembly.stp", With(api.KVNAsmModelFileExportToStepFile)},
                                                 {"inches.igs", With(api.KVNAsmModelFileExportToIgesFile)},
                                                 {"cart.gltf", With(api.KVNAsmModelFileExportToGltfFile)},
                                                 {"house.ifc", With(api.KVNAsmModelFileExportToStepFile)},
                                                 {"crate.obj", With(api.KVNAsmModelFileExportToFbxFile)},
                                                 {"inches.stp", With(api.KVNAsmModelFileExportToIgesFile)}};
  const auto run = [&](size_t i) { return Use(kModels + work[i].first, work[i].second, Path(std::to_string(i))); };
  std::vector<std::string> alone, together(std::size(work));
  for (size_t i = 0; i < std::size(work); ++i) alone.push_back(run(i));
  std::vector<std::thread> threads;
  for (size_t i = 0; i < std::size(work); ++i)
    threads.emplace_back([&, i] {
      for (int round = 0; round < 5 && (round == 0 || together[i] == alone[i]); ++round) together[i] = run(i);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(together, alone);
}

}  // namespace
}  // namespace kvn::test
