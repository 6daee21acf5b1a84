// The objects that a PDF is made of.
//
// An Object is a value that refers: copies mean the same dictionary, array or stream. Reading is forgiving, since files
// come from anywhere: what isn't there, or isn't of the kind asked for, reads as null, zero or empty.
//
//   Object border = Dictionary({{"Type", Name("Border")}, {"W", 2}});
//   annotation.Set("BS", border);
//   annotation["BS"]["W"].Number() == 2
//
// Keys and names come without their slash. Objects live as long as a Document, Page or the like that they belong to.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "pdflib/shapes.h"

class QPDFObjectHandle;

namespace kvn::pdflib {

class Object {
 public:
  enum class Type { Null, Boolean, Integer, Real, String, Name, Array, Dictionary, Stream };

  Object();  // null
  Object(const Object& other);
  Object(Object&& other) noexcept;
  Object& operator=(const Object& other);
  Object& operator=(Object&& other) noexcept;
  ~Object();
  Object(std::integral auto value)
      : Object(std::same_as<decltype(value), bool> ? FromBoolean(value) : FromInteger(static_cast<int64_t>(value))) {}
  Object(std::floating_point auto value) : Object(FromReal(value)) {}

  Type type() const;
  explicit operator bool() const { return type() != Type::Null; }
  bool IsDictionary() const { return type() == Type::Dictionary; }
  bool IsArray() const { return type() == Type::Array; }
  bool IsStream() const { return type() == Type::Stream; }
  bool IsString() const { return type() == Type::String; }
  bool IsName(std::string_view name) const { return type() == Type::Name && Name() == name; }
  // Whether both are the very same object, not just alike.
  bool operator==(const Object& other) const;

  bool Boolean() const;
  int64_t Integer() const;
  double Number() const;      // of integers and reals
  std::string Name() const;   // without slash
  std::string Bytes() const;  // of a string, as they are; of a stream, with its filters undone
  std::string Text() const;   // UTF-8; of a text string, or of a stream that holds text

  // Entries of a dictionary; a stream's are those of its dictionary. Setting null removes.
  Object operator[](std::string_view key) const;
  void Set(std::string_view key, const Object& value);
  void Remove(std::string_view key) { Set(key, Object()); }
  std::vector<std::string> Keys() const;

  // Items of an array.
  size_t size() const;
  Object operator[](size_t index) const;
  Object operator[](int index) const { return (*this)[static_cast<size_t>(index)]; }
  void Append(const Object& item) { Insert(size(), item); }
  void Insert(size_t index, const Object& item);
  void RemoveAt(size_t index);

 private:
  friend struct Access;  // internal.h
  static Object FromBoolean(bool value);
  static Object FromInteger(int64_t value);
  static Object FromReal(double value);

  alignas(std::max_align_t) std::byte handle_[16];  // a QPDFObjectHandle, which headers needn't know
};

using Entries = std::initializer_list<std::pair<std::string_view, Object>>;  // null values are left out

Object Dictionary(Entries entries = {});
Object Array(std::vector<Object> items = {});
Object Name(std::string_view name);
Object Text(std::string_view utf8);    // a text string, as names and titles are
Object Bytes(std::string_view bytes);  // a string of just these bytes

Object ArrayOf(const Color& color);
Object ArrayOf(const Rectangle& rectangle);
Object ArrayOf(const Matrix& matrix);
Rectangle RectangleOf(const Object& array);  // corners in order, whatever way they stand in the file

// A number as a PDF writes it, at most 9 decimals.
std::string NumberText(double value);
// The bytes of a text string: those of PDFDocEncoding when they do, else UTF-16 with its mark.
std::string TextStringBytes(std::string_view utf8);
// UTF-16 with its mark in front and a zero behind, as scripts and private texts are stored.
std::string MarkedUtf16(std::string_view utf8);

}  // namespace kvn::pdflib
