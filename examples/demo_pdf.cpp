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
    Text("Click the model to turn it. Its views stand in the toolbar.", kLeft, kTop - 30, 10, kPale);
    Model(model, {sizeof(KVNPDFRectData), kLeft, 380, kRight, kTop - 45});
    Table(parts, 345);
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
    Check(kvn_.KVNPDF3DStreamCreateFromModelFileAsPRC(document_, model, &prc, &artwork.m_pStream, nullptr));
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
    KVNPDF3DAnnot handle = nullptr;
    Check(kvn_.KVNPDF3DAnnotCreate(document_, &annotation, &handle));
    Check(kvn_.KVNPDFPageInsert3DAnnot(page_, handle, &rectangle));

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

  void Table(const std::vector<PartRow>& parts, int y) {
    constexpr int kColumns[] = {390, 460, kRight}, kRowHeight = 18;
    const size_t room = static_cast<size_t>(y - 70) / kRowHeight, shown = std::min(parts.size(), room);
    Text("Part", kLeft, y, 10, kPale, kKVNPDFHelveticaBold);
    const char* const titles[] = {"Pieces", "Faces", "Triangles"};
    for (int i = 0; i < 3; ++i) TextBefore(titles[i], kColumns[i], y, 10, kPale, kKVNPDFHelveticaBold);
    Line(y - 6);
    for (size_t row = 0; row < shown; ++row) {
      y -= kRowHeight;
      const PartRow& part = parts[row];
      Text(part.name, kLeft, y, 10, kInk);
      const uint32_t numbers[] = {part.count, part.faces, part.triangles};
      for (int i = 0; i < 3; ++i) TextBefore(std::to_string(numbers[i]), kColumns[i], y, 10, kInk);
      Line(y - 6);
    }
    if (shown < parts.size())
      Text("and " + std::to_string(parts.size() - shown) + " more", kLeft, y - kRowHeight, 10, kPale);
  }

  void Line(double y) {
    auto line = Sized<KVNPDFLineData>();
    line.m_dX1 = kLeft;
    line.m_dX2 = kRight;
    line.m_dY1 = line.m_dY2 = y;
    line.m_sColor = kLine;
    line.m_dWidth = 1.5;
    Check(kvn_.KVNPDFPageDrawLine(page_, &line));
  }

  KVNPDFText Make(const std::string& text, int size, const KVNPDFRgbColorData& color, int32_t font) {
    auto data = Sized<KVNPDFTextData>();
    data.m_pcTextString = text.c_str();
    data.m_eFontName = font;
    data.m_iFontSize = size;
    data.m_sColor = color;
    KVNPDFText handle = nullptr;
    Check(kvn_.KVNPDFTextCreate(document_, &data, &handle));
    return handle;
  }
  void Text(const std::string& text, int x, int y, int size, const KVNPDFRgbColorData& color,
            int32_t font = kKVNPDFHelvetica) {
    Check(kvn_.KVNPDFPageInsertText(page_, Make(text, size, color, font), x, y));
  }
  void TextBefore(const std::string& text, int x, int y, int size, const KVNPDFRgbColorData& color,
                  int32_t font = kKVNPDFHelvetica) {
    const KVNPDFText handle = Make(text, size, color, font);
    double width = 0;
    Check(kvn_.KVNPDFTextGetWidth(handle, &width, nullptr));
    Check(kvn_.KVNPDFPageInsertText(page_, handle, x - static_cast<int>(width + 0.5), y));
  }

  const KVNInterface& kvn_;
  KVNPDFDocument document_ = nullptr;
  KVNPDFPage page_ = nullptr;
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
