/*
 * Carries bodies between models and the current modeller session in both directions, and lets a
 * host heal parts, query a mapper and export with its parts. Towards the session, bodies are first
 * gathered as sources with their place, scale and name, then added in one go; the new tags are
 * copied to the host, and the mapper learns the pairs last. Back from the session, each part's
 * item is copied into a new model and paired with its tag. The exports with a mapper exchange the
 * bodies of the model only for as long as the plain export runs.
 */
#include <kvnlibs/misc.h>
#include <kvnlibs/modeller.h>

#include <cstdio>

#include "frame/load_options.h"
#include "kernel/formats/exclusions.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/geometry/error.h"
#include "kernel/walk/model_walk.h"
#include "tools/bodies.h"
#include "tools/pk_mapper.h"

namespace kvn {
namespace {

using kernel::ModellerSession;
using kernel::Place;
using kernel::Ref;
using Tag = ModellerSession::Tag;
using Sources = std::vector<ModellerSession::Source>;

bool IsBody(const kernel::RepresentationItem& item) {
  return kernel::Is<kernel::BrepModel>(&item) || kernel::Is<kernel::PolyBrepModel>(&item);
}

// The walk runs inside the constructor, so sources is complete as soon as the object exists. A
// body that is placed several times yields one source for each instance, each with its own place.
class ShownBodies final : public kernel::Visitor {
 public:
  explicit ShownBodies(kernel::ModelFile& model) : unit_(model.unit) {
    kernel::ModelWalk(*this, {.every_instance = true}).Visit(model);
  }

  using kernel::Visitor::Enter;
  // Refusing a suppressed occurrence keeps the walk out of everything below it.
  bool Enter(kernel::ProductOccurrence& occurrence, const kernel::Where&) override {
    return !(occurrence.flags & kernel::ProductSuppressed);
  }
  // Only sets are walked into. A body is recorded here and has nothing further down that would be
  // wanted.
  bool Enter(kernel::RepresentationItem& item, const kernel::Where& where) override {
    if (IsBody(item) && where.place.appearance.IsVisible())
      sources.push_back({&item, where.place, unit_, where.occurrence->ShownName()});
    return kernel::Is<kernel::ItemSet>(&item);
  }

  Sources sources;

 private:
  const double unit_;
};

// Those of a set too.
void Collect(kernel::RepresentationItem& item, double scale, Sources& sources) {
  // Unlike ShownBodies, this doesn't ask whether a body is visible. Each body of a set gets the
  // name of the item that was passed in, not its own, and a scale of 0 counts as 1.
  ForEachItem(item, Place().Below(item), [&](kernel::RepresentationItem& body, const Place& place) {
    if (IsBody(body)) sources.push_back({&body, place, scale == 0 ? 1 : scale, item.name()});
  });
}

// The mapper that the parameters ask for. It hears of parts, and the host of a new one, only when all went well.
class WantedMapper {
 public:
  // A handle that the host already holds is looked up here, before any part is made. With
  // is_always_new it isn't looked at, and Take replaces it.
  WantedMapper(const KVNRWParamsTranslateToPkPartsData& parameters, bool is_always_new)
      : place_(parameters.m_ppMapper) {
    if (place_ && *place_ && !is_always_new) known_ = &NeedEngine<PkMapper>(*place_);
  }

  void Take(const Sources& sources, const std::vector<Tag>& parts) {
    if (!place_) return;
    Ref<PkMapper> made = known_ ? nullptr : kernel::Make<PkMapper>();
    PkMapper& mapper = known_ ? *known_ : *made;
    // Source and tag belong together by position. An item that occurs in several sources is paired
    // with several tags.
    for (size_t i = 0; i < sources.size(); ++i) mapper.Pair(*sources[i].item, parts[i]);
    // The host's slot is written only after all pairs are in, and the handle then takes over the
    // new mapper.
    if (made) *place_ = HandleOf(made.Release());
  }

