// PDF documents taken apart for other programs: their 3D data, their pages as pictures, and both for browsers.
#include <kvnlibs/web.h>

#include "frame/convert.h"
#include "kernel/formats/prc/prc.h"
#include "pdf/call.h"
#include "web/document_scene.h"

using namespace kvn;
using namespace kvn::web;

namespace {

pdflib::Document Open(const char* file) {
  try {
    return pdflib::Document::Open(WithSlashes(TextFromHost(file)));
  } catch (const pdflib::Error& error) {
    const KVNResultCode code = pdf::CodeOf(error);
    throw Refused{code == kPdfDamaged ? KVN_LOAD_INVALID_FILE_FORMAT : code};
  }
}

void Release(KVNPDFStreamData** streams, const uint32_t* count) {
  if (!streams || !count || !*streams) return;
  for (uint32_t i = 0; i < *count; ++i) FreeAllocated((*streams)[i].m_pcStream);
  FreeAllocated(std::exchange(*streams, nullptr));
}

}  // namespace

KVNResultCode KVNPDFGetStreams(const char* file, uint32_t marking, KVNPDFStreamData** streams, uint32_t* count) {
  return pdf::Call([&] {
    if (!file) {
      Release(streams, count);
      return KVN_SUCCESS;
    }
    Require(streams && count, kOutputNull);
    *streams = nullptr;
    *count = 0;
    const pdflib::Document document = Open(file);
    const std::vector<Artwork> artworks = ArtworksOf(document);
    Require(!artworks.empty(), KVNPDF_CANNOT_ACCESS_FILE);
    // One that can't be read costs its own data and the success, not the others.
    KVNResultCode result = KVN_SUCCESS;
    int32_t id = 0;
    CopyArray(artworks, *streams, *count, [&](const Artwork& artwork) {
      KVNPDFStreamData data{};
      data.m_bIsPrc = artwork.is_prc;
      data.m_iStreamId = id++;
      const KVNResultCode code = RunGuarded([&] {
        const std::string prc = kernel::WritePrc(*ModelOf(artwork, marking));
        Require(prc.size() <= UINT32_MAX, KVN_WRITE_ERROR);
        data.m_pcStream = CopyText(prc);
        data.m_uiStreamSize = static_cast<uint32_t>(prc.size());
      });
      if (result == KVN_SUCCESS) result = code;
      return data;
    });
    return result;
  });
}
