// Drawings. The format has no place for them, so that they travel in the user data of their part.
//
// Sheets, views and blocks may share what they show: it is written where it comes first, and has a number from then on.
#include "kernel/drawing/drawing.h"

#include "kernel/formats/prc/geometry.h"

namespace kvn::kernel::prc {

namespace {

enum : uint32_t { Null, New, FirstNumber };

template <class T, class F>
void Once(Out& s, Ref<T>& object, F&& fields) {
  if (!object) return s.Uint(Null);
  const uint32_t known = static_cast<uint32_t>(s.file.drawn.order.size()), place = s.file.drawn.Of(object.get()) - 1;
  s.Uint(place < known ? FirstNumber + place : uint32_t{New});
  if (place == known) fields(object);
}
template <class T, class F>
void Once(In& s, Ref<T>& object, F&& fields) {
  const uint32_t code = s.bits.Uint();
  if (code >= FirstNumber) {
    const size_t place = code - FirstNumber;
    if (place < s.file.drawn.size()) object = As<T>(s.file.drawn[place].get());
  } else if (code == New) {
    const In::Level level(s);
    const size_t place = s.file.drawn.size();
    s.file.drawn.emplace_back();  // within itself it isn't known yet
    fields(object);
    s.file.drawn[place] = object;
  }
}

template <class S, class T, class F>
void OnceOfKind(S& s, Ref<T>& object, F&& fields) {
  Once(s, object, [&](Ref<T>& object) {
    if constexpr (S::kReads) object = Make<T>();
    fields(s, *object);
  });
}

template <class S, class T, class F>
void ListOf(S& s, std::vector<Ref<T>>& objects, F&& fields) {
  s.List(objects, 1, [&](Ref<T>& object) { fields(s, object); });
  if constexpr (S::kReads) std::erase(objects, nullptr);
}

template <class S>
void Named(S& s, GraphicEntity& entity) {
  GraphicBase(s, entity);
  More(s, entity);
}

// An index that names nothing is kept as a number.
template <class S, class F>
void TableIndex(S& s, uint32_t& index, bool names_something, F&& in_table) {
  s.Bit(names_something);
  if (names_something) in_table(s, index);
  else s.Uint(index);
}

// --- what is drawn

template <class S>
void EntityFields(S& s, Ref<DrawingEntity>& entity) {
  OneOf<DrawingCurve, FilledArea, DrawingPicture, DrawingVertices>(s, entity, [&]<class E>(E& e) {
    Named(s, e);
    if constexpr (std::is_same_v<E, DrawingCurve>) {
      CurvePointer(s, e.curve);
      s.Interval(e.interval);
      bool has_plane = bool(e.plane);
      s.Bit(has_plane);
      if (!has_plane) return;
      if constexpr (S::kReads) e.plane = ReadPlane(s);
      else WritePlane(s, e.plane.get());
    } else if constexpr (std::is_same_v<E, FilledArea>) {
      s.List(e.boundaries, 2, [&](Ref<Curve>& boundary) { CurvePointer(s, boundary); });
      if constexpr (S::kReads) std::erase(e.boundaries, nullptr);
      uint32_t mode = static_cast<uint32_t>(e.mode);
      s.Uint(mode);
      e.mode = static_cast<FillMode>(std::min<uint32_t>(mode, static_cast<uint32_t>(FillMode::All)));
      TableIndex(s, e.pattern, Tables().fill_patterns.At(e.pattern),
                 [](auto& s, uint32_t& index) { FillPatternIndex(s, index); });
      s.Bit(e.flag);
    } else if constexpr (std::is_same_v<E, DrawingPicture>) {
      TableIndex(s, e.picture, Tables().pictures.At(e.picture),
                 [](auto& s, uint32_t& index) { PictureIndex(s, index); });
      s.Vector2(e.corner), s.Vector2(e.size);
    } else {
      s.List(e.points, 4, [&](Vec2& point) { s.Vector2(point); });
    }
  });
  if constexpr (S::kReads)
    if (const auto* curve = As<DrawingCurve>(entity.get()); curve && !curve->curve) entity = nullptr;  // it is damaged
}

// As those of a part are, with all that they refer to.
void MarkupsOf(Out& s, DrawingBlock& block) {
  PartDefinition holder;
  for (const Ref<Markup>& markup : block.markups) {
    auto annotation = Make<AnnotationItem>();
    annotation->markup = markup;
    holder.annotations.push_back(std::move(annotation));
  }
  Markups(s, holder);
}
void MarkupsOf(In& s, DrawingBlock& block) {
  auto holder = Make<PartDefinition>();
  Markups(s, *holder);
  if (holder->annotations.empty()) return;
  s.file.later.push_back([holder, keep = Ref<DrawingBlock>(&block)] {  // when they know their markups
    for (const auto& annotation : holder->annotations)
      if (const auto* item = As<AnnotationItem>(annotation.get()); item && item->markup)
        keep->markups.push_back(item->markup);
  });
}

// --- blocks, views and sheets

template <class S>
void ViewFields(S& s, DrawingView& view);

void System(Out& s, DrawingBlock& block) { s.Uint(s.file.System(block.coordinate_system())); }
void System(In& s, DrawingBlock& block) {
  CoordinateSystem* const system = Loader::At(s.file.systems, s.bits.Uint()).get();
  if (system && !block.SetCoordinateSystem(system)) throw Unreadable{"a coordinate system within itself"};
}

template <class S>
void Block(S& s, Ref<DrawingBlock>& block) {
  Once(s, block, [&](Ref<DrawingBlock>& block) {
    OneOf<DrawingBlock, OperatorBlock>(s, block, [&]<class B>(B& b) {
      Named(s, b);
      System(s, b);
      s.List(b.entities, 2, [&](Ref<DrawingEntity>& entity) { EntityFields(s, entity); });
      if constexpr (S::kReads) std::erase(b.entities, nullptr);
      MarkupsOf(s, b);
      ListOf(s, b.blocks, Block<S>);
      if constexpr (std::is_same_v<B, OperatorBlock>) {
        s.Int(b.type);
        OnceOfKind(s, b.view, ViewFields<S>);
      }
    });
  });
}

template <class S>
void FrameFields(S& s, ClipFrame& frame) {
  s.Bit(frame.flag1), s.Bit(frame.flag2), s.Short(frame.value);
  auto kind = static_cast<uint8_t>(frame.shape.index());
  s.Byte(kind);
  if constexpr (S::kReads) {
    if (kind == 1) frame.shape = Domain();
    if (kind == 2) frame.shape = Ref<Curve>();
  }
  if (auto* rectangle = std::get_if<Domain>(&frame.shape)) s.Domain(*rectangle);
  if (auto* curve = std::get_if<Ref<Curve>>(&frame.shape)) CurvePointer(s, *curve);
}

template <class S>
void ViewFields(S& s, DrawingView& view) {
  Named(s, view);
  s.Int(view.type);
  OnceOfKind(s, view.clip_frame, FrameFields<S>);
  s.Vector2(view.place), s.Vector2(view.target), s.Double(view.scale), s.Double(view.angle);
  s.List(view.references, 1, [&](std::string& name) { s.Text(name); });
  Block(s, view.own_block);
  ListOf(s, view.blocks, Block<S>);
  OnceOfKind(s, view.filter, FilterFields<S>);
}

template <class S>
void SheetFields(S& s, DrawingSheet& sheet) {
  Named(s, sheet);
  OnceOfKind(s, sheet.format, [](S& s, SheetFormat& format) { s.Text(format.name), s.Vector2(format.size); });
  s.Vector2(sheet.size), s.Vector2(sheet.corner), s.Double(sheet.scale);
  s.Bit(sheet.flag), s.Short(sheet.value1), s.Short(sheet.value2);
  Block(s, sheet.own_block);
  ListOf(s, sheet.blocks, Block<S>);
  ListOf(s, sheet.views, [](S& s, Ref<DrawingView>& view) { OnceOfKind(s, view, ViewFields<S>); });
}

template <class S>
void ModelFields(S& s, DrawingModel& drawing) {
  Named(s, drawing);
  ListOf(s, drawing.sheets, [](S& s, Ref<DrawingSheet>& sheet) { OnceOfKind(s, sheet, SheetFields<S>); });
  s.Uint(drawing.active_sheet);
}

}  // namespace

template <class S>
void Drawings(S& s, PartDefinition& part) {
  ListOf(s, part.drawings, [](S& s, Ref<DrawingModel>& drawing) { OnceOfKind(s, drawing, ModelFields<S>); });
}
template void Drawings(Out&, PartDefinition&);
template void Drawings(In&, PartDefinition&);

}  // namespace kvn::kernel::prc