 private:
  KVNEntityHandle* const place_;
  PkMapper* known_ = nullptr;
};

// The callers rely on one tag for each source, in the same order.
ModellerSession::NewParts MakeParts(const Sources& sources, ProgressScope& progress) {
  return Breakable([&] { return ModellerSession::Current().Add(sources, progress, 100); });
}

// A struct smaller than the one known here is accepted, and only a larger one is refused. The null
// check has to come first, as the size is read through the pointer.
void CheckAtMost(const auto* data) {
  Require(data, KVN_INVALID_DATA_STRUCT_NULL);
  Require(data->m_usDataSize <= sizeof *data, KVN_INVALID_DATA_STRUCT_SIZE);
}

// Frees the inner arrays before the array that holds them, and leaves both pointers null. The
// number of groups must be the one they were made with, since it isn't stored anywhere.
void ReleaseGroups(size_t group_count, uint32_t*& counts, int32_t**& parts) {
  for (size_t i = 0; parts && i < group_count; ++i) FreeAllocated(parts[i]);
  FreeAllocated(std::exchange(parts, nullptr));
  FreeAllocated(std::exchange(counts, nullptr));
}

// An array for each group of parts, and how many are in it.
void CopyGroups(std::span<const Tag> tags, const std::vector<size_t>& ends, uint32_t*& counts, int32_t**& parts) {
  // Everything is built in locals, so the host's pointers stay as they were if an allocation fails
  // half-way.
  uint32_t* sizes = nullptr;
  int32_t** groups = nullptr;
  try {
    sizes = AllocateArray<uint32_t>(ends.size());
    groups = AllocateArray<int32_t*>(ends.size());
    // Each end is one past the last tag of its group and also the start of the next. With ends of
    // 2, 2 and 5 the groups are tags 0 to 1, none, and 2 to 4, so the sizes are 2, 0 and 3.
    for (size_t i = 0, start = 0; i < ends.size(); start = ends[i++])
      CopyArray(tags.subspan(start, ends[i] - start), groups[i], sizes[i]);
  } catch (...) {
    ReleaseGroups(ends.size(), sizes, groups);
    throw;
  }
  counts = sizes, parts = groups;
}

// The parts that the options of the load let through, as the host wants to have them.
Ref<kernel::ModelFile> ModelOf(std::span<const Tag> parts, const kernel::LoadOptions& options, PkMapper& mapper,
                               ProgressScope& progress) {
  ProgressScope phase(progress, 100, int32_t(parts.size()));
  auto definition = kernel::Make<kernel::PartDefinition>();
  auto root = kernel::Make<kernel::ProductOccurrence>();
  root->part = definition;
  auto model = kernel::Make<kernel::ModelFile>();
  model->roots = {root};
  model->unit_from_cad = true;
  std::vector<Ref<kernel::RepresentationItem>> items;
  for (const Tag tag : parts) {
    const auto* const item = ModellerSession::Current().ItemOf(tag);
    // A tag that the session has no item for ends the whole translation.
    Require(item, KVN_INVALID_DATA);
    // The definition holds just this one copy while the exclusions are applied. What is left
    // afterwards therefore stems from this part and can be paired with its tag; with all the parts
    // in at once that link would be lost. An item that is excluded gets no pair.
    definition->items = {DeepCopy(*item)};
    try {
      ApplyExclusions(options, *model);
    } catch (const kernel::ReadFailure&) {
      throw Interrupted{};
    }
    for (const auto& left : definition->items) mapper.Pair(*left, tag), items.push_back(left);
    if (phase.Step()) throw Interrupted{};
  }
  // Each turn of the loop has overwritten the list, so the survivors are put back together at the
  // end.
  definition->items = std::move(items);
  return model;
}

// While this lives, the bodies of a model are those of their parts, as far as the mapper knows any. Afterwards they have
// the parts' data with them.
class PartsForItems {
 public:
  PartsForItems(const kernel::ModelFile& model, const PkMapper& mapper) {
    ForEachItem(model, [&](kernel::RepresentationItem& item, const Place&) {
      auto* const body = kernel::As<kernel::BrepModel>(&item);
      // An item can be met more than once. Without the look into known_, the second visit would
      // record the part's body as the original, and the destructor would restore the wrong one.
      if (!body || !body->brep || known_.contains(body)) return;
      const auto tags = mapper.tags.find(HandleOf(body->brep.get()));
      if (tags == mapper.tags.end() || tags->second.empty()) return;
      // Where a body has several parts, the first one stands for all of them.
      const auto* const part = kernel::As<kernel::BrepModel>(ModellerSession::Current().ItemOf(tags->second.front()));
      if (!part || !part->brep) return;
      try {
        // This is written to the original body before the exchange, which is why the data remains
        // once the destructor has put that body back. If the conversion throws WriteFailure,
        // nothing has been exchanged and the item keeps its own body.
        body->brep->parsed_data = {kernel::kTransmitData, 0, kernel::ToParasolid(*part, 1)};
      } catch (const WriteFailure&) {
        return;
      }
      // The original has to be recorded before the next line replaces it; the reference in the map
      // keeps it alive meanwhile.
      known_.emplace(body, body->brep);
      body->brep = part->brep;
    });
  }
  ~PartsForItems() {
    for (const auto& [item, body] : known_) item->brep = body;
  }
  // A copy would restore the bodies early, while the first object still counts on the exchange.
  PartsForItems(const PartsForItems&) = delete;

