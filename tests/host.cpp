#include "host.h"

namespace kvn::test {

const KVNInterface api = [] {
  KVNInterface functions;
  KVNLoadInterface(&functions, KVNGetProcAddress, KVN_PLAIN);
  return functions;
}();

}  // namespace kvn::test
