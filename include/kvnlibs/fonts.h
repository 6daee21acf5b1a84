/* Fonts of markups. */
#ifndef KVNLIBS_FONTS_H
#define KVNLIBS_FONTS_H

#include <kvnlibs/shared.h>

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

typedef struct KVNFontData {
  uint16_t m_usDataSize;
  char* m_pcFamilyName;
  char* m_pcFontFilePath; /* ignored by Create; of the font that stands in when the family is missing */
  uint32_t m_eCharset;
  uint32_t m_uiSize;     /* 16 bits of it are kept */
  uint8_t m_cAttributes; /* as in the key */
} KVNFontData;
KVN_ASSERT_SIZE(KVNFontData, 40);

/* A null key releases the texts. */
KVNResultCode KVNGlobalFontKeyGet(const KVNFontKeyData* key, KVNFontData* data);
/* Only for families that this machine has. */
KVNResultCode KVNGlobalFontKeyCreate(const KVNFontData* data, KVNFontKeyData* key);

/* Texts stand on the x axis and begin at the origin. Lengths are in units of the model for a font as large as its size
   says; the height of a text is that of its capitals. */
KVNResultCode KVNGlobalFontTextBoxGet(const KVNFontKeyData* key, const char* text, double* width, double* height);
/* The scale leads from a font of size 1 to this one. */
KVNResultCode KVNGlobalFontTextBoxAndScaleGet(const KVNFontKeyData* key, const char* text, double* width,
                                              double* inverse_scale, double* scale);
/* The filled outlines of the text as a markup tessellation. They stray from the font's own by no more than the
   tolerance, a part of the font's size; 0 asks for the usual one and is replaced by it. A null key deletes the
   tessellation. */
KVNResultCode KVNGlobalFontTextTessellationGet(const KVNFontKeyData* key, const char* text,
                                               KVNEntityHandle* tessellation, double* tolerance);

KVN_END

#endif
