// Our parser must see in a file what Open CASCADE's own sees.
#include <gmock/gmock.h>
#include <Interface_Check.hxx>
#include <Interface_ReportEntity.hxx>
#include <STEPControl_Reader.hxx>
#include <StepSelect_WorkLibrary.hxx>
#include <TCollection_HAsciiString.hxx>
#include <XSControl_WorkSession.hxx>

#include <sstream>

#include "base/files.h"
#include "kernel/formats/step/parser.h"
#include "kernel/formats/step/repair.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

std::vector<std::string> Described(const Handle(Interface_InterfaceModel)& model) {
  std::vector<std::string> entities;
  for (Standard_Integer i = 1; i <= model->NbEntities(); ++i) {
    std::string text = model->StringLabel(model->Value(i))->ToCString();
    text += std::string(" ") + model->Value(i)->DynamicType()->Name();
    if (model->IsReportEntity(i))
      for (Standard_Integer j = 1; j <= model->ReportEntity(i)->Check()->NbFails(); ++j)
        text += std::string("; ") + model->ReportEntity(i)->Check()->CFail(j);
    entities.push_back(text);
  }
  return entities;
}

class StepParserTest : public testing::Test {
 protected:
  Handle(StepData_StepModel) Ours(const std::string& text) {
    ProgressScope progress("", 1);
    return ParseStep(text, Handle(StepData_Protocol)::DownCast(reader_.WS()->Protocol()), progress, 1);
  }
  Handle(Interface_InterfaceModel) Theirs(const std::string& text) {
    std::istringstream stream(text);
    Handle(Interface_InterfaceModel) model;
    StepSelect_WorkLibrary().ReadStream("a.stp", stream, model, reader_.WS()->Protocol());
    return model;
  }
  static std::string File(const std::string& data) {
    return "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\n"
           "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));\nENDSEC;\nDATA;\n" +
           data + "ENDSEC;\nEND-ISO-10303-21;\n";
  }

  const OcctMessages messages_;
  STEPControl_Reader reader_;
};

TEST_F(StepParserTest, SeesWhatOpenCascadeSees) {
  const std::string every_syntax = File(R"(
/* a comment; with 'quotes' */ #1=CARTESIAN_POINT ( 'it''s /* none */' , ( 1. , -2.5E-3 , +0. ) ) ;
#2=(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((#3))
GLOBAL_UNIT_ASSIGNED_CONTEXT((#4,#5))REPRESENTATION_CONTEXT('a','broken
text'));
#3=UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E-07),#4,'x','');#4=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));
#5=(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.));
#6=B_SPLINE_SURFACE_WITH_KNOTS('',1,1,((#1,#1),(#1,#1)),.UNSPECIFIED.,.F.,.F.,.U.,(2,2),(2,2),(0.,1.),(0.,1.),.UNSPECIFIED.);
#7=EDGE_LOOP('',());
#8=NOBODY_KNOWS_IT("0F",((1,(2))),X(Y(3)));
#9=VERTEX_POINT('',#99);
)");
  for (const std::string& text : {every_syntax, ReadFile(KVN_TEST_MODELS "/assembly.stp").value()}) {
    const auto ours = Ours(text);
    ASSERT_FALSE(ours.IsNull());
    EXPECT_THAT(Described(ours), testing::ElementsAreArray(Described(Theirs(text))));
  }
}

TEST_F(StepParserTest, EachEntityGetsANumberOfItsOwn) {
  const std::string repeated = "#3=A(#1,#9);#1=B('');\n#01 =C();#1=(D()E());";
  EXPECT_TRUE(Ours(File(repeated)).IsNull());
  EXPECT_EQ(WithOwnNumbers(repeated), "#3=A(#1,#9);#1=B('');\n#10 =C();#11=(D()E());");
}

TEST_F(StepParserTest, LeavesTheUnusualToOpenCascade) {
  for (const char* data : {"#1=A('',1 2);\n", "#1=A(,);\n", "#1=A('open);\n", "#1=&SCOPE #2=B(); ENDSCOPE A();\n",
                           "#1 A();\n", "#1=A((1);\n", "#=A();\n", "/* open"})
    EXPECT_TRUE(Ours(File(data)).IsNull()) << data;
  const std::string text = File("#1=A(1,(2,3),'x');\n");
  EXPECT_FALSE(Ours(text).IsNull());
  for (size_t size = 0; size + 2 < text.size(); ++size) EXPECT_TRUE(Ours(text.substr(0, size)).IsNull()) << size;
}

}  // namespace
}  // namespace kvn::kernel
