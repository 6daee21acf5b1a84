// What all functions refuse that make something for a document.
#include "pdf_test.h"

namespace kvn::test {
namespace {

class RefusalTest : public PdfTest {
 protected:
  template <class D>
  void Check(const char* name, KVNResultCode (*create)(KVNPDFDocument, const D*, KVNEntityHandle*)) {
    SCOPED_TRACE(name);
    const D data = Prepared<D>();
    KVNEntityHandle made = document;
    EXPECT_EQ(create(nullptr, &data, &made), KVN_INVALID_ENTITY_NULL);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(create(page, &data, &made), KVN_INVALID_ENTITY_TYPE);
    EXPECT_EQ(create(document, &data, nullptr), KVN_INVALID_ENTITY_NULL);
    // Fields report a missing structure like a missing document.
    const KVNResultCode without_data = create(document, nullptr, &made);
    EXPECT_TRUE(without_data == KVN_INVALID_DATA_STRUCT_NULL || without_data == KVN_INVALID_ENTITY_NULL);
    for (const int change : {-1, 1}) {
      D wrong = data;
      wrong.m_usDataSize = static_cast<uint16_t>(wrong.m_usDataSize + change);
      made = document;
      EXPECT_EQ(create(document, &wrong, &made), KVN_INVALID_DATA_STRUCT_SIZE);
      EXPECT_EQ(made, nullptr);
    }
    api.KVNDllTerminate();
    EXPECT_EQ(create(document, &data, &made), KVN_INITIALIZE_NOT_CALLED);
    HostTest::SetUp();
    api.KVNPDFDocumentCreateEmpty(&document);
    page = AddPage();
  }

  KVNPDFPage page = nullptr;
};

TEST_F(RefusalTest, OfEveryCreateFunction) {
  page = AddPage();
#define KVN_CHECK(function) Check(#function, api.function)
  KVN_CHECK(KVNPDFDocumentAppendNewPage);
  KVN_CHECK(KVNPDFDocumentAppendNewPage2);
  KVN_CHECK(KVNPDFLayerCreate);
  KVN_CHECK(KVNPDFTextCreate);
  KVN_CHECK(KVNPDFTextCreateEx);
  KVN_CHECK(KVNPDFImageCreate);
  KVN_CHECK(KVNPDFLinkCreate);
  KVN_CHECK(KVNPDFViewCreate);
  KVN_CHECK(KVNPDF3DArtworkCreate);
  KVN_CHECK(KVNPDF3DArtworkCreate2);
  KVN_CHECK(KVNPDF3DAnnotCreate);
  KVN_CHECK(KVNPDFButtonCreate);
  KVN_CHECK(KVNPDFTextFieldCreate);
  KVN_CHECK(KVNPDFCheckBoxCreate);
  KVN_CHECK(KVNPDFRadioButtonCreate);
  KVN_CHECK(KVNPDFListBoxCreate);
  KVN_CHECK(KVNPDFDropDownListCreate);
  KVN_CHECK(KVNPDFDigitalSignatureCreate);
  KVN_CHECK(KVNPDFScrollTableCreate);
  KVN_CHECK(KVNPDF3DViewCarouselCreate);
  KVN_CHECK(KVNPDFDataTableCreate);
  KVN_CHECK(KVNPDFObjectDataTableCreate);
#undef KVN_CHECK
}

}  // namespace
}  // namespace kvn::test
