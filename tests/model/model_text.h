// What all Get functions answer about a model, a line for each member of each structure, so that two models can be
// compared whatever is in them:
//
//   EXPECT_EQ(ModelText(before).lines, ModelText(after).lines);
//
// Entities with a name have lines of their own, wherever they stand in the model; those without are part of what leads
// to them. Shapes are left out: curves, surfaces, topology, meshes.
#pragma once

#include <deque>
#include <iomanip>
#include <map>
#include <set>
#include <sstream>
#include <string>

#include "host.h"
#include "model/members.h"

namespace kvn::test {

// Walks a model from its root. WriteEntity gives an entity one line and then either writes its
// content at once, when it has no name, or puts it into named_ for later. WriteContent asks the
// Get functions, Write goes through the members of an answer, and WriteMember leads back to
// WriteEntity for handles.
class ModelText {
 public:
  explicit ModelText(KVNEntityHandle model) {
    WriteEntity("Model", model);
    // Goes by index because WriteContent can append to named_, which would invalidate iterators of
    // the deque. The loop ends when no new named entity turns up.
    for (size_t i = 0; i < named_.size(); ++i) {
      const auto [name, entity] = named_[i];
      WriteContent(name, entity);
    }
  }

  // From the path of a member to its value as text. The constructor fills it completely.
  std::map<std::string, std::string> lines;

 private:
  void WriteContent(const std::string& path, KVNEntityHandle entity) {
    // Stops at an entity that is already being written further up, or a cycle of unnamed ones
    // would never end. The mark is taken away at the end, so an entity reached on two separate
    // paths is written under both.
    if (!open_.insert(entity).second) return;
// Each line of the list becomes one Ask. An entity does not have to be of the type a function
// expects: a Get that fails leaves no lines.
#define KVN_GET(function, ...) Ask(#function, api.function, path, entity);
#include "model/gets.inc"
#undef KVN_GET
    // This one answers with a handle instead of a structure, so it does not fit Ask.
    KVNEntityHandle animations = nullptr;
    if (api.KVNRootBaseAnimationLibraryGet(entity, &animations) == KVN_SUCCESS)
      WriteEntity(path + " animations", animations);
    open_.erase(entity);
  }
  template <class D>
  void Ask(std::string_view function, KVNResultCode (*get)(KVNEntityHandle, D*), const std::string& path,
           KVNEntityHandle entity) {
    for (const char* family : {"KVNCrv", "KVNSurf", "KVNTopo", "KVNTess", "KVNMathFct"})
      if (function.starts_with(family)) return;
    // D comes from the signature of the Get function. The path gets its name without the first and
    // last three letters: KVNMarkupTextGet becomes MarkupText.
    D data = Prepared<D>();
    if (get(entity, &data) == KVN_SUCCESS)
      Write(path + " " + std::string(function.substr(3, function.size() - 6)), data);
    get(nullptr, &data);
  }

  // Named ones get their turn later.
  void WriteEntity(const std::string& path, KVNEntityHandle entity) {
    std::string& line = lines[path];
    if (!entity) return void(line = "none");
    KVNEntityType type;
    api.KVNEntityGetType(entity, &type);
    // Cuts off as many characters as kKVNType has.
    line = std::string(api.KVNMiscGetEntityTypeMsg(type)).substr(8);
    auto data = Prepared<KVNRootBaseData>();
    // Only a successful Get with a name counts. The name is copied into the line before the
    // structure is used for the call without an entity.
    const bool has_name = api.KVNRootBaseGet(entity, &data) == KVN_SUCCESS && data.m_pcName;
    if (has_name) line += std::string(" ") + data.m_pcName;
    api.KVNRootBaseGet(nullptr, &data);
    // Type and name together are the key of a named entity: a second one with the same line is
    // referred to but not queued again.
    if (!has_name) WriteContent(path, entity);
    else if (known_.insert(line).second) named_.emplace_back(line, entity);
  }

  template <class D>
  void Write(const std::string& path, D& data) {
    // A count holds until the next one, so several arrays of texts, numbers or handles can follow
    // it. A pointer to structures is an array only right behind its count and otherwise a single
    // one.
    uint32_t count = 1;
    bool is_counted = false;  // the member before tells how many there are
    ForEachMember(data, [&]<class T>(std::string_view name, T& member) {
      // Counts get no line themselves; they show in how many elements are written, as in [0], [1]
      // and [2] for 3.
      if constexpr (std::is_same_v<T, uint32_t>)
        if (name.ends_with("Size") || name.ends_with("Count")) return void((count = member, is_counted = true));
      constexpr bool is_structure = std::is_class_v<std::remove_pointer_t<T>>;
      const std::string member_path = path + "." + std::string(name);
      if constexpr (std::is_same_v<T, uint32_t>)
        if (name.ends_with("Index")) return WriteIndex(member_path, name, member);
      if (name != "m_usDataSize") WriteMember(member_path, member, is_structure && !is_counted ? 1 : count);
      is_counted = false;
    });
  }

