// Which entities of the modeller's session belong to which of models.
#pragma once

#include <map>
#include <vector>

#include "frame/handles.h"
#include "kernel/engines/modeller_session.h"

namespace kvn {

class PkMapper final : public kernel::EngineObject {
 public:
  using Tag = kernel::ModellerSession::Tag;

  int32_t public_type() const override { return kKVNTypeMiscPKMapper; }

  // All pieces of an item and of the part that was made of it, or it of the part.
  void Pair(kernel::RepresentationItem& item, Tag part);
  void Follow(const kernel::ModellerSession::Changes& changes);
  std::string Describe() const;

  std::map<KVNEntityHandle, std::vector<Tag>> tags;
  std::map<Tag, std::vector<KVNEntityHandle>> entities;
};

}  // namespace kvn
