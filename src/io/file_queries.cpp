// What a file is and holds.
#include <kvnlibs/file_queries.h>
#include <kvnlibs/graphics.h>

#include <map>

#include "base/files.h"
#include "frame/convert.h"
#include "frame/host_path.h"
#include "kernel/formats/file_information.h"
#include "kernel/formats/pdf/pdf.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNFileInformationData>{
    &KVNFileInformationData::m_pcInfoText1, &KVNFileInformationData::m_pcInfoText2,
    &KVNFileInformationData::m_pcInfoText3, &KVNFileInformationData::m_pcInfoText4};
template <>
inline constexpr std::tuple kAllocated<KVNFileThumbnailData>{&KVNFileThumbnailData::m_pucThumbnailData};
template <>
inline constexpr std::tuple kAllocated<KVN3DPDFStreamData>{&KVN3DPDFStreamData::m_pucStreamData};

namespace {

kernel::Source SourceOf(const char* file) {
  Require(file && *file, KVN_ERROR);
  kernel::Source source = kernel::Source::File(PathFromHost(file));
  Require(IsReadableFile(source.path()), KVN_LOAD_CANNOT_ACCESS_CADFILE);
  return source;
}

const kernel::Format& FormatOf(const kernel::Source& source) {
  const kernel::Format* const format = FindFormat(source);
  Require(format, KVN_LOAD_INVALID_FILE_FORMAT);
  return *format;
}

void CheckFormat(const kernel::Source& source, uint32_t code) {
  Require(IsOfFormat(source, code), KVN_LOAD_INVALID_FILE_FORMAT);
}

// Structures may declare a smaller size: only those bytes are read and written.
template <class D, class Query>
KVNResultCode Fill(const char* file, D* data, Query&& query) {
  return Enter([&] {
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    Require(data->m_usDataSize <= sizeof(D), KVN_INVALID_DATA_STRUCT_SIZE);
    const size_t size = data->m_usDataSize / sizeof(void*) * sizeof(void*);  // no half pointers
    D whole{};
    std::memcpy(&whole, data, size);
    if (file) {
      const kernel::Source source = SourceOf(file);
      const D before = whole;
      try {
        query(source, FormatOf(source), whole);
      } catch (...) {
        const auto release_new = [&](auto member) {
          if (whole.*member != before.*member) FreeAllocated(whole.*member);
        };
        std::apply([&](auto... member) { (release_new(member), ...); }, kAllocated<D>);
        throw;
      }
    } else {
      Release(whole);
    }
    std::memcpy(data, &whole, size);
    std::memset(static_cast<void*>(&whole), 0, size);
    Release(whole);  // what the host has no room for
  });
}

uint32_t PictureFormatOf(std::string_view picture) {
  return picture.starts_with("\x89PNG") ? kKVNPicturePng : picture.starts_with("BM") ? kKVNPictureBmp : kKVNPictureJpg;
}

void ReleaseAll(KVNFileContextData**& contexts, uint32_t count) {
  for (uint32_t i = 0; contexts && i < count; ++i) {
    KVNFileContextDelete(contexts[i]);
    FreeAllocated(contexts[i]);
  }
  FreeAllocated(std::exchange(contexts, nullptr));
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGetFileFormat(const char* file, uint32_t* format) {
  return Enter([&] {
    Require(format, KVN_INVALID_OUTPUT_NULL);
    *format = kKVNFormatUnknown;
    *format = FormatOf(SourceOf(file)).code;
  });
}

KVNResultCode KVNCheckFileFormat(const char* file, uint32_t format) {
  return Enter([&] { CheckFormat(SourceOf(file), format); });
}

KVNResultCode KVNGetFileInformation(const char* file, KVNFileInformationData* data) {
  return Fill(file, data, [](const kernel::Source& source, const kernel::Format& format, KVNFileInformationData& data) {
    const kernel::FileInformation information = InformationOf(source, format);
    data.m_eModellerType = format.code;
    data.m_pcInfoText1 = CopyNonEmptyText(information.system);
    data.m_pcInfoText2 = CopyNonEmptyText(information.program);
    data.m_pcInfoText3 = CopyNonEmptyText(information.version);
    data.m_pcInfoText4 = CopyNonEmptyText(information.time);
  });
}

KVNResultCode KVNExtractFileThumbnail(const char* file, KVNFileThumbnailData* data) {
  return Fill(file, data, [](const kernel::Source& source, const kernel::Format& format, KVNFileThumbnailData& data) {
    const auto picture = ThumbnailOf(source, format);
    if (!picture) return;
    CopyArray(*picture, data.m_pucThumbnailData, data.m_uiThumbnailSize);
    data.m_eThumbnailFormat = PictureFormatOf(*picture);
  });
}

KVNResultCode KVNGet3DPDFStreams(const char* file, KVN3DPDFStreamData** streams, int32_t* count) {
  return Enter([&] {
    if (!file) {
      if (!streams || !count) return;
      for (int32_t i = 0; *streams && i < *count; ++i) Release((*streams)[i]);
      FreeAllocated(std::exchange(*streams, nullptr));
      return;
    }
    Require(streams && count, KVN_INVALID_OUTPUT_NULL);
    Require(!*file || IsReadableFile(PathFromHost(file)), KVN_LOAD_INVALID_FILE_NAME);
    const kernel::Source source = SourceOf(file);
    CheckFormat(source, kKVNFormatPdf);
    const auto found = kernel::Find3DStreams(source);
    Require(found.has_value(), KVN_ERROR);
    *count = 0;
    if (found->empty()) return;
    FillArray(*found, *streams, *count, [](const kernel::Pdf3DStream& stream, KVN3DPDFStreamData& data) {
      data.m_usDataSize = 0;
      data.m_bIsPrc = stream.is_prc;
      CopyArray(stream.data, data.m_pucStreamData, data.m_uiStreamSize);
    });
  });
}

KVNResultCode KVNAsmGetFilesContextsFromModelFile(KVNEntityHandle model_file, uint32_t* count,
                                                  KVNFileContextData*** contexts) {
  return Enter([&] {
    if (!model_file) {
      if (count && contexts) ReleaseAll(*contexts, *count);
      return;
    }
    const auto& model = Need<kernel::ModelFile>(model_file);
    Require(count && contexts, KVN_INVALID_OUTPUT_NULL);
    std::map<std::string, std::vector<std::string>> names_by_file;
    for (const kernel::ProductOccurrence* occurrence : model.Occurrences()) {
      const kernel::ProductInformation* const information = occurrence->information();
      if (!information || information->file.empty()) continue;
      std::vector<std::string>& names = names_by_file[information->file];
      for (const kernel::ProductRecord& record : information->records)
        for (const std::string& name : record.names)
          if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
    }
    try {
      FillArray(names_by_file, *contexts, *count, [](const auto& entry, KVNFileContextData*& context) {
        context = AllocateArray<KVNFileContextData>(1);
        context->m_usDataSize = sizeof *context;
        context->m_pcFileName = CopyText(entry.first);
        CopyTexts(entry.second, context->m_ppcPaths, context->m_uiPathsSize);
      });
    } catch (const std::bad_alloc&) {
      ReleaseAll(*contexts, std::exchange(*count, 0));
      throw;
    }
  });
}

KVNResultCode KVNSettingsForPressivo(bool) {
  return Enter([] {});
}