  // What the tables have there.
  void WriteIndex(const std::string& path, std::string_view name, uint32_t index) {
    // Writes the content of a table entry instead of its index, since equal models may have their
    // tables in a different order. An index of ~0u or one the table refuses becomes "none".
    const auto follow = [&]<class D>(KVNResultCode (*get)(uint32_t, D*)) {
      D data = Prepared<D>();
      if (index == ~0u || get(index, &data) != KVN_SUCCESS) return void(lines[path] = "none");
      Write(path, data);
      get(~0u, &data);
    };
    // Stays 0 if the question below fails, and the index is then looked up as a material. Indexes
    // with other names are written as plain numbers.
    uint8_t is_texture = 0;
    if (name == "m_uiStyleIndex") follow(api.KVNGlobalGetGraphStyleData);
    else if (name == "m_uiPictureIndex") follow(api.KVNGlobalGetGraphPictureData);
    else if (name == "m_uiTextureDefinitionIndex") follow(api.KVNGlobalGetGraphTextureDefinitionData);
    else if (name != "m_uiMaterialIndex" && name != "m_uiNextTextureIndex") WriteMember(path, index, 1);
    else if (api.KVNGlobalIsMaterialTexture(index, &is_texture), is_texture)
      follow(api.KVNGlobalGetGraphTextureApplicationData);
    else follow(api.KVNGlobalGetGraphMaterialData);
  }
  void Write(const std::string& path, KVNGraphStyleData& data) {
    // The empty angle brackets pick the template; without them this overload would call itself for
    // ever.
    Write<>(path, data);
    if (data.m_bMaterial) WriteIndex(path + ".material", "m_uiMaterialIndex", data.m_uiRgbColorIndex);
    // The template has written the bare number, which means a material or a colour depending on
    // m_bMaterial. It is replaced by a line that says which.
    lines.erase(path + ".m_uiRgbColorIndex");
    if (!data.m_bMaterial) WriteMember(path + ".color", data.m_uiRgbColorIndex, 1);
  }

  // Members whose type another one tells.
  void Write(const std::string& path, KVNMiscSingleAttributeData& data) {
    // The title is part of the path, so a changed title shows as one line gone and another one
    // new.
    const std::string value = path + "." + (data.m_pcTitle ? data.m_pcTitle : "");
    if (data.m_eType == kKVNAttributeValueText) lines[value] = data.m_pData ? static_cast<char*>(data.m_pData) : "";
    else if (data.m_eType == kKVNAttributeValueReal) WriteMember(value, *static_cast<double*>(data.m_pData), 1);
    else if (data.m_pData) WriteMember(value, *static_cast<int32_t*>(data.m_pData), 1);
    WriteMember(value + ".m_eType", data.m_eType, 1);
    KVNEntityHandle unit = nullptr;
    // 0xffff stands for no unit.
    if (data.m_usUnit != 0xffff && api.KVNGlobalGetUnit(data.m_usUnit, &unit) == KVN_SUCCESS) {
      auto content = Prepared<KVNGlobalUnitData>();
      if (api.KVNGlobalGetUnitData(unit, &content) == KVN_SUCCESS) Write(value + ".m_usUnit", content);
      api.KVNGlobalGetUnitData(nullptr, &content);
    }
  }
  void Write(const std::string& path, KVNAsmConstraintValueData& data) {
    // The type tells which member of the union is valid: the double for 8, the integer for the
    // others.
    if (data.m_eValueType == 8) WriteMember(path, data.m_uValue.m_dValue, 1);
    else WriteMember(path, data.m_uValue.m_iValue, 1);
  }

  template <class T>
  void WriteMember(const std::string& path, T& value, uint32_t count) {
    if constexpr (std::is_same_v<T, KVNEntityHandle>) {
      WriteEntity(path, value);
    } else if constexpr (std::is_arithmetic_v<T>) {
      std::ostringstream text;
      // The plus turns small integers into int, so that a uint8_t of 1 is written as "1" and not
      // as a control character. Nine digits hide the last bits of rounding.
      text << std::setprecision(9) << +value;
      lines[path] = text.str();
    } else if constexpr (std::is_same_v<T, char*> || std::is_same_v<T, const char*>) {
      // Null and empty texts look the same here. Strings must be caught before the branch for
      // pointers, which would take them for arrays of numbers.
      lines[path] = value ? value : "";
    } else if constexpr (std::is_array_v<T>) {
      WriteAll(path, value, std::size(value));
    } else if constexpr (requires { *value; }) {
      // A null pointer leaves no lines at all.
      if (value) WriteAll(path, value, count);
    } else if constexpr (requires { ForEachMember(value, 0); }) {
      Write(path, value);
    }
  }
  template <class T>
  void WriteAll(const std::string& path, T& values, size_t count) {
    for (size_t i = 0; i < count; ++i) WriteMember(path + "[" + std::to_string(i) + "]", values[i], 1);
  }

  // Those with a name, in the order they were found; entries stay after their turn.
  std::deque<std::pair<std::string, KVNEntityHandle>> named_;
  // The lines of all that were ever put into named_.
  std::set<std::string> known_;
  std::set<KVNEntityHandle> open_;  // on the way to the present one
};

}  // namespace kvn::test
