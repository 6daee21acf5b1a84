/*
 * Reads the few header variables that are wanted and passes over the rest. As the data gives
 * neither names nor places, ReadVariables walks through kVariables from its start, and
 * ReadVariable consumes one value for each letter that applies to the release. One wrong letter
 * would shift the variables behind it, and the unit stands last, so it depends on all the others.
 * What a release doesn't have keeps its default in Variables.
 */
#include "kernel/formats/dwg/variables.h"

#include <algorithm>

namespace kvn::kernel::dwg {
namespace {

// Both ends are included. R2000 passes over "L", reads "nnnnttttll", passes over "s", reads "h",
// and so on down the table.
struct Stretch {
  Release from, to;
  const char* types;
};

// For stretches that are open at one end. Another release at the end needs kLast raised, or no
// stretch would reach it.
constexpr Release kFirst = R13, kLast = R2018;

// Variables stand in a fixed order, but which there are depends on the release. Letters tell their types: flag, byte,
// short, long, Long long, number, point, raw point, text, handle, Handle among the data, colour. Four have a meaning of
// their own: Model or paper, Views of layers, Scale of lines, Unit.
constexpr Stretch kVariables[] = {{R2013, kLast, "L"},
                                  {kFirst, kLast, "nnnnttttll"},
                                  {R13, R14, "s"},
                                  {R13, R2000, "h"},
                                  {kFirst, kLast, "ff"},
                                  {R13, R14, "f"},
                                  {kFirst, kLast, "fffffff"},
                                  {R13, R14, "f"},
                                  {R2004, kLast, "f"},
                                  {kFirst, kLast, "ffff"},
                                  {R13, R14, "ff"},
                                  {kFirst, kLast, "ff"},
                                  {R13, R14, "f"},
                                  {kFirst, kLast, "MfV"},
                                  {R13, R14, "f"},
                                  {kFirst, kLast, "ffs"},
                                  {R13, R14, "s"},
                                  {kFirst, kLast, "sssss"},
                                  {R13, R14, "s"},
                                  {kFirst, kLast, "s"},
                                  {R13, R14, "s"},
                                  {kFirst, kLast, "s"},
                                  {R13, R14, "s"},
                                  {R2004, kLast, "lll"},
                                  {kFirst, kLast, "sssssssssssssssssss"},
                                  {kFirst, kLast, "S"},
                                  // Older ones know no unit.
                                  {R2000, kLast, "nnnnnnnnnnnnnnnnnnnn"},
                                  {R2000, R2004, "t"},
                                  {R2000, kLast, "llll"},
                                  {R2004, kLast, "lll"},
                                  {R2000, kLast, "llllcHhhh"},
                                  {R2007, kLast, "h"},
                                  {R2000, kLast, "hhnppprrnppphhshpppppp"},
                                  {R2000, kLast, "ppprrnppphhshpppppptt"},
                                  {R2000, kLast, "nnnnnnnnn"},
                                  {R2007, kLast, "nnsc"},
                                  {R2000, kLast, "ffffffsss"},
                                  {R2007, kLast, "s"},
                                  {R2000, kLast, "nnnnnnnnnfsffffcccsssssssssssffssssfs"},
                                  {R2007, kLast, "f"},
                                  {R2010, kLast, "fntnt"},
                                  {R2000, kLast, "hhhhh"},
                                  {R2007, kLast, "hhh"},
                                  {R2000, kLast, "sshhhhhhhhh"},
                                  {R2000, R2000, "h"},
                                  {R2000, kLast, "hhhsstthhh"},
                                  {R2004, kLast, "hh"},
                                  {R2007, kLast, "h"},
                                  {R2013, kLast, "h"},
                                  {R2000, kLast, "l"},
                                  {R2000, kLast, "U"}};

void PassText(Bits& data, Release release) {
  if (release >= R2007) return;  // it stands elsewhere
  // The text needn't begin at a whole byte, so its letters are taken as eight bits each. A size of
  // zero or less passes over nothing.
  for (int size = data.Short(); size > 0; --size) data.Few(8);
}

void ReadVariable(char type, Release release, Bits& data, Variables& variables) {
  switch (type) {
    case 'M':
      variables.shows_model = data.Flag();
      break;
    case 'V':
      variables.decides_layers = data.Flag();
      break;
    case 'S':
      // A scale that isn't above zero is read but not taken, so the default of 1 stays.
      if (const double scale = data.Number(); scale > 0) variables.line_scale = scale;
      break;
    case 'U':
      variables.unit = data.Short();
      break;
    case 'f':
      data.Flag();
      break;
    case 's':
      data.Short();
      break;
    case 'l':
      data.Long();
      break;
    case 'L':
      data.LongLong();
      break;
    case 'n':
      data.Number();
      break;
    case 'p':
      data.Point();
      break;
    case 'r':
      data.RawPoint();
      break;
    case 't':
      PassText(data, release);
      break;
    case 'h':
      // From R2007 on nothing is read here, as these references no longer stand among the other
      // values; those marked H still do.
      if (release < R2007) data.Reference();
      break;
    case 'H':
      data.Reference();
      break;
    case 'c':
      data.Short();
      // Before R2004 a colour is only the one short.
      if (release < R2004) break;
      data.Long();
      // The two low bits tell how many texts follow, up to two. Each round clears the lowest bit
      // that is set: 3 becomes 2 and then 0, which makes two rounds, while 1 or 2 makes one.
      for (int names = data.Raw<uint8_t>() & 3; names; names &= names - 1) PassText(data, release);
      break;
  }
}

}  // namespace

Variables ReadVariables(const Sections& sections) {
  const Release release = sections.release;
  const std::string_view bytes = sections.variables;
  const bool has_long_size = release >= R2018 || (release >= R2010 && sections.maintenance > 3);
  // The head before the variables has 20 bytes and grows by 4 for each condition. In R2000 they
  // start at byte 20; in R2010 at 24 if the maintenance number is 3, and at 28 if it is 4.
  const size_t start = 16 + 4 + (has_long_size ? 4 : 0) + (release >= R2007 ? 4 : 0);
  // Places are in bits here. The start is held to the end, so that a section shorter than its own
  // head gives an empty range and not one that ends before it starts.
  Bits data(bytes, std::min(8 * start, 8 * bytes.size()), 8 * bytes.size(), release);
  Variables variables;
  for (const Stretch& stretch : kVariables)
    if (release >= stretch.from && release <= stretch.to)
      for (const char* type = stretch.types; *type; ++type) ReadVariable(*type, release, data, variables);
  return variables;
}

}  // namespace kvn::kernel::dwg
