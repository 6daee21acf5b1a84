#include "base/text.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/step/pmi_words.h"
#include "kernel/formats/step/stated_markups.h"

namespace kvn::kernel {
namespace {

// "(.MAXIMUM_MATERIAL_REQUIREMENT.,.FREE_STATE.)", each alone or within its type, without the dots.
std::vector<std::string_view> EnumerationsIn(std::string_view value) {
  std::vector<std::string_view> names;
  for (size_t start; (start = value.find('.')) != value.npos;) {
    const size_t end = value.find('.', start + 1);
    if (end == value.npos) break;
    names.push_back(value.substr(start + 1, end - start - 1));
    value.remove_prefix(end + 1);
  }
  return names;
}

ToleranceModifier ModifierOf(std::string_view name) {
  for (const ModifierWord& known : kModifierWords)
    if (name.starts_with(known.name.substr(0, known.length))) return known.modifier;
  return ToleranceModifier::None;
}

class ToleranceReader {
 public:
  explicit ToleranceReader(const StepPmiSource& source) : source_(source) {}

  std::vector<StatedMarkup> Read() {
    ForEachSound(Entities().Of("DATUM"), [&](int datum) { ReadDatum(datum); });
    ForEachSound(Entities().Of("TOLERANCE_ZONE"), [&](int zone) { ReadZone(zone); });
    ForEachSound(Entities().Of("PROJECTED_ZONE_DEFINITION"), [&](int zone) { ReadProjection(zone); });
    const auto is_tolerance = [](std::string_view type) {
      return type == "GEOMETRIC_TOLERANCE" || type.starts_with("GEOMETRIC_TOLERANCE_WITH") ||
             type == "MODIFIED_GEOMETRIC_TOLERANCE" || type == "UNEQUALLY_DISPOSED_GEOMETRIC_TOLERANCE" ||
             std::ranges::find(kCharacteristicTypes, type, &CharacteristicType::type) != std::end(kCharacteristicTypes);
    };
    ForEachSound(Entities().Like(is_tolerance), [&](int tolerance) { ReadTolerance(tolerance); });
    ForEachSound(Entities().Of("GEOMETRIC_TOLERANCE_RELATIONSHIP"), [&](int relation) { Join(relation); });
    std::erase_if(markups_, [](const StatedMarkup& stated) { return !stated.markup; });
    return std::move(markups_);
  }

 private:
  const StepEntities& Entities() const { return source_.entities; }
  const StepText& Text() const { return source_.entities.text(); }

  // What one of the types says that a tolerance may have; nothing when it hasn't.
  std::optional<StepValues> Part(int tolerance, std::string_view type, int inherited = 4) const {
    if (!Entities().Is(tolerance, type)) return {};
    return Entities().Values(tolerance, type, inherited);
  }

  // --- datums

  void ReadDatum(int datum) {
    auto markup = Make<DatumMarkup>();
    markup->upper_text = Entities().Values(datum, "DATUM", 4).Text();
    markup->set_name(markup->upper_text);
    datums_.emplace(datum, markup);
    std::vector<int> records{datum}, targets;
    for (const int source : source_.aspects.SourcesOf(datum)) {
      const bool is_target =
          Entities().Is(source, "PLACED_DATUM_TARGET_FEATURE") || Entities().Is(source, "DATUM_TARGET");
      (is_target ? targets : records).push_back(source);
    }
    const int subject = source_.aspects.SubjectOf(datum);
    markups_.push_back({records, markup, {datum}, subject});
    for (const int target : targets) ReadTarget(target, *markup, subject);
  }

