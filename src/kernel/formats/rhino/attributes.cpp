/*
 * Reads the attributes of an object from one of two layouts, picked by the format and the library
 * of the file. The older layout is a fixed row of values that grows at its end with the minor
 * version, the newer one a run of numbered values in which the number tells what follows. Both
 * fill the same Attributes and share SetState, and what isn't kept still has to be passed over by
 * its exact size.
 */
#include "kernel/formats/rhino/table_entries.h"

namespace kvn::kernel::rhino {
namespace {

// What newer ones list, each with its number, where it differs from the usual.
enum Property : uint8_t {
  // The numbers are those in the file and count up from 1, so PaperId is 20. A new one inserted in
  // the middle would shift all that follow it.
  Name = 1,
  Address,
  LineKind,
  Material,
  Rendering,
  ObjectColor,
  PaperColor,
  PaperWidth,
  Arrows,
  LineDensity,
  Visibility,
  State,
  ColorSource,
  PaperColorSource,
  PaperWidthSource,
  MaterialSource,
  LineKindSource,
  Groups,
  OnPaper,
  PaperId
};

// Only the low four bits hold the state: 0x13 & 15 is 3, which marks a part of a definition.
// Hiding is added with |= because the visibility flag, read elsewhere, may have hidden the object
// already.
void SetState(uint8_t bits, Attributes& attributes) {
  constexpr int kStates = 15, kHidden = 1, kInDefinition = 3;
  attributes.is_hidden |= (bits & kStates) == kHidden;
  attributes.is_in_definition = (bits & kStates) == kInDefinition;
}

Attributes ReadListed(Chunk& data) {
  Attributes attributes;
  data.ReadVersion();
  attributes.id = data.Identifier();
  attributes.layer = data.Whole();
  Version version;
  while (data.left() > 0) {
    switch (data.Get<uint8_t>()) {
      case Name:
        attributes.name = data.Text();
        break;
      case Material:
        attributes.material = data.Whole();
        break;
      case ObjectColor:
        attributes.color = data.PlainColor().value_or(Color());
        break;
      case Visibility:
        attributes.is_hidden |= !data.Flag();
        break;
      case State:
        SetState(data.Get<uint8_t>(), attributes);
        break;
      case ColorSource:
        attributes.color_source = data.Get<uint8_t>();
        break;
      case MaterialSource:
        attributes.material_source = data.Get<uint8_t>();
        break;
      case Groups:
        attributes.groups = data.List<int>();
        break;
      case OnPaper:
        attributes.is_on_paper = data.Flag();
        break;
      // Texts and chunks carry their own length, so reading them is the way past them.
      case Address:
        data.Text();
        break;
      case Rendering:
        data.Next(version);
        break;
      // These entries have no length of their own. A wrong size here would make the next byte read
      // as a number that it isn't.
      case LineKind:
      case PaperColor:
      case LineDensity:
        data.Pass(4);
        break;
      case PaperWidth:
        data.Pass(sizeof(double));
        break;
      case Arrows:
      case PaperColorSource:
      case PaperWidthSource:
      case LineKindSource:
        data.Pass(1);
        break;
      case PaperId:
        data.Pass(16);
        break;
      default:  // nothing behind it matters
        return attributes;
    }
  }
  return attributes;
}

}  // namespace

Attributes ReadAttributes(Chunk& data) {
  constexpr uint32_t kListed = 200712190;  // the library that wrote it
  if (data.release().format >= 5 && data.release().library >= kListed) return ReadListed(data);
  Attributes attributes;
  const Version version = data.ReadVersion();
  attributes.id = data.Identifier();
  attributes.layer = data.Whole(), attributes.material = data.Whole();
  attributes.color = data.PlainColor().value_or(Color());
  // 24 bytes: two short numbers, two doubles and four bytes more.
  data.Pass(2 * 2 + 2 * sizeof(double) + 4);
  SetState(data.Get<uint8_t>(), attributes);
  attributes.color_source = data.Get<uint8_t>();
  data.Pass(1);
  attributes.material_source = data.Get<uint8_t>();
  attributes.name = data.Text();
  data.Text();
  // Each minor version adds its values behind those of the one before, so these lines must keep
  // their order. A 1.3 row runs through the first three and ends there.
  if (version.minor >= 1) attributes.groups = data.List<int>();
  if (version.minor >= 2) attributes.is_hidden |= !data.Flag();
  if (version.minor >= 3) data.Pass(32 * data.Count(32));
  if (version.minor >= 4) data.Pass(4 + 1 + 4 + 1 + sizeof(double));
  if (version.minor >= 5) data.Pass(4);
  if (version.minor >= 6) attributes.is_on_paper = data.Flag();
  return attributes;
}

}  // namespace kvn::kernel::rhino
