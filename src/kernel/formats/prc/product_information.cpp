#include "kernel/formats/prc/product_information.h"

#include "kernel/formats/prc/members.h"

namespace kvn::kernel::prc {

template <class M>
void MembersOf(M& m, SolidWorksInformation::Attachment& a) {
  m(a.configuration, a.item, a.replaced_file, a.path);
}
template <class M>
void MembersOf(M& m, UnigraphicsInformation::PromotedBody& b) {
  m(b.base_tag, b.body);
}
template <class M>
void MembersOf(M& m, MaterialValues& v) {
  for (uint32_t* color : {&v.ambient, &v.diffuse, &v.emissive, &v.specular}) ColorIndex(m.s, *color);
  for (float* f : {&v.ambient_alpha, &v.diffuse_alpha, &v.emissive_alpha, &v.specular_alpha, &v.shininess})
    m.s.Double(*f);
}
template <class M>
void MembersOf(M& m, ProductRecord& r) {
  m(r.names, r.material, r.transformation, r.flag, r.value_a, r.value_b, r.value_c);
}

namespace {

template <class S, class I>
void Specific(S& s, I& i) {
  Members members(s);
  if constexpr (std::is_same_v<I, SolidWorksInformation>)
    members(i.node, i.configuration, i.configuration_name, i.value, i.attachments);
  else if constexpr (std::is_same_v<I, Catia4Information>)
    members(i.file_type, i.model_number, i.workspace, i.workspace_type, i.model, i.user, i.date, i.time, i.version,
            i.release);
  else if constexpr (std::is_same_v<I, Catia5Information>)
    members(i.root_file, i.root_modification_time, i.root_update_index, i.product_identifier,
            i.outdated_product_identifier, i.class_id, i.in_error, i.has_cgm, i.from_part, i.version, i.part_number);
  else if constexpr (std::is_same_v<I, UnigraphicsInformation>)
    members(i.name, i.file, i.instance_file, i.reference_set, i.part_uid, i.instance_tag, i.promoted_bodies, i.children,
            i.solids);
  else if constexpr (std::is_same_v<I, ProEInformation>)
    members(i.accuracy, i.part, i.member_type, i.member, i.is_external, i.has_family_table, i.has_boolean_operation,
            i.has_flexible_component, i.transformation);
  else if constexpr (std::is_same_v<I, InventorInformation>)
    members(i.file_type, i.class_id, i.node, i.occurrences, i.flexible_occurrences, i.is_substituted);
  else members(i.valid_display_fields);
}

template <class F, size_t... I>
void WithAlternative(ModellerInformation& information, size_t index, F&& f, std::index_sequence<I...>) {
  ((index == I ? f(information.emplace<I>()) : void()), ...);
}

}  // namespace

template <class S>
void InformationFields(S& s, ProductInformation& i) {
  Members members(s);
  members(i.modeller, i.unit, i.unit_from_cad, i.density_volume_unit, i.density_mass_unit, i.file, i.original_file,
          i.records);
  uint32_t kind = i.specific ? static_cast<uint32_t>(i.specific->index()) + 1 : 0;
  s.Uint(kind);
  if (!kind) return;
  if constexpr (S::kReads) {
    if (kind > std::variant_size_v<ModellerInformation>) throw Unreadable{"an unknown modeller"};
    auto specific = std::make_shared<ModellerInformation>();
    WithAlternative(
        *specific, kind - 1, [&](auto& alternative) { Specific(s, alternative); },
        std::make_index_sequence<std::variant_size_v<ModellerInformation>>());
    if (auto* pro_e = std::get_if<ProEInformation>(specific.get()))
      for (uint32_t count = s.bits.Count(10); count > 0; --count)
        Refer(s, [specific, pro_e](Object* product) {
          if (auto* occurrence = As<ProductOccurrence>(product)) pro_e->exploded_products.emplace_back(occurrence);
        });
    i.specific = specific;
  } else {
    ModellerInformation specific = *i.specific;
    std::visit([&](auto& alternative) { Specific(s, alternative); }, specific);
    if (auto* pro_e = std::get_if<ProEInformation>(&specific)) {
      s.Uint(static_cast<uint32_t>(pro_e->exploded_products.size()));
      for (const auto& product : pro_e->exploded_products) Refer(s, product.get());
    }
  }
}
template void InformationFields(Out&, ProductInformation&);
template void InformationFields(In&, ProductInformation&);

}  // namespace kvn::kernel::prc
