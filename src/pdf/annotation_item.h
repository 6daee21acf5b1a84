// KVNPDFAnnotItem: how hosts name any annotation of a document.
#pragma once

#include <kvnlibs/pdf_3d.h>

#include <optional>
#include <string_view>

#include "pdf/document.h"

namespace kvn::pdf {

struct AnnotationItem {
  Document& document;
  pdflib::Object annotation;
};

AnnotationItem NeedAnnotation(const KVNPDFAnnotItem* item);
AnnotationItem Need3DAnnotation(const KVNPDFAnnotItem* item);
KVNPDFAnnotItem ToHost(const Document& document, const pdflib::Object& annotation);

bool Is3D(const pdflib::Object& annotation);
// Null or empty stands for the first 3D annotation; null when there is none.
pdflib::Object Find3DAnnotation(const pdflib::Document& document, std::string_view uid);
// The text by which scripts know an annotation; made when it has none.
std::string UidOf(pdflib::Object annotation);

}  // namespace kvn::pdf
