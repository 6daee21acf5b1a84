// Owns what C libraries make: std::unique_ptr<FT_FaceRec, Destroyer<&FT_Done_Face>>.
#pragma once

namespace kvn {

template <auto Destroy>
struct Destroyer {
  template <class T>
  void operator()(T* object) const {
    Destroy(object);
  }
};

}  // namespace kvn
