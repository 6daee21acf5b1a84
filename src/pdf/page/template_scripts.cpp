#include "pdf/page/template_scripts.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "pdf/scripts/script_pieces.h"
#include "pdflib/action.h"

namespace kvn::pdf {
namespace {

using pdflib::Object;
using Names = std::set<std::string, std::less<>>;

bool IsOfLibrary(std::string_view script) { return script.find("zb7n") != script.npos; }

std::vector<std::string> ScriptsOf(const pdflib::Document& document) {
  std::vector<std::string> scripts;
  for (const std::string& name : pdflib::DocumentScripts(document))
    if (std::string script = pdflib::DocumentScript(document, name); !IsOfLibrary(script))
      scripts.push_back(std::move(script));
  return scripts;
}

// "function total(", "var rate": what all scripts of a document share.
void FindDeclared(std::string_view script, Names& names) {
  const std::vector<ScriptPiece> pieces = PiecesOf(script);
  int depth = 0;
  for (size_t i = 0; i < pieces.size(); ++i) {
    depth += pieces[i].text == "{" ? 1 : pieces[i].text == "}" ? -1 : 0;
    if (depth != 0 || (pieces[i].text != "function" && pieces[i].text != "var")) continue;
    const ScriptPiece name = PieceBehind(pieces, i);
    if (name.kind == ScriptPiece::Word) names.emplace(name.text);
  }
}

using NewNames = std::map<std::string, std::string, std::less<>>;

std::string Renamed(std::string_view script, const NewNames& names) {
  const std::vector<ScriptPiece> pieces = PiecesOf(script);
  std::string renamed;
  for (size_t i = 0; i < pieces.size(); ++i) {
    const auto& [kind, text] = pieces[i];
    // Timers run texts.
    if (kind == ScriptPiece::Text && text.find('(') != text.npos) {
      renamed.append(1, text[0]).append(Renamed(text.substr(1, text.size() - 2), names)).append(1, text[0]);
      continue;
    }
    const auto known = kind == ScriptPiece::Word ? names.find(text) : names.end();
    const bool is_member = i > 1 && pieces[i - 1].text == "." && pieces[i - 2].text != "this";
    renamed += known == names.end() || is_member ? text : known->second;
  }
  return renamed;
}

}  // namespace

std::vector<Object> ActionsOn(const pdflib::Page& page) {
  std::vector<Object> owners{page.dictionary()}, actions;
  std::set<int> seen;
  for (const Object& annotation : page.Annotations())
    for (Object node = annotation; node && seen.insert(pdflib::Document::IdOf(node).number).second;
         node = annotation["Subtype"].IsName("Widget") ? node["Parent"] : Object())
      owners.push_back(node);
  for (const Object& owner : owners)
    for (const Object& action : pdflib::ActionsOf(owner))
      if (std::ranges::find(actions, action) == actions.end()) actions.push_back(action);
  return actions;
}

void ChangeScripts(const pdflib::Page& page, const std::function<std::string(std::string_view script)>& change) {
  const pdflib::Document document = page.document();
  for (Object action : ActionsOn(page)) {
    const std::string script = pdflib::ScriptOf(action), changed = change(script);
    if (changed != script) action.Set("JS", document.AddTextStream(changed));
  }
  for (const std::string& name : pdflib::DocumentScripts(document)) {
    const std::string script = pdflib::DocumentScript(document, name);
    if (IsOfLibrary(script)) continue;
    if (const std::string changed = change(script); changed != script)
      pdflib::SetDocumentScript(document, name, changed);
  }
}

void KeepApart(const pdflib::Page& page, const pdflib::Document& document) {
  const std::vector<std::string> present = ScriptsOf(document), scripts = ScriptsOf(page.document());
  const auto is_present = [&](const std::string& script) {
    return std::ranges::find(present, script) != present.end();
  };
  Names taken;
  for (const std::string& script : present) FindDeclared(script, taken);
  const auto numbered = [](const Names& names, int number) {
    NewNames renamed;
    for (const std::string& name : names) renamed[name] = name + "_" + std::to_string(number);
    return renamed;
  };
  // A script that calls what gets another name is another one too, with names of its own.
  Names shared;
  for (size_t count = ~size_t{0}; count != shared.size();) {
    count = shared.size();
    const NewNames names = numbered(shared, 2);
    for (const std::string& script : scripts) {
      Names declared;
      if (!is_present(script) || Renamed(script, names) != script) FindDeclared(script, declared);
      std::ranges::set_intersection(declared, taken, std::inserter(shared, shared.end()));
    }
  }
  if (shared.empty()) return;
  // The template may have come before, with the names that it got then.
  for (int number = 2;; ++number) {
    const NewNames names = numbered(shared, number);
    const bool are_free = std::ranges::none_of(names, [&](const auto& name) { return taken.contains(name.second); });
    const bool was_here =
        std::ranges::all_of(scripts, [&](const std::string& script) { return is_present(Renamed(script, names)); });
    if (are_free || was_here)
      return ChangeScripts(page, [&](std::string_view script) { return Renamed(script, names); });
  }
}

}  // namespace kvn::pdf
