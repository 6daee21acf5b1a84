// Writes the models that ship with the project: what the demo shows, and what the tests read.
//
//   make_models <root of the project>
#include <APIHeaderSection_MakeHeader.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRep_Builder.hxx>
#include <IGESCAFControl_Writer.hxx>
#include <IGESData_GlobalSection.hxx>
#include <IGESData_IGESModel.hxx>
#include <Interface_Static.hxx>
#include <Quantity_ColorRGBA.hxx>
#include <STEPCAFControl_Writer.hxx>
#include <StepData_StepModel.hxx>
#include <TCollection_HAsciiString.hxx>
#include <TDF_LabelSequence.hxx>
#include <TDataStd_Name.hxx>
#include <TDocStd_Document.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_GraphNode.hxx>
#include <XCAFDoc_LayerTool.hxx>
#include <XCAFDoc_MaterialTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string>

namespace {

// An assembly under construction.
class Model {
 public:
  Model() {
    XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document_);
    shapes_ = XCAFDoc_DocumentTool::ShapeTool(document_->Main());
    colors_ = XCAFDoc_DocumentTool::ColorTool(document_->Main());
  }
  ~Model() { XCAFApp_Application::GetApplication()->Close(document_); }

  TDF_Label Part(const char* name, const TopoDS_Shape& shape) { return Named(shapes_->AddShape(shape, false), name); }
  TDF_Label Part(const char* name, const TopoDS_Shape& shape, double red, double green, double blue) {
    const TDF_Label part = Part(name, shape);
    Paint(part, red, green, blue);
    return part;
  }
  TDF_Label Assembly(const char* name) { return Named(shapes_->NewShape(), name); }
  TDF_Label Add(TDF_Label assembly, TDF_Label part, const char* name, const gp_Trsf& place = {}) {
    return Named(shapes_->AddComponent(assembly, part, TopLoc_Location(place)), name);
  }

  void Paint(TDF_Label label, double red, double green, double blue, float alpha = 1) {
    colors_->SetColor(label, Quantity_ColorRGBA(Quantity_Color(red, green, blue, Quantity_TOC_sRGB), alpha),
                      XCAFDoc_ColorSurf);
  }
  void PaintFace(TDF_Label part, int number, double red, double green, double blue, float alpha = 1) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(shapes_->GetShape(part), TopAbs_FACE, faces);
    Paint(shapes_->AddSubShape(part, faces(number)), red, green, blue, alpha);
  }
  // One component of a sub-assembly, in one use of that only.
  void PaintInPlace(TDF_Label use, TDF_Label component, double red, double green, double blue) {
    TDF_LabelSequence path;
    path.Append(use);
    path.Append(component);
    Handle(XCAFDoc_GraphNode) place;
    shapes_->SetSHUO(path, place);
    Paint(place->Label(), red, green, blue);
  }
  void Hide(TDF_Label label) { colors_->SetVisibility(label, false); }
  void SetLayer(TDF_Label part, const char* layer) {
    XCAFDoc_DocumentTool::LayerTool(document_->Main())->SetLayer(part, layer);
  }
  void SetMaterial(TDF_Label part, const char* name, double density) {
    const auto text = [](const char* t) { return new TCollection_HAsciiString(t); };
    XCAFDoc_DocumentTool::MaterialTool(document_->Main())
        ->SetMaterial(part, text(name), text(""), density, text("density measure"), text("POSITIVE_RATIO_MEASURE"));
  }

  // With a prefix, every part goes into a file of its own.
  void Write(const std::string& path, const char* prefix = nullptr) {
    shapes_->UpdateAssemblies();
    STEPCAFControl_Writer writer;
    writer.SetLayerMode(true);
    writer.SetMaterialMode(true);
    writer.SetSHUOMode(true);
    writer.Transfer(document_, STEPControl_AsIs, prefix);
    APIHeaderSection_MakeHeader header(writer.ChangeWriter().Model());
    header.SetTimeStamp(new TCollection_HAsciiString("2026-01-01T00:00:00"));  // the same file every time
    if (writer.Write(path.c_str()) != IFSelect_RetDone) std::perror(path.c_str());
  }

  void WriteIges(const std::string& path) {
    IGESCAFControl_Writer writer;
    writer.Transfer(document_);
    writer.ComputeModel();
    IGESData_GlobalSection header = writer.Model()->GlobalSection();
    header.SetDate(new TCollection_HAsciiString("20260101.000000"));
    header.SetLastChangeDate(new TCollection_HAsciiString("20260101.000000"));
    writer.Model()->SetGlobalSection(header);
    if (!writer.Write(path.c_str())) std::perror(path.c_str());
  }

 private:
  static TDF_Label Named(TDF_Label label, const char* name) {
    TDataStd_Name::Set(label, TCollection_ExtendedString(name, true));
    return label;
  }

  Handle(TDocStd_Document) document_;
  Handle(XCAFDoc_ShapeTool) shapes_;
  Handle(XCAFDoc_ColorTool) colors_;
};

