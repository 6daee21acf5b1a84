// Documents made through the interface and read again from their files.
#pragma once

#include <string>

#include "base/files.h"
#include "host.h"
#include "pdflib/document.h"
#include "pdflib/judge.h"

namespace kvn::test {

class PdfTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    ASSERT_EQ(kvn.KVNPDFInitializePDFLib(), KVN_SUCCESS);
    ASSERT_EQ(kvn.KVNPDFDocumentCreateEmpty(&document), KVN_SUCCESS);
  }
  void TearDown() override {
    EXPECT_EQ(kvn.KVNPDFDocumentClose(document), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDFTerminatePDFLib(), KVN_SUCCESS);
    HostTest::TearDown();
  }

  KVNPDFPage AddPage() {
    auto data = Prepared<KVNPDFPageData>();
    data.m_ePageSize = kKVNPDFPageA4;
    KVNPDFPage page = nullptr;
    EXPECT_EQ(kvn.KVNPDFDocumentAppendNewPage(document, &data, &page), KVN_SUCCESS);
    return page;
  }

  // The path of the saved file, which is sound.
  std::string Save() {
    const std::string path = TemporaryPath(".pdf");
    EXPECT_EQ(kvn.KVNPDFDocumentSave(document, path.c_str()), KVN_SUCCESS);
    EXPECT_EQ(pdflib::FaultsOf(path), "");
    return path;
  }
  pdflib::Document Saved() { return pdflib::Document::Open(Save()); }

  KVNPDFDocument document = nullptr;
};

inline KVNPDFRgbColorData Rgb(double red, double green, double blue) {
  return {sizeof(KVNPDFRgbColorData), red, green, blue};
}

}  // namespace kvn::test
