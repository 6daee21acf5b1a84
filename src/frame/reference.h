// References of references.hpp, as hosts pass them that aren't written in C++.
#pragma once

namespace kvn {

// What a host passed for a reference: call it with the address. Compilers take it that this is never null, so they mustn't
// see where it comes from.
template <class T>
T* AsPassed(T* address) {
  T* volatile passed = address;
  return passed;
}

}  // namespace kvn
