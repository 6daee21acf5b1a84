// What all entities begin with, placements, and references from one entity to another.
#include "kernel/formats/prc/entities.h"
#include "kernel/model/units.h"

namespace kvn::kernel::prc {

namespace {

template <class S>
void TitleFields(S& s, Title& title) {
  bool is_code = title.index() == 1;
  s.Bit(is_code);
  if constexpr (S::kReads) {
    if (is_code) title.emplace<uint32_t>();
    else title.emplace<std::string>();
  }
  if (is_code) s.Uint(std::get<uint32_t>(title));
  else s.Text(std::get<std::string>(title));
}

enum ValueType : uint32_t { Integer = 1, Real, Time, String, LongTime };

template <class S>
void ValueFields(S& s, AttributeValue& value) {
  TitleFields(s, value.title);
  uint32_t type = static_cast<uint32_t>(value.value.index());
  if (!type) type = String;  // nobody knows its value
  s.Uint(type);
  if constexpr (S::kReads) {
    if (type == Integer) value.value.template emplace<int32_t>();
    else if (type == Real) value.value.template emplace<RealValue>();
    else if (type == Time || type == LongTime) value.value.template emplace<TimeValue>();
    else if (type == String) value.value.template emplace<std::string>();
    else throw Unreadable{"an unknown attribute"};
    if (type == LongTime) s.Int(0);
  }
  if (auto* integer = std::get_if<int32_t>(&value.value)) s.Int(*integer);
  else if (auto* real = std::get_if<RealValue>(&value.value)) s.Double(real->value);
  else if (auto* time = std::get_if<TimeValue>(&value.value))
    type == Time ? s.Int(time->seconds) : s.Uint(time->seconds);
  else if (auto* text = std::get_if<std::string>(&value.value)) s.Text(*text);
  else s.Text("");
}

void WriteName(Out& s, const std::string& name) {
  s.Bit(false);
  s.Text(name);
}

const std::string& ReadName(In& s) {
  if (!s.bits.Bit()) s.name = s.bits.Text();
  return s.name;
}

// Calls f for every real value that has a measure of its own, in order.
template <class F>
void ForEachMeasure(const Entity& entity, F&& f) {
  for (const auto& attribute : entity.attributes())
    for (auto& value : attribute->values)
      if (auto* real = std::get_if<RealValue>(&value.value)) f(*real);
}

}  // namespace

template <class S>
void Attributes(S& s, std::vector<Ref<Attribute>>& attributes) {
  s.List(attributes, 8, [&](auto& attribute) {
    if constexpr (S::kReads) attribute = Make<Attribute>();
    s.Code(CodeOf<Attribute>());
    TitleFields(s, attribute->title);
    s.List(attribute->values, 4, [&](AttributeValue& value) { ValueFields(s, value); });
    s.End(CodeOf<Attribute>());
  });
}
template void Attributes(Out&, std::vector<Ref<Attribute>>&);
template void Attributes(In&, std::vector<Ref<Attribute>>&);

template <>
void Base(Out& s, Entity& entity) {
  if (entity.attributes().empty()) s.Uint(0);
  else Attributes(s, entity.EditAttributes());
  const auto* const occurrence = As<ProductOccurrence>(&entity);  // viewers call it what it shows
  WriteName(s, occurrence ? occurrence->ShownName() : entity.name());
}
template <>
void Base(In& s, Entity& entity) {
  std::vector<Ref<Attribute>> attributes;
  Attributes(s, attributes);
  if (!attributes.empty()) entity.EditAttributes() = std::move(attributes);
  if (const std::string& name = ReadName(s); !name.empty()) entity.set_name(name);
  s.End(kPlainBase);
}

void SkipBase(In& s) {
  std::vector<Ref<Attribute>> attributes;
  Attributes(s, attributes);
  ReadName(s);
  s.End(kPlainBase);
}

template <>
void RefBase(Out& s, Entity& entity) {
  Base(s, entity);
  s.Uint(entity.non_persistent_id());
  s.Uint(entity.persistent_id());
  s.Uint(s.file.NewIdOf(entity));
}
template <>
void RefBase(In& s, Entity& entity) {
  Base(s, entity);
  const uint32_t non_persistent = s.bits.Uint(), persistent = s.bits.Uint(), id = s.bits.Uint();
  if (persistent || non_persistent) entity.set_ids(persistent, non_persistent);
  if (id) s.file.entities.insert_or_assign(id, &entity);
}

template <class S>
void GraphicsFields(S& s, Graphics& graphics) {
  uint32_t layer = static_cast<uint16_t>(graphics.layer + 1);
  s.Uint(layer);
  graphics.layer = static_cast<uint16_t>(layer - 1);
  StyleIndex(s, graphics.style);
  s.Short(graphics.behaviour);
}
template void GraphicsFields(Out&, Graphics&);
template void GraphicsFields(In&, Graphics&);

template <>
void GraphicBase(Out& s, GraphicEntity& entity) {
  RefBase(s, entity);
  Graphics graphics;
  if (entity.graphics()) graphics = *entity.graphics();
  s.Bit(false);
  GraphicsFields(s, graphics);
}
template <>
void GraphicBase(In& s, GraphicEntity& entity) {
  RefBase(s, entity);
  if (!s.bits.Bit()) GraphicsFields(s, s.graphics);
  if (s.graphics != Graphics()) entity.EditGraphics() = s.graphics;
  s.End(kGraphicBase);
}

bool HasMore(const Entity& entity) {
  bool has_measure = false;
  ForEachMeasure(entity, [&](const RealValue& value) { has_measure |= value.unit != RealValue::kNoUnit; });
  const auto* const graphic = As<GraphicEntity>(&entity);
  return has_measure || !entity.persistent_id_text().empty() ||
         (graphic && graphic->graphics() && graphic->graphics()->physical_material != Graphics::kNone);
}

template <>
void More(Out& s, Entity& entity) {
  s.Text(entity.persistent_id_text());
  const auto* const graphic = As<GraphicEntity>(&entity);
  const uint16_t material = graphic && graphic->graphics() ? graphic->graphics()->physical_material : Graphics::kNone;
  s.Uint(Tables().physical_materials.At(material) ? s.file.physical_materials.Of(material) : 0);
  ForEachMeasure(entity,
                 [&](const RealValue& v) { s.Uint(v.unit < Measures().size() ? s.file.measures.Of(v.unit) : 0); });
}
template <>
void More(In& s, Entity& entity) {
  if (std::string text = s.bits.Text(); !text.empty()) entity.set_persistent_id_text(std::move(text));
  const uint32_t material = Loader::At(s.file.physical_materials, s.bits.Uint(), kNoIndex);
  if (auto* graphic = As<GraphicEntity>(&entity); graphic && material != kNoIndex)
    graphic->EditGraphics().physical_material = static_cast<uint16_t>(material);
  ForEachMeasure(entity, [&](RealValue& value) {
    value.unit = static_cast<uint16_t>(Loader::At(s.file.measures, s.bits.Uint(), uint32_t{RealValue::kNoUnit}));
  });
}

// --- placements

namespace {

enum TransformationPart : uint8_t {
  Translate = 0x01,
  Rotate = 0x02,
  Mirror = 0x04,
  Scale = 0x08,
  ScaleEach = 0x10,
  Axes = 0x20,
  Homogeneous = 0x40
};

uint8_t PartsOf(const Frame& frame, bool is_2d) {
  const auto& [placement, scale] = frame;
  const bool mirrors = !is_2d && scale.z < 0 && scale.x > 0;
  const bool even = scale.x == scale.y && (is_2d || scale.z == (mirrors ? -scale.x : scale.x));
  uint8_t parts = 0;
  if (placement.origin != Vec3()) parts |= Translate;
  if (placement.x != Vec3{1, 0, 0} || placement.y != Vec3{0, 1, 0}) parts |= Rotate;
  if (!even) parts |= ScaleEach;
  else if (scale.x != 1) parts |= Scale;
  if (even && mirrors) parts |= Mirror | Rotate;
  return parts;
}

// The axes as columns that need not be of unit length, nor at right angles.
Frame FrameOf(Vec3 origin, const Vec3 (&axes)[3]) {
  Frame frame;
  const double x = Length(axes[0]), y = Length(axes[1]), z = Length(axes[2]);
  frame.placement = {origin, Normalized(axes[0]), Normalized(axes[1])};
  frame.scale = {x, y, Dot(frame.placement.Z(), axes[2]) < 0 ? -z : z};
  return frame;
}

}  // namespace

template <class S>
void Placed(S& s, Frame& frame) {
  uint8_t parts = PartsOf(frame, false);
  s.Byte(parts);
  auto& [placement, scale] = frame;
  if (parts & Translate) s.Vector(placement.origin);
  if (parts & Axes) {  // never written
    Vec3 axes[3];
    for (Vec3& axis : axes) s.Vector(axis);
    frame = FrameOf(placement.origin, axes);
  } else if (parts & Rotate) {
    s.Vector(placement.x), s.Vector(placement.y);
  }
  if (parts & ScaleEach) {
    s.Vector(scale);
  } else if (parts & Scale) {
    s.Double(scale.x);
    if constexpr (S::kReads) scale.y = scale.z = scale.x;
  }
  if constexpr (S::kReads) {
    if (parts & Mirror && !(parts & ScaleEach)) scale.z = -scale.z;
    if (parts & Homogeneous)
      for (int i = 0; i < 4; ++i) s.Double(0.0);
  }
}
template void Placed(Out&, Frame&);
template void Placed(In&, Frame&);

template <class S>
void Placed2d(S& s, Frame& frame) {
  uint8_t parts = PartsOf(frame, true);
  s.Byte(parts);
  auto& [placement, scale] = frame;
  if (parts & Translate) s.Vector2(placement.origin);
  if (parts & (Axes | Rotate)) s.Vector2(placement.x), s.Vector2(placement.y);
  if (parts & ScaleEach) {
    s.Vector2(scale);
  } else if (parts & Scale) {
    s.Double(scale.x);
    if constexpr (S::kReads) scale.y = scale.x;
  }
  if constexpr (S::kReads)
    if (parts & Homogeneous)
      for (int i = 0; i < 3; ++i) s.Double(0.0);
}
template void Placed2d(Out&, Frame&);
template void Placed2d(In&, Frame&);

void Placement3d(Out& s, const Transformation* transformation) {
  const auto* const cartesian = As<CartesianTransformation>(transformation);
  if (cartesian && !(PartsOf(cartesian->frame, false) & ScaleEach)) {
    Frame frame = cartesian->frame;
    s.Code(CodeOf<CartesianTransformation>());
    return Placed(s, frame);
  }
  s.Code(CodeOf<GeneralTransformation>());
  for (const double value : transformation ? transformation->ToMatrix().m : Matrix4x4().m) s.Double(value);
}
void Placement3d(In& s, Ref<Transformation>& transformation) {
  const uint32_t code = s.bits.Uint();
  if (code == CodeOf<CartesianTransformation>()) {
    auto cartesian = Make<CartesianTransformation>();
    Placed(s, cartesian->frame);
    transformation = cartesian;
  } else if (code == CodeOf<GeneralTransformation>()) {
    Matrix4x4 matrix;
    for (double& value : matrix.m) value = s.bits.Double();
    transformation = MakeTransformation(matrix);
  } else {
    throw Unreadable{"an unknown transformation"};
  }
  s.End(code);
}

// --- references

namespace {

constexpr uint32_t kReferenceOnEntity = 205;

}  // namespace

Loader* StructureOf(In& s) {
  if (s.bits.Bit()) return &s.file;
  FileId id;
  for (uint32_t& part : id) part = s.bits.Uint();
  const auto found = s.file.structures->find(id);
  return found == s.file.structures->end() ? nullptr : found->second;
}

void Refer(Out& s, Object* target) {
  s.Code(kReferenceOnEntity);
  s.Uint(target ? CodeOf(*target) : 0);
  s.Bit(true);
  s.Uint(target ? s.file.IdOf(*target) : 0);
}

void Refer(In& s, std::function<void(Object*)> set) {
  s.Code(kReferenceOnEntity);
  s.Uint(0);
  Loader* const structure = StructureOf(s);
  const uint32_t id = s.bits.Uint();
  s.End(kReferenceOnEntity);
  if (!structure || !id) return;
  s.file.later.push_back([structure, id, set = std::move(set)] {
    const auto found = structure->entities.find(id);
    if (found == structure->entities.end()) return;
    if (Object* const object = found->second.get()) set(object);
  });
}

}  // namespace kvn::kernel::prc
