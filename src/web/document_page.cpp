#include "web/document_page.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "base/base64.h"
#include "base/files.h"
#include "base/json.h"
#include "base/xml.h"
#include "frame/convert.h"
#include "frame/host_path.h"
#include "web/document_description.h"

namespace kvn::web {
namespace {

constexpr uint32_t kEverythingInside = 2;  // as a mode of the export
constexpr auto npos = std::string::npos;

std::string Read(const std::string& path) {
  std::optional<std::string> text = ReadFile(path);
  if (!text) std::fprintf(stderr, "%s not found\n", path.c_str());
  Require(text.has_value(), KVN_LOAD_INVALID_FILE_NAME);
  return std::move(*text);
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = text.find(from); at != npos; at = text.find(from, at + to.size())) text.replace(at, from.size(), to);
}

// A script inside a page ends at the first end tag, wherever that stands.
std::string ScriptElement(std::string script) {
  ReplaceAll(script, "</script", "<\\/script");
  return "<script>\n" + script + "\n";
}

std::string ScriptText(std::string_view text) {
  std::string script = JsonText(text);
  ReplaceAll(script, "<", "\\u003C");
  return script;
}

// Pictures that scripts make may be shown too.
void AllowBlobs(std::string& page) {
  const size_t policy = page.find("<meta http-equiv=\"Content-Security-Policy\"");
  const size_t value = policy == npos ? npos : page.find("content=\"", policy);
  const size_t value_end = value == npos ? npos : page.find('"', value + 9);
  const size_t pictures = value_end == npos ? npos : page.rfind("img-src", value_end);
  Require(pictures != npos && pictures > value && page.find('\n', policy) > value_end, KVN_ERROR);
  page.insert(std::min(page.find(';', pictures), value_end), " blob:");
}

// The entries follow the "meta" lines of the template.
void SetTitle(const PageInformation& information, std::string& page) {
  std::string title = information.title, entries;
  for (const auto& [key, value] : information.entries) {
    if (key == "title" && !information.has_own_title) title = value;
    entries += "\t<meta name=\"" + XmlText(key) + "\" content=\"" + XmlText(value) + "\">\n";
  }
  size_t line = page.find("<meta");
  Require(line != npos, KVN_WRITE_HTMLCONVERSION_FAILED);
  do line = page.find('\n', line) + 1;
  while (line != 0 && page.substr(line, page.find('\n', line) - line).find("<meta") != npos);
  Require(line != 0, KVN_WRITE_HTMLCONVERSION_FAILED);
  page.insert(line, entries);
  const size_t begin = page.find("<title>"), end = page.find("</title>", begin);
  if (!title.empty() && end != npos) page.replace(begin + 7, end - begin - 7, XmlText(title));
}

// Style sheets and scripts of the template, put where their tags stand.
struct Reference {
  std::string_view tag, attribute, end;
};
template <class Element>
void PutInside(std::string& page, const std::string& folder, const Reference& reference, Element&& element) {
  for (size_t at = page.find(reference.tag); at != npos; at = page.find(reference.tag, at + 1)) {
    const size_t tag_end = page.find('>', at), found = page.find(reference.attribute, at);
    if (tag_end == npos || found > tag_end) continue;  // it has its text already
    const size_t name = found + reference.attribute.size();
    const size_t end = page.find(reference.end, tag_end);
    Require(end != npos, KVN_WRITE_HTMLCONVERSION_FAILED);
    const std::string text = element(Read(folder + page.substr(name, page.find('"', name) - name)));
    page.replace(at, end + reference.end.size() - at, text);
    at += text.size() - 1;
  }
}

std::string ParametersScript(uint32_t options) {
  struct Parameter {
    uint32_t option;
    const char *name, *with, *without;
  };
  constexpr Parameter kParameters[] = {{kKVNWebViewerToolbar, "toolbar", "", "none"},
                                       {kKVNWebViewerModelTree, "modeltree", "", "none"},
                                       {kKVNWebViewerViewNavigation, "viewNav", "show", ""},
                                       {kKVNWebViewerDebug, "debug", "true", ""}};
  std::string script;
  for (const auto& [option, name, with, without] : kParameters)
    if (const std::string value = options & option ? with : without; !value.empty())
      script += "Orvix.Window.setUrlParameter(\"" + std::string(name) + "\", \"" + value + "\");\n";
  return script;
}

// The page of a model names the viewer's scripts, or has them already.
std::string ModelPage(std::string page, const std::string& viewer_folder, bool everything_inside) {
  for (const std::string script : {"js/Orvix.js", "js/velocor/events.js"}) {
    const std::string tag = "<script src=\"/" + script + "\">";
    if (page.find(tag) == npos) continue;
    ReplaceAll(page, tag,
               everything_inside ? ScriptElement(Read(viewer_folder + script)) : "<script src=\"" + script + "\">");
  }
  return page;
}

bool IsNumber(const std::string& text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// Whether a path can't leave the folder that it begins in.
bool StaysInside(const std::string& path) {
  const std::filesystem::path parts = WithSlashes(path);
  return !path.empty() && parts.is_relative() && std::ranges::find(parts, "..") == parts.end();
}

void Fill(std::string_view name, const std::string& text, std::string& page) {
  const std::string begin = "//['" + std::string(name) + "_BEGIN']", end = "//['" + std::string(name) + "_END']";
  const size_t first = page.find(begin), last = page.find(end, first);
  if (last != npos) page.replace(first, last + end.size() - first, text);
}

}  // namespace

std::string DocumentPage(const std::string& description, const KVNRWParamsExportHtmlData& data) {
  Require(data.m_psOfflineHtml && data.m_psOfflineHtml->m_pcViewerTemplatePath, KVN_INVALID_OUTPUT_NULL);
  const std::string page_template = PathFromHost(data.m_psOfflineHtml->m_pcViewerTemplatePath);
  const std::string viewer_folder = SplitPath(page_template).folder;
  const bool everything_inside = data.m_eOfflineHtmlMode == kEverythingInside;
  std::string page = Read(page_template);
  AllowBlobs(page);

  Require(data.m_eDescriptionFormat <= 1, KVN_ERROR);
  const bool is_json = data.m_eDescriptionFormat == 1;
  const std::string described = Read(description);
  const PageInformation information = is_json ? ReadJsonDescription(described) : ReadXmlDescription(described);
  SetTitle(information, page);
  if (everything_inside) {
    PutInside(page, viewer_folder, {"<link", "href=\"", ">"},
              [](const std::string& text) { return "<style>\n" + text + "\n</style>"; });
    PutInside(page, viewer_folder, {"<script", "src=\"", "</script>"},
              [](const std::string& text) { return ScriptElement(text) + "</script>"; });
  }

  const PathParts parts = SplitPath(description);
  std::string models = ParametersScript(data.m_psOfflineHtml->m_uiViewerOptions) + "var annot3dBase64 = new Map();";
  for (const std::string& stream : information.streams) {
    Require(IsNumber(stream), KVN_WRITE_HTMLCONVERSION_FAILED);
    const std::string model = Read(parts.folder + "Wqs" + parts.name + "_" + stream + ".html");
    const std::string name = "iframeSrcDoc" + stream;
    models += "\nvar " + name + "=atob('" + ToBase64(ModelPage(model, viewer_folder, everything_inside)) +
              "');\nannot3dBase64.set(\"" + name + "\"," + name + ");";
  }
  std::string files;
  for (const Companion& file : information.files) {
    Require(StaysInside(file.path), KVN_WRITE_HTMLCONVERSION_FAILED);
    files += "\nacrobatLayer.orvix.setEmbeddedFileBase64(" + ScriptText(file.name) + ", \"" +
             ToBase64(Read(parts.folder + parts.name + "/" + file.path)) + "\");";
  }
  const std::string variable = is_json ? "json_document" : "xml_document";
  const std::string open = is_json ? "OpenDocumentFromJson" : "OpenDocumentFromXml";
  Fill("MONOLITHICHTML", models, page);
  Fill("BASE64",
       "let loaderDiv = document.getElementById(\"loader\");\nlet loaderInfo = "
       "document.getElementById(\"loader-info\");\n"
       "loaderInfo.textContent = \"Loading.Please wait...\";\nconst " +
           variable + " = decodeURIComponent(escape(atob('" + ToBase64(described) + "')));\nOrvix.PdfQuaddle." + open +
           "(" + variable + ").then(\n()=>{" + files + "});",
       page);
  return page;
}

}  // namespace kvn::web
