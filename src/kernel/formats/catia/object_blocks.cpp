/*
 * Turns the typed blocks of an object into properties, in two passes. ReadBlocks looks each type
 * up in a table, reads the values by the letters there and returns one property index for each
 * list that the block has. ReadRelationsOfBlocks runs later, takes those indices in the same order
 * and fills the properties with references. An unknown type has to end the reading, since the
 * start of the next block can't be found without its letters.
 */
#include "kernel/formats/catia/object_blocks.h"

#include <algorithm>
#include <iterator>

namespace kvn::kernel::catia {
namespace {

// None tells its size, nor how many lists of other objects it has.
struct Block {
  std::string_view type;
  std::string_view values;  // a letter for each: whole numbers, reals, texts and links; capitals for lists
  int lists = 0;
};
constexpr Block kBlocks[] = {
    {"BrpLocation", "W", 2},          {"CATIAReleaseBloc", "ww"},   {"CATTPSAnnotData", "wrww", 1},
    {"CATTPSCATIAReleaseData", "ww"}, {"CATTPSDimVisuData", "", 1}, {"CATTPSFeaturesData", "", 1},
    {"CATTPSSetData", "wwwwwwl", 1},  {"CATTPSSetViewData", "", 1}, {"CATTPSTTRSData", "", 1},
    {"CATTPSTextData", "wt"},         {"CATTPSViewData", "", 1},    {"RGEBlocMath", "wwR"},
    {"RGEComponent", "", 1},          {"RGEInteger", "www"},        {"RGESpecObject", "", 1}};

// 'W' and 'R' read a count and call this again with the small letter, so lists and single values
// end up in the same numbers: "wwR" with a list of 3 leaves five.
void ReadValue(char kind, ObjectInput& in, Property& property) {
  switch (kind) {
    case 'w':
      property.numbers.push_back(in.Whole());
      break;
    case 'r':
      property.numbers.push_back(in.Number());
      break;
    case 'W':
      for (uint32_t left = in.Whole(); left > 0; --left) ReadValue('w', in, property);
      break;
    case 'R':
      for (uint32_t left = in.Whole(); left > 0; --left) ReadValue('r', in, property);
      break;
    case 't':
      property.text = in.Text();
      break;
    default:
      in.ReadLink();
  }
}

// Where others use it.
void PassUses(ObjectInput& in) {
  enum Flags : uint32_t { HasPlace = 0x400, HasLists = 0x800 };
  const auto pass = [&](uint32_t count) {
    for (; count > 0; --count) in.Whole();
  };
  const uint32_t flags = in.Whole();
  // HasLists is tested first: flags of 0xC00 pass the lists, and not the three numbers of
  // HasPlace.
  if (flags & HasLists) {
    in.Whole();
    for (uint32_t left = in.Whole(); left > 0; --left) {
      in.Whole();
      pass(in.Whole());
    }
    pass(2);
  } else if (flags & HasPlace) {
    pass(3);
  }
}

}  // namespace

BlockLists ReadBlocks(ObjectInput& in, Object& object) {
  BlockLists lists;
  for (int i = 0; i < 2; ++i) in.Whole();
  for (uint32_t left = in.Whole(); left > 0; --left) {
    Property property;
    property.name = in.Text();
    const auto* const block = std::ranges::find(kBlocks, in.Text(), &Block::type);
    if (block == std::end(kBlocks)) throw Unreadable{"an object of unknown form"};
    for (const char kind : block->values) ReadValue(kind, in, property);
    // Must come before the push_back, while size() is still the index this property will get. A
    // BrpLocation as the third block adds 2 twice.
    lists.insert(lists.end(), block->lists, object.properties.size());
    object.properties.push_back(std::move(property));
    PassUses(in);
  }
  in.Whole();
  return lists;
}

void ReadRelationsOfBlocks(ObjectInput& in, const BlockLists& lists, Object& object) {
  constexpr uint8_t kIsInList = 0xFD;  // of its prototype
  if (in.Passes(kIsInList)) {
    in.Whole();
    in.Text();
  }
  in.Whole();
  object.father = in.Whole();
  for (const size_t property : lists) {
    in.Whole();
    for (uint32_t left = in.Whole(); left > 0; --left) ReadReference(in, object.properties[property]);
  }
}

}  // namespace kvn::kernel::catia
