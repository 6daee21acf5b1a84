#include "kernel/formats/parasolid/layouts.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace kvn::kernel {
namespace {

struct Definition {
  uint16_t type;
  // Fields as name:type, with the number of their values, * for any, and the versions that have them: "range:f2@14000",
  // "owner:p@0-19999". What curves and surfaces have in common is a $.
  std::string_view fields;
};

constexpr std::string_view kCommon =
    "node_id:d attributes_features:p owner:p next:p previous:p geometric_owner:p sense:c ";

constexpr Definition kDefinitions[] = {
    {10,
     "highest_node_id:d attributes_features:p attribute_chains:p list:p lattice:p@33000 surface:p curve:p point:p "
     "mesh:p@28100 polyline:p@28100 key:p res_size:f res_linear:f ref_instance:p next:p previous:p state:u owner:p "
     "type:u sub_instance:p mesh_offset_data:p@31000"},
    {11,
     "node_id:d attributes_features:p type:u part:p transform:p assembly:p next_in_part:p prev_in_part:p "
     "next_of_part:p prev_of_part:p"},
    {12,
     "highest_node_id:d attributes_features:p attribute_chains:p lattice:p@33000 surface:p curve:p point:p "
     "mesh:p@28100 polyline:p@28100 key:p res_size:f res_linear:f ref_instance:p next:p previous:p state:u owner:p "
     "body_type:u nom_geom_state:u@10000 shell:p boundary_surface:p boundary_curve:p boundary_point:p "
     "boundary_lattice:p@34100 boundary_mesh:p@28100 boundary_polyline:p@28100 region:p edge:p vertex:p "
     "boundary_mesh:p@28000-28099 index_map_offset:d@20000 index_map:p@20000 node_id_index_map:p@20000 "
     "schema_embedding_map:p@20000 child:p@25000 lowest_node_id:d@25000 mesh_offset_data:p@31000"},
    {13, "node_id:d attributes_features:p body:p next:p face:p edge:p vertex:p region:p front_face:p"},
    {14,
     "node_id:d attributes_features:p tolerance:f next:p previous:p loop:p shell:p surface:p sense:c next_on_surface:p "
     "previous_on_surface:p next_front:p previous_front:p front_shell:p"},
    {15, "node_id:d attributes_features:p halfedge:p face:p next:p"},
    {16,
     "node_id:d attributes_features:p tolerance:f halfedge:p previous:p next:p curve:p next_on_curve:p "
     "previous_on_curve:p owner:p"},
    {17,
     "attributes_features:p@11000 loop:p forward:p backward:p vertex:p other:p edge:p curve:p next_at_vx:p sense:c"},
    {18, "node_id:d attributes_features:p halfedge:p previous:p next:p point:p tolerance:f owner:p"},
    {19, "node_id:d attributes_features:p body:p next:p previous:p shell:p frame:p@34100 type:c owner:p@25000"},
    {29, "node_id:d attributes_features:p owner:p next:p previous:p pvec:v"},
    {30, "$pvec:v direction:v"},
    {31, "$centre:v normal:v x_axis:v radius:f"},
    {32, "$centre:v normal:v x_axis:v major_radius:f minor_radius:f"},
    {38, "$surface:p2 chart:p start:p end:p intersection_data:p@30000"},
    {40, "base_parameter:f base_scale:f chart_count:d chordal_error:f angular_error:f parameter_error:f2 hvec:h*"},
    {41, "type:c term_use:c@28100 hvec:h*"},
    {45, "vertices:f*"},
    {50, "$pvec:v normal:v x_axis:v"},
    {51, "$pvec:v axis:v radius:f x_axis:v"},
    {52, "$pvec:v axis:v radius:f sin_half_angle:f cos_half_angle:f x_axis:v"},
    {53, "$centre:v radius:f axis:v x_axis:v"},
    {54, "$centre:v axis:v major_radius:f minor_radius:f x_axis:v"},
    {56, "$blend_type:c surface:p2 spine:p range:f2 thumb_weight:f2 boundary:p2 start:p end:p"},
    {59, "$boundary:n blend:p"},
    {60, "$check:c true_offset:l surface:p offset:f scale:f"},
    {67, "$section:p sweep:v scale:f"},
    {68, "$profile:p base:v axis:v start:v end:v start_param:f end_param:f x_axis:v scale:f"},
    {70,
     "node_id:d list_type:u@14000 notransmit:l@14000 owner:p next:p previous:p list_type:d@0-13999 list_length:d "
     "block_length:d size_of_entry:d@0-13999 finger_index:d@14000 finger_block:p list_block:p finger_index:d@0-13999 "
     "notransmit:l@9008-13999"},
    {74, "n_entries:d index_map_offset:d@20000 next_block:p entries:p*"},
    {79, "string:c*"},
    {80,
     "next:p identifier:p type_id:d actions:u8 field_names:p@12100 legal_owners:l13@0-11999 "
     "legal_owners:l14@12000-36999 legal_owners:l17@37000 fields:u*"},
    {81, "node_id:d definition:p owner:p next:p previous:p next_of_type:p previous_of_type:p fields:p*"},
    {82, "values:d*"},
    {83, "values:f*"},
    {84, "values:c*"},
    {85, "values:v*"},
    {86, "values:v*"},
    {87, "values:v*"},
    {88, "values:t*"},
    {89, "values:v*"},
    {90, "node_id:d attributes_features:p owner:p next:p previous:p type:u first_member:p"},
    {91, "dummy_node_id:d owning_feature:p owner:p next:p previous:p next_member:p previous_member:p"},
    {98, "values:w*"},
    {99, "names:p*"},
    {100,
     "node_id:d owner:p next:p previous:p rotation_matrix:f9 translation_vector:v scale:f flag:d "
     "perspective_vector:v precision:p@34000"},
    {101,
     "assembly:p attribute:p body:p transform:p lattice:p@33000 surface:p curve:p point:p mesh:p@28100 "
     "polyline:p@28100 alive:l attrib_def:p attdef_list:p@18000 highest_id:d current_id:d index_map_offset:d@20000 "
     "index_map:p@20000 schema_embedding_map:p@20000 mesh_offset_data:p@31000"},
    {102, "string:c*"},
    {120, "$type:c data:p tf:p internal_geom:p*"},
    {121, "geom_type:d real_array:p int_array:p"},
    {122, "key:p real_array:p int_array:p"},
    {124, "$nurbs:p data:p"},
    {125,
     "original_uint:i original_vint:i extended_uint:i extended_vint:i self_int:u original_u_start:c original_u_end:c "
     "original_v_start:c original_v_end:c extended_u_start:c extended_u_end:c extended_v_start:c extended_v_end:c "
     "analytic_form_type:c swept_form_type:c spun_form_type:c blend_form_type:c analytic_form:p swept_form:p "
     "spun_form:p blend_form:p"},
    {126,
     "u_periodic:l v_periodic:l u_degree:n v_degree:n n_u_vertices:d n_v_vertices:d u_knot_type:u v_knot_type:u "
     "n_u_knots:d n_v_knots:d rational:l u_closed:l v_closed:l surface_form:u vertex_dim:n bspline_vertices:p "
     "u_knot_mult:p v_knot_mult:p u_knots:p v_knots:p"},
    {127, "mult:n*"},
    {128, "knots:f*"},
    {130, "$type:c data:p tf:p internal_geom:p*"},
    {133, "$basis_curve:p point_1:v point_2:v parm_1:f parm_2:f"},
    {134, "$nurbs:p data:p"},
    {135, "self_int:u analytic_form:p@12000"},
    {136,
     "degree:n n_vertices:d vertex_dim:n n_knots:d knot_type:u periodic:l closed:l rational:l curve_form:u "
     "bspline_vertices:p knot_mult:p knots:p"},
    {137, "$surface:p b_curve:p original:p tolerance_to_original:f"},
    {141, "owner:p next:p previous:p shared_geometry:p"},
    {163, "axis_pt:v axis_dir:v hand:c turns:i pitch:f gap:f tol:f"},
    {176, "n_entries:d index_map_offset:d index_map:p schema_embedding_map:p mesh_offset_data:p@31000 entries:p*"},
    {184, "axis_pt:v axis_dir:v point:v hand:c turns:i pitch:f tol:f"},
    {185, "n_pvecs:d closed:l base_parm:f pvec:p"},
    {189, "precision:u owner:p position_pool:p normal_pool:p position_indices:p normal_type:u normal_indices:p"},
    {190, "values:d*"},
    {191, "encoding:u n_integers:d n_max_integers:d n_bits_per_integer:d shift:d teeth:p*"},
    {192, "values:f*"},
    {193, "encoding:u n_vectors:d n_max_vectors:d shift:d teeth:p*"},
    {200, "$data:p"},
    {201, "$mesh_box:b transform:p rcv_key:p rcv_index:d psm_imesh:p pff_imesh:p"},
    {204, "uv_type:u values:f*"},
    {205, "values:d*"},
    {206, "mesh_index_map:p schema_data:p schema_data_offset_high:d schema_data_offset_low:d"},
    {207, "values:c*"},
    {208,
     "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n vla_field_xmt_code:l name:p description:p "
     "field_maps:p*"},
    {209, "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n vla_field_xmt_code:l field_maps:p*"},
    {210, "name:p ptr_class:n n_elts:d type:p"},
    {211, "node_map:p"},
    {212, "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n"},
    {213, "base_index:u"},
    {220, "values:f*"},
    {221, "encoding:u length:d max_length:d shift:d teeth:p*"},
    {222, "$data:p"},
    {223,
     "connectivity:p positions:p ball_type:u ball_radius:f ball_radii:p ball_rod_radii:p ball_blend_type:u "
     "ball_blend_size:f ball_blend_sizes:p rod_term_type:u rod_term_radius:f rod_start_radii:p rod_end_radii:p "
     "rod_mid_type:u rod_mid_radius:f rod_mid_radii:p"},
    {224, "adjacency_indices:p adjacencies:p"},
    {229, "rotation_matrix:f9 translation_vector:v"},
};

std::string_view Next(std::string_view& rest, char end) {
  const std::string_view part = rest.substr(0, rest.find(end));
  rest.remove_prefix(std::min(part.size() + 1, rest.size()));
  return part;
}

int NumberIn(std::string_view text, int otherwise) {
  std::from_chars(text.data(), text.data() + text.size(), otherwise);
  return otherwise;
}

void AddFields(std::string_view fields, int version, NodeLayout& layout) {
  while (!fields.empty()) {
    if (fields.front() == '$') {
      AddFields(kCommon, version, layout);
      fields.remove_prefix(1);
      continue;
    }
    std::string_view versions = Next(fields, ' ');
    std::string_view kind = Next(versions, '@');
    if (const int first = NumberIn(Next(versions, '-'), 0); version < first) continue;
    if (version > NumberIn(versions, std::numeric_limits<int>::max())) continue;
    const FieldName name = FieldName::Of(Next(kind, ':'));
    const uint32_t count = kind.ends_with('*') ? 0 : NumberIn(kind.substr(1), 1);
    layout.Add({name, kind.front(), count});
  }
}

}  // namespace

