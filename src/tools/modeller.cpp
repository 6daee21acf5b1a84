#include <kvnlibs/misc.h>
#include <kvnlibs/modeller.h>

#include <cstdio>

#include "frame/codes.h"
#include "io/load_options.h"
#include "kernel/formats/exclusions.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "tools/bodies.h"
#include "tools/pk_mapper.h"

namespace kvn {
namespace {

using kernel::ModellerSession;
using kernel::PlacedBody;
using kernel::Ref;
using Tag = ModellerSession::Tag;

// Parts that were made before something failed leave the session again.
class NewParts {
 public:
  ~NewParts() {
    for (const Tag tag : tags) ModellerSession::Current().Remove(tag);
  }
  std::vector<Tag> Release() { return std::exchange(tags, {}); }
  std::vector<Tag> tags;
};

kernel::Matrix4x4 Scaled(kernel::Matrix4x4 placement, double scale) {
  for (size_t i = 0; i < 16; ++i)
    if (i % 4 != 3) placement.m[i] *= scale;
  return placement;
}

Tag PartFrom(const PlacedBody& body, double scale) {
  const Ref<kernel::RepresentationItem> copy = DeepCopy(*body.item);
  const auto system = kernel::Make<kernel::CoordinateSystem>(MakeTransformation(Scaled(body.placement, scale)));
  Require(copy->SetCoordinateSystem(system.get()), KVN_ERROR);
  return ModellerSession::Current().Add(copy);
}

// What a mapper would tell is noted only when all parts are there.
std::vector<Tag> Translate(const std::vector<PlacedBody>& bodies, double scale, PkMapper* mapper,
                           ProgressScope& progress) {
  ProgressScope phase(progress, 1, int32_t(bodies.size()));
  NewParts parts;
  for (const PlacedBody& body : bodies) {
    parts.tags.push_back(PartFrom(body, scale));
    Require(!phase.Step(), KVN_BREAK);
  }
  for (size_t i = 0; mapper && i < bodies.size(); ++i) mapper->Pair(*bodies[i].item, parts.tags[i]);
  return parts.Release();
}

// Those of a set too.
std::vector<PlacedBody> BodiesOf(kernel::RepresentationItem& item) {
  std::vector<PlacedBody> bodies;
  ForEachItem(item, kernel::Place().Below(item), [&](kernel::RepresentationItem& body, const kernel::Place& place) {
    const auto* const model = kernel::As<kernel::BrepModel>(&body);
    if ((model && model->brep) || kernel::Is<kernel::PolyBrepModel>(&body)) bodies.push_back({&body, place.placement});
  });
  return bodies;
}

// The mapper that the parameters ask for. A new one reaches the host only when all went well.
class WantedMapper {
 public:
  WantedMapper(const KVNRWParamsTranslateToPkPartsData& parameters, bool is_always_new)
      : place_(parameters.m_ppMapper) {
    if (place_ && *place_ && !is_always_new) known_ = &NeedEngine<PkMapper>(*place_);
    else if (place_) made_ = kernel::Make<PkMapper>();
  }
  PkMapper* get() const { return made_ ? made_.get() : known_; }  // null when none is wanted
  void HandOut() {
    if (made_) *place_ = HandleOf(made_.Release());
  }

 private:
  KVNEntityHandle* const place_;
  PkMapper* known_ = nullptr;
  Ref<PkMapper> made_;
};

void CheckAtMost(const auto* data) {
  Require(data, KVN_INVALID_DATA_STRUCT_NULL);
  Require(data->m_usDataSize <= sizeof *data, KVN_INVALID_DATA_STRUCT_SIZE);
}

void ReleaseAll(uint32_t item_count, uint32_t** counts, int32_t*** parts) {
  for (uint32_t i = 0; *parts && i < item_count; ++i) FreeAllocated((*parts)[i]);
  FreeAllocated(std::exchange(*parts, nullptr));
  FreeAllocated(std::exchange(*counts, nullptr));
}

Ref<kernel::ModelFile> ModelOf(std::span<const Tag> parts, PkMapper& mapper) {
  auto definition = kernel::Make<kernel::PartDefinition>();
  definition->needs_box = true;
  for (const Tag tag : parts) {
    const auto* const item = ModellerSession::Current().ItemOf(tag);
    Require(item, KVN_INVALID_DATA);
    definition->items.push_back(DeepCopy(*item));
    mapper.Pair(*definition->items.back(), tag);
  }
  auto root = kernel::Make<kernel::ProductOccurrence>();
  root->part = definition;
  auto model = kernel::Make<kernel::ModelFile>();
  model->roots = {root};
  return model;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNAsmModelFileTranslateToPkParts(KVNEntityHandle model_file, const KVNRWParamsExportParasolidData* data,
                                                const KVNRWParamsTranslateToPkPartsData* parameters, uint32_t* count,
                                                int32_t** parts) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    CheckAtMost(data);
    CheckAtMost(parameters);
    Require(count && parts, KVN_INVALID_ENTITY_NULL);
    WantedMapper mapper(*parameters, true);
    ProgressScope progress("KVNAsmModelFileTranslateToPkParts", 1);
    CopyArray(Translate(VisibleBodiesOf(model), model.unit, mapper.get(), progress), *parts, *count);
    mapper.HandOut();
  });
}

KVNResultCode KVNRepresentationItemTranslateToPkParts(KVNEntityHandle item,
                                                      const KVNRWParamsTranslateToPkPartsData* parameters, double scale,
                                                      uint32_t* count, int32_t** parts) {
  return Enter([&] {
    auto& source = Need<kernel::RepresentationItem>(item);
    CheckAtMost(parameters);
    Require(count && parts, KVN_INVALID_ENTITY_NULL);
    WantedMapper mapper(*parameters, false);
    ProgressScope progress("", 1);
    CopyArray(Translate(BodiesOf(source), scale == 0 ? 1 : scale, mapper.get(), progress), *parts, *count);
    mapper.HandOut();
  });
}

