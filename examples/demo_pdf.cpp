#include "demo_pdf.h"

#include <algorithm>

namespace {

template <class Data>
Data Sized() {
  Data data{};
  data.m_usDataSize = sizeof data;
  return data;
}

KVNPDFRgbColorData Color(double red, double green, double blue) {
  return {sizeof(KVNPDFRgbColorData), red, green, blue};
}
const KVNPDFRgbColorData kInk = Color(0.13, 0.16, 0.22), kPale = Color(0.45, 0.5, 0.58), kLine = Color(0.8, 0.83, 0.87);

// A4, in points.
constexpr int kLeft = 50, kRight = 545, kTop = 780;

class PdfWriter {
 public:
  explicit PdfWriter(const KVNInterface& kvn) : kvn_(kvn) {}

  KVNResultCode Write(KVNEntityHandle model, const std::string& title, const std::vector<PartRow>& parts,
                      const char* path) {
    Check(kvn_.KVNPDFDocumentCreateEmpty(&document_));
    auto information = Sized<KVNPDFDocumentInformationData>();
    information.m_pcTitle = title.c_str();
    information.m_pcCreator = "KVNLIBS demo";
    Check(kvn_.KVNPDFDocumentSetInformation(document_, &information));
    auto size = Sized<KVNPDFPageData>();
    size.m_ePageSize = kKVNPDFPageA4;
    Check(kvn_.KVNPDFDocumentCreateUniquePage(document_, &size, &page_));

    Text(title, kLeft, kTop - 10, 24, kInk, kKVNPDFHelveticaBold);
    Text("Turn the model, pick a view in its toolbar, and click parts in the list or in the model.", kLeft, kTop - 30,
         10, kPale);
    Model(model, {sizeof(KVNPDFRectData), kLeft, 380, kRight, kTop - 45});
    if (!parts.empty()) PartsList(parts, 345);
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
    const auto prc = Sized<KVNRWParamsExportPrcData>();
    auto artwork = Sized<KVNPDF3DArtworkData>();
    artwork.m_sPMIColor.m_usDataSize = sizeof(KVNPDFRgbColorData);
    Check(kvn_.KVNPDF3DStreamCreateFromModelFileAsPRC(document_, model, &prc, &artwork.m_pStream, &node_names_));
    auto annotation = Sized<KVNPDF3DAnnotData>();
    Check(kvn_.KVNPDF3DArtworkCreate(document_, &artwork, &annotation.m_p3DArtwork));
    View(annotation.m_p3DArtwork, "Isometric", {-1, -1, 0.8}, {0, 0, 1});
    View(annotation.m_p3DArtwork, "Front", {0, -1, 0}, {0, 0, 1});
    View(annotation.m_p3DArtwork, "Right", {1, 0, 0}, {0, 0, 1});
    View(annotation.m_p3DArtwork, "Top", {0, 0, 1}, {0, 1, 0});

    annotation.m_eActivateWhen = 1;
    annotation.m_bShowToolbar = 1;
    annotation.m_sBackgroundColor = Color(1, 1, 1);
    annotation.m_eLighting = kKVNPDFLightCad;
    annotation.m_eRenderingStyle = kKVNPDFRenderSolid;
    annotation.m_pcName = "Model";
    Check(kvn_.KVNPDF3DAnnotCreate(document_, &annotation, &scene_));
    Check(kvn_.KVNPDFPageInsert3DAnnot(page_, scene_, &rectangle));

    auto frame = Sized<KVNPDFRectangleData>();
    frame.m_sRect = {sizeof frame.m_sRect, rectangle.m_iLeft - 1.0, rectangle.m_iBottom - 1.0, rectangle.m_iRight + 1.0,
                     rectangle.m_iTop + 1.0};
    frame.m_sColor = kLine;
    frame.m_dWidth = 1.5;
    Check(kvn_.KVNPDFPageDrawRectangle(page_, &frame));
  }

