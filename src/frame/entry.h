// What every interface function begins with: the checks in their documented order, and the one place where exceptions
// become result codes.
//
//   KVNResultCode KVNTopoLoopGet(KVNEntityHandle loop, KVNTopoLoopData* data) {
//     return Get<kernel::Loop>(loop, data, [](const kernel::Loop& loop, KVNTopoLoopData& data) {
//       data.m_ucOrientation = static_cast<uint8_t>(loop.sense());
//       CopyHandles(loop.coedges(), data.m_ppCoEdges, data.m_uiCoEdgeSize);
//     });
//   }
//
// A function with an order of its own calls Enter and writes its checks out.
#pragma once

#include <new>

#include "frame/handles.h"
#include "frame/lifecycle.h"
#include "frame/records.h"

namespace kvn {

// Thrown where a function refuses its arguments or cannot go on; the host gets the code.
struct Refused {
  KVNResultCode code;
};

template <class Body>
KVNResultCode CodeOfRunning(Body&& body) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return KVN_SUCCESS;
    } else {
      return body();
    }
  } catch (const Refused& refused) {
    return refused.code;
  } catch (const std::bad_alloc&) {
    return KVN_ALLOC_FATAL_ERROR;
  } catch (...) {
    return KVN_ERROR;
  }
}

// The body of an interface function that checks for itself whether the library is started.
template <class Body>
KVNResultCode RunGuarded(Body&& body) noexcept {
  const kernel::heap::Call call;
  return CodeOfRunning(body);
}

// Runs the body of an interface function; it returns a result code, or nothing for success.
template <class Body>
KVNResultCode Enter(Body&& body) noexcept {
  return IsLibraryInitialized() ? RunGuarded(body) : KVN_INITIALIZE_NOT_CALLED;
}

inline void Require(bool condition, KVNResultCode otherwise) {
  if (!condition) throw Refused{otherwise};
}

template <class D>
void CheckData(const D* data) {
  Require(data, KVN_INVALID_DATA_STRUCT_NULL);
  Require(SizesMatch(*data), KVN_INVALID_DATA_STRUCT_SIZE);
}

template <class T>
T& Need(KVNEntityHandle handle, KVNResultCode when_null = KVN_INVALID_ENTITY_NULL,
        KVNResultCode when_other = KVN_INVALID_ENTITY_TYPE) {
  Require(handle, when_null);
  T* const object = Find<T>(handle);
  Require(object, when_other);
  return *object;
}

// The object, or null for members that may be null.
template <class T>
T* NeedOrNull(KVNEntityHandle handle, KVNResultCode when_other = KVN_INVALID_ENTITY_TYPE) {
  return handle ? &Need<T>(handle, KVN_INVALID_ENTITY_NULL, when_other) : nullptr;
}

// Fills the structure from an entity; a null entity releases what an earlier call allocated in it. Fill is called with
// (const T&, D&) and returns a code or nothing; when it fails, nothing stays allocated.
template <class T, class D, class Fill>
KVNResultCode Get(KVNEntityHandle entity, D* data, Fill&& fill,
                  KVNResultCode when_other = KVN_INVALID_ENTITY_TYPE) noexcept {
  return Enter([&] {
    CheckData(data);
    if (!entity) {
      Release(*data);
      return KVN_SUCCESS;
    }
    T& object = Need<T>(entity, KVN_INVALID_ENTITY_NULL, when_other);  // a refusal leaves the structure as it was
    Reset(*data);
    const KVNResultCode code = CodeOfRunning([&] { return fill(object, *data); });
    if (code != KVN_SUCCESS) Release(*data);
    return code;
  });
}

// Builds an entity from the structure. Build is called with (const D&) and returns a Ref to the new object; the host
// receives it free-standing. A failure leaves the handle as it was.
template <class D, class Build>
KVNResultCode CreateOrLeave(const D* data, KVNEntityHandle* entity, Build&& build) noexcept {
  return Enter([&] {
    CheckData(data);
    Require(entity, KVN_INVALID_ENTITY_NULL);
    auto object = build(*data);
    *entity = HandleOf(object.Release());
  });
}

// The same, but a failure leaves null in the handle.
template <class D, class Build>
KVNResultCode Create(const D* data, KVNEntityHandle* entity, Build&& build) noexcept {
  if (entity) *entity = nullptr;
  return CreateOrLeave(data, entity, build);
}

// Changes an entity to what the structure says. Change is called with (const D&, T&); it checks everything before it
// changes anything.
template <class T, class D, class Change>
KVNResultCode Edit(const D* data, KVNEntityHandle entity, Change&& change) noexcept {
  return Enter([&] {
    CheckData(data);
    change(*data, Need<T>(entity));
  });
}

}  // namespace kvn
