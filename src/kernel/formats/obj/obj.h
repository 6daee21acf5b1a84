// OBJ, with its materials in an MTL file beside it.
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/scene/maps.h"

namespace kvn::kernel {

inline constexpr MapName kObjMaps[] = {{"map_Ka", kAmbient},  {"map_Ks", kHighlights}, {"map_Ke", kEmission},
                                       {"map_d", kOpacity},   {"map_Bump", kHeights},  {"map_bump", kHeights},
                                       {"bump", kHeights},    {"norm", kNormals},      {"map_Pr", kRoughness},
                                       {"map_Pm", kMetalness}};

bool IsObj(const Source& source);
bool MayBeObj(const Source& source);
void ReadObj(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteObj(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kObjModule{.recognises = IsObj,
                                  .resembles = MayBeObj,
                                  .read = ReadObj,
                                  .write = WriteObj,
                                  .written = Format::Lines | Format::Looks};

}  // namespace kvn::kernel
