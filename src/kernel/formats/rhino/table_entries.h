// What the tables of a 3dm file list.
#pragma once

#include "kernel/formats/rhino/file.h"

namespace kvn::kernel::rhino {

// What newer entries begin with, in one of two forms.
struct EntryHead {
  Id id;
  int index = -1;
  std::string name;
};
EntryHead ReadHead(Chunk& data);

// With the numbers and names that others know them by.
std::pair<int, FileLayer> ReadLayer(Chunk& data);
std::pair<int, FileMaterial> ReadMaterial(Record& record);
std::pair<std::string, std::string> ReadPicture(Record& record);

TextStyle ReadTextStyle(Record& record);
Definition ReadDefinition(Chunk& data);
Attributes ReadAttributes(Chunk& data);

}  // namespace kvn::kernel::rhino
