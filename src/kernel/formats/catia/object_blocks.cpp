#include "kernel/formats/catia/object_blocks.h"

#include <unordered_map>

namespace kvn::kernel::catia {
namespace {

enum class Piece : uint8_t { Whole, Wholes, Real, Reals, Text, Link };
using enum Piece;

// None tells its size, nor how many lists of other objects it has.
struct Block {
  std::vector<Piece> pieces;
  int lists = 0;
};
const std::unordered_map<std::string_view, Block> kBlocks{
    {"BrpLocation", {{Wholes}, 2}},
    {"CATIAReleaseBloc", {{Whole, Whole}}},
    {"CATTPSAnnotData", {{Whole, Real, Whole, Whole}, 1}},
    {"CATTPSCATIAReleaseData", {{Whole, Whole}}},
    {"CATTPSDimVisuData", {{}, 1}},
    {"CATTPSFeaturesData", {{}, 1}},
    {"CATTPSSetData", {{Whole, Whole, Whole, Whole, Whole, Whole, Link}, 1}},
    {"CATTPSSetViewData", {{}, 1}},
    {"CATTPSTTRSData", {{}, 1}},
    {"CATTPSTextData", {{Whole, Text}}},
    {"CATTPSViewData", {{}, 1}},
    {"RGEBlocMath", {{Whole, Whole, Reals}}},
    {"RGEComponent", {{}, 1}},
    {"RGEInteger", {{Whole, Whole, Whole}}},
    {"RGESpecObject", {{}, 1}},
};

void Pass(Piece piece, ObjectInput& in) {
  switch (piece) {
    case Whole:
      in.Whole();
      break;
    case Wholes:
      for (uint32_t left = in.Whole(); left > 0; --left) in.Whole();
      break;
    case Real:
      in.Number();
      break;
    case Reals:
      for (uint32_t left = in.Whole(); left > 0; --left) in.Number();
      break;
    case Text:
      in.Text();
      break;
    case Link:
      in.ReadLink();
  }
}

// Where others use it.
void PassUses(ObjectInput& in) {
  enum Flags : uint32_t { HasPlace = 0x400, HasLists = 0x800 };
  const uint32_t flags = in.Whole();
  if (flags & HasLists) {
    in.Whole();
    for (uint32_t left = in.Whole(); left > 0; --left) {
      in.Whole();
      Pass(Wholes, in);
    }
    for (int i = 0; i < 2; ++i) in.Whole();
  } else if (flags & HasPlace) {
    for (int i = 0; i < 3; ++i) in.Whole();
  }
}

}  // namespace

int PassBlocks(ObjectInput& in) {
  int lists = 0;
  for (int i = 0; i < 2; ++i) in.Whole();
  for (uint32_t left = in.Whole(); left > 0; --left) {
    in.Text();
    const auto block = kBlocks.find(in.Text());
    if (block == kBlocks.end()) throw Unreadable{"an object of unknown form"};
    for (const Piece piece : block->second.pieces) Pass(piece, in);
    lists += block->second.lists;
    PassUses(in);
  }
  in.Whole();
  return lists;
}

void ReadRelationsOfBlocks(ObjectInput& in, int lists, Object& object) {
  constexpr uint8_t kIsInList = 0xFD;  // of its prototype
  if (in.Passes(kIsInList)) {
    in.Whole();
    in.Text();
  }
  in.Whole();
  object.father = in.Whole();
  for (; lists > 0; --lists) {
    in.Whole();
    for (uint32_t left = in.Whole(); left > 0; --left) {
      if (in.IsLinkNext()) in.ReadLink();
      in.Whole();
    }
  }
}

}  // namespace kvn::kernel::catia
