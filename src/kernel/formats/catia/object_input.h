// How the containers of all releases store what they say of an object.
#pragma once

#include "kernel/formats/catia/objects.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

// Numbers, texts and references, each with a byte that tells how it is stored. All throws Unreadable.
class ObjectInput {
 public:
  // The texts are those met so far; names repeat often.
  ObjectInput(std::string_view bytes, std::vector<std::string_view>& texts) : in_(bytes), texts_(texts) {}

  size_t left() const { return in_.left(); }
  uint8_t Byte() { return in_.Get<uint8_t>(); }
  void Pass(size_t size) { in_.Pass(size); }
  std::string_view Take(size_t size) { return in_.Take(size); }
  bool IsNext(uint8_t byte) const { return in_.left() && static_cast<uint8_t>(in_.rest()[0]) == byte; }
  bool Passes(uint8_t byte);
  bool PassesNone();
  void Expect(uint8_t byte);

  uint32_t Whole();
  double Number();
  size_t Count();
  std::string_view NewText();
  std::string_view Text();    // new ones are kept, so that later ones can be told by their place
  uint32_t NumberOfObject();  // behind a mark
  void PassStamp();           // a name of 14 bytes, or the last 5 of them

  // To an object of another document, whose number may follow.
  struct Link {
    uint32_t object = 0, time = 0;
  };
  bool IsLinkNext() const;
  Link ReadLink();

 private:
  Bytes in_;
  std::vector<std::string_view>& texts_;
};

// Pieces of an object, as they follow each other.
Property ReadProperty(ObjectInput& in);
void ReadReference(ObjectInput& in, Property& property);
Setting ReadSetting(ObjectInput& in);
void ReadPrototype(ObjectInput& in, Object& object);
void ReadReferences(ObjectInput& in, bool have_times, Object& object);  // by the names of its properties
void ReadLooks(ObjectInput& in, bool have_texts, Object& object);

}  // namespace kvn::kernel::catia