 private:
  std::map<kernel::BrepModel*, Ref<kernel::BrepData>> known_;
};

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
    // Always makes a new mapper when the host gives a place for one, whatever handle is in there.
    WantedMapper mapper(*parameters, true);
    ProgressScope progress("KVNAsmModelFileTranslateToPkParts", 100);
    const Sources sources = ShownBodies(model).sources;
    auto made = MakeParts(sources, progress);
    // Release comes after the copy for the host. If that copy fails, the new parts haven't been
    // released and the mapper hasn't heard of them.
    CopyArray(made.tags(), *parts, *count);
    mapper.Take(sources, made.Release());
  });
}

KVNResultCode KVNRepresentationItemTranslateToPkParts(KVNEntityHandle item,
                                                      const KVNRWParamsTranslateToPkPartsData* parameters, double scale,
                                                      uint32_t* count, int32_t** parts) {
  return Enter([&] {
    auto& source = Need<kernel::RepresentationItem>(item);
    CheckAtMost(parameters);
    Require(count && parts, KVN_INVALID_ENTITY_NULL);
    // Here a mapper that the host already holds is extended, so several calls can fill the same
    // one.
    WantedMapper mapper(*parameters, false);
    ProgressScope progress("KVNRepresentationItemTranslateToPkParts", 100);
    Sources sources;
    Collect(source, scale, sources);
    auto made = MakeParts(sources, progress);
    CopyArray(made.tags(), *parts, *count);
    mapper.Take(sources, made.Release());
  });
}

// The first argument isn't used: the bodies of all items go to the session in a single call, and
// the groups are cut out of the result afterwards.
KVNResultCode KVNRepresentationItemsTranslateToPkPartsMultiProcess(uint32_t,
                                                                   const KVNRWParamsTranslateToPkPartsData* parameters,
                                                                   uint32_t item_count, const KVNEntityHandle* items,
                                                                   const double* scales, uint32_t** counts,
                                                                   int32_t*** parts) {
  return Enter([&] {
    CheckData(parameters);
    Require(counts && parts, KVN_INVALID_ENTITY_NULL);
    // Without items the call frees the arrays of an earlier one. It needs the same item_count as
    // then, and the parameters must be valid here too.
    if (!items) return ReleaseGroups(item_count, *counts, *parts);
    const auto its_items = ObjectsOf<kernel::RepresentationItem>(items, item_count);
    WantedMapper mapper(*parameters, false);
    ProgressScope progress("KVNRepresentationItemsTranslateToPkPartsMultiProcess", 100);
    Sources sources;
    std::vector<size_t> ends;
    for (uint32_t i = 0; i < item_count; ++i) {
      Collect(*its_items[i], scales ? scales[i] : 1, sources);
      // Recorded also for an item without bodies. It gets an empty group, so counts and parts keep
      // the numbering of the items.
      ends.push_back(sources.size());
    }
    auto made = MakeParts(sources, progress);
    CopyGroups(made.tags(), ends, *counts, *parts);
    mapper.Take(sources, made.Release());
  });
}

