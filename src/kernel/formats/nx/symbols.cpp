#include "kernel/formats/nx/symbols.h"

#include <cmath>

#include "kernel/formats/nx/records.h"
#include "kernel/formats/nx/saved_views.h"

namespace kvn::kernel::nx {

Symbols::Symbols(const ObjectStore& store) : store_(store) {
  std::vector<size_t> groups;  // read when all others are known
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      const std::string_view kind = store.objects()[i].kind;
      if (kind == "ANN_SYMBOL") ReadSymbol(i);
      else if (kind.ends_with("::UserSymbol")) ReadOwner(i);
      else if (kind == "SMSP_INST_combined" && store.version() < kPacked) groups.push_back(i);
    } catch (const ReadFailure&) {  // words are worth having without them
    }
  for (const size_t group : groups) try {
      AddGroup(group);
    } catch (const ReadFailure&) {
    }
  for (const auto& [owner, symbol] : of_)
    if (const StoredSymbol* const known = Of(owner); known && store.objects()[owner].kind.starts_with("PMI::"))
      within_.insert(known->notes.begin(), known->notes.end());
}

void Symbols::ReadSymbol(size_t object) {
  StoredInput in(store_, object);
  in.Short(), in.Short(), in.Text();
  StoredSymbol symbol;
  in.List([&] { symbol.lines.push_back(in.Object()); });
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

// It leads to what was made for it, and that to a symbol.
void Symbols::AddGroup(size_t group) {
  const auto open = [&](size_t object) {
    StoredInput in(store_, object);
    if (!ReadRecord(in).is_whole) throw ReadFailure{};
    ReadGroup(in);
    in.Object(), in.Object();
    return in;
  };
  StoredInput in = open(group);
  in.List([&] { in.Object(); });
  in.List([&] {
    StoredInput piece = open(in.Object());
    piece.Object();
    const StoredSymbol* const symbol = Of(piece.Object());
    if (symbol && !symbol->notes.empty()) groups_.emplace(symbol->notes.front(), group);
  });
}

size_t Symbols::OwnerOf(size_t annotation) const {
  const auto group = groups_.find(annotation);
  return group == groups_.end() ? annotation : group->second;
}

const StoredSymbol* Symbols::Find(const Places& places, size_t object) const {
  const auto place = places.find(object);
  const auto symbol = place == places.end() ? symbols_.end() : symbols_.find(place->second);
  return symbol == symbols_.end() ? nullptr : &symbol->second;
}

std::vector<Vec3> ReadLine(const ObjectStore& store, size_t line) {
  const std::string_view kind = store.KindOf(line);
  const bool is_arc = kind == "ARC";
  if (!is_arc && kind != "WireFrame::Line") return {};
  StoredInput in(store, line);
  ReadRecord(in);
  ReadLook(in);
  in.Short(), in.Short();
  const Vec3 point = in.Point();
  if (!is_arc) return {point, in.Point()};
  const double radius = in.Number(), start = in.Number(), end = in.Number();
  Placement plane = ReadAxes(store, in.Object());
  plane.origin = plane.Z() * point.z;
  return ArcOn(plane, {point.x, point.y}, radius, start, end);
}

std::vector<Vec3> ArcOn(const Placement& plane, Vec2 middle, double radius, double start, double end) {
  constexpr int kPieces = 16;
  std::vector<Vec3> points;
  for (int i = 0; i <= kPieces; ++i) {
    const double angle = std::lerp(start, end, static_cast<double>(i) / kPieces);
    const Vec2 point = middle + Vec2{std::cos(angle), std::sin(angle)} * radius;
    points.push_back(plane.origin + plane.x * point.x + plane.y * point.y);
  }
  return points;
}

}  // namespace kvn::kernel::nx
