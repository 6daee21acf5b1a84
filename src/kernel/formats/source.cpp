#include "kernel/formats/source.h"

#include <algorithm>
#include <fstream>

#include "base/files.h"
#include "base/lower_case.h"

namespace kvn::kernel {
namespace {

constexpr size_t kHeadSize = 4096;

std::string ExtensionOf(std::string_view path) {
  const std::string with_version = Lower(SplitPath(path).extension);  // ".prt.3"
  if (const size_t version = with_version.find('.', 1); version != with_version.npos)
    return with_version.substr(0, version);
  const size_t dot = path.find_last_of("./\\");
  if (dot == std::string_view::npos || path[dot] != '.') return {};
  return Lower(path.substr(dot));
}

}  // namespace

Source::Source() : budget_(std::make_shared<LoadBudget>()) {}

Source Source::File(std::string path) {
  Source source;
  source.path_ = WithSlashes(std::move(path));
  source.name_ = source.path_;
  source.extension_ = ExtensionOf(source.name_);
  return source;
}

Source Source::Memory(std::string name, std::string content) {
  Source source;
  source.extension_ = ExtensionOf(name);
  source.name_ = std::move(name);
  source.content_ = std::move(content);
  source.is_read_ = true;
  source.budget_->Add({}, source.content_.size());
  return source;
}

Source Source::Another(std::string path) const {
  Source source = File(std::move(path));
  source.budget_ = budget_;
  return source;
}

Source Source::Piece(std::string name, std::string content) const {
  Source source = Memory(std::move(name), std::move(content));
  source.budget_ = budget_;
  return source;
}

std::string Source::Title() const { return SplitPath(name_).name; }

bool Source::IsReadable() const { return is_read_ || std::ifstream(path_, std::ios::binary).is_open(); }

std::string_view Source::Head() const {
  if (is_read_) return std::string_view(content_).substr(0, kHeadSize);
  if (head_.empty()) {
    head_.resize(kHeadSize);
    std::ifstream file(path_, std::ios::binary);
    file.read(head_.data(), kHeadSize);
    head_.resize(std::max<std::streamsize>(file.gcount(), 0));
  }
  return head_;
}

std::string_view Source::Content() const {
  if (!is_read_) {
    content_ = ReadFile(path_).value_or("");
    is_read_ = true;
    budget_->Add(path_, content_.size());
  }
  return content_;
}

}  // namespace kvn::kernel
