// One interface for every file format, and the table of all formats.
//
// A module is two functions in a folder of its own. It is listed in formats.cpp:
//
//   // formats/stl/stl.h
//   bool IsStl(const Source& source);
//   void ReadStl(const Source& source, const LoadOptions& options, ModelFile& model);
//
// Recognising goes by content and is strict: when the extension doesn't tell, every format is asked in turn and the
// first to accept reads the file. Formats that can't be told from free text accept by extension only.
//
// Reading fills the empty model; it may read more than was asked, since what the options exclude is taken out
// afterwards. It throws LoadFailure, or anything else for a file that cannot be read; nothing of the model is kept then.
// Long readers ask IsBreakRequested() (base/progress.h) now and then.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "kernel/formats/load_options.h"

namespace kvn::kernel {

class ModelFile;

// A file to read, on disk or in memory.
class Source {
 public:
  static Source File(std::string path);
  // The name is there for its extension.
  static Source Memory(std::string name, std::string content);

  // Empty for a file in memory.
  const std::string& path() const { return path_; }
  // What to call the model: the file's name without folder and extension.
  std::string Title() const;
  // Compared without regard to case; the extension begins with its dot.
  bool HasExtension(std::string_view extension) const;

  std::string_view Head() const;     // the first 4 KB
  std::string_view Content() const;  // all of it, read on first need

 private:
  std::string path_, name_;
  mutable std::string head_, content_;
  mutable bool is_read_ = false;
};

enum class LoadStatus : uint8_t {
  Loaded,
  SeveralModels,      // the file holds several and none was named
  MissingComponents,  // loaded, but files that the assembly refers to were not found
  NoSuchFile,
  UnknownFormat,
  NoReader,  // the format is known and no reader for it exists
  CannotLoad,
  NoSuchEntry,
  NoModel,
  TooOld,
  TooRecent,
  TooBig,
  PasswordProtected
};

struct LoadFailure {
  LoadStatus status = LoadStatus::CannotLoad;
};

struct Format {
  uint32_t code;  // the modeller type of models that come from it
  std::string_view family;
  std::string_view extensions;  // separated by blanks
  bool (*recognises)(const Source&) = nullptr;
  void (*read)(const Source&, const LoadOptions&, ModelFile&) = nullptr;  // null: recognised only
};

// In the order in which formats are tried.
std::span<const Format> Formats();

// Null when no format accepts the file.
const Format* FindFormat(const Source& source);

}  // namespace kvn::kernel
