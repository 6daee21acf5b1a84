// A STEP file large enough to measure with.
#pragma once

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <Quantity_Color.hxx>
#include <STEPCAFControl_Writer.hxx>
#include <TDataStd_Name.hxx>
#include <TDocStd_Document.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>

#include "base/files.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {

// Makes plates, and from them a STEP file for the benchmarks to load. Plate drills and rounds a
// box whose size follows from its number. LargeAssembly enters such plates in a document as named,
// coloured parts, uses them in sub-assemblies below one root, and returns the path of the
// temporary file that it writes. Parts have to be entered before the components that refer to
// them.
inline TopoDS_Shape Plate(int number) {
  TopoDS_Shape plate = BRepPrimAPI_MakeBox(50 + number % 17, 30 + number % 7, 10).Shape();
  for (int i = 0; i < 4; ++i) {
    // The drill starts 1 below the plate and, being 12 long, ends 1 above it, so that no end face
    // coincides with a side of the plate.
    const gp_Ax2 axis(gp_Pnt(8 + i * 11, 8 + number % 3 * 4, -1), gp::DZ());
    plate = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(axis, 2 + 0.2 * i, 12).Shape()).Shape();
  }
  BRepFilletAPI_MakeFillet rounding(plate);
  TopExp_Explorer edge(plate, TopAbs_EDGE);
  for (int i = 0; i < 4 && edge.More(); ++i, edge.Next()) rounding.Add(1, TopoDS::Edge(edge.Current()));
  rounding.Build();
  // Falls back on the plate without roundings if these fail. The explorer takes the solid out of
  // the compound that the operations return.
  return TopExp_Explorer(rounding.IsDone() ? rounding.Shape() : plate, TopAbs_SOLID).Current();
}

// Five parts for each sub-assembly, which uses 40: by default 300 parts, used 2400 times, 19 MB.
inline std::string LargeAssembly(int assemblies = 60) {
  const OcctMessages messages;
  Handle(TDocStd_Document) document;
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document);
  const Handle(XCAFDoc_ShapeTool) shapes = XCAFDoc_DocumentTool::ShapeTool(document->Main());
  const Handle(XCAFDoc_ColorTool) colors = XCAFDoc_DocumentTool::ColorTool(document->Main());
  std::vector<TDF_Label> parts;
  for (int i = 0; i < 5 * assemblies; ++i) {
    parts.push_back(shapes->AddShape(Plate(i), false));
    TDataStd_Name::Set(parts.back(), ("part " + std::to_string(i)).c_str());
    colors->SetColor(parts.back(), Quantity_Color(i % 10 / 10., 0.5, 0.5, Quantity_TOC_RGB), XCAFDoc_ColorSurf);
  }
  const auto add = [&](TDF_Label assembly, TDF_Label part, double x, double y) {
    gp_Trsf place;
    place.SetTranslation(gp_Vec(x, y, 1));
    TDataStd_Name::Set(shapes->AddComponent(assembly, part, TopLoc_Location(place)), "use");
  };
  const TDF_Label root = shapes->NewShape();
  for (int i = 0; i < assemblies; ++i) {
    const TDF_Label assembly = shapes->NewShape();
    // Each sub-assembly starts 7 parts further on, so the first uses 0 to 39 and the second 7 to
    // 46, wrapping round at the end of the list. The spacing of 70 by 60 exceeds the largest
    // plate, 66 by 36, so none overlap.
    for (int j = 0; j < 40; ++j) add(assembly, parts[(i * 7 + j) % parts.size()], j * 70, 0);
    add(root, assembly, 0, i * 60);
  }
  // Brings the shapes of the assemblies up to date with the components added above, before the
  // writer transfers them.
  shapes->UpdateAssemblies();
  STEPCAFControl_Writer writer;
  writer.Transfer(document, STEPControl_AsIs);
  const std::string path = TemporaryPath(".stp");
  writer.Write(path.c_str());
  return path;
}

}  // namespace kvn::kernel
