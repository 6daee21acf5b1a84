#include "kernel/formats/occt_io.h"

#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_Printer.hxx>
#include <TCollection_AsciiString.hxx>
#include <algorithm>

#include "base/report.h"

namespace kvn::kernel {
namespace {

constexpr size_t kPiece = 64 * 1024;

class FailurePrinter final : public Message_Printer {
 public:
  FailurePrinter() { SetTraceLevel(Message_Fail); }

 private:
  void send(const TCollection_AsciiString& text, const Message_Gravity gravity) const override {
    if (gravity >= Message_Fail && !text.IsEmpty()) Report(Severity::Warning, text.ToCString());
  }
};

}  // namespace

OcctMessages::OcctMessages() {
  Message_SequenceOfPrinters& printers = Message::DefaultMessenger()->ChangePrinters();
  printers_ = printers;
  printers.Clear();
  printers.Append(new FailurePrinter);
}

OcctMessages::~OcctMessages() { Message::DefaultMessenger()->ChangePrinters() = printers_; }

void OcctProgress::Show(const Message_ProgressScope&, Standard_Boolean) {
  const auto position = static_cast<int32_t>(GetPosition() * kSteps);
  if (position > shown_) scope_.Step(position - shown_);
  shown_ = std::max(shown_, position);
}

ContentStream::ContentStream(std::string_view content, ProgressScope& parent, int32_t parent_units)
    : std::istream(static_cast<std::streambuf*>(this)),
      rest_(content),
      scope_(parent, parent_units, static_cast<int32_t>(content.size() / kPiece + 1)) {}

std::streambuf::int_type ContentStream::underflow() {
  using Traits = std::streambuf::traits_type;
  if (rest_.empty() || scope_.Step()) return Traits::eof();
  const std::string_view piece = rest_.substr(0, kPiece);
  rest_.remove_prefix(piece.size());
  char* const start = const_cast<char*>(piece.data());
  setg(start, start, start + piece.size());
  return Traits::to_int_type(*start);
}

}  // namespace kvn::kernel