  void ReadTarget(int target, DatumMarkup& datum, int subject) {
    auto markup = Make<DatumMarkup>();
    markup->lower_text = datum.upper_text + Entities().Values(target, "DATUM_TARGET", 4).Text();
    markup->set_name(markup->lower_text);
    markup->linked_items.push_back(LinkTo(datum, LinkDatumOwner));
    // Its place, and the diameter or the sides of its area.
    bool has_diameter = false;
    for (const auto [item, use] : source_.aspects.ItemsOf({target})) {
      if (Text().Type(item) == "AXIS2_PLACEMENT_3D") {
        auto position = Make<MarkupPosition3D>();
        position->point = PlacementOf(Text(), item, source_.units.Of(item).length).origin;
        markup->position = position;
      } else if (const std::optional<double> size = source_.measures.ValueOf(item)) {
        has_diameter |= Entities().NameOf(item).find("diameter") != std::string::npos;
        markup->upper_text += (markup->upper_text.empty() ? "" : "x") + NumberText(*size);
      }
    }
    markup->MakeTarget(has_diameter);
    markups_.push_back({{target}, markup, {target}, subject});
  }

  static Ref<MarkupLinkedItem> LinkTo(DatumMarkup& datum, LinkTag tag) {
    auto link = Make<MarkupLinkedItem>();
    link->tags = tag;
    return link->SetTarget(&datum) ? link : nullptr;
  }

  // --- zones

  void ReadZone(int zone) {
    StepValues values = Entities().Values(zone, "TOLERANCE_ZONE", 4);
    const std::vector<int> tolerances = Entities().ReferencesIn(values.Value());
    const int record = values.Reference();
    const std::string form = record ? Text().Values(record).Text() : "";
    const bool is_round = form.starts_with("cylindrical or circular") || form.starts_with("within a c");
    const bool is_ball = form.starts_with("spherical") || form.starts_with("within a sphere");
    for (const int tolerance : tolerances)
      zones_[tolerance] = {is_ball ? ZoneShape::Spherical : is_round ? ZoneShape::Diameter : ZoneShape::None, {}};
    zone_tolerances_[zone] = tolerances;
  }

  void ReadProjection(int definition) {
    const int zone = Entities().Values(definition, "TOLERANCE_ZONE_DEFINITION").Reference();
    StepValues values = Entities().Values(definition, "PROJECTED_ZONE_DEFINITION", 2);
    values.Pass();
    const std::optional<double> length = source_.measures.ValueOf(values.Reference());
    for (const int tolerance : zone_tolerances_[zone]) zones_[tolerance].projection = length;
  }

  // --- tolerances

  void ReadTolerance(int tolerance) {
    StepValues values = Entities().Values(tolerance, "GEOMETRIC_TOLERANCE");
    auto markup = Make<GdtMarkup>();
    markup->set_name(values.Text());
    const std::string description = values.Text();
    auto row = Make<DrawingRow>();
    for (const CharacteristicType& known : kCharacteristicTypes)
      if (Entities().Is(tolerance, known.type)) row->characteristic = known.characteristic;
    row->value = Make<ToleranceValue>();
    if (const std::optional<double> magnitude = source_.measures.ValueOf(values.Reference()))
      row->value->value = *magnitude;
    ReadZoneOf(tolerance, *row->value);
    ReadModifiers(tolerance, *row->value, *markup);
    ReadLimits(tolerance, *row->value);
    ReadDatumsOf(tolerance, *row);
    if (Writes(description, *row)) row->text = description;
    auto frame = Make<FeatureControlFrame>();
    frame->rows.push_back(row);
    markup->tolerances.push_back(frame);
    for (MarkupLinkedItem* link : markup->DatumLinks()) markup->linked_items.emplace_back(link);

    const std::vector<int> about = AspectsOf(values.Reference());
    if (about.empty()) throw Unreadable{"a tolerance of nothing: " + markup->name()};
    if (Entities().Is(about[0], "ALL_AROUND_SHAPE_ASPECT")) AddText("ALL AROUND", *markup);
    places_[tolerance] = markups_.size();
    markups_.push_back({{tolerance}, markup, about, source_.aspects.SubjectOf(about[0])});
  }

  // A tolerance is about an aspect, the whole shape, or what a dimension is about.
  std::vector<int> AspectsOf(int target) const {
    if (source_.aspects.SubjectOf(target)) return {target};
    if (!target) return {};
    const bool is_size = Entities().Is(target, "DIMENSIONAL_SIZE") || Text().Type(target) == "ANGULAR_SIZE";
    StepValues values = Entities().Values(target, is_size ? "DIMENSIONAL_SIZE" : "SHAPE_ASPECT_RELATIONSHIP");
    if (!is_size) values.Pass(2);
    std::vector<int> aspects{values.Reference()};
    if (!is_size) aspects.push_back(values.Reference());
    std::erase_if(aspects, [&](int aspect) { return source_.aspects.SubjectOf(aspect) == 0; });
    return aspects;
  }

