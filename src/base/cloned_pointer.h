// A pointer for members that few objects have: a copy of the object gets a copy of its own.
#pragma once

#include <memory>

namespace kvn {

template <class T>
class ClonedPointer : public std::unique_ptr<T> {
 public:
  using std::unique_ptr<T>::unique_ptr;
  using std::unique_ptr<T>::operator=;
  ClonedPointer() = default;
  ClonedPointer(const ClonedPointer& other) : std::unique_ptr<T>(other ? std::make_unique<T>(*other) : nullptr) {}
};

}  // namespace kvn
