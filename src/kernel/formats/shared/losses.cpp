#include "kernel/formats/shared/losses.h"

#include <Standard_Failure.hxx>

#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/geometry/error.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel {

void Losses::AddThrown(std::string_view name) {
  const auto add = [&](const std::string& why) { Add(name.empty() ? why : ToUtf8(name) + ": " + why); };
  try {
    throw;
  } catch (const Unreadable& damage) {
    add(damage.why);
  } catch (const GeometryError& error) {
    add(error.what());
  } catch (const Standard_Failure& failure) {
    ThrowIfOutOfMemory(failure);
    add(failure.GetMessageString());
  }
}

void Losses::Add(const std::string& why) {
  if (count_++ == 0) why_ = why;
}

void Losses::Add(const Losses& others) {
  if (count_ == 0) why_ = others.why_;
  count_ += others.count_;
}

void Losses::ReportAs(const std::string& what) const {
  if (count_) Report(Severity::Warning, what + " that can't be read: " + std::to_string(count_) + " (" + why_ + ")");
}

}  // namespace kvn::kernel
