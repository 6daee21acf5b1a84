/*
 * Writes byte streams in which numbered objects are listed with their properties, relations and
 * looks, in one of three forms that tests read back. CatiaObjects makes a Container for each call
 * and has it write either one plain sequence or nested records. Both go over the objects in the
 * same order for each section, since relations and looks don't name the object they belong to.
 * Names are kept in one list of texts that later bytes refer to by place, so the order of first
 * use shapes the output.
 */
#include "kernel/formats/catia_objects.h"

#include <algorithm>

#include "kernel/formats/made_files.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

std::string Byte(size_t value) { return std::string(1, static_cast<char>(value)); }
std::string Whole(uint32_t value) { return CatiaNumber(value); }
// The size counts the six bytes of mark, kind and the size itself: three bytes of content give 9.
std::string Record(uint8_t kind, const std::string& content) {
  return BytesOf('|', kind, static_cast<uint32_t>(content.size() + 6), content);
}

// One object writes one container. A second call of Of would find its texts known already, and the
// plain form would then refer to texts that its output never spelled out.
class Container {
 public:
  explicit Container(ObjectForm form)
      : is_old_(form == ObjectForm::Plain), is_first_(form == ObjectForm::FirstRecords) {}

  std::string Of(const std::vector<CatiaObject>& things) { return is_old_ ? Plain(things) : Framed(things); }

 private:
  // Where it is used first; since 2008 in a table.
  std::string Text(const std::string& text) {
    const auto known = std::ranges::find(texts_, text);
    const size_t place = known - texts_.begin();
    const bool is_new = known == texts_.end();
    if (is_new) texts_.push_back(text);
    // A text at place 2 is referred to as 0x36. One byte holds places up to 203. In the plain form
    // a new text has to stay within 50 characters, as its length byte would otherwise reach 0x34
    // and look like a reference.
    return is_new && is_old_ ? Byte(text.size() + 1) + text : Byte(0x34 + place);
  }

