#include "demo_pdf.h"

#include <kvnlibs/helpers.h>

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace {

KVNPDFRgbColorData Color(double red, double green, double blue) {
  return {sizeof(KVNPDFRgbColorData), red, green, blue};
}
const KVNPDFRgbColorData kInk = Color(0.13, 0.16, 0.22), kPale = Color(0.45, 0.5, 0.58), kLine = Color(0.8, 0.83, 0.87),
                         kBand = Color(0.933, 0.945, 0.961);

// A4, in points.
constexpr int kLeft = 50, kRight = 545, kTop = 780;

// What the page has besides the model; the library fills it from there. Names in capitals stand for values.
constexpr const char* kCarousel = R"(
<ViewCarousel component-unique-id="Views" annot3d-unique-id="SCENE" left="50" right="545" top="378" bottom="306"
    orientation="horizontal" displayed-rows="1" displayed-cols="4" views-width="110" views-height="72" button-size="18"
    horizontal-margin="4" vertical-margin="0" text-displayed="1" poster-displayed="1" text-position="bottom"
    font-size="9" color="#738094" background="#FFFFFF" carousel-background="#FFFFFF"
    left-icon="iVBORw0KGgoAAAANSUhEUgAAACAAAAAgAQMAAABJtOi3AAAABlBMVEX///9zgJTPlMphAAAAAXRSTlMAQObYZgAAAEJJREFUeNpjY
MAKPoCIB0DMCCYOAAnmBiDBDiZAkvwggg9EyIAIGxBhASds4BJ8cMVgbWADwEaBDQUbD7YIYiUGAAA7HQphq75lLAAAAABJRU5ErkJggg=="
    right-icon="iVBORw0KGgoAAAANSUhEUgAAACAAAAAgAQMAAABJtOi3AAAABlBMVEX///9zgJTPlMphAAAAAXRSTlMAQObYZgAAAEBJREFUeNpj
YMAG+EEEO5hoABLMIILxAIh4ABIEEx9ARAGIsAARNiBCBk7YwCUK4IofwAwAGwU2FGw8O9xKTAAAdr8LJQ6jH6sAAAAASUVORK5CYII="/>)";
constexpr const char* kSearch = R"(
<Search component-unique-id="Search" annot3d-unique-id="SCENE" left="319" right="545" top="284" bottom="266"
    font-size="10" color="#212938" background="#EEF1F5"
    search-icon="iVBORw0KGgoAAAANSUhEUgAAACAAAAAgAQMAAABJtOi3AAAABlBMVEX///9zgJTPlMphAAAAAXRSTlMAQObYZgAAAGJJREFUeNp
tjrENgEAIRd/Fgs5bwDiDAxhdy/I2cCVHuREsLUzwH42JEZJHATyAT6xF8ArJT+jqBVZmyIzQK1UzDNg/ohtzsWFlaRZvPpfa/dCNXX5Mfjr5SXe7HN
gapvedB6vwFu3NZFneAAAAAElFTkSuQmCC">
  <widget id="text" width="130" height="18"/><widget id="criteria" width="76" height="18"/>
  <widget id="validate" width="20" height="18"/>
  <presets highlight-color="#FF8000"/>
  <targets><target name="in names" part-name-regex="*"/><target name="anywhere" part-name-regex="*" attr-name-regex="*"/>
  </targets>
</Search>)";
constexpr const char* kParts = R"(
<BOMTable component-unique-id="Parts" annot3d-unique-id="SCENE" left="50" right="545" top="252" bottom="BOTTOM"
    nb-rows="1" nb-visible-rows="ROWS" scrollbar="SCROLLBAR">
  <coldefs><column width="0.1" typename="#Computed #"/><column width="0.75" typename="#Computed NAME"/>
    <column width="0.15" typename="#Computed QTY"/></coldefs>
  <styles>
    <style id="head" font-family="Helvetica" font-weight="bold" font-size="10" color="#738094" background="#EEF1F5"/>
    <style id="styledef" font-family="Helvetica" font-size="10" color="#212938" background="#FFFFFF"/></styles>
  <presets highlight-color="#FF8000"/>
  <tr is-header="true" style="head"><td>No.</td><td>Part</td><td text-align="right">Pieces</td></tr>
</BOMTable>)";

class PdfWriter {
 public:
  explicit PdfWriter(const KVNInterface& kvn) : kvn_(kvn) {}

  KVNResultCode Write(KVNEntityHandle model, const std::string& title, const char* path) {
    Check(kvn_.KVNPDFDocumentCreateEmpty(&document_));
    auto information = KVNPrepared<KVNPDFDocumentInformationData>();
    information.m_pcTitle = title.c_str();
    information.m_pcCreator = "KVNLIBS demo";
    Check(kvn_.KVNPDFDocumentSetInformation(document_, &information));
    auto size = KVNPrepared<KVNPDFPageData>();
    size.m_ePageSize = kKVNPDFPageA4;
    Check(kvn_.KVNPDFDocumentCreateUniquePage(document_, &size, &page_));

    Text(title, kLeft, kTop - 10, 24, kInk, kKVNPDFHelveticaBold);
    Text("Turn the model, choose a view of it, search it, and click parts in the list or in the model.", kLeft,
         kTop - 30, 10, kPale);
    Model(model, {sizeof(KVNPDFRectData), kLeft + 2, 392, kRight - 2, kTop - 47});
    Widgets(model);
    kvn_.KVNRWParamsPrcWriteHelperFree(node_names_);
    Check(kvn_.KVNPDFDocumentSave(document_, path));
    kvn_.KVNPDFDocumentClose(document_);
    return code_;
  }

