#include "kernel/graphics/shared_pictures.h"

#include "kernel/graphics/tables.h"

namespace kvn::kernel {

uint32_t AddSharedPicture(PictureValues picture, std::string_view name) {
  const std::lock_guard lock(tables_mutex);
  Table<Picture>& known = Tables().pictures;
  for (uint32_t i = 0; i < known.size(); ++i) {
    const PictureValues& other = known.At(i)->values;
    if (!Tables().IsFree(&known, i) && other.format == picture.format && other.width == picture.width &&
        other.height == picture.height && known.At(i)->name() == name && known.At(i)->attributes().empty() &&
        other.bytes == picture.bytes)
      return Tables().Use(&known, i), i;
  }
  const uint32_t index = Tables().AddPicture(std::move(picture));
  if (!name.empty()) known.At(index)->set_name(std::string(name));
  return index;
}

}  // namespace kvn::kernel
