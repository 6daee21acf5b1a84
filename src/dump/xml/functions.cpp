// The XML dump of a model.
#include <kvnlibs/dump.h>

#include <algorithm>

#include "dump/xml/model_dump.h"
#include "frame/convert.h"
#include "frame/export_target.h"
#include "kernel/model/product_occurrence.h"

using namespace kvn;

KVNResultCode KVNAsmModelFileExportToXMLFile(KVNEntityHandle model_file, const KVNAsmModelFileExportToXMLData* data,
                                             const char* file, uint32_t* count, uint32_t** ids,
                                             KVNEntityHandle** occurrences) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    Require(data->m_usDataSize <= sizeof *data, KVN_INVALID_DATA_STRUCT_SIZE);
    Require(file, KVN_ERROR);
    CheckTarget(file);

    const xml::DumpOptions options{data->m_bExportUserData != 0, data->m_bExportTransformations != 0,
                                   data->m_bExportColorsAndMaterials != 0, data->m_bExportProductInformation != 0};
    const xml::Ids written = Made([&] {
      OutputFile output(file);
      TextOutput text(output);
      XmlWriter xml(text, "\t");
      xml::Ids ids = WriteModel(model, options, xml);
      text.Flush();
      if (!output.Commit()) throw WriteFailure{};
      return ids;
    });
    if (!count || !ids || !occurrences) return;

    std::vector<std::pair<KVNEntityHandle, uint32_t>> pairs;
    for (const auto& [occurrence, id] : written) pairs.emplace_back(HandleOf(occurrence), id);
    std::ranges::sort(pairs);
    CopyArray(pairs, *ids, *count, [](const auto& pair) { return pair.second; });
    CopyArray(pairs, *occurrences, *count, [](const auto& pair) { return pair.first; });
  });
}
