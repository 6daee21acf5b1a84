#include "kernel/formats/solidworks/annotations.h"

#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>

#include "base/report.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/saved_view.h"
#include "kernel/formats/solidworks/displayed.h"
#include "kernel/formats/solidworks/drawn_annotations.h"
#include "kernel/formats/solidworks/saved_views.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel::solidworks {
namespace {

// Of all that is shown, in metres: the file begins with its middle, its highest and its lowest corner.
Box RoomIn(std::string_view lists) {
  constexpr size_t kMax = 32, kMin = 56;
  constexpr double kMost = 1e6;  // in damaged files it may be anything
  const auto corner = [&](size_t at) {
    const auto part = [&](size_t i) { return LittleEndian<double>(lists, at + i * sizeof(double)); };
    return Vec3{part(0), part(1), part(2)};
  };
  const Box room{corner(kMin), corner(kMax)};
  return room.Diagonal() < kMost ? room : Box();
}

class Builder {
 public:
  Builder(std::string_view lists, double unit, const PmiOptions& options)
      : lists_(lists),
        drawings_(AnnotationsIn(lists)),
        orientations_(OrientationsIn(drawings_)),
        saved_(SavedViewsIn(drawings_)),
        metre_(1000 / unit),
        options_(options) {
    if (const Box room = RoomIn(lists); !room.IsEmpty()) room_ = {room.min * metre_, room.max * metre_};
  }

  Annotations Build(Quota& nodes) {
    std::vector<DrawnAnnotation> all = ReadDrawnAnnotations(drawings_, nodes);
    if (const size_t lost = std::erase_if(all, [&](const DrawnAnnotation& drawn) { return IsFarAway(drawn); }))
      Report(Severity::Warning, "Annotations that were drawn far from the model are left out: " + std::to_string(lost));
    scale_ = ScaleOf(all);
    seen_ = LastPoseIn(drawings_);
    for (size_t i = 0; i < all.size(); ++i) members_[all[i].orientation].push_back(i);
    NoteViewers();
    for (Orientation& orientation : orientations_) {
      orientation.pose = TurnsToViewer(all, orientation.number) ? seen_ : ReadablePose(orientation);
      writers_[orientation.number] = CameraOnto(Box(), orientation.pose);
    }
    for (const DrawnAnnotation& drawn : all) Add(drawn);
    for (const auto& [name, number, pose] : orientations_) {
      const Ref<View> view = ViewOf(name, {number}, pose);
      if (view->annotations.empty()) continue;  // every file has some of these
      view->is_annotation_view = true;
      view->plane = Make<SurfacePlane>();
      view->plane->set_frame({pose});
      result_.views.push_back(view);
    }
    for (const SavedView& saved : saved_) result_.views.push_back(ViewOf(saved.name, saved.orientations, saved.pose));
    SettleAnnotations(result_.views);
    return std::move(result_);
  }

 private:
  // Some files have them in places that made sense for one viewer only. There, their sizes don't fit either.
  bool IsFarAway(const DrawnAnnotation& drawn) const {
    constexpr double kFarthest = 4, kLeast = 0.01;  // notes beside small parts are at 3; sketches alone have no size
    const double size = room_.IsEmpty() ? 0 : room_.Diagonal();
    const auto is_far = [&](Vec3 point) {
      return Distance(point * metre_, (room_.min + room_.max) * 0.5) > kFarthest * size;
    };
    return size > kLeast && std::ranges::any_of(drawn.texts, is_far, &DrawnText::corner);
  }

  // Whether something in this orientation does, which then stands as it was seen last.
  bool TurnsToViewer(const std::vector<DrawnAnnotation>& all, uint32_t orientation) {
    return std::ranges::any_of(members_[orientation], [&](size_t i) {
      return std::ranges::any_of(all[i].texts, [](const DrawnText& text) { return !text.plane; });
    });
  }

  // Saved views may see an orientation with its head down. Its texts have one direction for all of them: it has to be
  // looked at that way too.
  Placement ReadablePose(const Orientation& orientation) {
    const Placement& told = orientation.pose;
    AnnotationSketch written{.texts = {{"", told, 1}}};
    written.FaceViewers(viewers_[orientation.number]);
    const Placement& turned = written.texts[0].place;
    return Dot(turned.Z(), told.Z()) > 0 ? Placement{{}, turned.x, turned.y} : told;  // never from behind
  }

