#include "kernel/engines/simplification.h"

#include <algorithm>
#include <unordered_map>

#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/topology/face_recognition.h"
#include "kernel/topology/face_surface.h"
#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

// The bodies of a model, and how much the largest of their instances is scaled.
class BodyCollector final : public Visitor {
 public:
  struct Body {
    BrepModel* model;
    double scale;  // 0: stretched more in one direction than in others, so that there are no circles
  };

  using Visitor::Enter;
  bool Enter(RepresentationItem& item, const Where& where) override {
    if (auto* const model = As<BrepModel>(&item); model && model->brep) {
      const std::optional<double> scale = where.place.placement.UniformScale();
      const auto [number, is_new] = numbers_.try_emplace(model->brep.get(), bodies.size());
      if (is_new) bodies.push_back({model, std::abs(scale.value_or(0))});
      else if (bodies[number->second].scale > 0)
        bodies[number->second].scale = std::max(bodies[number->second].scale, std::abs(scale.value_or(0)));
    }
    return Is<ItemSet>(&item);
  }

  std::vector<Body> bodies;

 private:
  std::unordered_map<const BrepData*, size_t> numbers_;
};

template <class Recognize>
auto OrNone(Recognize&& recognize) -> decltype(recognize()) {
  try {
    return recognize();
  } catch (const GeometryError&) {
    return nullptr;
  }
}

bool IsAnalytic(const Surface* surface) {
  return !surface || Is<SurfacePlane>(surface) || Is<SurfaceCylinder>(surface) || Is<SurfaceSphere>(surface) ||
         Is<SurfaceCone>(surface) || Is<SurfaceTorus>(surface);
}
bool IsAnalytic(const Curve* curve) { return !curve || Is<CurveLine>(curve) || Is<CurveCircle>(curve); }

// What is found in one body, before any of it is changed; by positions.
struct Findings {
  BrepModel* model;
  double tolerance;
  std::vector<std::pair<uint32_t, Ref<Surface>>> surfaces{};
  std::vector<std::pair<uint32_t, Ref<Curve>>> curves{};

  void Search(const SimplificationOptions& options, ProgressScope& progress) {
    const auto faces = model->brep->Faces();
    const auto edges = model->brep->Edges();
    ProgressScope phase(progress, 1, int32_t(faces.size() + edges.size()));
    for (uint32_t i = 0; i < faces.size(); ++i) {
      StopIf(phase.Step());
      if (IsAnalytic(faces[i]->surface())) continue;
      if (auto found = OrNone([&] { return RecognizeAnalytic(*faces[i], tolerance, options.surfaces); }))
        surfaces.emplace_back(i, std::move(found));
    }
    for (uint32_t i = 0; i < edges.size(); ++i) {
      StopIf(phase.Step());
      if (IsAnalytic(edges[i]->curve())) continue;
      const auto recognize = [&] {
        const Ref<Curve> part(edges[i]->curve()->Clone());
        if (!edges[i]->interval().IsEmpty()) part->Trim(edges[i]->interval());
        return RecognizeAnalytic(*part, tolerance, options.curves);
      };
      if (auto found = OrNone(recognize)) curves.emplace_back(i, std::move(found));
    }
  }

  // Tried on a copy: within the tolerance, size stays what it was.
  bool KeepsSize() const try {
    if (surfaces.empty() && curves.empty()) return true;
    const Ref<BrepData> copy = Copied(*model->brep);
    Apply(*copy);
    const MassProperties was = PropertiesOf(*model->brep, {}, 0), is = PropertiesOf(*copy, {}, 0);
    return is.closed == was.closed && std::abs(is.surface.mass - was.surface.mass) <= 0.01 * was.surface.mass &&
           std::abs(is.volume.mass - was.volume.mass) <= 0.01 * was.volume.mass + tolerance * was.surface.mass;
  } catch (const GeometryError&) {
    return false;
  }

  void Apply(BrepData& body) const {
    for (const auto& [face, surface] : surfaces) ReplaceSurface(*body.Faces()[face], *surface, tolerance);
    for (const auto& [position, curve] : curves) {
      Edge& edge = *body.Edges()[position];
      edge.SetCurve(curve.get());
      edge.SetInterval(curve->interval());
      edge.tolerance = std::max(edge.tolerance, tolerance);
    }
  }
};

}  // namespace

void Simplify(ModelFile& model, const SimplificationOptions& options, ProgressScope& progress) {
  BodyCollector collector;
  ModelWalk(collector, {.every_instance = true}).Visit(model);
  ProgressScope phase(progress, 1, int32_t(collector.bodies.size()));
  std::vector<Findings> all;
  for (const auto& [item, scale] : collector.bodies) {
    ProgressScope part(phase, 1, 2);  // the second half is the trial
    const TopologyContext* const context = item->brep->context.get();
    const double to_millimetres = scale * (context ? context->scale : 1) * model.unit;
    if (to_millimetres > 0) {
      all.push_back({item, options.tolerance / to_millimetres});
      all.back().Search(options, part);
      if (!all.back().KeepsSize()) {
        Report(Severity::Warning, "a body stays as it is: simplified, it would change its size");
        all.pop_back();
      }
    }
    StopIf(IsBreakRequested());
  }
  for (const Findings& findings : all) {
    findings.Apply(*findings.model->brep);
    findings.model->GeometryChanged();
  }
}

}  // namespace kvn::kernel
