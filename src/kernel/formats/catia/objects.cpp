/*
 * Reads the objects of a container into a list sorted by number, and finds objects and their
 * contents in it. ReadObjects chooses by the first bytes: "OSMX" goes to RecordReader, anything
 * else to ReadOlderObjects. RecordReader gathers the contents by kind, fills the table of texts
 * and then the catalogs, and at last joins each object's record with the relations at the same
 * place. Texts and catalogs are shared and grow while objects are read, so these must be read in
 * the order of the container.
 */
#include "kernel/formats/catia/objects.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "kernel/formats/catia/object_input.h"
#include "kernel/formats/catia/objects_older.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {
namespace {

// Since 2008 they are records that tell their size, beside a table of all texts.
struct Record {
  uint8_t kind = 0;
  std::string_view content;
};

// A few bytes may stand between them.
std::optional<Record> NextRecord(Bytes& in) {
  constexpr char kMark = 0x7C;
  constexpr size_t kHeader = 6;
  while (in.left() >= kHeader) {
    if (in.rest()[0] == kMark) {
      const auto kind = static_cast<uint8_t>(in.rest()[1]);
      const auto size = LittleEndian<uint32_t>(in.rest(), 2);
      if (kind < 0x10 && size >= kHeader && size <= in.left()) return Record{kind, in.Take(size).substr(kHeader)};
    }
    in.Pass(1);
  }
  return {};
}

std::vector<Record> RecordsIn(std::string_view bytes) {
  std::vector<Record> records;
  Bytes in(bytes);
  while (const auto record = NextRecord(in)) records.push_back(*record);
  return records;
}

class RecordReader {
 public:
  explicit RecordReader(std::string_view container) {
    constexpr size_t kHeader = 0x70;
    // Stops at the first Texts record with content, so records behind it aren't gathered. Of
    // several records of one kind, the first with content counts.
    for (Bytes in(container.substr(std::min(kHeader, container.size()))); contents_[Texts].empty();) {
      const auto record = NextRecord(in);
      if (!record) throw Unreadable{"objects without texts"};
      if (contents_[record->kind].empty()) contents_[record->kind] = record->content;
    }
    ObjectInput texts(contents_[Texts], texts_);
    // NewText doesn't keep what it reads, so the table is filled here, empty texts included, and
    // places agree with the order in the record.
    for (texts.Whole(); texts.left() > 0;) texts_.push_back(texts.NewText());
    ReadKinds();
  }

  std::vector<Object> Read(bool keeps_pieces) {
    std::vector<Object> objects;
    const std::vector<Record> records = RecordsIn(contents_[All]), relations = RecordsIn(contents_[Relations]);
    ObjectInput looks(contents_[Looks], texts_);
    // Records and relations belong together by their place, so a surplus in either has no partner
    // and is left out.
    for (size_t i = 0; i < std::min(records.size(), relations.size()); ++i) {
      Object object;
      try {
        ReadObject(records[i].content, relations[i].content, object);
      } catch (const Unreadable&) {
        if (!keeps_pieces) object = {};  // few are asked for, and those that are tell what is missing
      }
      // Looks are one stream with an entry for each object in turn. The entry of an object that
      // failed must be read as well, or the next object would get it.
      if (looks.left() > 0) ReadLooks(looks, true, object);
      // An object cleared above has the number 0 and drops out here. A kept piece stays if it
      // failed after its number was read.
      if (object.number > 0) objects.push_back(std::move(object));
    }
    return objects;
  }

 private:
  enum Kind : uint8_t { Texts = 2, All = 4, Relations = 8, Looks = 11, Kinds = 12, KindCount = 16 };

  // Later releases list them with their documents, others tell these where a kind is used first.
  void ReadKinds() try {
    if (contents_[Kinds].empty()) return;
    ObjectInput in(contents_[Kinds], texts_);
    const uint32_t count = in.Whole();
    // Kinds count from 1. Where reading fails midway, the catalogs up to there remain.
    for (uint32_t kind = 1; kind <= count; ++kind) {
      catalogs_[kind] = in.Whole();
      in.ReadLink();
      in.Pass(1);
      in.Whole();
    }
  } catch (const Unreadable&) {
    // What comes from the others counts as having no file.
  }

  void ReadObject(std::string_view record, std::string_view relations, Object& object) {
    constexpr uint8_t kIsParameter = 2;
    Bytes in(record);
    const auto lead = in.Get<uint8_t>();
    // The head must be taken before the values, and what remains in the input after both is the
    // setting of a parameter.
    const std::optional<Record> first = NextRecord(in), second = NextRecord(in);
    // The relations begin with bytes of their own, which this search skips on its way to the one
    // record within. The functions for the head read those bytes from the start.
    const std::vector<Record> lists = RecordsIn(relations);
    if (!first || !second || lists.size() != 1) throw Unreadable{"an object of unknown form"};
    ObjectInput head(first->content, texts_), values(second->content, texts_), references(lists[0].content, texts_);
    if (IsOfRelease17(first->content)) ReadFirstHead(head, relations, object);
    else ReadHead(head, relations, object);
    while (!values.PassesNone()) object.properties.push_back(ReadProperty(values));
    // Needs the properties read before, since it finds them by name and throws for one that isn't
    // there.
    ReadReferences(references, true, object);
    if (ObjectInput rest(in.rest(), texts_); lead == kIsParameter) object.setting = ReadSetting(rest);
  }

  // Its records have what stood one after the other before, and its heads begin with a name.
  static bool IsOfRelease17(std::string_view head) {
    // The same bound from which Text() takes a byte for a place in the table and not for a length.
    constexpr uint8_t kFirstName = 0x32;
    return !head.empty() && static_cast<uint8_t>(head[0]) >= kFirstName;
  }

