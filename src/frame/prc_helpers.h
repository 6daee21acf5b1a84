// The helpers that remember the node names of a model in PRC data. To hosts they are handles like any other.
#pragma once

#include <kvnlibs/prc.h>

#include "frame/handles.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/model/node_names.h"

namespace kvn {

class PrcHelper final : public kernel::Of<kernel::Object, kernel::Kind::PrcHelper> {
 public:
  explicit PrcHelper(const kernel::ModelFile& model) : names(model) {}

  const kernel::NodeNames names;
};

// What a host asks of the PRC data of a model.
kernel::PrcWriteOptions OptionsFrom(const KVNRWParamsExportPrcData& data, const kernel::ModelFile& model);

// Null for a null, foreign or released helper.
template <class Helper>
PrcHelper* FindHelper(const Helper* helper) {
  return Find<PrcHelper>(reinterpret_cast<KVNEntityHandle>(const_cast<Helper*>(helper)));
}

template <class Helper>
void HandOutHelper(const kernel::ModelFile& model, Helper** helper) {
  if (helper) *helper = reinterpret_cast<Helper*>(HandleOf(kernel::Make<PrcHelper>(model).Release()));
}

}  // namespace kvn
