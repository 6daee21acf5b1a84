// The functions that take a C++ reference, for C++ hosts only. KVNInterface has them too, behind the others.
#pragma once

#include <set>
#include <string>

#include <kvnlibs/kvnlibs.h>

extern "C" {

// Short ways to the most common small models. The body data gives the context of the new body.
KVNResultCode KVNCreateRiBrepModelFromFace(KVNEntityHandle face, const KVNTopoBodyData* body, KVNEntityHandle& item);
KVNResultCode KVNCreateRiBrepModelFromSurface(KVNEntityHandle surface, const KVNTopoBodyData* body,
                                              KVNEntityHandle& item);
KVNResultCode KVNCreateRiCurveFromCurve(KVNEntityHandle curve, const KVNTopoBodyData* unused, KVNEntityHandle& item);
// One occurrence with one part that holds the item; the unit is the millimetre.
KVNResultCode KVNCreateModelFileFromRI(KVNEntityHandle item, KVNEntityHandle& model_file);

// The English name of a font family that is known under a localised one; the caller releases it. KVN_ERROR, and the
// name stays as it was, for a font that isn't here.
KVNResultCode KVNMiscGetEnglishFontNameFromLocalFontName(const char16_t* local_name, char*& english_name);

// Chooses which views of a model become views of its 3D PDF, and turns their cameras around the model. Filter 1 keeps
// the views whose names contain the text, 2 those whose names don't; 0 keeps all.
KVNResultCode KVNPDFUpdateViewsFromModelFile(KVNEntityHandle model_file, const KVNRWParamsPrcWriteHelper* helper,
                                             bool exclude_inherited, int32_t& filter, const char* text);

// The pictures that scripts find by name, in any file. Pixels come row by row, 8 bits a component.
KVNResultCode KVNPDFDocumentGetImageIconAsStream(KVNPDDoc document, const char* name, char** pixels, int32_t& width,
                                                 int32_t& height, int32_t& color_space);
KVNResultCode KVNPDFDocumentGetEveryImageName(KVNPDDoc document, std::set<std::string>& names);
KVNResultCode KVNPDFDocumentDeleteImageName(KVNPDDoc document, std::string name);

// KVNPDFDocumentUpdateData, and then the tables from data files.
KVNResultCode KVNPDFDocumentUpdateDataWithXML(KVNPDFDocument document, const char* annotation_uid, int32_t page_index,
                                              const void* unused, KVNEntityHandle model_file,
                                              const KVNRWParamsExportPrcData* prc, KVNRWParamsPrcWriteHelper** helper,
                                              const KVNPDF3DArtworkData2* artwork, const KVNPDF3DAnnotData* annotation,
                                              uint8_t standard_views, const KVNPDFViewData* default_view,
                                              const char* attributes_file, const char* field_values_file,
                                              const char* const* data_files, int32_t data_file_count,
                                              const char* bom_file, bool exclude_inherited, uint32_t& filter,
                                              const char* filter_text, uint8_t posters, uint8_t all_states);
}