  void ReadFirstHead(ObjectInput& head, std::string_view relations, Object& object) {
    constexpr uint8_t kKindOfOthers = 0xFD;
    object.name = head.Text();
    head.Whole();
    object.own_time = head.Whole();
    head.Whole();
    head.PassStamp();
    const bool has_more = head.Byte() & 1;
    head.Byte();
    if (has_more) head.Whole();
    object.number = head.NumberOfObject();
    head.Pass(1);
    for (uint32_t left = head.Whole(); left > 0; --left) head.Text();
    if (head.IsLinkNext()) {
      head.ReadLink();
      object.catalog = head.Whole();
      // Kinds are numbered as they are met: the first link gets 1, the second 2, and later objects
      // name their kind by that number. Reading objects in another order would give them wrong
      // catalogs.
      catalogs_.emplace(catalogs_.size() + 1, object.catalog);
    } else if (head.Passes(kKindOfOthers)) {
      object.catalog = CatalogOf(head.Whole());
    }
    ObjectInput in(relations, texts_);
    ReadOlderRelations(in, object);
  }

  void ReadHead(ObjectInput& head, std::string_view relations, Object& object) {
    constexpr uint8_t kHasFather = 8;
    head.Pass(1);
    const bool has_father = head.Byte() & kHasFather;
    head.Text();  // its kind
    object.name = head.Text();
    object.number = head.NumberOfObject();
    if (const auto kind = ReadRelations(relations, object)) {
      // Reads the rest of the head, which is left alone for an object with a prototype or one that
      // is a kind itself. The emplace keeps a catalog that is known already, and 0 isn't stored,
      // so the lookup below can still find one from ReadKinds.
      if (const uint32_t catalog = ReadCatalog(head, has_father, object)) catalogs_.emplace(*kind, catalog);
      object.catalog = CatalogOf(*kind);
    }
  }

  uint32_t CatalogOf(uint32_t kind) const {
    const auto known = catalogs_.find(kind);
    return known == catalogs_.end() ? 0 : known->second;
  }

  // The number of its kind, where it has no prototype.
  std::optional<uint32_t> ReadRelations(std::string_view relations, Object& object) {
    enum Flags : uint8_t { IsKind = 1, HasKind = 2, HasPrototype = 4, HasPlace = 8, HasFather = 16 };
    ObjectInput in(relations, texts_);
    const uint8_t flags = in.Byte();
    const bool is_kind = flags & IsKind;  // itself, for others to be of
    if (is_kind) in.Text();
    const bool tells_kind_always = flags & HasKind;  // until 2011
    // With IsKind or HasKind the flag decides. Otherwise a byte of its own does: 0 means that a
    // prototype follows and no kind is told, anything else that the number of the kind comes next.
    const bool has_prototype = is_kind || tells_kind_always ? flags & HasPrototype : in.Byte() == 0;
    const bool tells_kind = !is_kind && (tells_kind_always || !has_prototype);
    const uint32_t kind = tells_kind ? in.Whole() : 0;
    if (has_prototype) ReadPrototype(in, object);
    if (flags & HasPlace) in.Whole();
    if (flags & HasFather) object.father = in.Whole();
    return is_kind || has_prototype ? std::nullopt : std::optional(kind);
  }

  // Where a kind is used first, the head of the object tells what document it comes from.
  static uint32_t ReadCatalog(ObjectInput& head, bool has_father, Object& object) {
    if (head.left() == 0) return 0;
    head.PassStamp();
    head.Whole();
    object.own_time = head.Whole();
    for (int i = has_father ? 2 : 1; i > 0; --i) head.Whole();
    head.Pass(1);
    if (!head.IsLinkNext()) return 0;
    head.ReadLink();
    return head.Whole();
  }

  std::string_view contents_[KindCount];
  std::vector<std::string_view> texts_;
  std::unordered_map<uint32_t, uint32_t> catalogs_;  // by the kind
};

}  // namespace

const Property* Object::Find(std::string_view name) const {
  const auto property = std::ranges::find(properties, name, &Property::name);
  return property == properties.end() ? nullptr : &*property;
}

const std::vector<uint32_t>& Object::ObjectsOf(std::string_view name) const {
  // Static, so that the reference returned outlives the call.
  static const std::vector<uint32_t> kNone;
  const Property* const property = Find(name);
  return property ? property->objects : kNone;
}

std::string_view Object::TextOf(std::string_view name) const {
  const Property* const property = Find(name);
  return property ? property->text : std::string_view();
}

std::string_view Object::LookOf(std::string_view name) const {
  const auto look = std::ranges::find(looks, name, &std::pair<std::string_view, std::string_view>::first);
  return look == looks.end() ? std::string_view() : look->second;
}

std::vector<Object> ReadObjects(std::string_view container, bool keeps_pieces) try {
  std::vector<Object> objects = container.starts_with("OSMX") ? RecordReader(container).Read(keeps_pieces)
                                                              : ReadOlderObjects(container, keeps_pieces);
  // Find relies on this order. Being stable, the sort leaves objects with the same number as they
  // stood in the container.
  std::ranges::stable_sort(objects, {}, &Object::number);
  return objects;
} catch (const Unreadable&) {
  throw ReadFailure{};
}

const Object* Find(const std::vector<Object>& objects, uint32_t number) {
  // The list must be sorted by number. Among 3, 5, 5, 9 a search for 5 gives the first of the two,
  // and one for 6 stops at 9 and gives null.
  const auto object = std::ranges::lower_bound(objects, number, {}, &Object::number);
  return object == objects.end() || object->number != number ? nullptr : &*object;
}

}  // namespace kvn::kernel::catia
