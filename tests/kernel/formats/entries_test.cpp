// Files that hold several models, read by a module that plays a script, and copies of components in a cache.
#include "kernel/formats/entries.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "base/files.h"
#include "kernel/formats/component_cache.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

// "A(B C) D" as products. It finds them in its first run and notes what each run was asked for.
class Script {
 public:
  Script(uint32_t format, const char* products) : products_(products) { model->modellers = {format}; }

  void operator()(const Choice& choice) {
    std::string run = choice.only_structure ? "structure" : "";
    if (choice.one_configuration) run += "configuration:" + choice.configuration;
    if (choice.container) run += choice.container->name() + "/";
    for (const auto& occurrence : choice.occurrences) run += occurrence->name();
    runs.push_back(run.empty() ? "all" : run);
    if (model->roots.empty()) Build();
  }

  Ref<ModelFile> model = Make<ModelFile>();
  std::vector<std::string> runs;

 private:
  void Build() {
    std::vector<ProductOccurrence*> open;
    ProductOccurrence* last = nullptr;
    for (const char* at = products_; *at; ++at) {
      if (*at == '(') open.push_back(last);
      if (*at == ')') open.pop_back();
      if (!std::isalpha(*at)) continue;
      auto product = Make<ProductOccurrence>();
      product->set_name({*at});
      last = product.get();
      if (open.empty()) model->roots.push_back(product);
      else open.back()->AddChild(product.get());
    }
  }

  const char* const products_;
};

TEST(EntriesTest, HostsChooseAmongTheModelsOfAFile) {
  constexpr auto Session = ReadFromSession;
  constexpr auto Project = ReadFromProject;
  constexpr auto Configurations = ReadConfiguration;
  const struct {
    void (*read)(const ChosenRead&, const EntryOptions&, ModelFile&);
    uint32_t format;
    const char* products;
    EntryOptions entries;
    ReadStatus status;
    std::vector<std::string> runs;
  } cases[] = {
      {Session, 2, "A B C", {false, {"B", "x", "c"}}, ReadStatus::Read, {"structure", "BC"}},
      {Session, 2, "A B C", {}, ReadStatus::SeveralModels, {"structure"}},
      {Session, 2, "A B C", {false, {"x"}}, ReadStatus::NoSuchEntry, {"structure"}},
      {Session, 2, "A(B)", {}, ReadStatus::Read, {"structure", "A"}},
      {Session, 2, "", {}, ReadStatus::NoModel, {"structure"}},
      {Session, 18, "A B", {}, ReadStatus::Read, {"structure", "A"}},
      {Project, 19, "P(L(M(V W) N) K)", {true, {}}, ReadStatus::Read, {"all"}},
      {Project, 19, "P(L(M(V W) N) K)", {false, {"l"}}, ReadStatus::Read, {"structure", "P/L"}},
      {Project, 19, "P(L(M(V W) N) K)", {false, {"L", "M", "W", "x"}}, ReadStatus::Read, {"structure", "P/W"}},
      {Project, 19, "P(L(M(V W) N) K)", {false, {"L", "x"}}, ReadStatus::NoSuchEntry, {"structure"}},
      {Project, 19, "P(L)", {}, ReadStatus::Read, {"structure", "P/P"}},
      {Configurations, 22, "A B", {false, {"long"}}, ReadStatus::Read, {"configuration:long"}},
      {Configurations, 22, "A B", {}, ReadStatus::SeveralModels, {"configuration:"}},
      {Configurations, 22, "A", {}, ReadStatus::Read, {"configuration:"}},
      {Configurations, 22, "A B", {true, {}}, ReadStatus::Read, {"all"}},
  };
  for (const auto& [read, format, products, entries, status, runs] : cases) {
    SCOPED_TRACE(testing::Message() << "format " << format << ", " << testing::PrintToString(entries.names));
    Script script(format, products);
    ReadStatus answered = ReadStatus::Read;
    try {
      read(std::ref(script), entries, *script.model);
    } catch (const ReadFailure& failure) {
      answered = failure.status;
    }
    EXPECT_EQ(answered, status);
    EXPECT_EQ(script.runs, runs);
  }
}

TEST(ComponentCacheTest, FindsCopiesByTheNameOfTheirOriginal) {
  namespace fs = std::filesystem;
  const fs::path root = TemporaryPath("");
  const std::string mark(24, 'x');
  const auto add = [&](const std::string& file) {
    fs::create_directories((root / file).parent_path());
    ASSERT_TRUE(WriteFile((root / file).string(), "copy"));
  };
  add("cgr/#2/parts/a.CATPart" + mark);
  add("cgr/#2/parts/a.CATPart" + mark + "x");  // somebody else's
  add("cgr/#19/b.CATPart" + mark);
  add("cgr/CATDLNAMES/LIB/c.CATPart" + mark);
  add("cgr/library/d.CATPart" + mark);
  add("secret.CATPart" + mark);
  ComponentCache cache(root.string(), {{"/library", "", false}});
  const std::pair<const char*, const char*> cases[] = {
      {"C:\\parts\\a.CATPart", "cgr/#2/parts/a.CATPart"},
      {"c:/parts/a.CATPart", "cgr/#2/parts/a.CATPart"},
      {"Z:\\b.CATPart", "cgr/#19/b.CATPart"},
      {"\x01\x02\\LIB\\c.CATPart", "cgr/CATDLNAMES/LIB/c.CATPart"},
      {"D:\\elsewhere\\d.CATPart", "cgr/library/d.CATPart"},
      {"C:\\parts\\e.CATPart", nullptr},
      {"..\\secret.CATPart", nullptr},
      {"", nullptr},
  };
  for (const auto& [reference, copy] : cases) {
    const auto found = cache.Find(reference);
    ASSERT_EQ(found.has_value(), copy != nullptr) << reference;
    if (!copy) continue;
    EXPECT_TRUE(fs::equivalent(*found, root / (copy + mark))) << reference << ": " << *found;
  }
  fs::remove_all(root);
}

}  // namespace
}  // namespace kvn::kernel