gp_Trsf At(double x, double y, double z) {
  gp_Trsf place;
  place.SetTranslation(gp_Vec(x, y, z));
  return place;
}
gp_Trsf TurnedAt(double degrees, double x, double y, double z) {
  gp_Trsf turn;
  turn.SetRotation(gp::OZ(), degrees * M_PI / 180);
  return At(x, y, z) * turn;
}

TopoDS_Shape Cylinder(double radius, double height, double x = 0, double y = 0, double z = 0, gp_Dir axis = gp::DZ()) {
  return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(x, y, z), axis), radius, height).Shape();
}
TopoDS_Shape Cut(const TopoDS_Shape& body, const TopoDS_Shape& tool) { return BRepAlgoAPI_Cut(body, tool).Shape(); }
TopoDS_Shape Fuse(const TopoDS_Shape& a, const TopoDS_Shape& b) {
  BRepAlgoAPI_Fuse fuse(a, b);
  fuse.SimplifyResult();
  return fuse.Shape();
}
TopoDS_Shape Solid(const TopoDS_Shape& result) { return TopExp_Explorer(result, TopAbs_SOLID).Current(); }

// Two faces that meet in an edge, and bound nothing.
TopoDS_Shape Sheet() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(4, 4, 4).Shape();
  TopExp_Explorer face(box, TopAbs_FACE);
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  for (int i = 0; i < 3; ++i, face.Next())
    if (i != 1) BRep_Builder().Add(shell, face.Current());
  return shell;
}

// Rounds the edges that stand upright.
TopoDS_Shape Rounded(const TopoDS_Shape& body, double radius) {
  BRepFilletAPI_MakeFillet fillet(body);
  for (TopExp_Explorer edge(body, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopoDS_Edge& e = TopoDS::Edge(edge.Current());
    const gp_Pnt a = BRep_Tool::Pnt(TopExp::FirstVertex(e)), b = BRep_Tool::Pnt(TopExp::LastVertex(e));
    if (std::abs(a.Z() - b.Z()) > 1e-6 && std::hypot(a.X() - b.X(), a.Y() - b.Y()) < 1e-6 && fillet.Contour(e) == 0)
      fillet.Add(radius, e);
  }
  return fillet.Shape();
}

// Turns a profile of (radius, x) points around the X axis.
TopoDS_Shape Turned(std::initializer_list<std::pair<double, double>> profile) {
  BRepBuilderAPI_MakePolygon polygon;
  for (const auto& [radius, x] : profile) polygon.Add(gp_Pnt(x, 0, radius));
  polygon.Close();
  return BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(polygon.Wire()).Face(), gp::OX()).Shape();
}

// A pulley that turns between two brackets on a plate: parts that are used several times, assemblies in an assembly,
// colours of parts, faces and single uses.
void WritePulleyBlock(const std::string& path) {
  TopoDS_Shape plate = Rounded(BRepPrimAPI_MakeBox(gp_Pnt(-60, -35, 0), gp_Pnt(60, 35, 8)).Shape(), 8);
  for (const double x : {-48., 48.})
    for (const double y : {-24., 24.}) plate = Cut(plate, Cylinder(4.2, 8, x, y));

  TopoDS_Shape bracket = Fuse(BRepPrimAPI_MakeBox(gp_Pnt(-18, -33, 0), gp_Pnt(4, 33, 6)).Shape(),
                              BRepPrimAPI_MakeBox(gp_Pnt(-4, -16, 0), gp_Pnt(4, 16, 46)).Shape());
  bracket = Fuse(bracket, Cylinder(16, 8, -4, 0, 46, gp::DX()));
  bracket = Cut(bracket, Cylinder(10, 8, -4, 0, 46, gp::DX()));
  for (const double y : {-24., 24.}) bracket = Cut(bracket, Cylinder(4.2, 6, -10, y));

  const TopoDS_Shape pulley = Turned({{6, -14}, {26, -14}, {26, -10}, {19, -6}, {19, 6}, {26, 10}, {26, 14}, {6, 14}});
  const TopoDS_Shape shaft = Turned({{0, -50}, {5, -50}, {6, -49}, {6, 49}, {5, 50}, {0, 50}});
  const TopoDS_Shape bushing = Turned({{6, -4}, {10, -4}, {10, 4}, {13, 4}, {13, 6}, {6, 6}});
  BRepBuilderAPI_MakePolygon hexagon;
  for (int i = 0; i < 6; ++i) hexagon.Add(gp_Pnt(6.5 * std::cos(i * M_PI / 3), 6.5 * std::sin(i * M_PI / 3), 0));
  hexagon.Close();
  const TopoDS_Shape head =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(hexagon.Wire()).Face(), gp_Vec(0, 0, 5)).Shape();
  const TopoDS_Shape washer = Cut(Cylinder(8, 1.5), Cylinder(4.2, 1.5));

  Model model;
  const TDF_Label plate_part = model.Part("base plate", Solid(plate), 0.45, 0.5, 0.55);
  const TDF_Label bracket_part = model.Part("bracket", Solid(bracket), 0.2, 0.4, 0.65);
  const TDF_Label pulley_part = model.Part("pulley", Solid(pulley), 0.85, 0.35, 0.1);
  const TDF_Label shaft_part = model.Part("shaft", Solid(shaft), 0.75, 0.75, 0.78);
  const TDF_Label bushing_part = model.Part("bushing", Solid(bushing), 0.8, 0.65, 0.25);
  const TDF_Label bolt_part = model.Part("bolt M8", Solid(Fuse(head, Cylinder(4, 17.5, 0, 0, -17.5))), 0.3, 0.3, 0.32);
  const TDF_Label washer_part = model.Part("washer", Solid(washer), 0.9, 0.9, 0.9);
  model.PaintFace(pulley_part, 4, 0.95, 0.85, 0.3);
  model.SetMaterial(pulley_part, "cast iron", 7.2);
  model.SetMaterial(bushing_part, "bronze", 8.7);
  model.SetLayer(bolt_part, "fasteners");
  model.SetLayer(washer_part, "fasteners");

  const TDF_Label fastener = model.Assembly("fastener");
  model.Add(fastener, bolt_part, "bolt", At(0, 0, 1.5));
  model.Add(fastener, washer_part, "washer");

  const TDF_Label support = model.Assembly("support");
  model.Add(support, bracket_part, "bracket");
  model.Add(support, bushing_part, "bushing", At(0, 0, 46));
  model.Add(support, fastener, "front fastener", At(-10, -24, 6));
  model.Add(support, fastener, "back fastener", At(-10, 24, 6));

  const TDF_Label top = model.Assembly("pulley block");
  model.Add(top, plate_part, "base plate");
  model.Add(top, support, "left support", At(-38, 0, 8));
  model.Add(top, support, "right support", TurnedAt(180, 38, 0, 8));
  model.Add(top, shaft_part, "shaft", At(0, 0, 54));
  model.Add(top, pulley_part, "pulley", At(0, 0, 54));
  model.Write(path);
}