 private:
  // The first failure counts.
  void Check(KVNResultCode code) {
    if (code_ == KVN_SUCCESS) code_ = code;
  }

  void Model(KVNEntityHandle model, const KVNPDFRectData& rectangle) {
    const auto prc = KVNPrepared<KVNRWParamsExportPrcData>();
    auto artwork = KVNPrepared<KVNPDF3DArtworkData>();
    Check(kvn_.KVNPDF3DStreamCreateFromModelFileAsPRC(document_, model, &prc, &artwork.m_pStream, &node_names_));
    auto annotation = KVNPrepared<KVNPDF3DAnnotData>();
    Check(kvn_.KVNPDF3DArtworkCreate(document_, &artwork, &annotation.m_p3DArtwork));
    // Drawings are flat, and read from above.
    auto box = KVNPrepared<KVNBoundingBoxData>();
    kvn_.KVNMiscComputeBoundingBox(model, nullptr, &box);
    const double width = std::max(box.m_sMax.m_dX - box.m_sMin.m_dX, box.m_sMax.m_dY - box.m_sMin.m_dY);
    const bool is_drawing = box.m_sMax.m_dZ - box.m_sMin.m_dZ <= width / 1000;
    if (is_drawing) View(annotation.m_p3DArtwork, "Top", {0, 0, 1}, {0, 1, 0});
    View(annotation.m_p3DArtwork, "Isometric", {-1, -1, 0.8}, {0, 0, 1});
    View(annotation.m_p3DArtwork, "Front", {0, -1, 0}, {0, 0, 1});
    View(annotation.m_p3DArtwork, "Right", {1, 0, 0}, {0, 0, 1});
    if (!is_drawing) View(annotation.m_p3DArtwork, "Top", {0, 0, 1}, {0, 1, 0});

    annotation.m_eActivateWhen = 1;
    annotation.m_bShowToolbar = 1;
    annotation.m_sBackgroundColor = Color(1, 1, 1);
    annotation.m_eLighting = kKVNPDFLightCad;
    annotation.m_eRenderingStyle = kKVNPDFRenderSolid;
    annotation.m_pcName = "Model";
    Check(kvn_.KVNPDF3DAnnotCreate(document_, &annotation, &scene_));
    Check(kvn_.KVNPDFPageInsert3DAnnot(page_, scene_, &rectangle));

    Rectangle({sizeof(KVNPDFRectDoubleData), rectangle.m_iLeft - 1.5, rectangle.m_iBottom - 1.5,
               rectangle.m_iRight + 1.5, rectangle.m_iTop + 1.5},
              kLine, nullptr);
  }

  void Rectangle(const KVNPDFRectDoubleData& place, const KVNPDFRgbColorData& line, const KVNPDFRgbColorData* fill) {
    auto data = KVNPrepared<KVNPDFRectangleData>();
    data.m_sRect = place;
    data.m_sColor = line;
    data.m_pFillColor = fill;
    data.m_dWidth = fill ? 0 : 1;
    Check(kvn_.KVNPDFPageDrawRectangle(page_, &data));
  }

  // The whole model from one side; the first view is what the page opens with.
  void View(KVNPDF3DArtwork artwork, const char* name, const double (&from)[3], const double (&up)[3]) {
    double radius = 1, center[3] = {};
    Check(kvn_.KVNPDF3DArtworkGetBoundingSphere(artwork, &radius, center));
    const auto vector = [](double x, double y, double z) { return KVNVector3dData{sizeof(KVNVector3dData), x, y, z}; };
    auto data = KVNPrepared<KVNPDFViewData>();
    data.m_pcExternalName = data.m_pcInternalName = name;
    data.m_sTarget = vector(center[0], center[1], center[2]);
    data.m_sPosition =
        vector(center[0] + 3 * radius * from[0], center[1] + 3 * radius * from[1], center[2] + 3 * radius * from[2]);
    data.m_sUpVector = vector(up[0], up[1], up[2]);
    data.m_dZoomFactor = 1 / (2 * radius);
    data.m_bIsDefault = is_first_view_;
    data.m_sBackgroundColor = {sizeof(KVNGraphRgbColorData), 1, 1, 1};
    data.m_eLighting = kKVNPDFLightCad;
    data.m_eRenderingMode = kKVNPDFRenderSolidOutline;
    KVNPDFView view = nullptr;
    Check(kvn_.KVNPDFViewCreate(document_, &data, &view));
    Check(kvn_.KVNPDF3DArtworkAddView(artwork, view));
    is_first_view_ = false;
  }

