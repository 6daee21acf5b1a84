/*
 * Finds the faces, edges and bodies that an annotation is about. The constructor notes which set
 * of pieces the definitions state for which annotation; Of looks there first and turns to the
 * association of the annotation only if that gives nothing. Both ways end in AddSource, which
 * follows points and curves back to what they were made from until it meets a piece. The results
 * gather in found_, while left_ limits the steps for all annotations together.
 */
#include "kernel/formats/nx/subjects.h"

#include <algorithm>

#include "kernel/formats/nx/records.h"

namespace kvn::kernel::nx {
namespace {

constexpr size_t kNone = StoredInput::kNone;

// Points and curves that follow others, and how many numbers stand before these.
struct Rule {
  std::string_view kind;
  int number_count;
};
// A new kind needs the right count of numbers: SourceOf passes over that many before it reads the
// source, and a wrong count makes it take other bytes for an object.
constexpr Rule kRules[] = {{"Annot::LineOnObject", 0},         {"Annot::ArcOnObject", 0},
                           {"Annot::PointOnObject", 0},        {"WireFrame::CurveExtractParms", 1},
                           {"POINT_center_of_conic_parms", 0}, {"POINT_extract_parms", 0},
                           {"POINT_on_curve_parms", 1}};

// What a point or curve was made from; kNone where nobody here knows.
size_t SourceOf(const ObjectStore& store, size_t object) {
  const std::string_view kind = store.KindOf(object);
  const bool is_point = kind == "POINT", is_arc = kind == "ARC";
  if (!is_point && !is_arc && kind != "WireFrame::Line") return kNone;
  StoredInput in(store, object);
  if (!ReadRecord(in).is_whole) return kNone;
  ReadLook(in);
  // What stands between the look and the kind of rule has to be passed field by field: a point has
  // three numbers, a line or arc six, and an arc one more object.
  if (!is_point) in.Short(), in.Short();
  else if (!store.has_long_numbers()) in.Short();
  for (int i = 0; i < (is_point ? 3 : 6); ++i) in.Number();
  if (is_arc) in.Object();
  const auto* const rule = std::ranges::find(kRules, store.KindNumbered(in.Kind()), &Rule::kind);
  if (rule == std::end(kRules)) return kNone;
  const bool is_newer = store.version() >= kNewer;
  in.Byte(), in.Object();
  if (is_newer) in.Byte();
  for (int i = 0; i < (is_newer ? 5 : 4); ++i) in.Long();
  if (!is_point) in.Long();
  for (int i = 0; i < rule->number_count; ++i) in.Number();
  return in.Object();
}

// The record of a body may have kinds that nobody here knows. What follows is told by how its number is written.
std::optional<StoredPiece> FindBody(StoredInput in) try {
  constexpr uint32_t kType = 70, kClass = 5006;  // what bodies are to the system, and to its modeller
  // Tries every byte as the start of the part that is known. Both copies begin there, so a failed
  // try doesn't move the search itself. Type and class are stored with 1 added, as 71 and 5007,
  // and the zero between them makes a chance match less likely. Running out of bytes ends the
  // search through the handler.
  for (;; in.Byte()) {
    StoredInput start = in, rest = in;
    if (start.Short() - 1 != kType) continue;
    StoredPiece body{StoredPiece::Body, 0, 0, ReadLook(rest)};
    body.body = rest.Long();
    if (rest.Long() == 0 && rest.Short() - 1 == kClass) return body;
  }
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

std::optional<StoredPiece> PieceOf(const ObjectStore& store, size_t object) {
  const std::string_view kind = store.KindOf(object);
  StoredPiece piece{};
  if (kind == "Solid::Face") piece.kind = StoredPiece::Face;
  else if (kind == "Solid::Edge") piece.kind = StoredPiece::Edge;
  else if (kind != "Solid::Body") return {};
  else if (const auto body = FindBody({store, object})) return body;
  // Faces and edges come here, and so do bodies that FindBody didn't find. They are read from the
  // start again, and this time the record must be whole.
  StoredInput in(store, object);
  if (!ReadRecord(in).is_whole) return {};
  piece.look = ReadLook(in);
  piece.body = in.Long(), piece.number = in.Long();
  return piece;
}

Subjects::Subjects(const ObjectStore& store) : store_(store) {
  // Four steps for each byte: a store of 1000 bytes allows 4000 calls of AddSource. Links can fan
  // out at every level, so the limit on depth alone wouldn't bound the work.
  for (const StoredObject& object : store.objects()) left_ += 4 * object.bytes.size();
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      if (store.objects()[i].kind == "SMSP_PD") ReadDefinition(i);
    } catch (const ReadFailure&) {  // what is measured tells it too
    }
}

// What annotations have in common: which they are, and a set of pieces.
void Subjects::ReadDefinition(size_t definition) {
  StoredInput in(store_, definition);
  if (!ReadRecord(in).is_whole) return;
  for (int i = 0; i < 4; ++i) in.Short();
  in.List([&] { in.Object(); });
  in.Short();
  const size_t set = in.Object();
  // The annotations follow the set in the same record. If two definitions name the same
  // annotation, the later one counts.
  if (store_.KindOf(set) == "SMSP_GEOM") in.List([&] { stated_[in.Object()] = set; });
}

std::vector<StoredPiece> Subjects::Of(size_t annotation, size_t association) {
  found_.clear();
  names_any_ = false;
  try {
    // A failure here skips the association as well, but pieces found until then are still
    // returned.
    if (const auto stated = stated_.find(annotation); stated != stated_.end()) AddStated(stated->second);
    if (found_.empty()) AddMeasured(association, 0);
  } catch (const ReadFailure&) {
  }
  // Counts annotations that name something of which no piece was found; those that name nothing
  // aren't lost.
  lost_count_ += names_any_ && found_.empty();
  return std::move(found_);
}

void Subjects::AddStated(size_t set) {
  StoredInput in(store_, set);
  if (!ReadRecord(in).is_whole) return;
  for (int i = 0; i < (store_.version() >= kNewer ? 5 : 4); ++i) in.Short();
  in.List([&] {
    // Set before the source is followed, so that a failure on the way still counts as lost.
    names_any_ = true;
    AddSource(in.Object(), 0);
  });
}

void Subjects::AddMeasured(size_t association, int depth) {
  if (store_.KindOf(association) != "Annot::Association") return;
  StoredInput in(store_, association);
  in.List([&] {
    const size_t link = in.Object();
    const std::string_view kind = store_.KindOf(link);
    // Leaving here passes over this link only; the list goes on with the next one.
    if (!kind.ends_with("Associativity") || kind == "Annot::LeaderAssociativity") return;
    StoredInput target(store_, link);
    Record record;
    ReadFields(target, record);
    if (!record.is_whole) return;
    target.Byte(), target.Object();
    names_any_ = true;
    AddSource(target.Object(), depth);
  });
}

void Subjects::AddSource(size_t object, int depth) {
  constexpr int kDeepest = 10;
  // Once the steps are used up, later annotations that need any fail here at once.
  if (left_ == 0) throw ReadFailure{};
  --left_;
  // Ends circles too: a point that leads back to itself is given up after depth 10.
  if (object == kNone || depth > kDeepest) return;
  if (const auto piece = PieceOf(store_, object)) {
    // Several links may lead to the same piece, which is listed once.
    if (std::ranges::find(found_, *piece) == found_.end()) found_.push_back(*piece);
  } else if (store_.KindOf(object) == "Annot::DraftPoint") {
    StoredInput in(store_, object);
    if (!ReadRecord(in).is_whole) return;
    // Such a point has no source of its own but an association like that of an annotation, so the
    // search starts again from there, one level deeper.
    AddMeasured(ReadAnnotation(in).association, depth + 1);
  } else {
    AddSource(SourceOf(store_, object), depth + 1);
  }
}

}  // namespace kvn::kernel::nx
