// Annotations and saved views as an element of a JT file.
#pragma once

#include <string>

#include "kernel/formats/jt/note_targets.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel::jt {

struct NotesToWrite {
  std::vector<Ref<AnnotationEntity>> annotations;
  std::vector<Ref<View>> views;
  std::vector<std::pair<const CoordinateSystem*, Matrix4x4>> systems = {};  // and where they stand

  bool IsEmpty() const { return annotations.empty() && views.empty() && systems.empty(); }
};

// What the format has no place for, in all elements of a file.
struct NoteLosses {
  size_t drawings = 0, pieces = 0, kinds = 0, values = 0, links = 0, views = 0, changes = 0;
  void Tell() const;
};

// Lengths are multiplied. Empty where there is nothing to tell.
std::string NotesElement(const NotesToWrite& notes, const NoteTargets& targets, double factor, int major,
                         NoteLosses& losses);

}  // namespace kvn::kernel::jt
