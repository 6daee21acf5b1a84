// What all objects of the kernel have in common: a kind, and who holds them.
//
// An object is free-standing until a container takes it. Shared containers count it through Ref; a container that wants
// an object to itself takes it through Owned, which clones what already belongs to another. Weak only points: it keeps
// nothing alive and reads as null once its object is gone.
//
// Functions take plain pointers. A Ref is for members and for new objects: one made from a host's free-standing object
// and dropped again would delete it. So check everything first, and take objects only when nothing can fail any more.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "kernel/object/heap.h"
#include "kernel/object/kinds.h"

namespace kvn::kernel {

// "None" for indexes of every sort but those of styles and layers, which have Graphics::kNone.
inline constexpr uint32_t kNoIndex = 0xffffffff;

class Object {
 public:
  static constexpr Kind kKind = Kind::Object;

  virtual ~Object() = default;
  Object& operator=(const Object&) { return *this; }

  virtual Kind kind() const = 0;
  bool IsKindOf(Kind kind) const { return this->kind() >= kind && this->kind() <= InfoOf(kind).last; }

  bool IsFreeStanding() const { return holders_ == 0; }
  bool IsOwned() const { return holders_ == kOwned; }
  bool HasOneHolder() const { return holders_ == 1; }

  static void* operator new(size_t bytes) { return heap::Allocate(bytes); }
  static void operator delete(void* object) { heap::Release(object); }

 protected:
  Object() = default;
  Object(const Object&) {}  // a copy is free-standing

 private:
  template <class T>
  friend class Ref;
  template <class T>
  friend class Owned;
  static constexpr uint32_t kOwned = ~0u;

  std::atomic<uint32_t> holders_ = 0;  // copies of a body share its geometry, and may belong to other threads
};

// Gives a class its kind: class Face : public Of<TopologyItem, Kind::Face> { ... };
template <class Base, Kind K>
class Of : public Base {
 public:
  static constexpr Kind kKind = K;
  using Base::Base;
  Kind kind() const override { return K; }
};

template <class T>
bool Is(const Object* object) {
  if (!object) return false;
  const Kind kind = object->kind();  // once: it costs more than all else in finding the object of a handle
  return kind >= T::kKind && kind <= LastOf(T::kKind);
}

// Null when the object is null or of another kind.
template <class T>
T* As(Object* object) {
  return Is<T>(object) ? static_cast<T*>(object) : nullptr;
}
template <class T>
const T* As(const Object* object) {
  return Is<T>(object) ? static_cast<const T*>(object) : nullptr;
}

// Counts its object; the last Ref to let go deletes it. An object that belongs to one owner is cloned.
template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  Ref(T* object) : object_(object && object->IsOwned() ? Clone(*object) : object) {
    if (object_) ++object_->holders_;
  }
  Ref(const Ref& other) : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  Ref(const Ref<U>& other) : Ref(static_cast<T*>(other.get())) {}
  template <class U>
  Ref(Ref<U>&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~Ref() {
    if (object_ && --object_->holders_ == 0) heap::Delete(object_);
  }
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }
  friend bool operator==(const Ref& a, const Ref& b) { return a.object_ == b.object_; }

  // Gives the object out of hand without deleting it: how a new object becomes free-standing.
  T* Release() {
    if (object_) --object_->holders_;
    return std::exchange(object_, nullptr);
  }

 private:
  template <class U>
  friend class Ref;
  static T* Clone(const T& object) {
    if constexpr (requires { object.Clone(); }) return static_cast<T*>(object.Clone());
    else return const_cast<T*>(&object);  // a class without Clone is never put into an Owned
  }

  T* object_ = nullptr;
};

template <class T, class... Args>
Ref<T> Make(Args&&... args) {
  return Ref<T>(new T(std::forward<Args>(args)...));
}

// Sole owner. T has a Clone() that returns a free-standing copy.
template <class T>
class Owned {
 public:
  Owned() = default;
  Owned(const Owned& other) { Reset(other.object_); }
  Owned(Owned&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~Owned() { delete object_; }
  Owned& operator=(Owned other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes a free-standing object, else a clone. The object that is here already stays as it is.
  void Reset(T* object = nullptr) {
    if (object == object_) return;
    if (object && !object->IsFreeStanding()) object = static_cast<T*>(object->Clone());
    if (object) object->holders_ = Object::kOwned;
    delete std::exchange(object_, object);
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }

 private:
  T* object_ = nullptr;
};

template <class T>
class Weak {
 public:
  Weak() = default;
  Weak(const T* object) : handle_(heap::HandleOf(object)) {}
  T* get() const { return static_cast<T*>(heap::Find(handle_)); }

 private:
  Handle handle_ = 0;
};

}  // namespace kvn::kernel
