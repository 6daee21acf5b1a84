// The elements of a VDA-FS file: "FC7 = FACE / SR1, 1, ...", over as many lines as it takes.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kvn::kernel {

// The parameters of one element, in turn. Asking for more than there are throws Unreadable.
class VdaValues {
 public:
  explicit VdaValues(std::string_view text) : text_(text) {}

  bool More();
  std::string_view Word();
  double Number();
  size_t Count(size_t numbers_each = 1);  // of things that follow, of so many numbers at least
  std::vector<double> Numbers(size_t count);

 private:
  std::string_view text_;
};

class VdaText {
 public:
  explicit VdaText(std::string_view content);

  struct Element {
    std::string_view name, kind;
    size_t start, end;  // of its parameters
  };
  const std::vector<Element>& elements() const { return elements_; }
  const std::vector<std::string_view>& header() const { return header_; }
  VdaValues Values(const Element& element) const {
    return VdaValues(std::string_view(text_).substr(element.start, element.end - element.start));
  }
  size_t size() const { return text_.size(); }
  // Null for what isn't in the file.
  const Element* Find(std::string_view name) const;

 private:
  std::string text_;  // parameters without the numbers of lines and without comments
  std::vector<Element> elements_;
  std::vector<std::string_view> header_;
  std::unordered_map<std::string_view, size_t> by_name_;
};

}  // namespace kvn::kernel
