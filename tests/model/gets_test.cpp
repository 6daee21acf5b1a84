// What every Get function has to stand, for all of them. A new one gets a line in gets.inc; a new type of entity gets a
// line in entities.inc.
#include <cstdlib>
#include <cstring>
#include <span>

#include "model/entities.h"

namespace kvn::test {
namespace {

// Blocks of the library that are in the host's hands.
int blocks = 0;
void* AllocateCounted(size_t bytes) { return ++blocks, std::malloc(bytes); }
void ReleaseCounted(void* block) { --blocks, std::free(block); }

std::function<bool(KVNEntityHandle)> OfType(int32_t first, int32_t last = 0) {
  return [=](KVNEntityHandle entity) {
    const int32_t type = Entities::TypeOf(entity);
    return type >= first && type <= std::max(first, last);
  };
}

// Of any kind, with a meaning of its own or not.
bool IsMarkup(KVNEntityHandle entity) {
  const int32_t type = Entities::TypeOf(entity);
  return type == kKVNTypeMkpMarkup || (type >= kKVNTypeMarkupText && type <= kKVNTypeMarkupLineWelding);
}

// Blocks of drawings are items too.
bool IsItem(KVNEntityHandle entity) {
  return OfType(kKVNTypeRiRepresentationItem, kKVNTypeRiCoordinateSystem)(entity) ||
         OfType(kKVNTypeDrawingBlockBasic, kKVNTypeDrawingBlockOperator)(entity);
}

// In place: a copy needn't keep the zeros between members.
#define KVN_PREPARE_AT(structure)          \
  inline void PrepareAt(structure* data) { \
    std::memset(data, 0, sizeof *data);    \
    KVN_SIZES_##structure(*data)           \
  }
KVN_STRUCTURES(KVN_PREPARE_AT)
#undef KVN_PREPARE_AT

// A Get function without the type of its structure, so that the checks are compiled once and not for each function.
struct GetFunction {
  template <class D>
  explicit GetFunction(KVNResultCode (*get)(KVNEntityHandle, D*))
      : call([get](KVNEntityHandle entity, void* data) { return get(entity, static_cast<D*>(data)); }),
        prepare([](void* data) { PrepareAt(static_cast<D*>(data)); }),
        size(sizeof(D)) {}

  std::function<KVNResultCode(KVNEntityHandle, void*)> call;
  void (*prepare)(void*);
  size_t size;
};

void CheckGet(const GetFunction& function, const std::function<bool(KVNEntityHandle)>& accepts,
              KVNResultCode refusal = KVN_INVALID_ENTITY_TYPE) {
  const auto& get = function.call;
  Entities entities;
  std::vector<std::max_align_t> block(function.size / sizeof(std::max_align_t) + 1);
  void* const data = block.data();
  function.prepare(data);
  EXPECT_EQ(get(entities.all().front(), nullptr), KVN_INVALID_DATA_STRUCT_NULL);

  // In a prepared structure, only the sizes aren't zero.
  for (uint16_t& size : std::span(static_cast<uint16_t*>(data), function.size / sizeof(uint16_t))) {
    if (size == 0) continue;
    for (int wrong : {-1, 1}) {
      size += wrong;
      EXPECT_EQ(get(nullptr, data), KVN_INVALID_DATA_STRUCT_SIZE) << size;
      size -= wrong;
    }
  }

  const int before = blocks;
  for (KVNEntityHandle entity : entities.all()) {
    SCOPED_TRACE(api.KVNMiscGetEntityTypeMsg(Entities::TypeOf(entity)));
    function.prepare(data);
    EXPECT_EQ(get(entity, data), accepts(entity) ? KVN_SUCCESS : refusal);
    EXPECT_EQ(get(nullptr, data), KVN_SUCCESS);
    EXPECT_EQ(get(nullptr, data), KVN_SUCCESS) << "released twice";
    EXPECT_EQ(blocks, before) << "not all is released";
  }

  EXPECT_EQ(get(static_cast<KVNEntityHandle>(data), data), refusal) << "foreign";
  api.KVNDllTerminate();
  EXPECT_EQ(get(nullptr, data), KVN_INITIALIZE_NOT_CALLED);
  api.KVNDllInitialize(24, 0);
  for (KVNEntityHandle entity : entities.all()) EXPECT_EQ(get(entity, data), refusal) << "stale";
}

struct Row {
  const char* name;
  void (*check)();
};
void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

const Row kRows[] = {
#define KVN_GET(function, ...) {#function, [] { CheckGet(GetFunction(api.function), __VA_ARGS__); }},
#include "model/gets.inc"
#undef KVN_GET
};

class EveryGet : public HostTest, public testing::WithParamInterface<Row> {
  void SetUp() override {
    HostTest::SetUp();
    blocks = 0;
    api.KVNDllSetCallbacksMemory(AllocateCounted, ReleaseCounted);
  }
};

TEST_P(EveryGet, ChecksAndReleases) { GetParam().check(); }

INSTANTIATE_TEST_SUITE_P(Model, EveryGet, testing::ValuesIn(kRows), [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace kvn::test