uint32_t NodeField::Size() const {
  switch (type) {
    case 'u':
    case 'c':
    case 'l':
    case 'n':
    case 'w':
    case 'd':
    case 't':
    case 'p':
    case 'f':
      return 1;
    case 'i':
      return 2;
    case 'v':
    case 'h':
      return 3;
    case 'b':
      return 6;
    default:
      return 0;
  }
}

void NodeLayout::Add(NodeField field) {
  field.at = fields.empty() ? 0 : fields.back().at + fields.back().count * fields.back().Size();
  fields.push_back(field);
}

const NodeField* NodeLayout::Find(FieldName name) const {
  const auto found = std::ranges::find(fields, name, &NodeField::name);
  return found == fields.end() ? nullptr : &*found;
}

std::span<const int> LayoutChanges() {
  static constexpr int kChanges[] = {9000,  9008,  10000, 11000, 12000, 12100, 14000, 18000, 20000,
                                     25000, 28000, 28100, 30000, 31000, 33000, 34000, 34100, 37000};
  return kChanges;
}

std::optional<NodeLayout> LayoutOf(uint16_t type, int version) {
  const auto definition = std::ranges::find(kDefinitions, type, &Definition::type);
  if (definition == std::end(kDefinitions)) return {};
  NodeLayout layout{type, {}};
  AddFields(definition->fields, version, layout);
  return layout;
}

bool IsVisible(uint16_t type) {
  constexpr uint16_t kVisible[] = {10, 11, 12,  13,  14,  15,  16,  17,  18,  19,  29,  30, 31,
                                   32, 38, 50,  51,  52,  53,  54,  56,  60,  67,  68,  70, 80,
                                   81, 90, 100, 120, 124, 130, 133, 134, 137, 200, 201, 222};
  return std::ranges::binary_search(kVisible, type);
}

}  // namespace kvn::kernel
