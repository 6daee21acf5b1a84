// Reads the headers of the kernel: a member that points into a model and isn't in the list of links would go on
// pointing at the source of a copy.
#include <gmock/gmock.h>

#include <filesystem>
#include <map>
#include <regex>
#include <set>

#include "base/files.h"

namespace kvn::kernel {
namespace {

using Matches = std::sregex_iterator;

// Not held by occurrences: made anew for each copy, or about whole models.
const std::set<std::string> kApart = {"TreeLinks", "Target",    "ModelFile", "FileContent",     "TreeNode",
                                      "ModelTree", "NodeNames", "BimRoot",   "BimRelationship", "BimData",
                                      "Node",      "BrepData",  "Body",      "ProEInformation", "VPicturePattern"};

struct Member {
  std::string holder, link, target, name;
};

struct Headers {
  Headers() {
    const std::regex classes("\n *(class|struct) (\\w+)([^;{]*)\\{");
    const std::regex bases("public (?:Of<)?(\\w+)");
    const std::regex aliases("\nusing (\\w+) = (\\w+)<");
    const std::regex members("\n +(?:std::vector<)?(Ref|Weak|Owned|Target)(?:<(\\w+)>)?>? (\\w+(?:, \\w+)*);");
    for (const char* folder : {"object", "model", "markup", "drawing", "features", "animation", "graphics"})
      for (const auto& file : std::filesystem::directory_iterator(std::string("../src/kernel/") + folder)) {
        if (file.path().extension() != ".h") continue;
        const std::string text = ReadFile(file.path().string()).value();
        std::map<ptrdiff_t, std::string> starts{{-1, ""}};
        for (Matches match(text.begin(), text.end(), classes), end; match != end; ++match) {
          starts[match->position()] = match->str(2);
          const std::string after = match->str(3);
          for (Matches base(after.begin(), after.end(), bases); base != end; ++base)
            base_of[match->str(2)] = base->str(1);
        }
        for (Matches match(text.begin(), text.end(), aliases), end; match != end; ++match)
          base_of[match->str(1)] = match->str(2);
        for (Matches match(text.begin(), text.end(), members), end; match != end; ++match) {
          const std::string names = match->str(3);
          const std::regex word("\\w+");
          for (Matches name(names.begin(), names.end(), word); name != end; ++name)
            found.push_back({std::prev(starts.upper_bound(match->position()))->second, match->str(1),
                             match->str(2).empty() ? "Object" : match->str(2), name->str()});
        }
      }
  }

  std::map<std::string, std::string> base_of;
  std::vector<Member> found;
};

std::set<std::string> WordsIn(const std::string& text, const char* pattern) {
  std::set<std::string> words;
  const std::regex word(pattern);
  for (Matches match(text.begin(), text.end(), word), end; match != end; ++match) words.insert(match->str(1));
  return words;
}

TEST(LinkListTest, NamesEveryMemberThatPointsIntoAModel) {
  const Headers headers;
  ASSERT_GT(headers.found.size(), 100u);
  const std::string list = ReadFile("../src/kernel/model/link_list.h").value();
  const std::string copier = ReadFile("../src/kernel/model/occurrence_copy.cpp").value();
  const size_t classes = copier.find("return CopyAs<");
  // With their bases, since a link may lead to any of them.
  std::set<std::string> copied =
      WordsIn(copier.substr(classes, copier.find(">(source)", classes) - classes), "(\\w+)[,>]");
  for (const std::string& name : std::set(copied))
    for (auto base = headers.base_of.find(name); base != headers.base_of.end();
         base = headers.base_of.find(base->second))
      copied.insert(base->second);
  ASSERT_TRUE(copied.contains("RepresentationItem"));
  const std::set<std::string> holders = WordsIn(list, "&(\\w+)::\\w+");

  for (const Member& member : headers.found) {
    if (kApart.contains(member.holder) || !copied.contains(member.target)) continue;
    if (member.link == "Owned" && !holders.contains(member.target)) continue;  // goes along with its owner
    EXPECT_THAT(list, testing::HasSubstr("&" + member.holder + "::" + member.name));
    EXPECT_TRUE(copied.contains(member.holder)) << member.holder << " isn't copied with what holds it";
  }
}

}  // namespace
}  // namespace kvn::kernel
