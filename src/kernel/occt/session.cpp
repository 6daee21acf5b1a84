/*
 * Connects Open CASCADE with the kernel's reports and progress. Its printers and static parameters
 * are shared by the whole process, so two classes here replace them when made and restore them
 * when destroyed; nested ones must end in reverse order. The other two turn its progress, and its
 * reading of content, into steps of a progress scope.
 */
#include "kernel/occt/session.h"

#include <Interface_Static.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_Printer.hxx>
#include <TCollection_AsciiString.hxx>
#include <algorithm>
#include <cmath>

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
  // Copies the handles first, so that the old printers survive the clearing.
  printers_ = printers;
  printers.Clear();
  printers.Append(new FailurePrinter);
}

OcctMessages::~OcctMessages() {
  Message_SequenceOfPrinters& printers = Message::DefaultMessenger()->ChangePrinters();
  printers.Clear();
  printers.Append(printers_);  // takes them over, without memory of its own
}

void OcctProgress::Show(const Message_ProgressScope&, Standard_Boolean) {
  const auto position = static_cast<int32_t>(GetPosition() * kSteps);
  // Only whole steps forward are passed on: at 42 with 40 shown, it steps by 2; a position that
  // falls back changes nothing.
  if (position > shown_) scope_.Step(position - shown_);
  shown_ = std::max(shown_, position);
}

// The old value has to be read here, before the body overwrites it.
OcctParameter::OcctParameter(const char* name, const char* value) : name_(name), before_(Interface_Static::CVal(name)) {
  Interface_Static::SetCVal(name, value);
}

OcctParameter::~OcctParameter() { Interface_Static::SetCVal(name_, before_.c_str()); }

const char* OcctUnitName(double millimetres) {
  static constexpr std::pair<double, const char*> kUnits[] = {{1, "MM"},       {25.4, "INCH"},  {1000, "M"},
                                                              {10, "CM"},      {304.8, "FT"},   {1e6, "KM"},
                                                              {1609344, "MI"}, {0.0254, "MIL"}, {0.001, "UM"}};
  // The tolerance grows with the unit, so that tiny and huge ones are matched equally well: for
  // 25.4 it is 2.54e-8.
  for (const auto& [unit, name] : kUnits)
    if (std::abs(unit - millimetres) < 1e-9 * unit) return name;
  // Lengths without a name, such as 2, end here too, so this answer alone doesn't prove
  // millimetres.
  return "MM";
}

// The content is not copied and must outlive the stream. The added unit covers a last, partial
// piece: 200000 bytes make 3 + 1 = 4.
ContentStream::ContentStream(std::string_view content, ProgressScope& parent, int32_t parent_units)
    : std::istream(static_cast<std::streambuf*>(this)),
      rest_(content),
      scope_(parent, parent_units, static_cast<int32_t>(content.size() / kPiece + 1)) {}

std::streambuf::int_type ContentStream::underflow() {
  using Traits = std::streambuf::traits_type;
  // When Step returns true, the reader sees an ordinary end of the content.
  if (rest_.empty() || scope_.Step()) return Traits::eof();
  const std::string_view piece = rest_.substr(0, kPiece);
  rest_.remove_prefix(piece.size());
  char* const start = const_cast<char*>(piece.data());
  setg(start, start, start + piece.size());
  // The conversion keeps a byte of 0xff from looking like the end.
  return Traits::to_int_type(*start);
}

}  // namespace kvn::kernel
