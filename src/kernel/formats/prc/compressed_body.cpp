#include "kernel/formats/prc/compressed_body.h"

namespace kvn::kernel::prc {

Ref<Body> ReadCompressedBody(In&, uint32_t) { throw Damage(); }
Ref<Tessellation> ReadCompressedMesh(In&) { throw Damage(); }

}  // namespace kvn::kernel::prc
