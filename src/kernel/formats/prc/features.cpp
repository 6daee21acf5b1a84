// Animations, feature trees, constraints and publications. The format has no entities for them: they travel in the user
// data of the part or occurrence that holds them.
#include "kernel/features/feature.h"

#include "kernel/animation/animation.h"
#include "kernel/formats/prc/entities.h"
#include "kernel/model/constraint.h"
#include "kernel/model/publication.h"

namespace kvn::kernel::prc {

namespace {

// An entity that belongs to its holder, or null; fields(entity) says what its kind adds.
template <class S, class T, class F>
void Whole(S& s, Ref<T>& entity, F&& fields) {
  bool exists = bool(entity);
  s.Bit(exists);
  if (!exists) return;
  const auto fill = [&] {
    if constexpr (std::is_base_of_v<GraphicEntity, T>) GraphicBase(s, *entity);
    else RefBase(s, *entity);
    More(s, *entity);
    fields(*entity);
  };
  if constexpr (S::kReads) {
    const In::Level level(s);
    entity = Make<T>();
    fill();
  } else {
    fill();
  }
}

template <class S, class T, class F>
void WholeList(S& s, std::vector<Ref<T>>& entities, F&& fields) {
  s.List(entities, 1, [&](Ref<T>& entity) { Whole(s, entity, fields); });
}

template <class S, class T>
void Links(S& s, std::vector<Ref<T>>& links) {
  s.List(links, 1, [&](Ref<T>& link) {
    if constexpr (S::kReads) link = Make<T>();
    LinkFields(s, *link);
  });
}

// Entities of the model, which the holder only points at.
template <class H>
void Targets(Out& s, H& holder, std::vector<Target> H::*targets) {
  s.List(holder.*targets, 1, [&](const Target& target) { TargetFields(s, target.get()); });
}
template <class H>
void Targets(In& s, H& holder, std::vector<Target> H::*targets) {
  s.List(holder.*targets, 1, [&](const Target&) {
    const size_t place = (holder.*targets).size() - 1;
    TargetFields(s, [=, keep = Ref<H>(&holder)](Object* target) { ((*keep).*targets)[place] = target; });
  });
}

// --- animations

template <class S>
void TrackFields(S& s, MotionTrack& track) {
  s.Text(track.name);
  s.List(track.keys, 22, [&](MotionKey& key) {
    s.Double(key.time);
    s.Vector(key.position);
    s.Double(key.rotation.w), s.Double(key.rotation.x), s.Double(key.rotation.y), s.Double(key.rotation.z);
    s.Vector(key.scale);
  });
}

// Motions are listed first, those of the library and others: channels share them.
class MotionPlaces {
 public:
  explicit MotionPlaces(const AnimationLibrary& library) {
    for (const auto& motion : library.motions) Add(motion);
    for (const auto& animation : library.animations)
      if (animation)
        for (const auto& channel : animation->channels)
          if (channel) Add(channel->motion);
  }

  template <class S>
  void ListFields(S& s) {
    WholeList(s, motions_,
              [&](Motion& motion) { s.List(motion.tracks, 4, [&](MotionTrack& track) { TrackFields(s, track); }); });
  }
  void Field(Out& s, const Ref<Motion>& motion) const { s.Uint(motion ? places_.at(motion.get()) : 0); }
  void Field(In& s, Ref<Motion>& motion) const { motion = Loader::At(motions_, s.bits.Uint()); }

 private:
  void Add(const Ref<Motion>& motion) {
    if (motion && places_.try_emplace(motion.get(), static_cast<uint32_t>(motions_.size()) + 1).second)
      motions_.push_back(motion);
  }

