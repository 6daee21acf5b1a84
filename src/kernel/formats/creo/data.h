// The tagged data in sections: a tree of named fields.
//
//   const Data geometry(sections.Content("VisibGeom"), sections.allowance());
//   for (const Field surface : geometry["Sld_VisGeom"]["active_geom"]["srf_array"])
//     if (surface.Whole("geom_type") == 36) radius = surface["srf_prim_ptr"].Number("radius");
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel::creo {

class Data;

// One that isn't there, or has no value, is false; nothing is in it.
class Field {
 public:
  Field() = default;
  explicit operator bool() const;

  std::string_view name() const;  // "srf_prim_ptr"
  std::string_view kind() const;  // "plane", where it is called "srf_prim_ptr(plane)"

  // The first field with this name.
  Field operator[](std::string_view name) const;
  std::vector<Field> All(std::string_view name) const;

  // The fields of a structure; the elements of a list of structures or texts, those without a value too.
  class Iterator;
  Iterator begin() const;
  Iterator end() const;

  std::string_view Text() const;            // empty for others
  std::span<const double> Numbers() const;  // all of an array, row by row; none for others

  // Of the field with this name. They throw Unreadable where there are fewer.
  std::span<const double> Numbers(std::string_view name, size_t least) const;
  double Number(std::string_view name) const { return Numbers(name, 1)[0]; }
  int Whole(std::string_view name) const;
  // Of one that may be missing.
  int Whole(std::string_view name, int otherwise) const;
  std::string_view Text(std::string_view name) const { return (*this)[name].Text(); }

 private:
  friend class Data;
  friend class Iterator;
  Field(const Data* data, uint32_t place) : data_(data), place_(place) {}

  const Data* data_ = nullptr;
  uint32_t place_ = 0;
};

class Field::Iterator {
 public:
  Iterator(const Data* data, uint32_t place) : data_(data), place_(place) {}
  Field operator*() const { return Field(data_, place_); }
  Iterator& operator++();
  bool operator==(const Iterator& other) const { return place_ == other.place_; }

 private:
  const Data* data_;
  uint32_t place_;
};

class Data {
 public:
  // Nothing is in an empty section. Throws Unreadable for one that is damaged, or says in a few bytes what takes more
  // than the allowance.
  Data(std::string section, Allowance& allowance);
  Data(const Data&) = delete;  // its fields refer to it
  Data& operator=(const Data&) = delete;

  Field Root() const { return Field(this, 0); }
  Field operator[](std::string_view name) const { return Root()[name]; }

 private:
  friend class Field;
  friend class Field::Iterator;
  friend class DataReader;

  enum class Form : uint8_t { None, Structure, Number, Numbers, Text };
  struct Range {
    uint32_t first, count;
  };
  union Value {
    Range range;  // in the numbers, or of the section
    double number;
  };
  struct Node {
    uint16_t name;  // by its place in the names
    Form form;
    uint32_t end;  // of what is in it
    Value value;
  };

  const std::string section_;
  std::vector<std::string_view> names_;
  std::vector<Node> nodes_;  // the first has all others in it
  std::vector<double> numbers_;
};

}  // namespace kvn::kernel::creo