  std::string Property(const std::string& name, uint8_t flags, uint8_t kind, const std::string& value) {
    return Text(name) + Whole(300) + BytesOf('\xE8', flags, kind, is_old_ ? '\1' : '7') + value +
           (is_first_ ? Text("left over") : "\xFE");
  }
  std::string Properties(const CatiaObject& thing) {
    std::string properties;
    for (const auto& [name, text] : thing.texts) {
      // The head is finished before the text is looked up. Operands of + may be evaluated in any
      // order, and with both texts new their places in texts_ could then differ from their order
      // in the plain stream.
      const std::string head = Text(name) + Whole(300) + "\xE8\xC0\x12" + (is_old_ ? '\1' : '7');
      properties += head + Text(text) + "\xFE";
    }
    // Only the name is told here; the members follow in Lists, among the relations.
    for (const auto& [name, objects] : thing.lists) properties += Property(name, 0xF4, 0x1A, "\xFE");
    const auto add_numbers = [&](const std::string& name, const std::vector<double>& values) {
      std::string list = Whole(static_cast<uint32_t>(values.size())) + Whole(0);
      for (const double value : values) list += CatiaNumber(value);
      properties += Property(name, 0xF4, 7, list);
    };
    if (!thing.place.empty()) add_numbers("_Position", thing.place);
    for (const auto& [name, values] : thing.numbers) add_numbers(name, values);
    for (const auto& [name, object] : thing.links) properties += Property(name, 0xD4, 23, "\xFE");
    if (is_old_) properties += Property("Formulas", 0xF4, 11, "\xFE");
    properties += Property("Profile", 0xF4, 23, "\xFE");
    if (thing.is_active) properties += Property("_ComponentActivationState", 0xC0, 8, Whole(*thing.is_active));
    return properties + "\xFE";
  }
  std::string Lists(const CatiaObject& thing) {
    std::string lists;
    for (const auto& [name, objects] : thing.lists) {
      lists += Text(name) + Whole(static_cast<uint32_t>(objects.size())) + Whole(0);
      for (const uint32_t object : objects) lists += Whole(object) + (is_old_ ? "" : Whole(100'000));
    }
    for (const auto& [name, object] : thing.links) lists += Text(name) + Link(object, 0);
    // Properties has named "Formulas" for this object already, so "0_0_" is the only text that can
    // be new in this line, and the order of the two calls doesn't matter.
    if (is_old_) lists += Text("Formulas") + Whole(2) + Whole(0) + Text("0_0_") + "\xFB" + Whole(2) + "\xFB" + Whole(2);
    return lists + Text("Profile") + "\xFD" + Whole(2) + Text("Profile") + "\xFE";  // that of another
  }
  // Document 0 means an object of this same container, so its bare number is enough.
  static std::string Prototype(const CatiaObject& thing) {
    return thing.document == 0 ? Whole(thing.prototype) : Link(thing.prototype, thing.document);
  }
  static std::string Link(uint32_t object, uint32_t document) {
    const std::string link = BytesOf("\x11\3"s, std::string(23, '\0'), object, 0u, 1'700'000'000u);
    return "\xE5" + Sized(link) + Whole(document);
  }
  std::string SettingOf(const CatiaObject& thing) {
    if (!thing.setting) return {};
    const auto& [kind, measure, value] = *thing.setting;
    const std::string head = Whole(4) + Whole(kind) + Whole(1) + Text(measure);
    // Only kind 18 holds a text; a value of another kind has to arrive encoded, for example by
    // CatiaNumber.
    return head + (kind == 18 ? Text(value) : value);
  }
  std::string Looks(const CatiaObject& thing) {
    std::string looks = Text("IsRoot") + Whole(2) + Whole(1);
    // Counts IsRoot too, so an object with one look has 2. The length of a look is added to 0xE6:
    // six bytes give 0xEC, and more than 25 wouldn't fit.
    uint32_t count = 1;
    for (const auto& [name, look] :
         {std::pair("VPGlobal"s, thing.shown), std::pair("VPAsm"s, thing.own), std::pair("VPMesh"s, thing.painted)})
      if (!look.empty()) ++count, looks += Text(name) + Whole(13) + Byte(0xE6 + look.size()) + look;
    return Whole(count) + looks;
  }

  static std::string Kinds(const std::vector<CatiaObject>& things) {
    std::vector<uint32_t> catalogs;
    for (const CatiaObject& thing : things) {
      if (!thing.listed_catalog) continue;
      // Kinds count from 1, and the list only grows, whatever order they come in. With kind 8 from
      // document 2 and kind 9 from document 1 it holds seven zeros, then 2 and 1.
      catalogs.resize(std::max<size_t>(catalogs.size(), thing.kind));
      catalogs[thing.kind - 1] = thing.listed_catalog;
    }
    std::string kinds = Whole(static_cast<uint32_t>(catalogs.size()));
    for (const uint32_t catalog : catalogs) kinds += Whole(catalog) + Link(2, 0) + Whole(0);
    return catalogs.empty() ? "" : Record(12, kinds);
  }

  std::string FirstHead(const CatiaObject& thing) {
    const std::string stamps = Whole(9) + Whole(thing.time) + Whole(9) + "\x80" + std::string(5, '\0');
    return Text(thing.name) + stamps + "\0\0\xEA"s + BytesOf(thing.number) + '\1' + Whole(0) + "\xFD" + Whole(1);
  }
  static std::string Relation(const CatiaObject& thing) {
    const bool is_use = thing.prototype > 0;
    // Odd and even numbers get different spellings of the same flags: object 5 with a father and
    // no prototype gets 20, object 4 with both gets 5, 0xFD and a separate 16.
    const std::string kind = thing.number % 2 ? Byte(16 + is_use + 4 * (thing.father > 0))
                                              : Byte(is_use + 4 * (thing.father > 0)) + "\xFD" + Whole(16);
    return kind + (is_use ? Prototype(thing) : "") + (thing.father ? Whole(thing.father) : "") + "\xFE";
  }

  // Called only where distance is set, which it reads unchecked. The forms with records have no
  // such branch and write these objects like others.
  std::string Annotation(const CatiaObject& thing) {
    std::string content = "\3" + Text(thing.name);
    content += Text("CATTPSText") + "\xEA" + BytesOf(thing.number) + Whole(1) + Whole(0) + Whole(1);
    content += Text("AnnotBloc");
    content += Text("CATTPSAnnotData") + Whole(1) + CatiaNumber(*thing.distance) + Whole(1) + Whole(0);
    return content + Whole(0) + Whole(0);
  }

  std::string Framed(const std::vector<CatiaObject>& things) {
    std::string all, relations, looks, texts;
    for (const CatiaObject& thing : things) {
      const bool is_use = thing.prototype > 0;
      std::string head = "\0\0"s + Text("ASMPRODUCT") + Text(thing.name) + "\xEA" + BytesOf(thing.number);
      if (thing.catalog || thing.time) head += "\x80time." + Whole(0) + Whole(thing.time) + Whole(0) + '\0';
      if (thing.catalog) head += Link(2, thing.catalog);
      // The head from above is dropped, but the texts it named keep their places in the table.
      if (is_first_) head = FirstHead(thing);
      const std::string properties = Record(7, Properties(thing));
      all += Record(5, Byte(thing.setting ? 2 : 0) + Record(6, head) + properties + SettingOf(thing));
      const std::string relation = is_first_ ? Relation(thing)
                                             : Byte(thing.father ? 20 : 4) + Byte(!is_use) +
                                                   (is_use ? Prototype(thing) : Whole(thing.kind)) +
                                                   (thing.father ? Whole(thing.father) : "");
      relations += Record(9, relation + Record(10, Lists(thing)));
      looks += Looks(thing);
    }
    // Comes after the records are built, since they may still add to the table.
    for (const std::string& text : texts_) texts += Byte(text.size() + 1) + text;
    return "OSMX" + std::string(108, '\0') + Kinds(things) + Record(4, all) + Record(8, relations) + Record(11, looks) +
           Record(2, Whole(static_cast<uint32_t>(texts_.size())) + texts);
  }

  std::string Plain(const std::vector<CatiaObject>& things) {
    const auto head = [&](const std::string& name, uint32_t number, bool is_parameter = false) {
      const std::string stamps = Whole(9) + Whole(9) + Whole(9) + "\x80" + std::string(5, '\0');
      return Byte(is_parameter ? 2 : 0) + Text(name) + stamps + '\0' + "\xEA" + BytesOf(number) + Whole(0);
    };
    // The first lists catalogues, and ends without a mark.
    std::string content = "SPEC" + Whole(18) + Whole(1) + Whole(9);
    content += head("catalogManager", 1) + Whole(0);
    content += Property("catalogLinks", 0xE0, 0x18, Whole(1) + Whole(0) + Whole(1) + "\xE8\1o");
    for (const CatiaObject& thing : things) {
      if (thing.distance) {
        content += Annotation(thing);
        continue;
      }
      content += head(thing.name, thing.number, thing.setting.has_value()) + "\xFD" + Whole(1);
      content += Properties(thing);
      content += SettingOf(thing);
    }
    // A face that a feature begins on, of a kind that is older still.
    content += "\3" + Text("BrpLocation");
    content += Text("CATEarlySpecBrpLocation") + "\xEA" + BytesOf(99u) + Whole(1) + Whole(0) + Whole(1);
    content += Text("data");
    content += Text("BrpLocation");
    for (const uint32_t value : {1, 48, 0xC00, 0, 1, 23, 1, 3, 0, 6, 0}) content += Whole(value);
    content += "\xDE\4\xFE\xFE" + Text("CATCatalogManager") + "\xFE\xFE\xFE";
    // Relations follow in the order of the objects above. An annotation needs at least one link,
    // as the first is read without a look at the count.
    for (const CatiaObject& thing : things)
      if (thing.distance)
        content += "\xFE" + Whole(thing.father) + Whole(0) + Whole(1) + Link(thing.links[0].second, 0);
      else content += Relation(thing) + Lists(thing);
    content += "\xFE" + Whole(2) + Whole(1) + Whole(1) + "\xFE" + Whole(1) + Whole(1) + Whole(2);
    content += Whole(0);
    for (const CatiaObject& thing : things) content += Looks(thing);
    content += Whole(0);
    return content;
  }

  const bool is_old_, is_first_;
  std::vector<std::string> texts_;
};

}  // namespace

std::string CatiaNumber(uint32_t value) {
  // 0 to 79 become 0x81 to 0xD0. Up to 5119 the first byte carries the multiples of 256: 300 gives
  // 0xD2 0x2C. These stay below 0xE5, with which links begin, and 0xE6 to 0xE8 of the other
  // overload.
  if (value < 80) return Byte(0x81 + value);
  return value < 0x1400 ? Byte(0xD1 + value / 256) + Byte(value) : "\x80" + BytesOf(value);
}

std::string CatiaNumber(double value) { return value == 0 ? "\xE8" : value == 1 ? "\xE7" : "\xE6" + BytesOf(value); }

std::string CatiaObjects(const std::vector<CatiaObject>& objects, ObjectForm form) {
  return Container(form).Of(objects);
}

}  // namespace kvn::kernel