  void Add(const DrawnAnnotation& drawn) {
    AnnotationSketch sketch{.kind = drawn.kind,
                            .lines = InUnits(drawn.lines),
                            .areas = InUnits(drawn.areas),
                            .is_basic = drawn.is_boxed && drawn.kind == AnnotationKind::Dimension};
    for (const DrawnText& text : drawn.texts) sketch.texts.push_back(TextOf(text));
    sketch.FaceViewers(viewers_[drawn.orientation]);
    if (const auto writer = writers_.find(drawn.orientation); writer != writers_.end())
      sketch.FaceViewer(*writer->second);
    const Ref<AnnotationItem> item = MakeAnnotation(sketch, options_);
    result_.items.emplace_back(item.get());
    rooms_.push_back(sketch.Room());
    if (!drawn.subjects.empty()) result_.faces.emplace_back(item->markup, FacesOf(drawn.subjects));
  }

  // Texts were turned to whoever looked at them last; the saved views that show them have to be readable.
  void NoteViewers() {
    Quota shown;  // in damaged files, thousands of views show all of thousands
    shown.Raise(20'000'000);
    for (const SavedView& view : saved_) {
      const Camera* const camera = cameras_.emplace_back(CameraOnto(Box(), view.pose)).get();
      for (const uint32_t orientation : view.orientations) {
        viewers_[orientation].push_back(camera);
        shown.Take(members_[orientation].size());
      }
    }
  }

  std::vector<AnnotationSketch::Line> InUnits(std::vector<AnnotationSketch::Line> lines) const {
    for (AnnotationSketch::Line& line : lines)
      for (Vec3& point : line.points) point = point * metre_;
    return lines;
  }

  // Fonts are told in points, but texts were measured on a screen with more dots to the inch.
  AnnotationSketch::Text TextOf(const DrawnText& text) const {
    constexpr double kScreen = 96. / 72, kLine = 1.2, kCapitals = 0.72, kBelow = 0.22;
    const double size = (text.is_sign ? text.size / kLine : text.size * kScreen * scale_) * metre_;
    Placement place = text.plane.value_or(seen_);
    place.origin = text.corner * metre_ + place.y * (size * kBelow);
    const double width = text.is_sign ? text.size : text.width * scale_;
    return {text.words, place, size * kCapitals, width * metre_, text.color, text.font, text.font_attributes};
  }

  // Annotations name meshes of faces, which have the identifiers that these have in their bodies.
  std::vector<uint32_t> FacesOf(const std::vector<uint32_t>& meshes) {
    if (!faces_) {
      faces_.emplace();
      for (const DrawnFace& face : DrawnFacesIn(lists_)) faces_->emplace(face.number, face.identifier);
    }
    std::vector<uint32_t> faces;
    for (const uint32_t mesh : meshes)
      if (const auto face = faces_->find(mesh); face != faces_->end()) faces.push_back(face->second);
    return faces;
  }

  // With what is written in these orientations. How the camera was turned is known; how much it showed went with the
  // size of the window.
  Ref<View> ViewOf(const std::string& name, const std::set<uint32_t>& orientations, const Placement& pose) {
    std::vector<size_t> shown;
    for (const uint32_t orientation : orientations)
      shown.insert(shown.end(), members_[orientation].begin(), members_[orientation].end());
    std::ranges::sort(shown);
    std::vector<Box> rooms{room_};
    for (const size_t item : shown) rooms.push_back(rooms_[item]);
    const Ref<View> view = MakeSavedView(name, CameraOnto(rooms, pose));
    for (const size_t item : shown) view->annotations.push_back(result_.items[item]);
    return view;
  }

  const std::string_view lists_, drawings_;
  std::vector<Orientation> orientations_;
  const std::vector<SavedView> saved_;
  std::vector<Ref<Camera>> cameras_;  // of these
  // By orientations.
  std::unordered_map<uint32_t, std::vector<const Camera*>> viewers_;
  std::unordered_map<uint32_t, std::vector<size_t>> members_;
  std::unordered_map<uint32_t, Ref<Camera>> writers_;  // who look at them directly
  const double metre_;
  const PmiOptions& options_;
  Box room_;
  double scale_ = 1;
  Placement seen_;                                               // in which texts stand that turn to the viewer
  std::optional<std::unordered_map<uint32_t, uint32_t>> faces_;  // by their meshes
  std::vector<Box> rooms_;                                       // of the items
  Annotations result_;
};

}  // namespace

bool HasAnnotations(std::string_view lists) {
  const std::string_view drawings = AnnotationsIn(lists);
  return FirstAnnotationIn(drawings) != drawings.npos;
}

Annotations ReadAnnotations(std::string_view lists, double unit, const PmiOptions& options, Quota& nodes) {
  return Builder(lists, unit, options).Build(nodes);
}

}  // namespace kvn::kernel::solidworks
