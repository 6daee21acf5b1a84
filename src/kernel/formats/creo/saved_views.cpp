#include "kernel/formats/creo/saved_views.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/saved_view.h"

namespace kvn::kernel::creo {
namespace {

constexpr std::string_view kSection = "ModelView#", kLast = "ModelView#0";

// From points of the model to those of the screen: rows for x, y, z and the origin.
using ToScreen = std::span<const double>;

Placement PoseOf(ToScreen m) {
  constexpr double kNear = 1e-3;
  const Placement pose{{}, Normalized(Vec3{m[0], m[4], m[8]}), Normalized(Vec3{m[1], m[5], m[9]})};
  if (!(std::abs(Length(pose.Z()) - 1) < kNear)) throw Unreadable{"it looks nowhere"};
  return pose;
}

Box BoxIn(const Field& field, std::string_view name) {
  const std::span<const double> n = field.Numbers(name, 6);
  return {{n[0], n[1], n[2]}, {n[3], n[4], n[5]}};
}

// What the user did to get there ends with how many points of the screen show a unit of the model.
double ZoomOf(const Field& view) {
  constexpr int kZoom = 301;
  for (const Field step : view)
    if ((step.name() == "first_instr_ptr" || step.name() == "next_instr_ptr") && step.Whole("type", 0) == kZoom)
      return step.Number("offset");
  return 0;
}

// Views come from templates too, and keep the zoom of another model until somebody looks through them.
bool HasOwnZoom(const Field& view, double scale, const Box& room) {
  constexpr double kNear = 0.1;
  if (view["current_model_outline"].Numbers().size() < 6 || !(std::abs(ZoomOf(view) / scale - 1) < kNear)) return false;
  const Box then = BoxIn(view, "current_model_outline");
  return Distance(then.min, room.min) + Distance(then.max, room.max) < kNear * room.Diagonal();
}

Ref<Camera> CameraOf(const Field& view, const Box& room) {
  const ToScreen m = view.Numbers("local_sys", 16);
  const Placement pose = PoseOf(view.Numbers("orient", 16));
  const double scale = Length(Vec3{m[0], m[4], m[8]});
  if (!(scale > 0) || !HasOwnZoom(view, scale, room)) return CameraOnto(room, pose);
  constexpr double kFilled = 0.8;  // of the window, by a model that fits it
  const Box fit = BoxIn(view, "fit_outline");
  const Vec3 middle = (fit.min + fit.max) * 0.5, half = (fit.max - fit.min) * (0.5 / kFilled / scale);
  if (!(half.x > 0) || !(half.y > 0)) return CameraOnto(room, pose);
  const double depth = Dot((room.min + room.max) * 0.5, pose.Z());
  const Vec3 target = pose.x * ((middle.x - m[12]) / scale) + pose.y * ((middle.y - m[13]) / scale) + pose.Z() * depth;
  return ParallelCamera(target, pose, std::max(half.x, half.y));
}

// Some templates have one that nobody has ever set.
bool IsSet(const Field& view) {
  return std::ranges::any_of(view["fit_outline"].Numbers(), [](double number) { return number != 0; });
}

// The view shows the model otherwise than it is.
bool ChangesModel(const Field& view) {
  return view.Whole("outer_xsec_index", -1) >= 0 || view.Whole("simp_rep_id", 0) > 0 || view["explode_state"];
}

// Notes in space turn to the viewer. Ours stay as they were last seen, and are mirrored or too narrow from elsewhere.
bool CanReadNotes(const Placement& viewer, const Placement& last) {
  constexpr double kLeast = 0.5;
  return Dot(viewer.Z(), last.Z()) > kLeast && Dot(viewer.y, last.y) > kLeast;
}

}  // namespace

Box ShownRoom(const Sections& sections) {
  const Data basics(sections.Content("BasicData"), sections.allowance());
  const Box room = BoxIn(basics["Sld_BasicData"]["disp_outl_info"], "disp_outline");
  if (room.IsEmpty() || !std::isfinite(room.Diagonal())) throw Unreadable{"nothing is shown"};
  return room;
}

Placement LastPose(const Sections& sections) {
  const Data data(sections.Content(kLast), sections.allowance());
  return PoseOf(data["View"].Numbers("orient", 16));
}

std::vector<Ref<View>> ReadSavedViews(const Sections& sections, const std::vector<Ref<AnnotationEntity>>& annotations,
                                      bool with_last) {
  const std::vector<Ref<AnnotationEntity>> shown = ShownAmong(annotations);
  const auto is_in_space = [](const Markup* markup) { return bool(markup->tessellation); };
  std::vector<Ref<View>> views;
  Losses losses;
  std::optional<Box> room;
  std::optional<Placement> last;  // where notes stand in space
  if (std::ranges::any_of(MarkupsOf(shown), is_in_space)) losses.Try([&] { last = LastPose(sections); });
  int whole = 0;  // that should show less
  for (const Sections::Entry* const section : sections.All(kSection)) {
    if (section->name == kLast) continue;
    losses.Try([&] {
      const Data data(sections.Content(*section), sections.allowance());
      const Field view = data["View"];
      if (view && !IsSet(view)) return;
      if (!sections.allowance().Take(sizeof(View) + shown.size() * sizeof(shown[0])))
        throw Unreadable{"too many views"};
      if (!room) room = ShownRoom(sections);
      views.push_back(MakeSavedView(ToUtf8(view.Text("name")), CameraOf(view, *room)));
      if (!last || CanReadNotes(PoseOf(view.Numbers("orient", 16)), *last)) views.back()->annotations = shown;
      whole += ChangesModel(view);
    });
  }
  if (with_last && last) losses.Try([&] { views.push_back(LastView(shown, ShownRoom(sections), *last)); });
  SettleAnnotations(views);
  losses.ReportAs("Saved views");
  if (whole > 0)
    Report(Severity::Warning,
           "Saved views that cut, simplify or explode the model, which show all of it: " + std::to_string(whole));
  return views;
}

}  // namespace kvn::kernel::creo
