// Failures of Open CASCADE usually concern one body, which is left out then. Lack of memory concerns everything.
#pragma once

#include <Standard_OutOfMemory.hxx>
#include <new>

namespace kvn::kernel {

// To be called where a failure is caught that costs no more than a piece.
inline void ThrowIfOutOfMemory(const Standard_Failure& failure) {
  if (dynamic_cast<const Standard_OutOfMemory*>(&failure)) throw std::bad_alloc();
}

// Throws std::bad_alloc unless that much can be had. To be called before algorithms that crash without memory, or answer
// as if nothing had gone wrong.
void RequireMemory(size_t bytes);

}  // namespace kvn::kernel