  std::vector<Ref<Motion>> motions_;
  std::unordered_map<const Motion*, uint32_t> places_;  // from 1
};

template <class S>
void ChannelFields(S& s, AnimationChannel& channel, const MotionPlaces& motions) {
  motions.Field(s, channel.motion);
  bool has_target = bool(channel.target);
  s.Bit(has_target);
  if (has_target) {
    if constexpr (S::kReads) channel.target = Make<MarkupLinkedItem>();
    LinkedItemFields(s, *channel.target);
  }
  s.Uint(channel.attributes), s.Double(channel.time_offset), s.Double(channel.time_scale);
}

template <class S>
void LibraryFields(S& s, AnimationLibrary& library) {
  MotionPlaces motions(library);
  motions.ListFields(s);
  s.List(library.motions, 1, [&](Ref<Motion>& motion) { motions.Field(s, motion); });
  WholeList(s, library.animations, [&](Animation& animation) {
    s.Uint(animation.attributes), s.Double(animation.time_scale), s.Double(animation.blend_time);
    WholeList(s, animation.channels, [&](AnimationChannel& channel) { ChannelFields(s, channel, motions); });
  });
}

// --- feature trees

template <class S>
void ValueFields(S& s, Feature& feature) {
  auto& values = feature.values;
  uint32_t kind = static_cast<uint32_t>(values.index());
  s.Uint(kind);
  const auto list = [&]<size_t I>(std::integral_constant<size_t, I>, auto&& f) {
    if (kind != I) return;
    if constexpr (S::kReads) values.template emplace<I>();
    f(std::get<I>(values));
  };
  list(std::integral_constant<size_t, 1>(), [&](auto& v) { s.List(v, 1, [&](int32_t& value) { s.Int(value); }); });
  list(std::integral_constant<size_t, 2>(), [&](auto& v) { s.Doubles(v); });
  list(std::integral_constant<size_t, 3>(), [&](auto& v) { s.List(v, 1, [&](std::string& text) { s.Text(text); }); });
  list(std::integral_constant<size_t, 4>(), [&](int32_t& value) { s.Int(value); });
  if (kind >= std::variant_size_v<std::decay_t<decltype(values)>>) throw Unreadable{"an unknown kind of value"};
}

template <class S>
void ParameterFields(S& s, FeatureParameter& parameter) {
  s.Uint(parameter.type);
  WholeList(s, parameter.features, [&](Feature& feature) {
    s.Uint(feature.type.family), s.Uint(feature.type.type), s.Uint(feature.type.sub_kind);
    s.Text(feature.type_text);
    WholeList(s, feature.parameters, [&](FeatureParameter& p) { ParameterFields(s, p); });
    Links(s, feature.linked_items);
    ValueFields(s, feature);
    Targets(s, feature, &Feature::geometry);
    s.Bit(feature.geometry_status);
  });
}

template <class S>
void TreeFields(S& s, std::vector<Ref<FeatureTree>>& trees) {
  WholeList(s, trees, [&](FeatureTree& tree) {
    WholeList(s, tree.parameters, [&](FeatureParameter& parameter) { ParameterFields(s, parameter); });
    s.List(tree.internal_geometry, 1, [&](Ref<RepresentationItem>& item) { Item(s, item); });
    Targets(s, tree, &FeatureTree::others);
  });
}

// --- constraints and publications

template <class S>
void GroupFields(S& s, std::vector<Ref<ConstraintGroup>>& groups) {
  WholeList(s, groups, [&](ConstraintGroup& group) {
    WholeList(s, group.constraints, [&](Constraint& constraint) {
      s.Uint(constraint.code), s.Uint(constraint.state);
      uint32_t form = constraint.form;
      s.Uint(form);
      if (form >= Constraint::kFormCount) throw Unreadable{"an unknown constraint"};
      constraint.form = static_cast<Constraint::Form>(form);
      Links(s, constraint.linked_items);
      for (int32_t& integer : constraint.integers) s.Int(integer);
      for (double& number : constraint.numbers) s.Double(number);
    });
    GroupFields(s, group.groups);
  });
}

template <class S>
void PublicationFields(S& s, PublicationSet& set) {
  WholeList(s, set.publications, [&](Publication& publication) { Links(s, publication.linked_items); });
}

}  // namespace

bool HasDesign(const PartDefinition& part) { return !part.feature_trees.empty(); }
bool HasDesign(const ProductOccurrence& o) {
  return o.animations || !o.feature_trees.empty() || !o.constraints.empty() || !o.flexible_components.empty() ||
         o.publications;
}

template <class S>
void DesignFields(S& s, PartDefinition& part) {
  TreeFields(s, part.feature_trees);
}
template void DesignFields(Out&, PartDefinition&);
template void DesignFields(In&, PartDefinition&);

template <class S>
void DesignFields(S& s, ProductOccurrence& o) {
  Whole(s, o.animations, [&](AnimationLibrary& library) { LibraryFields(s, library); });
  TreeFields(s, o.feature_trees);
  GroupFields(s, o.constraints);
  Links(s, o.flexible_components);
  Whole(s, o.publications, [&](PublicationSet& set) { PublicationFields(s, set); });
}
template void DesignFields(Out&, ProductOccurrence&);
template void DesignFields(In&, ProductOccurrence&);

}  // namespace kvn::kernel::prc
