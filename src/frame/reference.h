// References of references.hpp, as hosts pass them that aren't written in C++.
#pragma once

namespace kvn {

// Null when the host passed null. Compilers take it that a reference never is, so they mustn't see where this comes from.
template <class T>
T* AddressOf(T& reference) {
  T* volatile address = &reference;
  return address;
}

}  // namespace kvn