// Small models for the tests.

void WriteTestAssembly(const std::string& path) {
  Model model;
  const TDF_Label box = model.Part("box", BRepPrimAPI_MakeBox(1, 2, 3).Shape(), 0.8, 0.2, 0.1);
  model.PaintFace(box, 2, 0, 1, 0, 0.5);
  model.SetLayer(box, "17");
  model.SetMaterial(box, "steel", 7.85);
  const TDF_Label cup = model.Part("Gr\u00fcner Becher \u676f", Sheet());
  model.SetLayer(cup, "sheets");
  const TDF_Label pair = model.Assembly("pair");
  const TDF_Label first = model.Add(pair, box, "first", At(0, 0, 5));
  model.Add(pair, cup, "second", At(0, 10, 0));
  const TDF_Label top = model.Assembly("top");
  model.Add(top, pair, "near", At(5, 0, 0));
  model.PaintInPlace(model.Add(top, pair, "far", TurnedAt(90, 100, 0, 0)), first, 1, 1, 0);
  model.Paint(model.Add(top, box, "blue box", At(0, 0, 50)), 0, 0, 1);
  model.Hide(model.Add(top, box, "hidden box", At(0, 0, 60)));
  model.Write(path);
}

void WriteReferences(const std::string& folder) {
  Model model;
  const TDF_Label box = model.Part("box", BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  const TDF_Label rod = model.Part("rod", Cylinder(1, 5));
  const TDF_Label top = model.Assembly("top");
  model.Add(top, box, "box", At(10, 0, 0));
  model.Add(top, rod, "left rod", At(0, 10, 0));
  model.Add(top, rod, "right rod", At(0, 20, 0));
  std::filesystem::current_path(folder);  // where the parts are written
  model.Write("references.stp", "part_");
}

// The faces of a box, each for itself.
void WriteFaces(const std::string& path) {
  Model model;
  model.Part("faces", BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  model.WriteIges(path);
}

void WriteInches(const std::string& folder) {
  Interface_Static::SetCVal("write.step.unit", "INCH");
  Interface_Static::SetCVal("write.iges.unit", "INCH");
  Interface_Static::SetIVal("write.iges.brep.mode", 1);
  Model model;
  const TDF_Label box = model.Part("inches", BRepPrimAPI_MakeBox(25.4, 50.8, 76.2).Shape(), 0.8, 0.2, 0.1);
  model.SetLayer(box, "17");
  model.Write(folder + "/inches.stp");
  Interface_Static::SetCVal("write.step.unit", "MM");

  model.WriteIges(folder + "/inches.igs");
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: make_models <root of the project>\n");
    return 1;
  }
  const std::string root = std::filesystem::absolute(argv[1]).string();
  STEPCAFControl_Writer();  // their parameters exist from now on
  IGESCAFControl_Writer();
  Interface_Static::SetIVal("write.surfacecurve.mode", 0);  // half the size
  WritePulleyBlock(root + "/examples/models/pulley_block.stp");
  WriteTestAssembly(root + "/tests/models/assembly.stp");
  WriteReferences(root + "/tests/models");
  WriteFaces(root + "/tests/models/faces.igs");
  WriteInches(root + "/tests/models");
}
