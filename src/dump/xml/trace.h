// What both traces of a model tell, each in words of its own: the tables of looks, cameras, lights and animations.
#pragma once

#include "base/xml.h"
#include "kernel/animation/animation.h"
#include "kernel/graphics/scene.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/product_occurrence.h"

namespace kvn {

struct TraceWords {
  const char *style, *color, *picture, *material, *texture_definition, *fill_pattern, *line_pattern;
  const char *camera, *ambient_light, *point_light, *directional_light, *spot_light;
  const char *animations, *animation, *channel, *target, *motion, *track, *key, *time;
  bool is_for_hosts;  // numbers and flags are those of the interface
};

class Trace {
 public:
  Trace(const TraceWords& words, XmlWriter& xml) : words_(words), xml_(xml) {}
  virtual ~Trace() = default;

  void WriteTables();

 protected:
  using Father = const kernel::ProductOccurrence*;  // that shows an entity; null for what stands in a table

  // The attributes that an entity begins with.
  virtual void WriteHead(const kernel::Entity& entity, Father father) = 0;
  template <class Content>
  void Write(const char* element, const kernel::Entity& entity, Father father, Content&& content) {
    xml_.Element(element, [&] { WriteHead(entity, father), content(); });
  }

  void WriteVector(const char* element, kernel::Vec3 vector);
  void WriteFlag(const char* attribute, bool flag);
  void Write(const kernel::Camera& camera, Father father);
  void Write(const kernel::AmbientLight& light, Father father);
  void Write(const kernel::AnimationLibrary& library, Father father);

  const TraceWords& words_;
  XmlWriter& xml_;

 private:
  template <class Entry>
  void WriteNames(const char* element, const kernel::Table<Entry>& table);
  void WriteNumber(const char* attribute, float number);
  void WriteColor(const char* element, uint32_t index);
  void Write(const kernel::LineStyle& entry);
  void WriteMaterial(uint32_t index);
  template <class Light>
  void WriteAttenuation(const Light& light);
  void Write(const kernel::Animation& animation, Father father);
  void Write(const kernel::AnimationChannel& channel, Father father);
  void Write(const kernel::Motion& motion, Father father);
};

}  // namespace kvn