KVNResultCode KVNRepresentationItemsTranslateToPkPartsMultiProcess(uint32_t,
                                                                   const KVNRWParamsTranslateToPkPartsData* parameters,
                                                                   uint32_t item_count, const KVNEntityHandle* items,
                                                                   const double* scales, uint32_t** counts,
                                                                   int32_t*** parts) {
  return Enter([&] {
    CheckData(parameters);
    Require(counts && parts, KVN_INVALID_ENTITY_NULL);
    if (!items) return ReleaseAll(item_count, counts, parts);
    const auto sources = ObjectsOf<kernel::RepresentationItem>(items, item_count);
    WantedMapper mapper(*parameters, false);
    ProgressScope progress("", int32_t(item_count));
    auto* made_counts = AllocateArray<uint32_t>(item_count);
    int32_t** made_parts = nullptr;
    try {
      made_parts = AllocateArray<int32_t*>(item_count);
      for (uint32_t i = 0; i < item_count; ++i) {
        const double scale = scales && scales[i] != 0 ? scales[i] : 1;
        CopyArray(Translate(BodiesOf(*sources[i]), scale, mapper.get(), progress), made_parts[i], made_counts[i]);
      }
    } catch (...) {
      for (uint32_t i = 0; made_parts && i < item_count; ++i)
        for (uint32_t k = 0; k < made_counts[i]; ++k) ModellerSession::Current().Remove(made_parts[i][k]);
      ReleaseAll(item_count, &made_counts, &made_parts);
      throw;
    }
    *counts = made_counts, *parts = made_parts;
    mapper.HandOut();
  });
}

KVNResultCode KVNHealPkParts(uint32_t* count, int32_t** parts, const KVNRWParamsTranslateToPkPartsData* parameters) {
  return Enter([&] {
    CheckData(parameters);
    Require(count && parts, KVN_INVALID_ENTITY_NULL);
    Require(*count >= 1 && *parts, KVN_ERROR);
    PkMapper* const mapper =
        parameters->m_ppMapper && *parameters->m_ppMapper ? &NeedEngine<PkMapper>(*parameters->m_ppMapper) : nullptr;
    ProgressScope progress("", int32_t(*count));
    const std::vector<Tag> tags(*parts, *parts + *count);
    std::vector<Tag> old;
    for (const Tag tag : tags)
      for (const Tag piece : ModellerSession::Current().TagsOf(tag)) old.push_back(piece);
    const auto steps = ModellerSession::Current().Heal(tags, [&] { Require(!progress.Step(), KVN_BREAK); });
    if (mapper) mapper->Follow(old, steps);
  });
}

KVNResultCode KVNPkPartsTranslateToKVNAsmModelFile(uint32_t count, const int32_t* parts,
                                                   const KVNRWParamsLoadData* parameters, KVNEntityHandle* model_file,
                                                   KVNEntityHandle* mapper) {
  return Enter([&] {
    constexpr auto kNoParts = static_cast<KVNResultCode>(-105);
    Require(count > 0, kNoParts);
    CheckData(parameters);
    Require(model_file, kOutputNull);
    auto pairs = kernel::Make<PkMapper>();
    Ref<kernel::ModelFile> model = ModelOf(ArrayOf(parts, count), *pairs);
    ApplyExclusions(FromHost(*parameters, ""), *model);
    *model_file = HandleOf(model.Release());
    if (mapper) *mapper = HandleOf(pairs.Release());
  });
}

KVNResultCode KVNMiscPKMapperGetPKEntitiesFromKVNEntity(KVNEntityHandle mapper, KVNEntityHandle entity, uint32_t* count,
                                                        int32_t** pk_entities) {
  return Enter([&] {
    std::vector<Tag>& found = NeedEngine<PkMapper>(mapper).tags[entity];
    Require(count, KVN_INVALID_ENTITY_NULL);
    *count = uint32_t(found.size());
    if (!found.empty() && pk_entities) *pk_entities = found.data();
  });
}

KVNResultCode KVNMiscPKMapperGetKVNEntitiesFromPKEntity(KVNEntityHandle mapper, int32_t pk_entity, uint32_t* count,
                                                        KVNEntityHandle** entities) {
  return Enter([&] {
    std::vector<KVNEntityHandle>& found = NeedEngine<PkMapper>(mapper).entities[pk_entity];
    Require(count, KVN_INVALID_ENTITY_NULL);
    *count = uint32_t(found.size());
    if (!found.empty() && entities) *entities = found.data();
  });
}

KVNResultCode KVNMiscPKMapperDump(KVNEntityHandle mapper) {
  return Enter([&] {
    std::fputs(NeedEngine<PkMapper>(mapper).Describe().c_str(), stdout);
    std::fflush(stdout);
  });
}

KVNResultCode KVNAsmModelFileExportToParasolidFileWithMapper(KVNEntityHandle model_file, KVNEntityHandle mapper,
                                                             const KVNRWParamsExportParasolidData* data,
                                                             const char* file) {
  return model_file && mapper ? KVNAsmModelFileExportToParasolidFile(model_file, data, file) : KVN_ERROR;
}

KVNResultCode KVNAsmModelFileExportToParasolidBufferWithMapper(KVNEntityHandle model_file, KVNEntityHandle mapper,
                                                               const KVNRWParamsExportParasolidData* data,
                                                               KVNChainedBuffer** buffer) {
  return model_file && mapper ? KVNAsmModelFileExportToParasolidBuffer(model_file, data, buffer) : KVN_ERROR;
}
