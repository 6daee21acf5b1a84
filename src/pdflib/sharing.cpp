// Pages that are taken over from the same template, opened anew each time, bring the same fonts and pictures again.
#include <qpdf/Buffer.hh>

#include <functional>
#include <string_view>

#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

constexpr int kDeepest = 20;

std::string BytesOf(QPDFObjectHandle stream) {
  const auto buffer = stream.getRawStreamData();
  return {reinterpret_cast<const char*>(buffer->getBuffer()), buffer->getSize()};
}

std::string TextOf(QPDFObjectHandle object) {
  return object.isStream() ? object.getDict().unparse() : object.unparseResolved();
}

bool AreEqual(QPDFObjectHandle one, QPDFObjectHandle other) {
  return one.isStream() == other.isStream() && TextOf(one) == TextOf(other) &&
         (!one.isStream() || BytesOf(one) == BytesOf(other));
}

}  // namespace

QPDFObjectHandle DocumentData::Shared(QPDFObjectHandle object) {
  const bool is_known = object.isIndirect() && !seen_objects.insert(object.getObjGen()).second;
  if (is_known || (!object.isStream() && !object.isDictionary() && !object.isArray())) return object;
  ShareBelow(object.isStream() ? object.getDict() : object);
  if (!object.isIndirect()) return object;
  const size_t size = object.isStream() ? BytesOf(object).size() : 0;
  const size_t key = std::hash<std::string>()(TextOf(object)) ^ size;
  for (auto [known, end] = shared_objects.equal_range(key); known != end; ++known)
    if (AreEqual(known->second, object)) return known->second;
  shared_objects.emplace(key, object);
  return object;
}

// What is equal below counts as one first, so that those above can be equal too.
void DocumentData::ShareBelow(QPDFObjectHandle object) {
  if (++sharing_depth < kDeepest) {
    for (int i = 0; object.isArray() && i < object.getArrayNItems(); ++i)
      object.setArrayItem(i, Shared(object.getArrayItem(i)));
    if (object.isDictionary())
      for (const auto& [key, value] : object.getDictAsMap())
        if (key != "/Parent" && key != "/P") object.replaceKey(key, Shared(value));
  }
  --sharing_depth;
}

}  // namespace kvn::pdflib
