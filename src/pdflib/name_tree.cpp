#include "pdflib/name_tree.h"

#include <ctime>
#include <set>

#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

constexpr size_t kNamesInLeaf = 64;

void ReadNode(const Object& node, std::map<std::string, Object>& names, std::set<QPDFObjGen>& seen) {
  const QPDFObjGen id = Qpdf(node).getObjGen();
  if (id.isIndirect() && !seen.insert(id).second) return;  // foreign files may hold circles
  const Object pairs = node["Names"], kids = node["Kids"];
  for (size_t i = 0; i + 1 < pairs.size(); i += 2) names.emplace(pairs[i].Bytes(), pairs[i + 1]);
  for (size_t i = 0; i < kids.size(); ++i) ReadNode(kids[i], names, seen);
}

Object MakeTree(const Document& document, const std::map<std::string, Object>& names) {
  std::vector<Object> leaves;
  for (auto name = names.begin(); name != names.end();) {
    std::vector<Object> pairs;
    const Object first = Bytes(name->first);
    Object last;
    for (size_t i = 0; i < kNamesInLeaf && name != names.end(); ++i, ++name) {
      last = Bytes(name->first);
      pairs.push_back(last);
      pairs.push_back(name->second);
    }
    if (names.size() <= kNamesInLeaf) return document.Add(Dictionary({{"Names", Array(std::move(pairs))}}));
    leaves.push_back(document.Add(Dictionary({{"Limits", Array({first, last})}, {"Names", Array(std::move(pairs))}})));
  }
  return document.Add(Dictionary({{"Kids", Array(std::move(leaves))}}));
}

}  // namespace

std::map<std::string, Object>& NameTree(const Document& document, std::string_view tree) {
  const auto [entry, is_new] = document.data().name_trees.try_emplace(std::string(tree));
  if (is_new) {
    std::set<QPDFObjGen> seen;
    ReadNode(document.catalog()["Names"][tree], entry->second, seen);
  }
  return entry->second;
}

void DocumentData::CompleteNameTrees() {
  const Document document(shared_from_this());
  for (const auto& [tree, names] : name_trees) {
    if (!names.empty()) document.DictionaryIn(document.catalog(), "Names").Set(tree, MakeTree(document, names));
    else if (Object all = document.catalog()["Names"]) all.Remove(tree);
  }
}

std::string PdfDate(int64_t seconds_since_1970) {
  const time_t time = seconds_since_1970;
  tm parts{};
  char text[32];
  gmtime_r(&time, &parts);
  return {text, strftime(text, sizeof text, "D:%Y%m%d%H%M%SZ", &parts)};
}

Object AddFileSpecification(const Document& document, const Attachment& attachment, std::string_view data) {
  const auto text_if_any = [](const std::string& text) { return text.empty() ? Object() : Text(text); };
  const Object stream =
      document.AddStream(data, {{"Type", Name("EmbeddedFile")},
                                {"Subtype", attachment.mime_type.empty() ? Object() : Name(attachment.mime_type)},
                                {"DL", data.size()},
                                {"Params", Dictionary({{"CreationDate", text_if_any(attachment.created)},
                                                       {"ModDate", text_if_any(attachment.modified)},
                                                       {"Size", data.size()}})}});
  return document.Add(Dictionary({{"Type", Name("Filespec")},
                                  {"F", Text(attachment.name)},
                                  {"UF", Bytes(MarkedUtf16(attachment.name))},
                                  {"Desc", text_if_any(attachment.description)},
                                  {"EF", Dictionary({{"F", stream}})}}));
}

void Attach(const Document& document, const Attachment& attachment, std::string_view data) {
  auto& files = NameTree(document, "EmbeddedFiles");
  std::string key = attachment.name;
  for (int number = 2; files.contains(TextStringBytes(key)); ++number)
    key = attachment.name + " " + std::to_string(number);
  files[TextStringBytes(key)] = AddFileSpecification(document, attachment, data);
}

}  // namespace kvn::pdflib
