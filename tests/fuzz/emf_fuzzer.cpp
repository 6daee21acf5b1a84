// Feeds the player of drawing commands.
#include "kernel/pictures/emf/player.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kvn::kernel::PlayEmf({data, size});
  return 0;
}
