#include "pdf/scene/animation.h"

#include <kvnlibs/pdf_3d.h>

#include <span>
#include <unordered_map>

#include "frame/callbacks.h"
#include "kernel/model/node_names.h"
#include "pdf/call.h"
#include "pdf/scene/view.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

using kernel::Make;
using kernel::Ref;

pdflib::Camera3D CameraFrom(const KVNPDFAnimCameraData& data) {
  pdflib::Camera3D camera = LookAt(FromHost(data.m_sPosition), FromHost(data.m_sTarget), FromHost(data.m_sUpVector));
  camera.orthographic = !data.m_bPerspective;
  camera.scale = data.m_dZoomFactor;
  if (data.m_dFieldOfView != -1) camera.field_of_view = data.m_dFieldOfView;
  return camera;
}

// Targets and key frames are checked; now nothing can fail any more.
Ref<Motion> MotionFrom(const KVNPDFAnimMotionData& data, std::vector<Ref<AnimationTarget>> targets,
                       const std::vector<KeyFrame*>& key_frames) {
  auto motion = Make<Motion>();
  motion->targets = std::move(targets);
  motion->key_frames = RefsTo(key_frames);
  motion->time_offset = data.m_dTimeOffset;
  motion->repeats = data.m_bRepeat == 1;
  return motion;
}

std::vector<KeyFrame*> KeyFramesOf(const KVNPDFAnimMotionData& data) {
  return ObjectsOf<KeyFrame>(data.m_ppKeyFrames, data.m_iNbKeyFrames);
}

// What the model calls it: occurrences without a name bear that of their definition.
const std::string& NameOf(const kernel::Entity& entity) {
  const auto* const occurrence = kernel::As<kernel::ProductOccurrence>(&entity);
  return occurrence ? occurrence->ShownName() : entity.name();
}

using Found = std::vector<Ref<AnimationTarget>>;

// The places of each name in the model.
std::vector<Found> FindByName(const kernel::ModelFile& model, std::span<const char* const> names) {
  std::unordered_map<std::string, std::vector<size_t>> indexes;
  for (size_t i = 0; i < names.size(); ++i)
    if (names[i]) indexes[TextFromHost(names[i])].push_back(i);

  std::vector<Found> found(names.size());
  const kernel::NodeNames nodes(model);
  for (const auto& node : nodes.nodes())
    if (const auto wanted = indexes.find(NameOf(*node.entity.get())); wanted != indexes.end())
      for (const size_t i : wanted->second)
        found[i].push_back(Make<AnimationTarget>(node.entity.get(), node.father.get()));
  return found;
}

void ReleaseTargets(std::span<KVNPDFTargetEntity* const> targets, std::span<const uint32_t> counts) {
  for (size_t i = 0; i < targets.size(); ++i) {
    for (uint32_t j = 0; targets[i] && j < counts[i]; ++j)
      Ref<AnimationTarget>(Find<AnimationTarget>(targets[i][j]));  // deletes it, unless a motion has it
    FreeAllocated(targets[i]);
  }
}

}  // namespace

KVNResultCode KVNPDFAnimKeyFrameCreate(const KVNPDFAnimKeyFrameData* data, KVNPDFAnimKeyFrame* key_frame) {
  return Create(data, key_frame, [](const KVNPDFAnimKeyFrameData& data) {
    auto frame = Make<KeyFrame>();
    frame->time = data.m_dTime;
    frame->interpolation = data.m_uiInterpolationFlags;
    if (const auto* const transformation = data.m_psTransformation)
      frame->transformation = kernel::Matrix4x4(std::to_array(transformation->m_adCoeff));
    if (const auto* const appearance = data.m_psAppearance) {
      const KVNPDFRgbColorData& color = appearance->m_sColor;
      frame->appearance = {{color.m_dRed, color.m_dGreen, color.m_dBlue},
                           appearance->m_dOpacity,
                           appearance->m_eRenderingStyle,
                           appearance->m_bResetAppearance == 1};
    }
    if (data.m_psCamera) frame->camera = CameraFrom(*data.m_psCamera);
    return frame;
  });
}

