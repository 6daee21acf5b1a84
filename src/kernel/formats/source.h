// What readers read: a file on disk or in memory.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "kernel/formats/load_budget.h"

namespace kvn::kernel {

class Source {
 public:
  static Source File(std::string path);
  // The name is there for its extension.
  static Source Memory(std::string name, std::string content);

  // Another file of the same load, and what was packed in this one: both spend of the same budget.
  Source Another(std::string path) const;
  Source Piece(std::string name, std::string content) const;

  // Empty for a file in memory.
  const std::string& path() const { return path_; }
  // What to call the model: the file's name without folder and extension.
  std::string Title() const;
  // In lower case, with its dot.
  const std::string& extension() const { return extension_; }

  bool IsReadable() const;
  std::string_view Head() const;     // the first 4 KB
  std::string_view Content() const;  // all of it, read on first need

  LoadBudget& budget() const { return *budget_; }

 private:
  Source();

  std::shared_ptr<LoadBudget> budget_;
  std::string path_, name_, extension_;
  mutable std::string head_, content_;
  mutable bool is_read_ = false;
};

}  // namespace kvn::kernel