  void ReadZoneOf(int tolerance, ToleranceValue& value) const {
    const auto zone = zones_.find(tolerance);
    if (zone == zones_.end()) return;
    value.zone_shape = zone->second.shape;
    if (!zone->second.projection) return;
    value.modifier = ToleranceModifier::ProjectedZone;
    value.projected_zone = Make<ProjectedZone>();
    value.projected_zone->length = *zone->second.projection;
  }

  void ReadModifiers(int tolerance, ToleranceValue& value, GdtMarkup& markup) const {
    for (const std::string_view type : {"MODIFIED_GEOMETRIC_TOLERANCE", "GEOMETRIC_TOLERANCE_WITH_MODIFIERS"}) {
      std::optional<StepValues> values = Part(tolerance, type);
      if (!values) continue;
      for (const std::string_view name : EnumerationsIn(values->Value())) {
        const ToleranceModifier modifier = ModifierOf(name);
        if (modifier == ToleranceModifier::FreeState) value.is_free_state = true;
        else if (modifier == ToleranceModifier::Statistical) value.is_statistical = true;
        else if (modifier != ToleranceModifier::None) value.modifier = modifier;
        else AddText(name, markup);
      }
    }
  }

  // What has no code of its own stands beside the frame.
  static void AddText(std::string_view name, GdtMarkup& markup) {
    std::string& text = markup.texts[0];
    if (!text.empty()) text += ", ";
    text += name;
    std::ranges::replace(text, '_', ' ');
  }

  // Limits that a tolerance may have beside its value.
  void ReadLimits(int tolerance, ToleranceValue& value) const {
    const auto number = [&](StepValues& values) -> Ref<FrameValue> {
      const std::optional<double> found = source_.measures.ValueOf(values.Reference());
      if (!found) return nullptr;
      auto limit = Make<FrameValue>();
      limit->value = *found;
      return limit;
    };
    if (auto displacement = Part(tolerance, "UNEQUALLY_DISPOSED_GEOMETRIC_TOLERANCE"))
      value.profile_tolerance = number(*displacement);
    if (auto bonus = Part(tolerance, "GEOMETRIC_TOLERANCE_WITH_MAXIMUM_TOLERANCE", 5))
      value.maximum_bonus = number(*bonus);
    const auto length = [&](StepValues& values) { return source_.measures.ValueOf(values.Reference()); };
    constexpr std::string_view kArea = "GEOMETRIC_TOLERANCE_WITH_DEFINED_AREA_UNIT";
    std::optional<StepValues> unit = Part(tolerance, "GEOMETRIC_TOLERANCE_WITH_DEFINED_UNIT");
    std::optional<StepValues> area = Part(tolerance, kArea, 5);
    if (!unit && area) unit = Part(tolerance, kArea);
    if (!unit) return;
    value.per_unit = Make<TolerancePerUnit>();
    value.per_unit->first_length = length(*unit).value_or(-1);
    if (!area) return;
    area->Pass();  // the kind of area
    value.per_unit->second_length = length(*area);
  }

  // Several tolerances of one feature, drawn as rows of one frame.
  void Join(int relation) {
    StepValues values = Text().Values(relation);
    const std::string name = values.Text();
    values.Pass();
    const auto upper = places_.find(values.Reference()), lower = places_.find(values.Reference());
    if (name.find("composite") == name.npos || upper == places_.end() || lower == places_.end()) return;
    StatedMarkup &first = markups_[upper->second], &second = markups_[lower->second];
    if (upper->second == lower->second) return;
    auto& frame = static_cast<FeatureControlFrame&>(*static_cast<GdtMarkup&>(*first.markup).tolerances[0]);
    const auto& added = static_cast<FeatureControlFrame&>(*static_cast<GdtMarkup&>(*second.markup).tolerances[0]);
    frame.rows.insert(frame.rows.end(), added.rows.begin(), added.rows.end());
    Append(second.markup->linked_items, first.markup->linked_items);
    Append(second.records, first.records);
    Append(second.about, first.about);
    second.markup = nullptr;
    const size_t place = upper->second;
    for (const int tolerance : second.records) places_[tolerance] = place;
  }

