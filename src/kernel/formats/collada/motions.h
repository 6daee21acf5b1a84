// How the nodes of a COLLADA file are placed, and how animations change that.
#pragma once

#include <map>

#include "kernel/formats/collada/document.h"
#include "kernel/formats/scene/motion.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

// A channel of an animation changes one number of a step in a node's placement, or some that follow each other.
struct ColladaChannel {
  std::string step;  // its "sid"
  size_t first_number = 0;
  std::vector<SceneCurve> curves;
};

class ColladaPlacements {
 public:
  // The names of the animations go into the scene.
  ColladaPlacements(const ColladaDocument& document, Scene& scene);

  static Matrix4x4 Of(pugi::xml_node node);
  std::vector<SceneMotion> MotionsOf(pugi::xml_node node) const;

 private:
  void AddChannels(pugi::xml_node animation);
  void AddChannel(pugi::xml_node animation, pugi::xml_node channel);

  const ColladaDocument& document_;
  const uint32_t animation_;                                     // its place in the scene
  std::map<std::string, std::vector<ColladaChannel>> channels_;  // by node
};

}  // namespace kvn::kernel
