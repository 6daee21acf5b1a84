#define POINTERHOLDER_TRANSITION 4
#include "judge.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <qpdf/Pl_String.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFJob.hh>
#include <qpdf/QPDFLogger.hh>

namespace kvn::pdflib {

std::string FaultsOf(const std::string& path, const std::string& password) {
  std::string faults;
  const auto logger = QPDFLogger::create();
  const auto sink = std::make_shared<Pl_String>("faults", nullptr, faults);
  logger->setInfo(logger->discard());
  logger->setWarn(sink);
  logger->setError(sink);
  QPDFJob job;
  job.setLogger(logger);
  const std::string option = "--password=" + password;
  const char* const arguments[] = {"qpdf", option.c_str(), "--check", path.c_str(), nullptr};
  try {
    job.initializeFromArgv(arguments);
    job.run();
  } catch (const std::exception& e) {
    faults += e.what();
  }
  return faults;
}

uint32_t PermissionsOf(const std::string& path, const std::string& password) {
  QPDF pdf;
  pdf.processFile(path.c_str(), password.c_str());
  return static_cast<uint32_t>(pdf.getTrailer().getKey("/Encrypt").getKey("/P").getIntValue());
}

std::string CopiedText(const std::string& path, bool with_boxes) {
  const std::string command = std::string("pdftotext -layout ") + (with_boxes ? "-bbox " : "") + path + " - 2>&1";
  FILE* const pipe = popen(command.c_str(), "r");
  std::string text;
  for (int c; (c = getc(pipe)) != EOF;) text += static_cast<char>(c);
  EXPECT_EQ(pclose(pipe), 0) << "pdftotext, of poppler-utils";
  EXPECT_EQ(text.find("Syntax Error"), std::string::npos) << text;
  return text;
}

std::string Saved(const Document& document, const SaveOptions& options) {
  const std::string path = TemporaryPath(".pdf");
  document.Save(path, options);
  EXPECT_EQ(FaultsOf(path), "");
  return path;
}

}  // namespace kvn::pdflib
