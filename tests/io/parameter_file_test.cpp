#include <cstdlib>
#include <cstring>

#include "io_test.h"

namespace kvn::test {
namespace {

class ParameterFileTest : public IoTest {
 protected:
  int32_t Read(const std::string& sections) {
    const std::string file = "<KVNRWParamsLoadData>" + sections + "</KVNRWParamsLoadData>";
    return api.KVNRWParamsLoadDataFromXML(Write("a.xml", file).c_str(), &parameters_);
  }
  int32_t ReadGeneral(const std::string& members) {
    return Read("<KVNRWParamsGeneralData>" + members + "</KVNRWParamsGeneralData>");
  }
  KVNRWParamsLoadData parameters_{};
};

TEST_F(ParameterFileTest, Values) {
  KVNRWParamsGeneralData& general = parameters_.m_sGeneral;
  for (const auto& [text, expected] :
       {std::pair{"yes", 1}, {"True", 1}, {"1", 1}, {"no", 0}, {"2", 0}, {" 1", 0}, {"", 0}}) {
    general.m_bReadPmis = 9;
    EXPECT_EQ(ReadGeneral("<m_bReadPmis>" + std::string(text) + "</m_bReadPmis>"), 0);
    EXPECT_EQ(general.m_bReadPmis, expected) << text;
  }
  for (const auto& [text, expected] : {std::pair{"0x1A", 26u},
                                       {"99999999999", 0x7fffffffu},
                                       {" 7abc", 7u},
                                       {"-3", ~2u},
                                       {"99999999999999999999", 0x7fffffffu},
                                       {"", 0u}}) {
    ReadGeneral("<m_eDefaultUnit>" + std::string(text) + "</m_eDefaultUnit>");
    EXPECT_EQ(general.m_eDefaultUnit, expected) << text;
  }
  uint16_t& datum = parameters_.m_sSpecifics.m_sSolidworks.m_usDisplayVisibleDatum;
  for (const auto& [text, expected] : {std::pair{"8", 8}, {"70000", 8}, {"-3", 0}}) {
    Read("<KVNRWParamsSpecificLoadData><KVNRWParamsSolidworksData><m_usDisplayVisibleDatum>" + std::string(text) +
         "</m_usDisplayVisibleDatum></KVNRWParamsSolidworksData></KVNRWParamsSpecificLoadData>");
    EXPECT_EQ(datum, expected) << text;
  }
  Read("<KVNRWParamsTessellationData><m_dMaxChordHeight> 0.5</m_dMaxChordHeight></KVNRWParamsTessellationData>");
  EXPECT_EQ(parameters_.m_sTessellation.m_dMaxChordHeight, 0.5);
}

TEST_F(ParameterFileTest, TextsAndListsBelongToTheCaller) {
  Read(
      "<KVNRWParamsPmiData><m_pcSubstitutionFont>  Arial \r\n Bold  </m_pcSubstitutionFont></KVNRWParamsPmiData>"
      "<KVNRWParamsPmiData><m_bAlwaysSubstituteFont>1</m_bAlwaysSubstituteFont></KVNRWParamsPmiData>");
  EXPECT_STREQ(parameters_.m_sPmi.m_pcSubstitutionFont, "Arial  Bold");
  EXPECT_EQ(parameters_.m_sPmi.m_bAlwaysSubstituteFont, 0) << "only the first section counts";
  std::free(const_cast<char*>(parameters_.m_sPmi.m_pcSubstitutionFont));

  KVNRWParamsGeneralData& general = parameters_.m_sGeneral;
  ReadGeneral("<m_ppcSearchTextureDirectories><Item> a </Item><Other/><Item/></m_ppcSearchTextureDirectories>");
  ASSERT_EQ(general.m_uiSearchTextureDirectoriesSize, 2u);
  const char* const* const folders = general.m_ppcSearchTextureDirectories;
  EXPECT_STREQ(folders[0], " a ");
  EXPECT_STREQ(folders[1], "");
  ReadGeneral("<m_ppcSearchTextureDirectories/>");
  EXPECT_EQ(general.m_uiSearchTextureDirectoriesSize, 0u);
  EXPECT_EQ(general.m_ppcSearchTextureDirectories, folders);
  for (int i = 0; i < 2; ++i) std::free(const_cast<char*>(folders[i]));
  std::free(const_cast<char**>(folders));
}

TEST_F(ParameterFileTest, WhatIsntThereStaysAsItWas) {
  parameters_ = KVNReadEverything();
  const KVNRWParamsLoadData before = parameters_;
  EXPECT_EQ(api.KVNRWParamsLoadDataFromXML("/nothing.xml", &parameters_), -1);
  EXPECT_EQ(api.KVNRWParamsLoadDataFromXML(Write("b.xml", "<a>").c_str(), &parameters_), -1);
  EXPECT_EQ(api.KVNRWParamsLoadDataFromXML(Write("c.xml", "<a/>").c_str(), &parameters_), 0);
  EXPECT_EQ(ReadGeneral("<unknown>1</unknown>"), 0);
  EXPECT_EQ(std::memcmp(&before, &parameters_, sizeof before), 0);
}

}  // namespace
}  // namespace kvn::test
