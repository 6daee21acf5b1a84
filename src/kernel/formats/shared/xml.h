// Goes through an XML text element by element and keeps nothing: meshes come as millions of small elements.
//
//   for (XmlReader xml(text); xml.Next();)
//     if (xml.IsStart("vertex")) Add(xml.Number("x"), xml.Number("y"), xml.Number("z"));
//
// Malformed text throws ReadFailure. Prefixes of names are passed over.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel {

class XmlReader {
 public:
  explicit XmlReader(std::string_view text) : text_(text) {}

  // Goes on to where the next element starts or ends; false at the end of the text.
  bool Next();
  // Goes on to the end of the element that started last, past all in it.
  void Skip();

  bool IsStart(std::string_view name) const { return is_start_ && name_ == name; }
  bool IsEnd(std::string_view name) const { return !is_start_ && name_ == name; }
  std::string_view name() const { return name_; }
  size_t position() const { return at_; }

  // The value of an attribute of the element that starts here; empty when it is missing.
  std::string Text(std::string_view attribute) const;
  std::optional<double> Number(std::string_view attribute) const;
  std::optional<uint32_t> Index(std::string_view attribute) const;
  std::string_view Raw(std::string_view attribute) const;
  // The text between the start and what follows it.
  std::string Content() const;
  std::string_view RawContent() const;

 private:
  struct Attribute {
    std::string_view name, value;
  };
  void ReadTag(std::string_view tag);

  std::string_view text_;
  size_t at_ = 0;
  std::string_view name_;
  std::vector<Attribute> attributes_;
  std::vector<std::string_view> open_;
  bool is_start_ = false, ends_itself_ = false;
};

}  // namespace kvn::kernel
