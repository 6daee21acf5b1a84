// A text that a file has once, and hundreds of nodes for themselves: a megabyte could take all memory.
#include <gtest/gtest.h>

#include "base/report.h"
#include "kernel/formats/load.h"
#include "kernel/formats/models.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel {
namespace {

// A reader that gave each use a copy of its own would need at least 1'000'000 × 500 characters,
// half a gigabyte, though the files themselves have one to four megabytes.
constexpr size_t kLength = 1'000'000;
constexpr int kUses = 500;

std::string Repeated(const std::string& text) {
  std::string all;
  for (int i = 0; i < kUses; ++i) all += text;
  return all;
}

std::string ColladaFile() {
  return "<COLLADA xmlns='http://www.collada.org/2005/11/COLLADASchema' version='1.4.1'><library_nodes><node id='a' "
         "name='" +
         std::string(kLength, 'n') + "'/></library_nodes><library_visual_scenes><visual_scene id='s'><node>" +
         Repeated("<instance_node url='#a'/>") +
         "</node></visual_scene></library_visual_scenes><scene><instance_visual_scene url='#s'/></scene></COLLADA>";
}

std::string VrmlFile() {
  const std::string name(kLength, 'n');
  // The name stands four times here: where it is defined and three times in the group. With 500
  // uses of the group that makes 1500 named nodes, or 1.5 billion characters.
  std::string file = "#VRML V2.0 utf8\nDEF " + name + " Transform { children Shape { geometry Box {} } }\n";
  const std::string use = "DEF a Group { children [ USE " + name + " USE " + name + " USE " + name + " ] }\n";
  return file + use + Repeated("USE a\n");
}

// Walls that share a set of properties.
std::string IfcFile() {
  std::string walls, file =
                         "ISO-10303-21;\nHEADER;\nFILE_SCHEMA(('IFC2X3'));\nENDSEC;\nDATA;\n"
                         "#1=IFCPROJECT('p',$,'p',$,$,$,$,$,$);\n#2=IFCBUILDING('b',$,'b',$,$,$,$,$,.ELEMENT.,$,$,$);\n"
                         "#3=IFCRELAGGREGATES('a',$,$,$,#1,(#2));\n#4=IFCPROPERTYSINGLEVALUE('a',$,IFCTEXT('" +
                         std::string(kLength, 'n') + "'),$);\n#5=IFCPROPERTYSET('s',$,'s',$,(#4));\n";
  for (int i = 0; i < kUses; ++i) {
    // Walls begin at #10, since #1 to #7 are taken by the other entities.
    const std::string number = '#' + std::to_string(10 + i);
    file += number + "=IFCWALL('w',$,'w',$,$,$,$,$);\n";
    walls += (i ? "," : "") + number;
  }
  // The first relation puts all walls into the building, the second gives each of them the set #5,
  // whose one property has the long text. So it counts once per wall.
  return file + "#6=IFCRELCONTAINEDINSPATIALSTRUCTURE('c',$,$,$,(" + walls +
         "),#2);\n#7=IFCRELDEFINESBYPROPERTIES('d',$,$,$,(" + walls + "),#5);\nENDSEC;\nEND-ISO-10303-21;\n";
}

TEST(SharedTextTest, CountsForEachNodeThatHasIt) {
  // What the readers report is of no interest here. The sink is taken back below, so that it
  // doesn't stay for other tests.
  SetReportSink([](Severity, const char*, const char*) {});
  const std::pair<const char*, std::string> files[] = {
      {"a.dae", ColladaFile()}, {"a.wrl", VrmlFile()}, {"a.ifc", IfcFile()}};
  for (const auto& [name, content] : files)
    EXPECT_EQ(Load(Source::Memory(name, content), Everything()).status, ReadStatus::TooBig) << name;
  SetReportSink(nullptr);
}

}  // namespace
}  // namespace kvn::kernel
