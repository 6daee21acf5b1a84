/*
 * Unpacks the documents from a stream in which every byte of an entry stands behind a two-byte
 * mark. ReadDocuments finds the entries and joins their bytes, and ReadDocument takes identifier
 * and path out of them. The numbers come from a table behind the last entry, matched by position.
 */
#include "kernel/formats/catia/documents.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {
namespace {

// Who made the file, and where it is.
Document ReadDocument(std::string_view bytes) try {
  constexpr uint8_t kHasIdentifier = 0x11;
  Document document;
  Bytes in(bytes);
  const auto pass_text = [&] { in.Pass(in.Get<uint8_t>()); };
  const bool has_identifier = in.Get<uint8_t>() == kHasIdentifier;
  in.Pass(1);
  if (has_identifier) document.identifier = ReadIdentifier(in.Take(16));
  in.Pass(4);
  pass_text();
  in.Pass(4);
  pass_text();
  in.Pass(3);
  for (int i = 0; i < 2; ++i) pass_text();
  document.path = ToUtf8(in.Take(in.Get<uint16_t>()));
  return document;
} catch (const Unreadable&) {
  // An entry that can't be read still takes its place, or those after it would get the wrong
  // numbers.
  return {};
}

}  // namespace

// Byte by byte, each behind a mark; behind all of them stand their numbers.
std::vector<Document> ReadDocuments(const File& file) {
  constexpr char kSize = 0x22;
  constexpr std::string_view kByte = "\x3B\1";
  constexpr size_t kBeforeNumbers = 23;
  const std::string stream = file.Read("CATIA1/\3CATDocumentProperty").value_or("");
  std::vector<Document> documents;
  size_t end = 0;
  for (size_t at = stream.find(kByte); at != stream.npos; at = stream.find(kByte, std::max(at + 1, end))) {
    const size_t size = at < 5 || stream[at - 5] != kSize ? 0 : LittleEndian<uint32_t>(stream, at - 4);
    if (size == 0 || size > (stream.size() - at) / 3) continue;
    std::string bytes(size, '\0');
    // With the first mark at 100, a size of 4 takes the bytes at 102, 105, 108 and 111, and the
    // search goes on from 112.
    for (size_t i = 0; i < size; ++i) bytes[i] = stream[at + 3 * i + 2];
    documents.push_back(ReadDocument(bytes));
    end = at + 3 * size;
  }
  // Each number takes five bytes, the last four of them its value: that of document 3 is at end +
  // 23 + 10 + 1.
  for (size_t i = 1; i < documents.size(); ++i)
    documents[i].number = LittleEndian<uint32_t>(stream, end + kBeforeNumbers + 5 * (i - 1) + 1);
  return documents;
}

}  // namespace kvn::kernel::catia
