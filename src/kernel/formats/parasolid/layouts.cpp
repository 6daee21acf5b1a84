/*
 * Tells which fields a node of a given type has in a given version, and where the values of each
 * begin. The layouts are written as short texts in one table; LayoutOf finds the text for a type,
 * AddFields takes it apart field by field and leaves out those of other versions, and
 * NodeLayout::Add places each behind the one before. Field order in the text is therefore the
 * order of the values. Readers then look up a field by name with Find.
 */
#include "kernel/formats/parasolid/layouts.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace kvn::kernel::parasolid {
namespace {

// One row for a node type. The text is parsed anew at each call of LayoutOf, and nothing checks it
// beforehand, so a slip in it shows up as a wrong layout and not as an error.
struct Definition {
  NodeType type;
  // Fields as name:type, with the number of their values, * for any, and the versions that have them: "range:f2@14000",
  // "owner:p@0-19999". What curves and surfaces have in common is a $.
  std::string_view fields;
};

// Seven fields of one value each, so what a curve or surface adds after the $ begins at value 7.
constexpr std::string_view kCommon =
    "node_id:d attributes_features:p owner:p next:p previous:p geometric_owner:p sense:c ";

// A field that moved or changed its size stands in the row more than once, with ranges that don't
// overlap: a face has its tolerance before next from 6000 on, and after sense up to 5999. A field
// with * has to be the last of its row, since nothing can be placed behind an unknown number of
// values. Where a text goes on in another literal, the space at the end of the line is needed, or
// two fields would run together.
constexpr Definition kDefinitions[] = {
    {NodeType::Assembly,
     "highest_node_id:d attributes_features:p attribute_chains:p list:p lattice:p@33000 surface:p curve:p point:p "
     "mesh:p@28100 polyline:p@28100 key:p res_size:f res_linear:f ref_instance:p next:p previous:p state:u owner:p "
     "type:u sub_instance:p mesh_offset_data:p@31000"},
    {NodeType::Instance,
     "node_id:d attributes_features:p type:u part:p transform:p assembly:p next_in_part:p prev_in_part:p "
     "next_of_part:p prev_of_part:p"},
    {NodeType::Body,
     "highest_node_id:d attributes_features:p attribute_chains:p lattice:p@33000 surface:p curve:p point:p "
     "mesh:p@28100 polyline:p@28100 key:p@6000 res_size:f res_linear:f key:p@0-5999 state:u@0-5999 ref_instance:p "
     "next:p previous:p state:u@6000 owner:p@6000 body_type:u nom_geom_state:u@10000 shell:p boundary_surface:p "
     "boundary_curve:p boundary_point:p boundary_lattice:p@34100 boundary_mesh:p@28100 boundary_polyline:p@28100 "
     "region:p@6000 edge:p@6000 vertex:p@6000 "
     "boundary_mesh:p@28000-28099 index_map_offset:d@20000 index_map:p@20000 node_id_index_map:p@20000 "
     "schema_embedding_map:p@20000 child:p@25000 lowest_node_id:d@25000 mesh_offset_data:p@31000"},
    {NodeType::Shell,
     "node_id:d attributes_features:p body:p next:p face:p edge:p vertex:p region:p@6000 front_face:p@6000"},
    {NodeType::Face,
     "node_id:d attributes_features:p tolerance:f@6000 next:p previous:p loop:p shell:p surface:p sense:c "
     "tolerance:f@0-5999 next_on_surface:p previous_on_surface:p next_front:p@6000 previous_front:p@6000 "
     "front_shell:p@6000"},
    {NodeType::Loop, "node_id:d attributes_features:p halfedge:p face:p next:p"},
    {NodeType::Edge,
     "node_id:d attributes_features:p tolerance:f@6000 halfedge:p previous:p next:p curve:p tolerance:f@0-5999 "
     "next_on_curve:p previous_on_curve:p owner:p@6000"},
    {NodeType::Fin,
     "attributes_features:p@11000 loop:p forward:p backward:p vertex:p other:p edge:p curve:p next_at_vx:p@6000 "
     "sense:c@6000"},
    {NodeType::Vertex, "node_id:d attributes_features:p halfedge:p previous:p next:p point:p tolerance:f owner:p@6000"},
    {NodeType::Region,
     "node_id:d attributes_features:p body:p next:p previous:p shell:p frame:p@34100 type:c owner:p@25000"},
    {NodeType::Point, "node_id:d attributes_features:p owner:p next:p previous:p pvec:v"},
    {NodeType::Line, "$pvec:v direction:v"},
    {NodeType::Circle, "$centre:v normal:v x_axis:v radius:f"},
    {NodeType::Ellipse, "$centre:v normal:v x_axis:v major_radius:f minor_radius:f"},
    {NodeType::Intersection, "$surface:p2 chart:p start:p end:p intersection_data:p@30000"},
    {NodeType::Chart,
     "base_parameter:f base_scale:f@6000 chart_count:d chordal_error:f angular_error:f parameter_error:f2 hvec:h*"},
    {NodeType::Limit, "type:c term_use:c@28100 hvec:h*"},
    {NodeType::SplineVertices, "vertices:f*"},
    {NodeType::Plane, "$pvec:v normal:v x_axis:v"},
    {NodeType::Cylinder, "$pvec:v axis:v radius:f x_axis:v"},
    {NodeType::Cone, "$pvec:v axis:v radius:f sin_half_angle:f cos_half_angle:f x_axis:v"},
    {NodeType::Sphere, "$centre:v radius:f axis:v x_axis:v"},
    {NodeType::Torus, "$centre:v axis:v major_radius:f minor_radius:f x_axis:v"},
    {NodeType::BlendedEdge, "$blend_type:c surface:p2 spine:p range:f2 thumb_weight:f2 boundary:p2 start:p end:p"},
    {NodeType::BlendBound, "$boundary:n blend:p"},
    {NodeType::OffsetSurface, "$check:c true_offset:l surface:p offset:f scale:f"},
    {NodeType::SweptSurface, "$section:p sweep:v scale:f"},
    {NodeType::SpunSurface, "$profile:p base:v axis:v start:v end:v start_param:f end_param:f x_axis:v scale:f"},
    {NodeType::List,
     "node_id:d list_type:u@14000 notransmit:l@14000 owner:p next:p previous:p list_type:d@0-13999 list_length:d "
     "block_length:d size_of_entry:d@0-13999 finger_index:d@14000 finger_block:p list_block:p finger_index:d@0-13999 "
     "notransmit:l@9008-13999"},
    {NodeType::PointerBlock, "n_entries:d index_map_offset:d@20000 next_block:p entries:p*"},
    {NodeType::AttributeName, "string:c*"},
    {NodeType::AttributeDefinition,
     "next:p identifier:p type_id:d actions:u8 field_names:p@12100 legal_owners:l13@0-11999 "
     "legal_owners:l14@12000-36999 legal_owners:l17@37000 fields:u*"},
    {NodeType::Attribute,
     "node_id:d definition:p owner:p next:p previous:p next_of_type:p previous_of_type:p fields:p*"},
    {NodeType::Integers, "values:d*"},
    {NodeType::Reals, "values:f*"},
    {NodeType::Characters, "values:c*"},
    {NodeType::Points, "values:v*"},
    {NodeType::Vectors, "values:v*"},
    {NodeType::Axes, "values:v*"},
    {NodeType::Tags, "values:t*"},
    {NodeType::Directions, "values:v*"},
    {NodeType::Group, "node_id:d attributes_features:p owner:p next:p previous:p type:u first_member:p"},
    {NodeType::GroupMember,
     "dummy_node_id:d owning_feature:p owner:p next:p previous:p next_member:p previous_member:p"},
    {NodeType::UnicodeCharacters, "values:w*"},
    {NodeType::FieldNames, "names:p*"},
    {NodeType::Transform,
     "node_id:d owner:p next:p previous:p rotation_matrix:f9 translation_vector:v scale:f flag:d "
     "perspective_vector:v precision:p@34000"},
    {NodeType::World,
     "assembly:p attribute:p body:p transform:p lattice:p@33000 surface:p curve:p point:p mesh:p@28100 "
     "polyline:p@28100 alive:l attrib_def:p attdef_list:p@18000 highest_id:d current_id:d index_map_offset:d@20000 "
     "index_map:p@20000 schema_embedding_map:p@20000 mesh_offset_data:p@31000"},
    {NodeType::Key, "string:c*"},
    {NodeType::ForeignSurface, "$type:c data:p tf:p internal_geom:p*"},
    {NodeType::InternalData, "geom_type:d real_array:p int_array:p"},
    {NodeType::ExternalData, "key:p real_array:p int_array:p"},
    {NodeType::SplineSurface, "$nurbs:p data:p"},
    {NodeType::SurfaceData,
     "original_uint:i original_vint:i extended_uint:i extended_vint:i self_int:u original_u_start:c original_u_end:c "
     "original_v_start:c original_v_end:c extended_u_start:c extended_u_end:c extended_v_start:c extended_v_end:c "
     "analytic_form_type:c swept_form_type:c spun_form_type:c blend_form_type:c analytic_form:p swept_form:p "
     "spun_form:p blend_form:p"},
    {NodeType::NurbsSurface,
     "u_periodic:l v_periodic:l u_degree:n v_degree:n n_u_vertices:d n_v_vertices:d u_knot_type:u v_knot_type:u "
     "n_u_knots:d n_v_knots:d rational:l u_closed:l v_closed:l surface_form:u vertex_dim:n bspline_vertices:p "
     "u_knot_mult:p v_knot_mult:p u_knots:p v_knots:p"},
    {NodeType::KnotMultiplicities, "mult:n*"},
    {NodeType::Knots, "knots:f*"},
    {NodeType::ForeignCurve, "$type:c data:p tf:p internal_geom:p*"},
    {NodeType::TrimmedCurve, "$basis_curve:p point_1:v point_2:v parm_1:f parm_2:f"},
    {NodeType::SplineCurve, "$nurbs:p data:p"},
    {NodeType::CurveData, "self_int:u analytic_form:p@12000"},
    {NodeType::NurbsCurve,
     "degree:n n_vertices:d vertex_dim:n n_knots:d knot_type:u periodic:l closed:l rational:l curve_form:u "
     "bspline_vertices:p knot_mult:p knots:p"},
    {NodeType::SurfaceCurve, "$surface:p b_curve:p original:p tolerance_to_original:f"},
    {NodeType::GeometricOwner, "owner:p next:p previous:p shared_geometry:p"},
    {NodeType::PlanarSurfaceForm, "point:v normal:v"},
    {NodeType::HelicalSurfaceForm, "axis_pt:v axis_dir:v hand:c turns:i pitch:f gap:f tol:f"},
    {NodeType::PartBlock,
     "n_entries:d index_map_offset:d index_map:p schema_embedding_map:p mesh_offset_data:p@31000 entries:p*"},
    {NodeType::HelicalCurveForm, "axis_pt:v axis_dir:v point:v hand:c turns:i pitch:f tol:f"},
    {NodeType::PolylineData, "n_pvecs:d closed:l base_parm:f pvec:p"},
    {NodeType::MeshData,
     "precision:u owner:p position_pool:p normal_pool:p position_indices:p normal_type:u normal_indices:p"},
    {NodeType::MeshIntegers, "values:d*"},
    {NodeType::MeshIntegerBlocks, "encoding:u n_integers:d n_max_integers:d n_bits_per_integer:d shift:d teeth:p*"},
    {NodeType::MeshVectors, "values:f*"},
    {NodeType::MeshVectorBlocks, "encoding:u n_vectors:d n_max_vectors:d shift:d teeth:p*"},
    {NodeType::Polyline, "$data:p"},
    {NodeType::Mesh, "$mesh_box:b transform:p rcv_key:p rcv_index:d psm_imesh:p pff_imesh:p"},
    {NodeType::MeshParameters, "uv_type:u values:f*"},
    {NodeType::IndexMap, "values:d*"},
    {NodeType::MeshOffsets, "mesh_index_map:p schema_data:p schema_data_offset_high:d schema_data_offset_low:d"},
    {NodeType::SchemaCharacters, "values:c*"},
    {NodeType::NewNodeMap,
     "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n vla_field_xmt_code:l name:p description:p "
     "field_maps:p*"},
    {NodeType::NodeMap,
     "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n vla_field_xmt_code:l field_maps:p*"},
    {NodeType::NewFieldMap, "name:p ptr_class:n n_elts:d type:p"},
    {NodeType::SchemaMap, "node_map:p"},
    {NodeType::UnchangedNodeMap, "next:p exemplar_offset_high:d exemplar_offset_low:d node_type:n"},
    {NodeType::FieldMap, "base_index:u"},
    {NodeType::LatticeReals, "values:f*"},
    {NodeType::LatticeRealBlocks, "encoding:u length:d max_length:d shift:d teeth:p*"},
    {NodeType::Lattice, "$data:p"},
    {NodeType::LatticeData,
     "connectivity:p positions:p ball_type:u ball_radius:f ball_radii:p ball_rod_radii:p ball_blend_type:u "
     "ball_blend_size:f ball_blend_sizes:p rod_term_type:u rod_term_radius:f rod_start_radii:p rod_end_radii:p "
     "rod_mid_type:u rod_mid_radius:f rod_mid_radii:p"},
    {NodeType::LatticeGraph, "adjacency_indices:p adjacencies:p"},
    {NodeType::Frame, "rotation_matrix:f9 translation_vector:v"},
};

// Cuts off the text before the separator and takes both away from rest. From "range:f2@14000
// owner:p" and a space it returns the first field and leaves "owner:p". Without a separator all of
// rest is returned and rest becomes empty, which is what ends the loop in AddFields; the min keeps
// the removal within the text.
std::string_view Next(std::string_view& rest, char end) {
  const std::string_view part = rest.substr(0, rest.find(end));
  rest.remove_prefix(std::min(part.size() + 1, rest.size()));
  return part;
}

// from_chars leaves its target alone when there is no number to read, so an empty text gives the
// value passed as otherwise. That is how a missing count, first version or last version gets its
// default.
int NumberIn(std::string_view text, int otherwise) {
  std::from_chars(text.data(), text.data() + text.size(), otherwise);
  return otherwise;
}

// Adds to the layout what the text has for this version, in its order. Each round takes one field
// off the front, so the loop ends when the text is used up.
void AddFields(std::string_view fields, int version, NodeLayout& layout) {
  while (!fields.empty()) {
    // The $ has no space behind it, so just this one character is removed. The common fields go in
    // at once, ahead of those that follow in the row.
    if (fields.front() == '$') {
      AddFields(kCommon, version, layout);
      fields.remove_prefix(1);
      continue;
    }
    // Splits in steps: "tolerance:f@0-5999" becomes the kind "tolerance:f" and the versions
    // "0-5999". Without an @ the versions are empty, and the field belongs to all of them.
    std::string_view versions = Next(fields, ' ');
    std::string_view kind = Next(versions, '@');
    // Next also takes the first number and the dash away, so that the last version alone is left
    // for the line below; the two tests can't change places. From "0-5999" it leaves "5999", from
    // "33000" nothing.
    if (const int first = NumberIn(Next(versions, '-'), 0); version < first) continue;
    // Both bounds are included: with "0-5999" version 5999 still has the field and 6000 doesn't.
    // An open end counts as the largest int.
    if (version > NumberIn(versions, std::numeric_limits<int>::max())) continue;
    // Takes the name off, so that kind begins with the letter of the type from here on.
    const FieldName name = FieldName::Of(Next(kind, ':'));
    // What follows the letter is the count: "f9" gives 9 and a bare "p" gives 1. A 0 stands for
    // any number of values, not for none.
    const uint32_t count = kind.ends_with('*') ? 0 : NumberIn(kind.substr(1), 1);
    layout.Add({name, kind.front(), count});
  }
}

}  // namespace

