// What stands in the text of a STEP file, however it's written.
#include <gmock/gmock.h>

#include "kernel/formats/step/step_text.h"

namespace kvn::kernel {
namespace {

// The header holds '#1=A();' inside a string, so a reader that looks for records there, or inside
// quotes, finds one too many. Nothing is put between the data and ENDSEC, so a record left open
// runs straight into it.
std::string File(const std::string& data) {
  return "ISO-10303-21;\nHEADER;\nFILE_NAME('#1=A();','',(''),(''),'','','');\nENDSEC;\nDATA;\n" + data +
         "ENDSEC;\nEND-ISO-10303-21;\n";
}

TEST(StepTextTest, ValuesAreReadInAnyForm) {
  const StepText text(File(R"(
/* #7=A(); it's a comment */ #1=POINT ( 'it''s /* none */ (;' , ( 1. , -2.5E-3 , +0. ) /* two */ , .T. , $ , * , #2 ) ;
#2=(NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.)MEASURE_WITH_UNIT(LENGTH_MEASURE(25.4),#1));#3=X("0F",((1,(2))),broken
);#4=Y('broken
text');
)"));
  // Four records plus place 0, which stands for no record; #7 lies in a comment and doesn't count.
  ASSERT_EQ(text.Count(), 5);
  EXPECT_FALSE(text.IsCut());
  StepValues values = text.Values(text.Find(1));
  EXPECT_EQ(values.Text(), "it's /* none */ (;");
  std::vector<double> numbers;
  // More() turns false at the end of the inner list, and the next read goes on behind it, with .T.
  // of the record itself.
  for (values.Open(); values.More();) numbers.push_back(values.Number());
  EXPECT_THAT(numbers, testing::ElementsAre(1, -2.5e-3, 0));
  EXPECT_TRUE(values.Flag());
  EXPECT_EQ(values.Reference(), 0);
  EXPECT_EQ(values.Reference(), 0);
  EXPECT_EQ(values.Reference(), text.Find(2));
  EXPECT_FALSE(values.More());

  // A record of several types has no single one, so its type is empty. Has() compares whole names:
  // UNIT is just the end of NAMED_UNIT and SI_UNIT.
  EXPECT_EQ(text.Type(2), "");
  EXPECT_TRUE(text.Has(2, "SI_UNIT"));
  EXPECT_FALSE(text.Has(2, "UNIT"));
  StepValues measure = text.Part(2, "MEASURE_WITH_UNIT");
  EXPECT_EQ(measure.Number(), 25.4);
  EXPECT_EQ(measure.Reference(), 1);
  EXPECT_THROW(text.Part(2, "LENGTH_UNIT"), Unreadable);
  EXPECT_EQ(text.Values(4).Text(), "brokentext");
}

TEST(StepTextTest, NumbersMayBeRepeatedSparseOrWrong) {
  const StepText text(
      File("#3=A(#1,#9);#1=B('');\n#01 =C();#9000000000=D(#99999999999999999999);#0=E();#=F();#x=G();"));
  EXPECT_EQ(text.Type(text.Find(1)), "B");  // the first is meant
  EXPECT_EQ(text.Type(text.Find(9'000'000'000)), "D");
  // Twenty digits don't fit into 64 bits; the reference then leads nowhere instead of to a wrapped
  // number.
  EXPECT_EQ(text.Values(text.Find(9'000'000'000)).Reference(), 0);
  EXPECT_EQ(text.Find(0), 0);
  EXPECT_EQ(text.Find(9), 0);
  EXPECT_EQ(text.Find(-1), 0);
}

// No text leads out of its record.
TEST(StepTextTest, DamageStaysInItsRecord) {
  for (const std::string data :
       {"#1=A('',1 2);", "#1=A(,);", "#1=A('open);", "#1=&SCOPE #2=B(); ENDSCOPE A();", "#1 A();", "#1=A((1);", "#1=A",
        "#1=", "#1", "/* open", "#1=A(B(", "#1=(A(1)B", "#1=A)))((;"}) {
    const std::string whole = File(data);
    for (const size_t size : {whole.size(), whole.find(data) + data.size()}) {
      const StepText text(whole.substr(0, size));
      for (int i = 1; i < text.Count(); ++i) {
        StepValues values = text.Values(i);
        // The limit ends the loop even if Pass() should make no headway.
        for (int n = 0; n < 100 && values.More(); ++n) values.Pass();
        // Reads past the last value must not throw; what they return doesn't matter here.
        values.Open(), values.Reference(), values.Text(), values.Flag();
        EXPECT_FALSE(text.Has(i, "NOTHING"));
        text.ForEachReference(i, [](int) {});
      }
    }
  }
  const std::string whole = File("#1=A(1,(2,3),'x');\n");
  EXPECT_FALSE(StepText(whole).IsCut());
  EXPECT_FALSE(StepText(whole.substr(0, whole.find("END-ISO"))).IsCut());
  // The data's own ENDSEC decides: without END-ISO the file still counts as whole. rfind is needed
  // because the header has an ENDSEC too.
  EXPECT_TRUE(StepText(whole.substr(0, whole.rfind("ENDSEC"))).IsCut());
  EXPECT_TRUE(StepText(whole.substr(0, whole.find("'x'") + 1)).IsCut());
}

}  // namespace
}  // namespace kvn::kernel
