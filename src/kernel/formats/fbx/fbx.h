// FBX from 7.1 on, binary or text; written as binary 7.4.
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/scene/maps.h"

namespace kvn::kernel {

// The properties that textures belong to. The format itself knows no metalness: modellers have words of their own.
inline constexpr MapName kFbxMaps[] = {{"DiffuseColor", kColors},
                                       {"AmbientColor", kAmbient},
                                       {"SpecularColor", kHighlights},
                                       {"EmissiveColor", kEmission},
                                       {"NormalMap", kNormals},
                                       {"Bump", kHeights},
                                       {"Maya|TEX_color_map", kColors},
                                       {"Maya|TEX_normal_map", kNormals},
                                       {"Maya|TEX_emissive_map", kEmission},
                                       {"Maya|TEX_roughness_map", kRoughness},
                                       {"Maya|TEX_metallic_map", kMetalness},
                                       {"Maya|TEX_ao_map", kOcclusion},
                                       {"3dsMax|Parameters|base_color_map", kColors},
                                       {"3dsMax|Parameters|bump_map", kHeights},
                                       {"3dsMax|Parameters|emission_map", kEmission},
                                       {"3dsMax|Parameters|roughness_map", kRoughness},
                                       {"3dsMax|Parameters|metalness_map", kMetalness}};

// A property of geometries that we write: what the only body of a part is called, where the part has another name.
inline constexpr std::string_view kFbxItemName = "ItemName";

bool IsFbx(const Source& source);
FileInformation DescribeFbx(const Source& source);
void ReadFbx(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteFbx(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kFbxModule{.recognises = IsFbx,
                                  .read = ReadFbx,
                                  .write = WriteFbx,
                                  .written = Format::Animations | Format::Lines | Format::Attributes |
                                             Format::Assembly | Format::Looks | Format::Cameras,
                                  .describe = DescribeFbx};

}  // namespace kvn::kernel