// Counted in single values and not in bytes, for one element of the field: a v takes three, so one
// with count 2 would take six. A letter that isn't listed takes none, and the next field would
// then be placed on top of it; a new letter in the table needs its case here.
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
  // Each field begins where the one before ends. In a circle the common fields fill 0 to 6, centre
  // begins at 7, normal at 10, x_axis at 13 and radius at 16. The sum rests on the last field
  // added, so fields have to be added in the order of the file.
  field.at = fields.empty() ? 0 : fields.back().at + fields.back().count * fields.back().Size();
  fields.push_back(field);
}

// Gives null for a name that this version of the node doesn't have, which callers have to expect.
// The pointer goes into the vector, so adding another field may invalidate it.
const NodeField* NodeLayout::Find(FieldName name) const {
  const auto found = std::ranges::find(fields, name, &NodeField::name);
  return found == fields.end() ? nullptr : &*found;
}

std::span<const int> LayoutChanges() {
  static constexpr int kChanges[] = {5000,  9000,  9008,  10000, 11000, 12000, 12100, 14000, 18000, 20000,
                                     25000, 28000, 28100, 30000, 31000, 33000, 34000, 34100, 37000};
  return kChanges;
}

// Gives nothing for a type without a row in the table, which is different from a layout without
// fields. The version is compared as a plain number with the bounds in the table.
std::optional<NodeLayout> LayoutOf(NodeType type, int version) {
  const auto definition = std::ranges::find(kDefinitions, type, &Definition::type);
  if (definition == std::end(kDefinitions)) return {};
  NodeLayout layout{type, {}};
  // Starts from an empty layout, so the first field added gets position 0.
  AddFields(definition->fields, version, layout);
  return layout;
}

bool IsVisible(NodeType type) {
  using enum NodeType;
  // The search below halves the list, so it must stay in ascending order of the enumerators'
  // values. A type put in at the wrong place could be missed, and others with it.
  constexpr NodeType kVisible[] = {Assembly,      Instance,
                                   Body,          Shell,
                                   Face,          Loop,
                                   Edge,          Fin,
                                   Vertex,        Region,
                                   Point,         Line,
                                   Circle,        Ellipse,
                                   Intersection,  Plane,
                                   Cylinder,      Cone,
                                   Sphere,        Torus,
                                   BlendedEdge,   OffsetSurface,
                                   SweptSurface,  SpunSurface,
                                   List,          AttributeDefinition,
                                   Attribute,     Group,
                                   Transform,     ForeignSurface,
                                   SplineSurface, ForeignCurve,
                                   TrimmedCurve,  SplineCurve,
                                   SurfaceCurve,  Polyline,
                                   Mesh,          Lattice};
  return std::ranges::binary_search(kVisible, type);
}

}  // namespace kvn::kernel::parasolid
