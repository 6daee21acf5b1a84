#include "web/page_pictures.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <vector>

#include "frame/entry.h"
#include "pdflib/object.h"

namespace kvn::web {
namespace {

constexpr double kUsualResolution = 150;
constexpr uint64_t kMostPixels = 1 << 27;

// A program that writes to us, ended when nobody listens any more.
class Program {
 public:
  explicit Program(std::vector<std::string> arguments) {
    std::vector<char*> texts;
    for (std::string& argument : arguments) texts.push_back(argument.data());
    texts.push_back(nullptr);
    int ends[2];
    Require(pipe2(ends, O_CLOEXEC) == 0, KVN_ERROR);
    output_ = fdopen(ends[0], "rb");
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    const int failure = posix_spawnp(&process_, texts[0], &actions, nullptr, texts.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    if (failure == 0) return;
    std::fclose(output_);
    throw Refused{failure == ENOENT ? kNoPageRenderer : KVN_ERROR};
  }
  ~Program() {
    std::fclose(output_);
    while (waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
    }
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  std::FILE* output() const { return output_; }

 private:
  pid_t process_ = 0;
  std::FILE* output_ = nullptr;
};

// Nothing at the end.
std::optional<kernel::Pixels> ReadPpm(std::FILE* file) {
  uint32_t width = 0, height = 0;
  if (std::fscanf(file, "P6 %u %u 255", &width, &height) != 2 || std::fgetc(file) == EOF) return {};
  Require(uint64_t{width} * height <= kMostPixels, KVNPDF_MEMORY_ERROR);
  kernel::Pixels pixels{width, height, std::vector<uint8_t>(size_t{4} * width * height, 255)};
  std::vector<uint8_t> row(size_t{3} * width);
  uint8_t* to = pixels.rgba.data();
  for (uint32_t y = 0; y < height; ++y) {
    if (std::fread(row.data(), 1, row.size(), file) != row.size()) return {};
    for (const uint8_t* from = row.data(); from != row.data() + row.size(); from += 3, to += 4)
      std::copy_n(from, 3, to);
  }
  return pixels;
}

}  // namespace

int DrawPages(const std::string& file, int first, int last, double resolution,
              const std::function<void(int page, const kernel::Pixels& picture)>& take) {
  if (!(resolution > 0)) resolution = kUsualResolution;
  // A path of its own can't be mistaken for an option.
  const Program program({"pdftoppm", "-r", pdflib::NumberText(resolution), "-cropbox", "-f", std::to_string(first + 1),
                         "-l", std::to_string(last + 1), std::filesystem::absolute(file)});
  int page = first;
  while (const auto picture = ReadPpm(program.output())) take(page++, *picture);
  return page - first;
}

}  // namespace kvn::web
