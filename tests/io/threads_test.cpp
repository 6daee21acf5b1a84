// Threads that each have models of their own use the plain functions side by side.
#include <kvnlibs/helpers.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <thread>

#include "io/io_test.h"

namespace kvn::test {
namespace {

using Export = std::function<KVNResultCode(KVNEntityHandle, const char*)>;

// The compiler takes D from the signature of the export function. Each call prepares options of
// its own, so threads that share an Export share no options.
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
  // Result codes become part of the text instead of being asserted here, so that a call that fails
  // in one run and not in another shows up in the comparison. Numbers have the six decimals of
  // std::to_string; smaller differences don't count.
  std::string found = std::to_string(api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, &model));
  found += ' ' + std::to_string(api.KVNComputeModelFilePhysicalProperties(model, &size));
  found += ' ' + std::to_string(size.m_dArea) + ' ' + std::to_string(size.m_dVolume);
  found += ' ' + std::to_string(write(model, target.c_str()));
  return found + ' ' + std::to_string(api.KVNAsmModelFileDelete(model));
}

// Each job runs alone first, and what it finds then is the measure for the runs side by side. STEP
// and IGES export are there twice, so the same writer can be busy in two threads at once.
TEST_F(IoTest, ThreadsWorkOnModelsOfTheirOwn) {
  const std::pair<const char*, Export> work[] = {{"assembly.stp", With(api.KVNAsmModelFileExportToStepFile)},
                                                 {"inches.igs", With(api.KVNAsmModelFileExportToIgesFile)},
                                                 {"cart.gltf", With(api.KVNAsmModelFileExportToGltfFile)},
                                                 {"house.ifc", With(api.KVNAsmModelFileExportToStepFile)},
                                                 {"crate.obj", With(api.KVNAsmModelFileExportToFbxFile)},
                                                 {"inches.stp", With(api.KVNAsmModelFileExportToIgesFile)}};
  const auto run = [&](size_t i) { return Use(kModels + work[i].first, work[i].second, Path(std::to_string(i))); };
  // Sized before the threads start: each of them assigns to its own element, and nothing may move
  // the elements meanwhile.
  std::vector<std::string> alone, together(std::size(work));
  for (size_t i = 0; i < std::size(work); ++i) alone.push_back(run(i));
  std::vector<std::thread> threads;
  for (size_t i = 0; i < std::size(work); ++i)
    threads.emplace_back([&, i] {
      // Stops at the first text that differs, so that a later good round can't cover it up. Round
      // 0 has to be let through, as together[i] is still empty then.
      for (int round = 0; round < 5 && (round == 0 || together[i] == alone[i]); ++round) together[i] = run(i);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(together, alone);
}

// The blue of each component that shows a body, in thousandths.
std::vector<long> BluesOf(KVNEntityHandle model) {
  std::vector<long> blues;
  KVNEntityHandle tree = nullptr, root = nullptr;
  api.KVNTreeCompute(model, &tree, nullptr);
  api.KVNTreeGetRootNode(tree, &root);
  for (std::vector<KVNEntityHandle> waiting{root}; !waiting.empty();) {
    const KVNEntityHandle node = waiting.back();
    waiting.pop_back();
    uint32_t count = 0;
    KVNEntityHandle* children = nullptr;
    api.KVNTreeNodeGetChildren(tree, node, &count, &children);
    // The handles are copied before the next call, without a tree, hands the array back.
    waiting.insert(waiting.end(), children, children + count);
    api.KVNTreeNodeGetChildren(nullptr, nullptr, &count, &children);
    if (!waiting.empty() && waiting.back() != node && count > 0) continue;
    auto style = Prepared<KVNGraphStyleData>();
    auto color = Prepared<KVNGraphRgbColorData>();
    if (api.KVNTreeNodeGetNetStyle(node, &style) == KVN_SUCCESS && KVNColorOf(&api, &style, &color) == KVN_SUCCESS)
      blues.push_back(std::lround(color.m_dBlue * 1000));
  }
  api.KVNTreeCompute(nullptr, &tree, nullptr);
  // std::unique drops equal neighbours only, so the values must be sorted first. The caller also
  // relies on the ascending order.
  std::ranges::sort(blues);
  blues.erase(std::unique(blues.begin(), blues.end()), blues.end());
  return blues;
}

// The tables of looks are so full that what closed models leave goes to others.
TEST_F(IoTest, ThreadsKeepTheirColours) {
  auto style = Prepared<KVNGraphStyleData>();
  auto color = Prepared<KVNGraphRgbColorData>();
  uint32_t index;
  for (int i = 0; i < 33000; ++i) {
    // A different red for each entry keeps the 33000 colours apart, and green 1 keeps them apart
    // from those of the files below, which have no green.
    color.m_dRed = i / 33000., color.m_dGreen = 1;
    ASSERT_EQ(api.KVNGlobalInsertGraphRgbColor(&color, &style.m_uiRgbColorIndex), KVN_SUCCESS);
    // The style refers to the colour by the index that the line before has just stored in it,
    // which makes each style a new one too.
    ASSERT_EQ(api.KVNGlobalInsertGraphStyle(&style, &index), KVN_SUCCESS);
  }
  const auto work = [&](int thread) {
    const auto load = [&](int blue) {
      const std::string file = Write(std::to_string(thread) + ".wrl",
                                     "#VRML V2.0 utf8\nShape { geometry Box {} appearance Appearance { material "
                                     "Material { diffuseColor 0 0 ." +
                                         std::to_string(blue) + " } } }");
      const KVNRWParamsLoadData parameters = KVNReadEverything();
      KVNEntityHandle model = nullptr;
      EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(file.c_str(), &parameters, &model), KVN_SUCCESS);
      return model;
    };
    for (int round = 0; round < 20; ++round) {
      // Blues have three digits, so that "." and the number make thousandths: thread 3 in round 19
      // gets 100 + 600 + 76 = 776, written as .776, and .777 for the second model. Threads are 200
      // apart but use less than 80, so a blue that belongs to another thread is noticed.
      const long blue = 100 + thread * 200 + round * 4;
      const KVNEntityHandle source = load(blue), model = load(blue + 1);
      {
        // The block ends both of these before their models are deleted below.
        const KVNGot<KVNAsmModelFileData> from(api.KVNAsmModelFileGet, source), to(api.KVNAsmModelFileGet, model);
        KVNEntityHandle copy = nullptr;
        EXPECT_EQ(api.KVNAsmProductOccurrenceDeepCopy(from->m_ppProductOccurrences[0], &copy), KVN_SUCCESS);
        EXPECT_EQ(api.KVNAsmProductOccurrenceInsertProductOccurrence(to->m_ppProductOccurrences[0], copy), KVN_SUCCESS);
      }
      // From now on the copy inside the other model is all that still needs the first blue. It has
      // to outlast its source while other threads load new colours.
      api.KVNAsmModelFileDelete(source);
      const std::string file = Path(std::to_string(thread) + ".prc");
      auto options = Prepared<KVNRWParamsExportPrcData>();
      EXPECT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &options, file.c_str(), nullptr), KVN_SUCCESS);
      EXPECT_EQ(BluesOf(model), (std::vector{blue, blue + 1}));
      api.KVNAsmModelFileDelete(model);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
  // Has to wait for the joins, as the threads use the global tables until they end.
  EXPECT_EQ(api.KVNGlobalFlush(), KVN_SUCCESS);
}

}  // namespace
}  // namespace kvn::test