// Count and parts are input here: the array isn't replaced, and what the healing changed is passed
// on to the mapper, if there is one.
KVNResultCode KVNHealPkParts(uint32_t* count, int32_t** parts, const KVNRWParamsTranslateToPkPartsData* parameters) {
  return Enter([&] {
    CheckData(parameters);
    Require(count && parts, KVN_INVALID_ENTITY_NULL);
    Require(*count >= 1 && *parts, KVN_ERROR);
    PkMapper* const mapper =
        parameters->m_ppMapper && *parameters->m_ppMapper ? &NeedEngine<PkMapper>(*parameters->m_ppMapper) : nullptr;
    const std::vector<Tag> tags(*parts, *parts + *count);
    // All tags are looked up before the healing starts, so one unknown tag leaves every part
    // untouched.
    for (const Tag tag : tags) Require(ModellerSession::Current().ItemOf(tag), KVN_INVALID_DATA);
    ProgressScope progress("KVNHealPkParts", 100);
    try {
      const auto changes = Breakable([&] { return ModellerSession::Current().Heal(tags, progress, 100); });
      if (mapper) mapper->Follow(changes);
    } catch (const kernel::GeometryError&) {
      throw Refused{KVN_TOPO_GEOMETRY_MISSING};
    }
  });
}

KVNResultCode KVNPkPartsTranslateToKVNAsmModelFile(uint32_t count, const int32_t* parts,
                                                   const KVNRWParamsLoadData* parameters, KVNEntityHandle* model_file,
                                                   KVNEntityHandle* mapper) {
  return Enter([&] {
    Require(count > 0, KVN_INVALID_OUTPUT_NULL);
    CheckData(parameters);
    Require(parameters->m_sGeneral.m_iReadOption <= 1, KVN_LOAD_INVALID_OPTION);
    Require(model_file, KVN_INVALID_OUTPUT_NULL);
    *model_file = nullptr;
    auto pairs = kernel::Make<PkMapper>();
    ProgressScope progress("KVNPkPartsTranslateToKVNAsmModelFile", 100);
    const kernel::LoadOptions options = FromHost(*parameters, "");
    auto model = Breakable([&] { return ModelOf(ArrayOf(parts, count), options, *pairs, progress); });
    *model_file = HandleOf(model.Release());
    // A host that doesn't want the mapper passes null, and the pairs go away with the local
    // reference.
    if (mapper) *mapper = HandleOf(pairs.Release());
  });
}

KVNResultCode KVNMiscPKMapperGetPKEntitiesFromKVNEntity(KVNEntityHandle mapper, KVNEntityHandle entity, uint32_t* count,
                                                        int32_t** pk_entities) {
  return Enter([&] {
    // Looking up an unknown entity leaves an empty list in the mapper, which is why PartsForItems
    // also tests for empty lists.
    std::vector<Tag>& found = NeedEngine<PkMapper>(mapper).tags[entity];
    Require(count, KVN_INVALID_ENTITY_NULL);
    *count = uint32_t(found.size());
    // The host gets a pointer into the mapper's own list, not a copy, so it must neither free it
    // nor use it after the mapper is gone. When nothing is found the pointer isn't written; the
    // count of 0 tells.
    if (!found.empty() && pk_entities) *pk_entities = found.data();
  });
}

KVNResultCode KVNMiscPKMapperGetKVNEntitiesFromPKEntity(KVNEntityHandle mapper, int32_t pk_entity, uint32_t* count,
                                                        KVNEntityHandle** entities) {
  return Enter([&] {
    std::vector<KVNEntityHandle>& found = NeedEngine<PkMapper>(mapper).entities[pk_entity];
    Require(count, KVN_INVALID_ENTITY_NULL);
    *count = uint32_t(found.size());
    // As in the opposite direction, the list still belongs to the mapper.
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
  if (!model_file || !mapper) return KVN_ERROR;
  return Enter([&] {
    // Has to stay a named local: it must live until the export below has returned, and its
    // destructor then gives the model its own bodies back.
    const PartsForItems parts(Need<kernel::ModelFile>(model_file), NeedEngine<PkMapper>(mapper));
    return KVNAsmModelFileExportToParasolidFile(model_file, data, file);
  });
}

KVNResultCode KVNAsmModelFileExportToParasolidBufferWithMapper(KVNEntityHandle model_file, KVNEntityHandle mapper,
                                                               const KVNRWParamsExportParasolidData* data,
                                                               KVNChainedBuffer** buffer) {
  if (!model_file || !mapper) return KVN_ERROR;
  return Enter([&] {
    // The buffer is filled while the exchange is in force, as with the file.
    const PartsForItems parts(Need<kernel::ModelFile>(model_file), NeedEngine<PkMapper>(mapper));
    return KVNAsmModelFileExportToParasolidBuffer(model_file, data, buffer);
  });
}