  template <class T>
  static void Append(const std::vector<T>& from, std::vector<T>& to) {
    to.insert(to.end(), from.begin(), from.end());
  }

  // --- the datums that a tolerance refers to

  void ReadDatumsOf(int tolerance, DrawingRow& row) const {
    const bool is_simple = !Text().Type(tolerance).empty();
    if (!is_simple && !Text().Has(tolerance, "GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE")) return;
    Ref<RowDatum>* const places[] = {&row.primary, &row.secondary, &row.tertiary};
    const auto set = [&](int place, Ref<RowDatum> datum) {
      if (place >= 1 && place <= 3) *places[place - 1] = std::move(datum);
    };
    StepValues values = Entities().Values(tolerance, "GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE", 4);
    if (values.Next() != '(') return;
    for (const int reference : Entities().ReferencesIn(values.Value())) {
      if (Entities().Is(reference, "DATUM_SYSTEM")) {
        int place = 0;
        StepValues system = Entities().Values(reference, "DATUM_SYSTEM", 4);
        for (const int compartment : Entities().ReferencesIn(system.Value())) set(++place, RowDatumOf(compartment));
      } else if (Text().Type(reference) == "DATUM_REFERENCE" || Text().Type(reference) == "REFERENCED_MODIFIED_DATUM") {
        StepValues old = Text().Values(reference);
        const int place = old.Whole(), datum = old.Reference();
        set(place, NewRowDatum(datum, old.Value()));
      }
    }
  }

  Ref<RowDatum> NewRowDatum(int datum, std::string_view modifiers) const {
    const auto known = datums_.find(datum);
    if (known == datums_.end()) return nullptr;
    auto row_datum = Make<RowDatum>();
    row_datum->label = known->second->upper_text;
    row_datum->linked_item = LinkTo(*known->second, LinkDatumReference);
    for (const std::string_view name : EnumerationsIn(modifiers))
      if (const ToleranceModifier modifier = ModifierOf(name); modifier != ToleranceModifier::None)
        row_datum->modifier = modifier;
    return row_datum;
  }

  // One datum, or the chain of a common one.
  Ref<RowDatum> RowDatumOf(int compartment) const {
    StepValues values = Entities().Values(compartment, "GENERAL_DATUM_REFERENCE", 4);
    const std::vector<int> bases = Entities().ReferencesIn(values.Value());
    const std::string_view modifiers = values.Value();
    if (bases.size() == 1 && datums_.contains(bases[0])) return NewRowDatum(bases[0], modifiers);
    Ref<RowDatum> first;
    for (auto element = bases.rbegin(); element != bases.rend(); ++element) {
      StepValues part = Entities().Values(*element, "GENERAL_DATUM_REFERENCE", 4);  // a common datum holds no others
      const int base = part.Reference();
      Ref<RowDatum> datum = NewRowDatum(base, part.Value());
      if (!datum) continue;
      datum->next = first;
      first = datum;
    }
    for (const std::string_view name : EnumerationsIn(modifiers))
      if (const ToleranceModifier modifier = ModifierOf(name); first && modifier != ToleranceModifier::None)
        first->modifier = modifier;
    return first;
  }

  struct Zone {
    ZoneShape shape = ZoneShape::None;
    std::optional<double> projection;
  };

  const StepPmiSource& source_;
  std::unordered_map<int, Ref<DatumMarkup>> datums_;
  std::unordered_map<int, Zone> zones_;  // by tolerance
  std::unordered_map<int, std::vector<int>> zone_tolerances_;
  std::unordered_map<int, size_t> places_;  // of tolerances among the markups
  std::vector<StatedMarkup> markups_;
};

}  // namespace

std::vector<StatedMarkup> ReadTolerances(const StepPmiSource& source) { return ToleranceReader(source).Read(); }

}  // namespace kvn::kernel
