// Shows what the library does with a model, as a host sees it.
#include <kvnlibs/loader.h>

#include <cstdio>

int main() {
  KVNInterface kvn;
  if (const int missing = KVNLoadInterface(&kvn, KVNGetProcAddress, KVN_SERIALISED)) {
    std::fprintf(stderr, "The library lacks %d functions of its header.\n", missing);
    return 1;
  }
  kvn.KVNDllInitialize(24, 0);
  int32_t major, minor;
  const char* build;
  kvn.KVNDllGetVersion(&major, &minor);
  kvn.KVNDllGetBuildInformation(&build);
  std::printf("KVNLIBS %d.%d: %s\n", major, minor, build);
  kvn.KVNDllTerminate();
}
