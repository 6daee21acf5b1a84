// Layers of documents, made here or brought along by files.
#include <kvnlibs/pdf_page.h>

#include "pdf/call.h"
#include "pdf/page/images.h"
#include "pdflib/layer.h"

using namespace kvn;
using namespace kvn::pdf;

template <>
inline constexpr std::tuple kvn::kAllocated<KVNPDFLayerData>{&KVNPDFLayerData::m_pcName};

KVNResultCode KVNPDFLayerCreate(KVNPDFDocument document, const KVNPDFLayerData* data, KVNPDFLayer* layer) {
  if (layer) *layer = nullptr;
  return Call([&] {
    CheckData(data);
    Document& owner = Need<Document>(document);
    Require(layer, KVN_INVALID_ENTITY_NULL);
    const std::string name = TextFromHost(data->m_pcName);
    *layer = HandleOf(&owner.LayerOf(pdflib::AddLayer(owner.file, name, data->m_bInitiallyVisible == 1)));
  });
}

KVNResultCode KVNPDFLayerGet(KVNPDFLayer layer, KVNPDFLayerData* data) {
  return Get<Layer>(layer, data, [](const Layer& layer, KVNPDFLayerData& data) {
    data.m_pcName = CopyText(layer.group["Name"].Text());
    data.m_bInitiallyVisible = pdflib::IsVisible(layer.document->file, layer.group);
  });
}

KVNResultCode KVNPDFDocumentGetNumberLayers(KVNPDFDocument document, int32_t* count) {
  return Call([&] {
    const Document& object = Need<Document>(document);
    Require(count, KVN_INVALID_ENTITY_NULL);
    *count = static_cast<int32_t>(pdflib::Layers(object.file).size());
  });
}

KVNResultCode KVNPDFDocumentGetLayer(KVNPDFDocument document, int32_t index, KVNPDFLayer* layer) {
  if (layer) *layer = nullptr;
  return Call([&] {
    Document& object = Need<Document>(document);
    Require(layer, KVN_INVALID_ENTITY_NULL);
    const std::vector<pdflib::Object> layers = pdflib::Layers(object.file);
    Require(index >= 0 && static_cast<size_t>(index) < layers.size(), KVNPDF_INVALID_LAYER_INDEX);
    *layer = HandleOf(&object.LayerOf(layers[static_cast<size_t>(index)]));
  });
}

KVNResultCode KVNPDFDocumentGetLayerByName(KVNPDFDocument document, const char* name, KVNPDFLayer* layer) {
  if (layer) *layer = nullptr;
  return Call([&] {
    Document& object = Need<Document>(document);
    Require(name && layer, KVN_INVALID_ENTITY_NULL);
    for (const pdflib::Object& group : pdflib::Layers(object.file))
      if (group["Name"].Text() == name) return void(*layer = HandleOf(&object.LayerOf(group)));
  });
}

KVNResultCode KVNPDFDocumentSetLayersRBGroup(KVNPDFDocument document, int32_t count, const KVNPDFLayer* layers) {
  return Call([&] {
    const Document& object = Need<Document>(document);
    std::vector<pdflib::Object> groups;
    Require(count >= 0, KVN_INVALID_DATA);
    for (const KVNPDFLayer layer : ArrayOf(layers, count)) groups.push_back(NeedFor<Layer>(object, layer).group);
    pdflib::AddExclusiveLayers(object.file, groups);
  });
}

KVNResultCode KVNPDFImageSetLayer(KVNPDFImage image, KVNPDFLayer layer) {
  return Call([&] {
    Image& object = Need<Image>(image);
    const Layer& on = NeedFor<Layer>(*object.document, layer);
    Require(static_cast<bool>(object.placed), KVNPDF_IMAGE_NOT_INSERTED);
    object.placed.Set("OC", on.group);
  });
}
