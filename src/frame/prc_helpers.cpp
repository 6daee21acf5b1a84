// Between entities and the names of their scene nodes.
#include "frame/prc_helpers.h"

#include "frame/convert.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn {
namespace {

using kernel::NodeNames;
using kernel::ProductOccurrence;
using kernel::RepresentationItem;

template <class Helper>
KVNResultCode GetName(KVNEntityHandle entity, KVNEntityHandle father, const Helper* helper, char** name) {
  return RunGuarded([&] {
    Require(name, KVN_ERROR);
    if (!entity) {
      Require(*name, KVN_INVALID_ENTITY_NULL);
      FreeAllocated(std::exchange(*name, nullptr));
      return;
    }
    const PrcHelper* const found = FindHelper(helper);
    const auto* const object = Find<kernel::Entity>(entity);
    Require(found && object, KVN_ERROR);
    // Hosts name an occurrence itself or the one above as its father.
    const auto* const occurrence = kernel::Is<ProductOccurrence>(object) ? nullptr : Find<ProductOccurrence>(father);
    const NodeNames::Node* const node = found->names.Find(*object, occurrence);
    Require(node, KVN_ERROR);
    *name = CopyText(node->name);
  });
}

}  // namespace

kernel::PrcWriteOptions OptionsFrom(const KVNRWParamsExportPrcData& data, const kernel::ModelFile& model) {
  kernel::PrcWriteOptions options{.geometry = data.m_bPrcSwitch3 != 1};
  constexpr double kMillimetres[] = {0.001, 0.01, 0.1};
  if (data.m_eToleranceLevel < std::size(kMillimetres)) {
    const double tolerance = kMillimetres[data.m_eToleranceLevel] / model.unit;
    if (data.m_bPrcSwitch1 == 1) options.mesh_tolerance = tolerance;
    if (data.m_bPrcSwitch2 == 1) options.geometry_tolerance = tolerance;
  }
  return options;
}

}  // namespace kvn

using namespace kvn;

void KVNRWParamsPrcReadHelperFree(KVNRWParamsPrcReadHelper* helper) { delete FindHelper(helper); }

void KVNRWParamsPrcWriteHelperFree(KVNRWParamsPrcWriteHelper* helper) { delete FindHelper(helper); }

KVNResultCode KVNEntityGetPdfNameFromWrite(KVNEntityHandle entity, KVNEntityHandle father,
                                           const KVNRWParamsPrcWriteHelper* helper, char** name) {
  return GetName(entity, father, helper, name);
}

KVNResultCode KVNEntityGetPdfNameFromRead(KVNEntityHandle entity, KVNEntityHandle father,
                                          const KVNRWParamsPrcReadHelper* helper, char** name) {
  return GetName(entity, father, helper, name);
}

// Further names of the same functions.
#define KVN_ALIAS(name, function) decltype(function) name __attribute__((alias(#function)));
KVN_ALIAS(KVNEntityGetPDFNodeIdFromWrite, KVNEntityGetPdfNameFromWrite)
KVN_ALIAS(KVNEntityGetPDFNodeIdFromRead, KVNEntityGetPdfNameFromRead)
KVN_ALIAS(KVNEntityGetPrcIdFromWrite, KVNEntityGetPdfNameFromWrite)
#undef KVN_ALIAS

KVNResultCode KVNEntityGetPdfEntity(const char* name, const KVNRWParamsPrcReadHelper* helper, KVNEntityHandle* entity,
                                    KVNEntityHandle* father) {
  return RunGuarded([&] {
    const PrcHelper* const found = FindHelper(helper);
    Require(found && entity && father, KVN_ERROR);
    const NodeNames::Node* const node = found->names.Find(TextFromHost(name));
    Require(node && node->entity.get(), KVN_ERROR);
    *entity = HandleOf(node->entity);
    *father = HandleOf(node->father);
  });
}

KVNResultCode KVNPDFGetPartsNamesFromReader(KVNEntityHandle model_file, const KVNRWParamsPrcReadHelper* helper,
                                            char*** names) {
  return Enter([&] {
    Require(model_file, KVN_INVALID_ENTITY_NULL);
    Require(names, KVN_INVALID_OUTPUT_NULL);
    if (*names) {
      for (char** name = *names; *name; ++name) FreeAllocated(*name);
      FreeAllocated(std::exchange(*names, nullptr));
      return;
    }
    std::vector<const std::string*> texts;
    if (const PrcHelper* const found = FindHelper(helper))
      for (const NodeNames::Node& node : found->names.nodes())
        if (kernel::Is<ProductOccurrence>(node.entity.get()) || kernel::Is<RepresentationItem>(node.entity.get()))
          texts.push_back(&node.name);
    *names = AllocateArray<char*>(texts.size() + 1);
    for (size_t i = 0; i < texts.size(); ++i) (*names)[i] = CopyText(*texts[i]);
  });
}
