#include "kernel/formats/nx/symbols.h"

#include "kernel/formats/nx/records.h"

namespace kvn::kernel::nx {
namespace {

constexpr size_t kNone = StoredInput::kNone;

std::vector<Vec3> ReadLine(const ObjectStore& store, size_t line) {
  StoredInput in(store, line);
  ReadRecord(in);
  ReadLook(in);
  in.Short(), in.Short();
  const Vec3 start = in.Point();
  return {start, in.Point()};
}

}  // namespace

Symbols::Symbols(const ObjectStore& store) : store_(store) {
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      const std::string_view kind = store.objects()[i].kind;
      if (kind == "ANN_SYMBOL") ReadSymbol(i);
      else if (kind.ends_with("::UserSymbol")) ReadOwner(i);
    } catch (const ReadFailure&) {  // words are worth having without them
    }
  for (const auto& [owner, symbol] : of_)
    if (const StoredSymbol* const known = Of(owner); known && store.objects()[owner].kind.starts_with("PMI::"))
      within_.insert(known->notes.begin(), known->notes.end());
}

void Symbols::ReadSymbol(size_t object) {
  StoredInput in(store_, object);
  in.Short(), in.Short(), in.Text();
  StoredSymbol symbol;
  in.List([&] {
    const size_t line = in.Object();
    if (line != kNone && store_.objects()[line].kind == "WireFrame::Line")
      symbol.lines.push_back(ReadLine(store_, line));
  });
  in.List([&] { in.Object(); });
  in.List([&] {
    StoredInput text(store_, in.Object());
    text.Short(), text.Short(), text.Text();
    const size_t note = text.Object();
    symbol.notes.push_back(note);
    around_[note] = object;
  });
  symbols_.emplace(object, std::move(symbol));
}

void Symbols::ReadOwner(size_t annotation) {
  StoredInput in(store_, annotation);
  if (!ReadRecord(in).is_whole || !ReadAnnotation(in).place) return;
  in.Object();
  in.Pass(18), in.Short();
  for (int i = 0; i < 8; ++i) in.Number();
  const size_t symbol = in.Object();
  of_[annotation] = numbered_[store_.objects()[annotation].number] = symbol;
}

const StoredSymbol* Symbols::Find(const Places& places, size_t object) const {
  const auto place = places.find(object);
  const auto symbol = place == places.end() ? symbols_.end() : symbols_.find(place->second);
  return symbol == symbols_.end() ? nullptr : &symbol->second;
}

}  // namespace kvn::kernel::nx
