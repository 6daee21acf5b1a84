/*
 * Finds the leaders of each annotation and the two ends of their lines. The constructor goes
 * through the store once and groups leaders by annotation for Of; LineOf reads a leader only when
 * asked and follows its references to the objects from which PointOf takes coordinates. Values
 * have no names, so even unused ones must be read in this exact order to reach the next. The store
 * is held by reference and has to outlive this.
 */
#include "kernel/formats/nx/leaders.h"

#include "kernel/formats/nx/records.h"

namespace kvn::kernel::nx {
namespace {

// The point that a line begins or ends with stands behind how it is drawn.
size_t ReadPoint(StoredInput& in) {
  in.Kind(), in.Kind(), in.Long();
  if (!in.store().has_long_numbers()) in.Long();
  in.Object();
  return in.Object();
}

}  // namespace

Leaders::Leaders(const ObjectStore& store) : store_(store) {
  // The try is the body of the loop, so a damaged reference loses only itself.
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      if (store.objects()[i].kind != "ANNOT_leader_ref") continue;
      StoredInput in(store, i);
      const size_t leader = in.Object();
      // The leader stands before the annotation, so it has to be read first.
      leaders_[in.Object()].push_back(leader);
    } catch (const ReadFailure&) {  // the annotation is worth having without it
    }
}

const std::vector<size_t>& Leaders::Of(size_t annotation) const {
  static const std::vector<size_t> kNoLeaders;
  const auto leaders = leaders_.find(annotation);
  return leaders == leaders_.end() ? kNoLeaders : leaders->second;
}

std::vector<Vec3> Leaders::LineOf(size_t leader) const {
  StoredInput in(store_, leader);
  ReadRecord(in);
  in.Short(), in.Short(), in.Mask(), in.Mask(), in.Short(), in.Short();
  if (store_.version() >= kPacked) in.Pass(3);
  const size_t start = in.Object();
  // With long numbers the leader has both ends itself; otherwise the far one is in another object,
  // its component.
  if (store_.has_long_numbers()) {
    in.Pass(11), in.Long();
    return {PointOf(start), PointOf(ReadPoint(in))};
  }
  in.Short(), in.Short(), in.Short(), in.Pass(6), in.Object(), in.Object();
  StoredInput component(store_, in.Object());
  component.Byte(), component.Short();
  return {PointOf(start), PointOf(ReadPoint(component))};
}

Vec3 Leaders::PointOf(size_t object) const {
  // Throws for kNone or a place outside the store, which makes the index in the next line valid.
  StoredInput in(store_, object);
  const std::string_view kind = store_.objects()[object].kind;
  if (kind == "ASSOC_annotation_point") {
    in.Short(), in.Short(), in.Object(), in.Object();
  } else if (kind == "POINT") {
    ReadRecord(in);
    ReadLook(in);
    if (!store_.has_long_numbers()) in.Short();
  } else if (kind == "Annot::PointAssociativity" || kind == "Annot::ScreenPositionAssociativity") {
    Record record;
    ReadFields(in, record);
    in.Byte(), in.Object();
    if (kind == "Annot::PointAssociativity") {
      const size_t point = in.Object();
      // Only a POINT may follow, so the call below goes one level deep and references in a circle
      // can't keep it going.
      if (store_.KindOf(point) != "POINT") throw ReadFailure{};
      return PointOf(point);
    }
  } else {
    throw ReadFailure{};
  }
  return in.Point();
}

}  // namespace kvn::kernel::nx
