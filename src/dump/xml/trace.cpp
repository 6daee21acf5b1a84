#include "dump/xml/trace.h"

#include "dump/xml/trace_file.h"

namespace kvn {

using namespace kernel;

// --- tables

void Trace::WriteTables() {
  const std::lock_guard lock(tables_mutex);
  const GraphicsTables& tables = Tables();
  for (uint32_t i = 0; i < tables.styles.size(); ++i) Write(*tables.styles.At(i));
  for (uint32_t i = 0; i < tables.color_count(); ++i) WriteColor(words_.color, 3 * i);
  WriteNames(words_.picture, tables.pictures);
  for (uint32_t i = 0; i < tables.materials.size(); ++i) WriteMaterial(i);
  WriteNames(words_.texture_definition, tables.texture_definitions);
  WriteNames(words_.fill_pattern, tables.fill_patterns);
  WriteNames(words_.line_pattern, tables.line_patterns);
}

template <class Entry>
void Trace::WriteNames(const char* element, const Table<Entry>& table) {
  for (uint32_t i = 0; i < table.size(); ++i) Write(element, *table.At(i), nullptr, [] {});
}

void Trace::WriteNumber(const char* attribute, float number) {
  if (words_.is_for_hosts) xml_.Attribute(attribute, double{number});
  else xml_.Attribute(attribute, number);
}

void Trace::WriteColor(const char* element, uint32_t index) {
  const Color* const color = Tables().ColorAt(index);
  if (color) xml::WriteNumbers(element, {color->red, color->green, color->blue}, xml_);
  else xml_.Element(element);
}

void Trace::Write(const LineStyle& entry) {
  Write(words_.style, entry, nullptr, [&] {
    const Style& style = entry.values;
    if (style.has_transparency) xml_.Attribute("Transparency", style.transparency);
    xml_.Attribute(style.has_material ? "LineMaterialIndex" : "LineColorIndex", static_cast<int32_t>(style.color));
    const char* const pattern = style.has_fill_pattern ? "VPictureLinePatternIndex" : "LinePatternIndex";
    if (words_.is_for_hosts) xml_.Attribute(pattern, static_cast<int32_t>(style.pattern));
    else xml_.Attribute(pattern, style.pattern);
    WriteNumber("LineWidth", style.width);
  });
}

void Trace::WriteMaterial(uint32_t index) {
  Write(words_.material, *Tables().materials.At(index), nullptr, [&] {
    const Material* const material = Tables().MaterialAt(index);
    if (!material) return;
    const MaterialValues values = Tables().Complete(material->values);
    WriteNumber("Shininess", values.shininess);
    WriteNumber("AmbientAlpha", values.ambient_alpha);
    WriteNumber("DiffuseAlpha", values.diffuse_alpha);
    WriteNumber("EmissiveAlpha", values.emissive_alpha);
    WriteNumber("SpecularAlpha", values.specular_alpha);
    WriteColor("Ambient", values.ambient);
    WriteColor("Diffuse", values.diffuse);
    WriteColor("Emissive", values.emissive);
    WriteColor("Specular", values.specular);
  });
}

// --- views

void Trace::WriteVector(const char* element, Vec3 vector) {
  xml::WriteNumbers(element, {vector.x, vector.y, vector.z}, xml_);
}

void Trace::WriteFlag(const char* attribute, bool flag) {
  if (words_.is_for_hosts) xml_.Attribute(attribute, flag);
  else xml_.Attribute(attribute, flag ? "true" : "false");
}

void Trace::Write(const Camera& camera, Father father) {
  Write(words_.camera, camera, father, [&] {
    xml_.Attribute("XFov", camera.x_fov)
        .Attribute("YFov", camera.y_fov)
        .Attribute("AspectRatio", camera.aspect_ratio)
        .Attribute("ZNear", camera.z_near)
        .Attribute("ZFar", camera.z_far)
        .Attribute("ZoomFactor", camera.zoom_factor);
    WriteFlag("IsOrthographic", camera.is_orthographic);
    WriteVector("Location", camera.location);
    WriteVector("LookAt", camera.look_at);
    WriteVector("Up", camera.up);
  });
}

template <class Light>
void Trace::WriteAttenuation(const Light& light) {
  xml_.Attribute("ConstantAttenuation", light.constant_attenuation)
      .Attribute("LinearAttenuation", light.linear_attenuation)
      .Attribute("QuadraticAttenuation", light.quadratic_attenuation);
}

void Trace::Write(const AmbientLight& light, Father father) {
  const auto* const point = As<PointLight>(&light);
  const auto* const directional = As<DirectionalLight>(&light);
  const auto* const spot = As<SpotLight>(&light);
  const char* const element = point         ? words_.point_light
                              : directional ? words_.directional_light
                              : spot        ? words_.spot_light
                                            : words_.ambient_light;
  Write(element, light, father, [&] {
    xml_.Attribute("AmbientColorIndex", static_cast<int32_t>(light.ambient))
        .Attribute("DiffuseColorIndex", static_cast<int32_t>(light.diffuse))
        .Attribute("SpecularColorIndex", static_cast<int32_t>(light.specular));
    if (point) {
      WriteAttenuation(*point);
      WriteVector("Location", point->location);
    } else if (directional) {
      if (!words_.is_for_hosts) xml_.Attribute("Intensity", directional->intensity);
      WriteVector("Direction", directional->direction);
    } else if (spot) {
      WriteAttenuation(*spot);
      xml_.Attribute("FallOffAngle", spot->fall_off_angle).Attribute("FallOffExponent", spot->fall_off_exponent);
      WriteVector("Location", spot->location);
      WriteVector("Direction", spot->direction);
    }
  });
}

// --- animations

void Trace::Write(const AnimationLibrary& library, Father father) {
  Write(words_.animations, library, father, [&] {
    for (const auto& animation : library.animations)
      if (animation) Write(*animation, father);
  });
}

void Trace::Write(const Animation& animation, Father father) {
  Write(words_.animation, animation, father, [&] {
    WriteNumber("BlendTime", animation.blend_time);
    WriteNumber("TimeScale", animation.time_scale);
    xml_.Attribute("AnimationAttributes", animation.attributes);
    for (const auto& channel : animation.channels)
      if (channel) Write(*channel, father);
  });
}

void Trace::Write(const AnimationChannel& channel, Father father) {
  Write(words_.channel, channel, father, [&] {
    xml_.Attribute("TimeOffset", channel.time_offset)
        .Attribute("TimeScale", channel.time_scale)
        .Attribute("MotionAttributes", channel.attributes);
    if (channel.target) {
      const auto* const moved = words_.is_for_hosts ? nullptr : As<Entity>(channel.target->target());
      Write(words_.target, moved ? *moved : *channel.target, father, [] {});
    }
    if (channel.motion) Write(*channel.motion, father);
  });
}

void Trace::Write(const Motion& motion, Father father) {
  Write(words_.motion, motion, father, [&] {
    for (const MotionTrack& track : motion.tracks)
      xml_.Element(words_.track, [&] {
        if (words_.is_for_hosts) xml_.AttributeUnlessEmpty("Name", track.name);
        for (const MotionKey& key : track.keys)
          xml_.Element(words_.key, [&] {
            xml_.Attribute(words_.time, key.time);
            WriteVector("Position", key.position);
            const Quaternion& q = key.rotation;
            xml::WriteNumbers("Rotation", {q.x, q.y, q.z, q.w}, xml_);
            WriteVector("Scale", key.scale);
          });
      });
  });
}

}  // namespace kvn
