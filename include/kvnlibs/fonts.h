/* Fonts of markups. */
#ifndef KVNLIBS_FONTS_H
#define KVNLIBS_FONTS_H

#include <kvnlibs/base.h>

KVN_BEGIN

/* Names a font for the life of the process. */
typedef struct KVNFontKeyData {
  uint16_t m_usDataSize;
  int32_t m_iFontFamilyIndex;
  int32_t m_iFontStyleIndex;
  int32_t m_iFontSizeIndex;
  uint8_t m_cAttributes; /* bold 2, italic 4, underlined 8, struck out 16, overlined 32 */
} KVNFontKeyData;
KVN_ASSERT_SIZE(KVNFontKeyData, 20);

KVN_END

#endif
