// Documents made through the interface and read again from their files.
#pragma once

#include <string>
#include <vector>

#include "base/files.h"
#include "host.h"
#include "pdflib/document.h"
#include "pdflib/judge.h"

namespace kvn::test {

class PdfTest : public HostTest {
 protected:
  // The library must be running before a document can be made. TearDown goes the other way: the
  // document is closed before the library ends.
  void SetUp() override {
    HostTest::SetUp();
    ASSERT_EQ(api.KVNPDFInitializePDFLib(), KVN_SUCCESS);
    ASSERT_EQ(api.KVNPDFDocumentCreateEmpty(&document), KVN_SUCCESS);
  }
  void TearDown() override {
    EXPECT_EQ(api.KVNPDFDocumentClose(document), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFTerminatePDFLib(), KVN_SUCCESS);
    HostTest::TearDown();
  }

  // The helpers that return a handle use EXPECT, since the ASSERT macros only work in functions
  // that return void. After a failure the handle may be null and the test goes on.
  KVNPDFPage AddPage() {
    auto data = Prepared<KVNPDFPageData>();
    data.m_ePageSize = kKVNPDFPageA4;
    KVNPDFPage page = nullptr;
    EXPECT_EQ(api.KVNPDFDocumentAppendNewPage(document, &data, &page), KVN_SUCCESS);
    return page;
  }

  // Row after row.
  KVNPDFDataTable AddTable(int32_t columns, const std::vector<const char*>& texts, bool has_objects = false) {
    auto data = Prepared<KVNPDFDataTableData>();
    data.m_iNbColumns = columns;
    // Six texts in two columns give three rows. The division drops a remainder, so a seventh text
    // would be left out, and columns must not be 0.
    data.m_iNbRows = static_cast<int32_t>(texts.size()) / columns;
    data.m_ppcTexts = const_cast<char**>(texts.data());
    KVNPDFDataTable table = nullptr;
    // Both creators take the same arguments, so only the function differs between the two kinds of
    // table.
    const auto create = has_objects ? api.KVNPDFObjectDataTableCreate : api.KVNPDFDataTableCreate;
    EXPECT_EQ(create(document, &data, &table), KVN_SUCCESS);
    return table;
  }

  // That is never looked into.
  KVNPDF3DStream StreamWithoutModel() {
    const std::string path = TemporaryPath(".prc");
    EXPECT_TRUE(WriteFile(path, "PRC"));
    KVNPDF3DStream stream = nullptr;
    EXPECT_EQ(api.KVNPDF3DStreamCreateFromFile(document, path.c_str(), 1, &stream), KVN_SUCCESS);
    return stream;
  }
  KVNPDF3DArtwork AddArtwork(KVNPDF3DStream stream) {
    auto data = Prepared<KVNPDF3DArtworkData>();
    data.m_pStream = stream;
    KVNPDF3DArtwork artwork = nullptr;
    EXPECT_EQ(api.KVNPDF3DArtworkCreate(document, &data, &artwork), KVN_SUCCESS);
    // The stand-in of the viewer has views of these names.
    for (const char* name : {"First", "Second", "Third"}) {
      auto view = Prepared<KVNPDFViewData>();
      view.m_pcExternalName = view.m_pcInternalName = name;
      // The camera stands on the z axis with y as up, so the up vector is not parallel to the line
      // towards the origin.
      view.m_sPosition.m_dZ = 10;
      view.m_sUpVector.m_dY = 1;
      view.m_dZoomFactor = 1;
      KVNPDFView handle = nullptr;
      EXPECT_EQ(api.KVNPDFViewCreate(document, &view, &handle), KVN_SUCCESS);
      EXPECT_EQ(api.KVNPDF3DArtworkAddView(artwork, handle), KVN_SUCCESS);
    }
    return artwork;
  }
  // This overload makes an artwork without views; pass the result of AddArtwork to the other one
  // when a test needs them.
  KVNPDF3DAnnot AddScene(KVNPDFPage page, const char* name) {
    auto artwork = Prepared<KVNPDF3DArtworkData>();
    artwork.m_pStream = StreamWithoutModel();
    KVNPDF3DArtwork made = nullptr;
    EXPECT_EQ(api.KVNPDF3DArtworkCreate(document, &artwork, &made), KVN_SUCCESS);
    return AddScene(page, name, made);
  }
  KVNPDF3DAnnot AddScene(KVNPDFPage page, const char* name, KVNPDF3DArtwork artwork) {
    auto data = Prepared<KVNPDF3DAnnotData>();
    data.m_p3DArtwork = artwork;
    data.m_pcName = name;
    KVNPDF3DAnnot annotation = nullptr;
    EXPECT_EQ(api.KVNPDF3DAnnotCreate(document, &data, &annotation), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 10, 20, 110, 70};
    EXPECT_EQ(api.KVNPDFPageInsert3DAnnot(page, annotation, &rectangle), KVN_SUCCESS);
    return annotation;
  }

  // The path of the saved file, which is sound.
  std::string Save() {
    const std::string path = TemporaryPath(".pdf");
    EXPECT_EQ(api.KVNPDFDocumentSave(document, path.c_str()), KVN_SUCCESS);
    // Comparing with an empty string puts the faults themselves into the failure message. Every
    // test that saves through here checks its file this way.
    EXPECT_EQ(pdflib::FaultsOf(path), "");
    return path;
  }
  // The result is read from a file, so later changes to document do not show in it; call again
  // after them.
  pdflib::Document Saved() { return pdflib::Document::Open(Save()); }

  KVNPDFDocument document = nullptr;
};

// The struct size goes in first, because calls check it and refuse a colour whose size is 0.
inline KVNPDFRgbColorData Rgb(double red, double green, double blue) {
  return {sizeof(KVNPDFRgbColorData), red, green, blue};
}

}  // namespace kvn::test