  // The whole model from one side; the first view is what the page opens with.
  void View(KVNPDF3DArtwork artwork, const char* name, const double (&from)[3], const double (&up)[3]) {
    double radius = 1, center[3] = {};
    Check(kvn_.KVNPDF3DArtworkGetBoundingSphere(artwork, &radius, center));
    const auto vector = [](double x, double y, double z) { return KVNVector3dData{sizeof(KVNVector3dData), x, y, z}; };
    auto data = Sized<KVNPDFViewData>();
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

  // The rows stand in one data table, the pieces in the model in another; who stands for whom is their relationship.
  void PartsList(const std::vector<PartRow>& parts, int top) {
    std::vector<std::string> texts, nodes;
    std::vector<KVNPDFMapIndexData> pieces, rows;
    for (const PartRow& part : parts) {
      const auto row = static_cast<int32_t>(texts.size()) / 4;
      for (const KVNEntityHandle piece : part.pieces) {
        const auto node = static_cast<int32_t>(nodes.size());
        pieces.push_back({sizeof(KVNPDFMapIndexData), row, node});
        rows.push_back({sizeof(KVNPDFMapIndexData), node, row});
        nodes.push_back(NodeName(piece));
      }
      texts.insert(texts.end(), {part.name, std::to_string(part.pieces.size()), std::to_string(part.faces),
                                 std::to_string(part.triangles)});
    }
    const KVNPDFDataTable part_table = DataTable(texts, 4), node_table = DataTable(nodes, 1);
    Relate(part_table, node_table, pieces);
    Relate(node_table, part_table, rows);

    const KVNPDFWidget list = ScrollTable(static_cast<int>(parts.size()), top);
    KVNPDFWidget model = nullptr;
    Check(kvn_.KVNPDF3DAnnotGet3DNodeScene(scene_, &model));
    const uint32_t columns[] = {0, 1, 2, 3};
    Check(kvn_.KVNPDFScrollTableBindToTable(list, part_table, 4, columns));
    Check(kvn_.KVNPDF3DNodeSceneBindToTable(model, node_table, 0));
    Check(kvn_.KVNPDFWidgetSetTargetBehaviour(list, model, kKVNPDFBehaviourHighlight));
    Check(kvn_.KVNPDFWidgetSetTargetBehaviour(model, list, kKVNPDFBehaviourSelect));
  }

  std::string NodeName(KVNEntityHandle piece) {
    char* name = nullptr;
    Check(kvn_.KVNEntityGetPdfNameFromWrite(piece, nullptr, node_names_, &name));
    const std::string text = name ? name : "";
    kvn_.KVNEntityGetPdfNameFromWrite(nullptr, nullptr, nullptr, &name);
    return text;
  }

  KVNPDFDataTable DataTable(const std::vector<std::string>& texts, int columns) {
    std::vector<char*> cells;
    for (const std::string& text : texts) cells.push_back(const_cast<char*>(text.c_str()));
    auto data = Sized<KVNPDFDataTableData>();
    data.m_iNbRows = static_cast<int32_t>(cells.size()) / columns;
    data.m_iNbColumns = columns;
    data.m_ppcTexts = cells.data();
    KVNPDFDataTable table = nullptr;
    Check(kvn_.KVNPDFDataTableCreate(document_, &data, &table));
    return table;
  }

  void Relate(KVNPDFDataTable source, KVNPDFDataTable target, const std::vector<KVNPDFMapIndexData>& rows) {
    auto data = Sized<KVNPDFDataRelationshipData>();
    data.m_pSourceTable = source;
    data.m_pTargetTable = target;
    data.m_iNbEntries = static_cast<int32_t>(rows.size());
    data.m_pEntries = rows.data();
    Check(kvn_.KVNPDFDataRelationshipCreate(document_, &data));
  }

  KVNPDFWidget ScrollTable(int rows, int top) {
    constexpr int kMostRows = 14, kScrollBar = 12;
    const bool scrolls = rows > kMostRows;
    const int widths[] = {scrolls ? 285 - kScrollBar : 285, 70, 70, 70};
    const char* const titles[] = {"Part", "Pieces", "Faces", "Triangles"};
    int x = kLeft;
    for (int i = 0; i < 4; x += widths[i++]) Text(titles[i], x + 2, top, 10, kPale, kKVNPDFHelveticaBold);
    auto style = Sized<KVNPDFTextFieldData>();
    style.m_sTextColor = kInk;
    style.m_iFontSize = 10;
    auto data = Sized<KVNPDFScrollTableData>();
    data.m_iNbRows = std::min(rows, kMostRows);
    data.m_iNbColumns = 4;
    data.m_iRowHeight = 18;
    data.m_piColumnWidths = widths;
    data.m_iScrollBarWidth = scrolls ? kScrollBar : 0;
    data.m_pCellStyle = &style;
    KVNPDFWidget table = nullptr;
    Check(kvn_.KVNPDFScrollTableCreate(document_, &data, &table));
    Check(kvn_.KVNPDFPageInsertScrollTable(page_, table, kLeft, top - 6));
    return table;
  }

  void Text(const std::string& text, int x, int y, int size, const KVNPDFRgbColorData& color,
            int32_t font = kKVNPDFHelvetica) {
    auto data = Sized<KVNPDFTextData>();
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

KVNResultCode WritePdf(const KVNInterface& kvn, KVNEntityHandle model, const std::string& title,
                       const std::vector<PartRow>& parts, const char* path) {
  if (const KVNResultCode code = kvn.KVNPDFInitializePDFLib(); code != KVN_SUCCESS) return code;
  const KVNResultCode code = PdfWriter(kvn).Write(model, title, parts, path);
  kvn.KVNPDFTerminatePDFLib();
  return code;
}
