// A tree of elements that is written as XML or as JSON:
//
//   Element page("Page");
//   page.Set("width", 595).Add(Element::List("Annotations")).Add(Element("Annotation")).Set("type", "3D");
//
//   <Page width="595"><Annotations count="1"><Annotation type="3D"/></Annotations></Page>
//   {"Annotations":[{"type":"3D"}],"width":595}
//
// The members of JSON objects are in the order of their names. Texts may hold anything.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"

namespace kvn::web {

class Element {
 public:
  explicit Element(std::string_view name) : name_(name) {}
  static Element List(std::string_view name);

  Element& Set(std::string_view name, std::string_view text) { return SetValue(name, {std::string(text), true}); }
  template <class T>
  requires std::is_arithmetic_v<T> Element& Set(std::string_view name, T number) {
    if constexpr (std::is_same_v<T, bool>) return Set(name, int{number});
    else return SetValue(name, {JsonText(number), false});
  }
  Element& SetContent(std::string json) {
    content_ = std::move(json);
    return *this;
  }
  // Answers the child, which stays where it is.
  Element& Add(Element child) { return children_.emplace_back(std::move(child)); }

  std::string Xml() const;
  std::string Json() const;

 private:
  struct Value {
    std::string text;
    bool is_text;
  };
  Element& SetValue(std::string_view name, Value value) {
    values_.emplace_back(name, std::move(value));
    return *this;
  }
  void WriteXml(std::string& xml) const;

  std::string name_, content_;
  std::vector<std::pair<std::string, Value>> values_;
  std::deque<Element> children_;
  bool is_list_ = false;
};

}  // namespace kvn::web
