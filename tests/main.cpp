// Every test program runs in the folder of the tests, wherever it's started: then only this source knows where the
// checkout lies, and all others compile from the cache in any checkout.
#include <gmock/gmock.h>

#include <filesystem>
#include <string>

int main(int count, char** arguments) {
  testing::InitGoogleMock(&count, arguments);
  // By this the library finds its own folder, from the new place too.
  std::string program = std::filesystem::canonical("/proc/self/exe").string();
  arguments[0] = program.data();
  std::filesystem::current_path(KVN_TESTS);
  return RUN_ALL_TESTS();
}
