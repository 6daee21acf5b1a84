/*
 * Turns the view objects of a store into views with cameras, and gives new cameras to those whose
 * window no longer fits. ReadSavedViews walks the objects once, collecting cutting planes by name
 * and views through ViewReader, and joins the two only after the walk, so that their order in the
 * store doesn't matter. An object that can't be read costs only itself. FitOutdatedViews works on
 * the finished part, since it needs the annotations of the views, their boxes and the box of the
 * part.
 */
#include "kernel/formats/nx/saved_views.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/shared/saved_view.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel::nx {
namespace {

// Readers call this right after taking two axes from a fixed place in a record. Numbers from a
// wrong place seldom form two perpendicular directions of length 1, so it also tells whether the
// layout was the expected one.
void CheckAxes(const Placement& plane) {
  constexpr double kSkew = 1e-3;
  if (std::abs(Length(plane.x) - 1) > kSkew || std::abs(Length(plane.y) - 1) > kSkew ||
      std::abs(Dot(plane.x, plane.y)) > kSkew)
    throw ReadFailure{};
}

// The plane that a section cuts along, two objects further.
Ref<SurfacePlane> ReadSection(StoredInput& in) {
  const ObjectStore& store = in.store();
  StoredInput owner(store, in.Object());
  StoredInput section(store, owner.Object());
  section.Kind();
  for (int i = 0; i < 3; ++i) section.Long();
  section.Pass(4), section.Long(), section.Long();
  const size_t cut = section.Object();
  if (store.KindOf(cut) != "Display::ClipPlane") throw ReadFailure{};
  StoredInput values(store, cut);
  values.Number();
  Placement plane;
  // Each round overwrites the plane, so only the third remains. All three must be read in full to
  // get there.
  for (int i = 0; i < 3; ++i) {  // the last one cuts
    values.Kind();
    plane.x = values.Point(), plane.y = values.Point();
    values.Point();
    plane.origin = values.Point();
  }
  CheckAxes(plane);
  auto surface = Make<SurfacePlane>();
  surface->set_frame({plane});
  return surface;
}

class ViewReader {
 public:
  // in_ must stay declared before record_: members are made in that order, and the record is read
  // from in_. Read() then goes on where the record ended. It also moves the members out of the
  // record, so it can be called once only.
  ViewReader(const ObjectStore& store, size_t object) : store_(store), in_(store, object), record_(ReadRecord(in_)) {}

  // Views of drawings are none of the model: "Right@2".
  bool IsOnSheet() const { return record_.name.find('@') != record_.name.npos; }

  // Without a view where nobody needs it.
  StoredView Read() {
    if (!record_.is_whole || record_.name.empty()) throw ReadFailure{};
    const std::string name = ToUtf8(record_.name);
    ReadLook(in_);
    const Placement pose = ReadAxes(store_, record_.plane);
    const Vec3 moved = in_.Point();  // by which the model moves to the middle
    double halves[3];                // to the right, up and ahead
    for (double& half : halves) in_.Number(), half = in_.Number();
    constexpr double kFarthest = 1e9;  // some versions have something else there
    // Only the first two halves are checked, as the camera takes no depth. The comparison is
    // negated, so that a window of 0 is refused as well.
    if (!(std::min(halves[0], halves[1]) > 0) || !(std::max({halves[0], halves[1], Length(moved)}) < kFarthest))
      throw ReadFailure{};
    in_.Number(), in_.Byte();
    const std::string_view kind = store_.KindNumbered(in_.Kind());

    StoredView stored;
    const auto is_annotation = [&](size_t member) { return IsAnnotation(store_.KindOf(member)); };
    // An empty result isn't a failure: the caller drops it without counting it as lost.
    if (kind == "VIEW_canned" && std::ranges::none_of(record_.members, is_annotation)) return stored;
    // The shift is given along the axes of the view, so its opposite leads back to the point in
    // the middle. With plain axes, a shift of (-10, 0, 0) means looking at (10, 0, 0).
    const Vec3 middle = pose.x * -moved.x + pose.y * -moved.y + pose.Z() * -moved.z;
    stored.view = MakeSavedView(name, ParallelCamera(middle, pose, std::max(halves[0], halves[1])));
    stored.members = std::move(record_.members);
    stored.has_section = kind == "PMI::LightweightSectionView";
    return stored;
  }

