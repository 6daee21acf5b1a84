// Files of CATIA V5: a small file system, with a container for each thing that a document is made of. What a part looks
// like on the screen is such a file itself.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel::catia {

// Copies of a file and renamed ones keep it: by it products find their components.
using Identifier = std::array<uint32_t, 4>;
Identifier ReadIdentifier(std::string_view bytes);  // throws Unreadable

struct Container {
  std::string name;  // "CATPrtCont"
  std::string type;  // "CATProdCont": the containers that it behaves like
  Identifier identifier;
  std::string path;     // of its stream, as Read takes it
  std::string content;  // of the one that makes the file a product or a drawing: it has no stream
};

class File {
 public:
  static bool IsOne(std::string_view content) { return content.starts_with("V5_CFV2"); }

  // The content has to outlive it. Throws ReadFailure where there is no directory; of a damaged one it has what comes
  // before the damage.
  explicit File(std::string_view content);

  std::vector<std::string_view> Paths() const;  // of all streams: "CATIA1/Data", "SceneGraph/MainDataStream"
  // Nothing when there is no such stream, or a piece of it is missing.
  std::optional<std::string> Read(std::string_view path) const;

  // The first with this name; null where there is none, as in all files within a document.
  const Container* FindContainer(std::string_view name) const;
  // Nothing when there is none, or it is damaged.
  std::optional<std::string> ReadContainer(std::string_view name) const;

 private:
  struct Piece {
    uint32_t at, size;
  };

  void ReadDirectory(std::string_view directory);
  void ReadContainers(std::string_view list);

  const std::string_view content_;
  std::map<std::string, std::vector<Piece>, std::less<>> streams_;
  std::vector<Container> containers_;
};

}  // namespace kvn::kernel::catia
