// Progressive meshes: a coarse mesh, and updates that each add one position. The new position splits an older one: some
// faces there move their corner to it, and new faces appear between.
//
// The format names things by their place in sets: faces, positions and values around the split position, the largest
// number first.
#pragma once

#include "kernel/formats/u3d/resource.h"

namespace kvn::kernel::u3d {

class MeshRefiner {
 public:
  explicit MeshRefiner(Resource& mesh);

  // One continuation block, behind its name and chain index. Throws Unreadable.
  void Read(BlockReader& in);
  void DropUnusedNormals();

 private:
  using Set = std::vector<uint32_t>;  // the largest first, each once
  enum Mark : uint8_t { Left = 1, Right = 2, Moves = 4, Stays = 8 };

  struct NewFace {
    uint32_t shading;
    uint32_t split_corner;  // where the split position stands: 0 or 1, and the new one at the other
    uint32_t third;
    std::vector<Corners> values;  // of each channel
  };
  struct Change {
    Corners* corners;
    uint32_t corner, value;
  };

  void Update(uint32_t added);
  void ReadNewValues();
  void ReadNewFaces();
  void ReadMoves();
  void ReadMovedCorners(uint32_t face);
  Corners ReadValues(uint32_t channel, const NewFace& face);
  void MoveFaces();
  void AddFace(const NewFace& face);
  void ReadNormals(uint32_t position);

  Set NeighboursOf(uint32_t position) const;
  Set ValuesAt(uint32_t channel, uint32_t position) const;
  uint32_t CornerAt(uint32_t face, uint32_t position) const;
  void SetMark(uint32_t position, Mark mark);
  bool HasMark(const Corners& positions, Mark mark) const;

  Resource& mesh_;
  std::vector<std::vector<uint32_t>> faces_at_;  // of each position, in rising order
  std::vector<uint8_t> marks_;                   // of each position, during one update
  size_t used_normals_ = 0;

  BlockReader* in_ = nullptr;
  Corners last_values_[3];  // of the last new face in this block: diffuse, specular, texture

  // Of the present update.
  uint32_t split_ = 0, added_ = 0;
  Set neighbours_;
  std::vector<Set> split_values_;  // of each channel
  uint32_t first_value_[3] = {};   // that the update adds
  std::vector<NewFace> new_faces_;
  std::vector<uint32_t> moved_, marked_;
  std::vector<Change> changes_;
};

}  // namespace kvn::kernel::u3d