 private:
  const ObjectStore& store_;
  StoredInput in_;
  Record record_;
};

// Nobody has moved it to the middle of the part.
bool IsFromTemplate(const Camera& camera, PartDefinition& part) {
  // For a part with a diagonal of 100 the size is 50, so windows above 200 or below 12.5 count as
  // not made for it.
  constexpr double kOdd = 4;  // times as large as the part, or as small
  if (camera.look_at != Vec3()) return false;
  const double size = part.BoundingBox().Diagonal() / 2, window = std::min(camera.x_fov, camera.y_fov);
  return size > 0 && (window > kOdd * size || size > kOdd * window);
}

bool ShowsAny(const Camera& camera, Vec3 right, const std::vector<Box>& rooms) {
  return std::ranges::any_of(rooms, [&](const Box& room) {
    const Vec3 way = (room.min + room.max) * 0.5 - camera.look_at;
    // The fields of view count from the middle to the edge: with 50 to the side, a box whose
    // centre lies 40 away is shown, and one at 60 isn't. One box is enough.
    return std::abs(Dot(way, right)) < camera.x_fov && std::abs(Dot(way, camera.up)) < camera.y_fov;
  });
}

}  // namespace

std::vector<StoredView> ReadSavedViews(const ObjectStore& store) {
  std::vector<StoredView> views;
  std::unordered_map<std::string, Ref<SurfacePlane>> sections;  // by the names of their views
  size_t lost = 0, uncut = 0;
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      if (store.objects()[i].kind == "PMI::DynamicSection") {
        StoredInput in(store, i);
        const std::string name = ToUtf8(in.Text());
        // The empty entry comes first, so that a section that fails doesn't leave the plane of an
        // earlier one of the same name. Its view is then reported as uncut, which is why the
        // handler below counts views only.
        sections[name] = nullptr;
        sections[name] = ReadSection(in);
      } else if (store.objects()[i].kind == "VIEW_base") {
        ViewReader reader(store, i);
        if (reader.IsOnSheet()) continue;
        if (StoredView view = reader.Read(); view.view) views.push_back(std::move(view));
      }
    } catch (const ReadFailure&) {
      lost += store.objects()[i].kind == "VIEW_base";
    }
  for (const StoredView& stored : views) {
    if (!stored.has_section) continue;
    const auto section = sections.find(stored.view->name());
    if (section == sections.end() || !section->second) {
      ++uncut;
      continue;
    }
    stored.view->scene_display_parameters->clipping_planes.push_back(section->second);
    stored.view->has_section = true;
  }
  if (lost > 0) Report(Severity::Warning, "Saved views that can't be read: " + std::to_string(lost));
  if (uncut > 0) Report(Severity::Warning, "Saved views without their sections: " + std::to_string(uncut));
  return views;
}

void FitOutdatedViews(PartDefinition& part, const Rooms& rooms) {
  for (const Ref<View>& view : part.views) {
    std::vector<Box> seen;
    for (const Ref<AnnotationEntity>& annotation : view->annotations)
      if (const auto room = rooms.find(annotation.get()); room != rooms.end()) seen.push_back(room->second);
    Ref<Camera>& camera = view->scene_display_parameters->camera;
    const Vec3 right = Normalized(Cross(camera->look_at - camera->location, camera->up));
    // Annotations with a known box decide alone: one of them in the window keeps the camera.
    // Without such a box, only the test for a template can replace it.
    if (seen.empty() ? !IsFromTemplate(*camera, part) : ShowsAny(*camera, right, seen)) continue;
    if (part.BoundingBox().IsEmpty()) return;  // components come later
    seen.push_back(part.BoundingBox());
    // The direction of sight and the upward one are kept; the new camera has to take in the
    // annotations and the whole part.
    camera = CameraOnto(seen, {{}, right, camera->up});
  }
}

Placement ReadAxes(const ObjectStore& store, size_t matrix) {
  if (store.KindOf(matrix) != "MATRIX") throw ReadFailure{};
  StoredInput in(store, matrix);
  // These fields only stand before the axes. The origin isn't set, so callers get directions
  // alone.
  in.Short(), in.Short(), in.Object();
  for (int i = 0; i < 5; ++i) in.Short();
  Placement axes;
  axes.x = in.Point(), axes.y = in.Point();
  CheckAxes(axes);
  return axes;
}

bool IsAnnotation(std::string_view kind) {
  // Endings with colons must be the whole last name: "PMI::Datum" counts by "::Datum", while the
  // others also match longer names that end in them.
  constexpr std::string_view kKinds[] = {"Dimension", "Note",   "::FCF",  "::Datum",   "Label",
                                         "Target",    "Symbol", "Finish", "Centerline"};
  return kind.starts_with("PMI::") && std::ranges::any_of(kKinds, [&](auto end) { return kind.ends_with(end); });
}

}  // namespace kvn::kernel::nx