  void Widgets(KVNEntityHandle model) {
    KVNPDFAnnotItem annotation{};
    Check(kvn_.KVNPDFFind3DAnnotFromUID(document_, nullptr, &annotation));
    char* scene = nullptr;
    Check(kvn_.KVNPDF3DAnnotGet3DAnnotUID(&annotation, &scene));
    if (!scene) return;
    const auto define = [&](auto&& function, std::string description, const Values& values = {}) {
      Replace("SCENE", scene, description);
      for (const auto& [name, value] : values) Replace(name, std::to_string(value), description);
      char* name = nullptr;
      Check(function(description.c_str(), &name));
      kvn_.KVNPDFFree(name);
    };
    define([&](auto... xml) { return kvn_.KVNPDFDefineViewCarouselFromXml(document_, page_, xml...); }, kCarousel);
    define([&](auto... xml) { return kvn_.KVNPDFDefineSearchFromXml(document_, page_, xml...); }, kSearch);
    if (const int parts = CountParts(model); parts > 0) {
      Text("Parts", kLeft, 270, 14, kInk, kKVNPDFHelveticaBold);
      // Below the cells of the header, so that no gap shines through between them.
      Rectangle({sizeof(KVNPDFRectDoubleData), kLeft + 0.5, 234.5, kRight, 251.5}, kBand, &kBand);
      const int rows = 1 + parts, shown = std::min(rows, 11);
      define([&](auto... xml) { return kvn_.KVNPDFDefineSlideTableFromXml(document_, page_, nullptr, xml...); },
             IsFromSolidWorks(model) ? WithConfigurations(kParts) : kParts,
             {{"BOTTOM", 252 - 18 * shown}, {"ROWS", shown}, {"SCROLLBAR", rows > shown ? 12 : 0}});
    }
    kvn_.KVNPDFFree(scene);
    Check(kvn_.KVNPDFUpdateDocumentDataWithViews(document_, nullptr, scene_, &annotation, model, node_names_, nullptr,
                                                 nullptr, nullptr, nullptr, 0, "KVNLIBS demo"));
  }

  using Values = std::vector<std::pair<std::string_view, int>>;
  static void Replace(std::string_view name, const std::string& value, std::string& text) {
    text.replace(text.find(name), name.size(), value);
  }

  bool IsFromSolidWorks(KVNEntityHandle model) {
    const KVNGot<KVNAsmModelFileData> file(kvn_.KVNAsmModelFileGet, model);
    return file->m_eModellerType == kKVNFormatSolidworks;
  }
  // Its files often have several configurations, and who buys a part has to know which.
  static std::string WithConfigurations(std::string table) {
    Replace("width=\"0.75\" typename=\"#Computed NAME\"/>",
            "width=\"0.55\" typename=\"#Computed NAME\"/><column width=\"0.2\" typename=\"SW-Configuration Name\"/>",
            table);
    Replace("<td>Part</td>", "<td>Part</td><td>Configuration</td>", table);
    return table;
  }

  int CountParts(KVNEntityHandle model) {
    uint32_t count = 0;
    KVNPDFBOMInfoElementInfo* rows = nullptr;
    KVNPDFBOMInfoNodesReferences* nodes = nullptr;
    Check(kvn_.KVNPDFGetBOMInfo(model, node_names_, kKVNPDFBOMParts, &count, &rows, &nodes));
    kvn_.KVNPDFFreeBOMInfo(static_cast<int32_t>(count), rows, nodes);
    return static_cast<int>(count);
  }

  void Text(const std::string& text, int x, int y, int size, const KVNPDFRgbColorData& color,
            int32_t font = kKVNPDFHelvetica) {
    auto data = KVNPrepared<KVNPDFTextData>();
    data.m_pcTextString = text.c_str();
    data.m_eFontName = font;
    data.m_iFontSize = size;
    data.m_sColor = color;
    KVNPDFText handle = nullptr;
    Check(kvn_.KVNPDFTextCreate(document_, &data, &handle));
    Check(kvn_.KVNPDFPageInsertText(page_, handle, x, y));
  }

  const KVNInterface& kvn_;
  KVNPDFDocument document_ = nullptr;
  KVNPDFPage page_ = nullptr;
  KVNPDF3DAnnot scene_ = nullptr;
  KVNRWParamsPrcWriteHelper* node_names_ = nullptr;
  bool is_first_view_ = true;
  KVNResultCode code_ = KVN_SUCCESS;
};

}  // namespace

KVNResultCode WritePdf(const KVNInterface& kvn, KVNEntityHandle model, const std::string& title, const char* path) {
  // The resources of the library stand beside it.
  if (const KVNResultCode code = kvn.KVNPDFInitializePDFLibAndResourceDirectory("."); code != KVN_SUCCESS) return code;
  const KVNResultCode code = PdfWriter(kvn).Write(model, title, path);
  kvn.KVNPDFTerminatePDFLib();
  return code;
}
