// What a markup means, beyond its drawing. The format has no fields for it, so it travels as user data.
#include "kernel/formats/prc/members.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/symbols.h"

namespace kvn::kernel::prc {

// --- texts and their properties

template <class M>
void MembersOf(M& m, TextProperties& p) {
  m(p.font, p.font_value, p.font_flag, p.font_codes, p.font_code, p.values, p.values_code, p.codes);
}
template <class M>
void MembersOf(M& m, TextPosition& p) {
  m(p.vectors);
}
template <class M>
void MembersOf(M& m, TextWithFont& t) {
  m(t.font, t.text);
}
template <class M>
void MembersOf(M& m, NumberOrText& v) {
  bool is_text = v.index() == 1;
  m(is_text);
  if (is_text && v.index() == 0) v.template emplace<std::string>();
  if (is_text) m(std::get<std::string>(v));
  else m(std::get<double>(v));
}

// --- dimensions

template <class M>
void MembersOf(M& m, DimensionValueFormat& f) {
  m(f.name, f.kind_of_value, f.unit, f.codes, f.values, f.texts);
}
template <class M>
void MembersOf(M& m, SimpleToleranceFormat& f) {
  m(f.name, f.codes, f.values);
}
template <class M>
void MembersOf(M& m, CombinedToleranceFormat& f) {
  m(f.name, f.code, f.first, f.second, f.codes, f.values);
}
template <class M>
void MembersOf(M& m, DimensionValue& v) {
  m(v.value, v.second_value, v.upper_tolerance, v.lower_tolerance, v.texts, v.format, v.tolerance_format, v.second,
    v.code, v.short_code, v.flag, v.flags, v.flag_value);
}
template <class M>
void MembersOf(M& m, ToleranceSizeValue& v) {
  MembersOf(m, static_cast<DimensionValue&>(v));
  m(v.size_code1, v.size_code2, v.reference, v.size, v.size_text);
}
template <class M>
void MembersOf(M& m, ToleranceSize& s) {
  m(s.values);
}
template <class M>
void MembersOf(M& m, DimensionLineSymbol& s) {
  m(s.codes);
}
template <class M>
void MembersOf(M& m, DimensionSecondPart& p) {
  m(p.code, p.values);
}
template <class M>
void MembersOf(M& m, DimensionForeshortened& f) {
  m(f.flags, f.value, f.code, f.short_code);
}
template <class M>
void MembersOf(M& m, DimensionLine& l) {
  m(l.first_symbol, l.second_symbol, l.second_part, l.foreshortened, l.codes, l.values);
}
template <class M>
void MembersOf(M& m, DimensionFunnel& f) {
  m(f.code, f.flag, f.values);
}
template <class M>
void MembersOf(M& m, DimensionExtremity& e) {
  m(e.flag, e.values);
}
template <class M>
void MembersOf(M& m, DimensionExtensionLine& l) {
  m(l.funnel, l.first_extremity, l.second_extremity, l.value, l.codes);
}

// --- tolerances

template <class M>
void MembersOf(M& m, FrameValue& v) {
  m(v.value);
}
template <class M>
void MembersOf(M& m, TolerancePerUnit& t) {
  m(t.first_length, t.second_length, t.refinement_zone);
}
template <class M>
void MembersOf(M& m, ProjectedZone& z) {
  m(z.length, z.position);
}
template <class M>
void MembersOf(M& m, ToleranceValue& v) {
  m(v.value, v.zone_shape, v.modifier, v.is_free_state, v.is_statistical, v.per_unit, v.projected_zone,
    v.profile_tolerance, v.maximum_bonus, v.additional);
}
template <class M>
void MembersOf(M& m, RowDatum& d) {
  m(d.label, d.modifier, d.next, d.linked_item);
}
template <class M>
void MembersOf(M& m, DrawingRow& r) {
  m(r.characteristic, r.text, r.value, r.primary, r.secondary, r.tertiary);
}
template <class M>
void MembersOf(M& m, DraftingRow& r) {
  m(r.characteristic, r.texts, r.entries, r.semantic);
}
template <class M>
void MembersOf(M& m, FeatureControlFrame& f) {
  m(f.rows, f.semantic, f.entries);
}
template <class M>
void MembersOf(M& m, FrameIndicator& i) {
  m(i.codes, i.value, i.text, i.entries);
}
template <class M>
void MembersOf(M& m, DraftingIndicator& i) {
  m(i.code, i.texts);
}

// --- markups

template <class M>
void MembersOf(M& m, TextMarkup& t) {
  m(t.texts, t.more_texts, t.value, t.frame, t.alignment, t.attached_to, t.text_position);
}
template <class M>
void MembersOf(M& m, RichTextMarkup& t) {
  m(t.rtf, t.texts, t.value, t.frame, t.alignment, t.text_position);
}
template <class M>
void MembersOf(M& m, CoordinateMarkup& c) {
  m(c.coordinate, c.is_3d, c.text_position);
}
template <class M>
void MembersOf(M& m, BalloonMarkup& b) {
  m(b.texts, b.more_texts, b.code, b.value, b.text_properties);
}
template <class M>
void MembersOf(M& m, RoughnessMarkup& r) {
  m(r.roughness_type, r.codes, r.texts, r.text_properties);
}
template <class M>
void MembersOf(M& m, FastenerMarkup& f) {
  m(f.values, f.vectors, f.texts, f.text_list1, f.text_list2, f.text_properties);
}
template <class M>
void MembersOf(M& m, LocatorMarkup& l) {
  m(l.codes, l.value, l.flags, l.vectors, l.texts, l.fonts, l.more_texts, l.text_properties);
}
template <class M>
void MembersOf(M& m, MeasurementPointMarkup& p) {
  m(p.code, p.vectors, p.text, p.more_texts, p.text_properties);
}
template <class M>
void MembersOf(M& m, LineWeldingMarkup& w) {
  m(w.code, w.codes1, w.codes2, w.texts1, w.texts2, w.text_list1, w.text_list2, w.text_properties);
}
template <class M>
void MembersOf(M& m, SpotWeldingMarkup& w) {
  m(w.codes, w.flag, w.value, w.vectors, w.texts, w.more_texts, w.text_properties);
}
template <class M>
void MembersOf(M& m, DimensionMarkup& d) {
  m(d.dimension_type, d.value, d.first_value, d.second_value, d.code, d.symbol, d.additional_symbol, d.prefix, d.suffix,
    d.line, d.extension_line, d.placement_code, d.placement, d.display_codes, d.display_parts, d.text_properties);
}
template <class M>
void MembersOf(M& m, DatumMarkup& d) {
  bool has_diameter = d.has_diameter();
  m(d.upper_text, d.lower_text, d.is_individual, d.more_texts, d.text_properties, has_diameter);
  if (d.is_target()) d.MakeTarget(has_diameter);
}
template <class M>
void MembersOf(M& m, GdtMarkup& g) {
  m(g.texts, g.tolerances, g.text_properties);
}

namespace {

// A list of classes. What is written names them by their places, so new ones come last.
template <class... Ts>
struct Classes {
  // Calls f(std::type_identity<T>) for the class at a place from 1; false when there is none.
  template <class F>
  static bool At(uint32_t place, F&& f) {
    uint32_t next = 0;
    return ((++next == place && (f(std::type_identity<Ts>()), true)) || ...);
  }
  static uint32_t PlaceOf(const Object* object) {
    uint32_t next = 0, place = 0;
    ((++next, object && object->kind() == Ts::kKind ? void(place = next) : void()), ...);
    return place;
  }
};

using Parts = Classes<TextProperties, TextPosition, DimensionValueFormat, SimpleToleranceFormat,
                      CombinedToleranceFormat, DimensionValue, ToleranceSizeValue, ToleranceSize, DimensionLineSymbol,
                      DimensionSecondPart, DimensionForeshortened, DimensionLine, DimensionFunnel, DimensionExtremity,
                      DimensionExtensionLine, FrameValue, TolerancePerUnit, ProjectedZone, ToleranceValue, RowDatum,
                      DrawingRow, DraftingRow, FeatureControlFrame, FrameIndicator, DraftingIndicator>;
using Markups =
    Classes<TextMarkup, RichTextMarkup, CoordinateMarkup, BalloonMarkup, RoughnessMarkup, FastenerMarkup, LocatorMarkup,
            MeasurementPointMarkup, LineWeldingMarkup, SpotWeldingMarkup, DimensionMarkup, DatumMarkup, GdtMarkup>;

}  // namespace

// An object of its own, of the class that its member has or of one that descends from it.
template <class T>
void MembersOf(Members<Out>& m, Ref<T>& object) {
  uint32_t place = Parts::PlaceOf(object.get());
  m(place);
  Parts::At(place, [&]<class C>(std::type_identity<C>) {
    if constexpr (std::is_base_of_v<T, C>) MembersOf(m, static_cast<C&>(*object));
  });
}
template <class T>
void MembersOf(Members<In>& m, Ref<T>& object) {
  const In::Level level(m.s);
  const uint32_t place = m.s.bits.Uint();
  const bool is_known = Parts::At(place, [&]<class C>(std::type_identity<C>) {
    if constexpr (std::is_base_of_v<T, C>) {
      auto made = Make<C>();
      MembersOf(m, *made);
      object = std::move(made);
    } else {
      throw Unreadable{"an unknown object"};
    }
  });
  if (place && !is_known) throw Unreadable{"an unknown object"};
}

template <class T>
void MembersOf(Members<Out>& m, Owned<T>& object) {
  Ref<T> copy(object ? object->Clone() : nullptr);
  MembersOf(m, copy);
}
template <class T>
void MembersOf(Members<In>& m, Owned<T>& object) {
  Ref<T> made;
  MembersOf(m, made);
  object.Reset(made.Release());
}

// What is only pointed at.
inline void MembersOf(Members<Out>& m, Ref<MarkupLinkedItem>& item) { Refer(m.s, item.get()); }
inline void MembersOf(Members<In>& m, Ref<MarkupLinkedItem>& item) {
  Refer(m.s, [&item](Object* object) { item = As<MarkupLinkedItem>(object); });
}

template <class P>
void PointerField(Members<Out>& m, P& pointer) {
  TargetFields(m.s, pointer.get());
}
template <class P>
void PointerField(Members<In>& m, P& pointer) {
  TargetFields(m.s, [&pointer](Object* object) { pointer = object; });
}
template <class M>
void MembersOf(M& m, Weak<Object>& pointer) {
  PointerField(m, pointer);
}
template <class M>
void MembersOf(M& m, Target& pointer) {
  PointerField(m, pointer);
}

// --- what markup.cpp needs

uint32_t MeaningOf(const Markup& markup) { return Markups::PlaceOf(&markup); }

Ref<Markup> MakeMarkup(uint32_t meaning) {
  Ref<Markup> markup;
  if (!Markups::At(meaning, [&]<class T>(std::type_identity<T>) { markup = Make<T>(); }))
    throw Unreadable{"an unknown annotation"};
  return markup;
}

template <class S>
void MeaningFields(S& s, Markup& markup) {
  Members members(s);
  Markups::At(MeaningOf(markup), [&]<class T>(std::type_identity<T>) { MembersOf(members, static_cast<T&>(markup)); });
}
template void MeaningFields(Out&, Markup&);
template void MeaningFields(In&, Markup&);

}  // namespace kvn::kernel::prc