KVNResultCode KVNPDFTargetEntityCreate(const KVNPDFTargetEntityData* data, KVNPDFTargetEntity* target) {
  return Create(data, target, [](const KVNPDFTargetEntityData& data) {
    auto& entity = Need<kernel::Entity>(data.m_pEntity);
    auto* const occurrence = NeedOrNull<kernel::ProductOccurrence>(data.m_pProductOccurrence);
    Require(occurrence || kernel::Is<kernel::ProductOccurrence>(&entity), KVNPDF_BAD_PARAMETERS);
    return Make<AnimationTarget>(&entity, occurrence);
  });
}

KVNResultCode KVNPDFAnimMotionCreate(const KVNPDFAnimMotionData* data, KVNPDFAnimMotion* motion) {
  return Create(data, motion, [](const KVNPDFAnimMotionData& data) {
    const auto items = ObjectsOf<kernel::MarkupLinkedItem>(data.m_ppTargets, data.m_iNbTargets, KVN_ERROR, KVN_ERROR);
    const std::vector<KeyFrame*> key_frames = KeyFramesOf(data);
    std::vector<Ref<AnimationTarget>> targets;
    for (const kernel::MarkupLinkedItem* const item : items)
      targets.push_back(Make<AnimationTarget>(kernel::As<kernel::Entity>(item->target()),
                                              kernel::As<kernel::ProductOccurrence>(item->occurrence.get())));
    Ref<Motion> motion = MotionFrom(data, std::move(targets), key_frames);
    Reduce(motion->key_frames);
    return motion;
  });
}

KVNResultCode KVNPDFAnimMotionCreate2(const KVNPDFAnimMotionData* data, KVNPDFAnimMotion* motion) {
  return Create(data, motion, [](const KVNPDFAnimMotionData& data) {
    const auto targets = PresentObjectsOf<AnimationTarget>(data.m_ppTargets, data.m_iNbTargets);
    const std::vector<KeyFrame*> key_frames = KeyFramesOf(data);
    return MotionFrom(data, RefsTo(targets), key_frames);
  });
}

KVNResultCode KVNPDFAnimationCreate(const KVNPDFAnimationData* data, KVNPDFAnimation* animation) {
  return Create(data, animation, [](const KVNPDFAnimationData& data) {
    const auto motions = ObjectsOf<Motion>(data.m_ppMotions, data.m_iNbMotions, KVNPDF_ANIMATION_NULL_MOTION);
    auto animation = Make<Animation>();
    animation->name = TextFromHost(data.m_pcName);
    animation->frames_per_second = data.m_uiFramesPerSecond;
    animation->motions = RefsTo(motions);
    return animation;
  });
}

KVNResultCode KVNPDFGetEntitiesFromName(KVNEntityHandle model_file, int32_t count, const char* const* names,
                                        const uint32_t*, KVNPDFTargetEntity*** targets, uint32_t** counts) {
  return Call([&] {
    Require(count > 0 && targets && counts, KVN_INVALID_ENTITY_NULL);
    if (!model_file) {
      if (*targets && *counts)
        ReleaseTargets({*targets, static_cast<size_t>(count)}, {*counts, static_cast<size_t>(count)});
      FreeAllocated(std::exchange(*targets, nullptr));
      FreeAllocated(std::exchange(*counts, nullptr));
      return;
    }
    Require(names, KVN_INVALID_ENTITY_NULL);
    std::vector<Found> found = FindByName(Need<kernel::ModelFile>(model_file), {names, static_cast<size_t>(count)});
    *counts = AllocateArray<uint32_t>(found.size());
    *targets = AllocateArray<KVNPDFTargetEntity*>(found.size());
    for (size_t i = 0; i < found.size(); ++i) {
      CopyHandles(found[i], (*targets)[i], (*counts)[i]);
      for (Ref<AnimationTarget>& target : found[i]) target.Release();
    }
  });
}
