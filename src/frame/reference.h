// References of references.hpp, as hosts pass them that aren't written in C++.
#pragma once

namespace kvn {

// Null when the host passed null: compilers think that can't be.
template <class T>
T* AddressOf(T& reference) {
  T* address = &reference;
  asm("" : "+r"(address));
  return address;
}

}  // namespace kvn
