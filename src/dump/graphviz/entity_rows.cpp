/*
 * Builds the titles, table rows and whole tables that describe the entities of a model in GraphViz
 * labels. Small helpers give rows and their callers wrap them in a table; an empty DotText means
 * there is nothing to show, so wrappers test for it before they add a frame. EntityRows picks the
 * parts by its options and takes the numbers in titles from numbers_. Colours, materials and
 * styles are looked up by index in the shared Tables(), and a colour or material index that leads
 * nowhere gives a "bad" cell instead of a failure. GlobalTables prints those tables themselves
 * under tables_mutex.
 */
#include "dump/graphviz/entity_rows.h"

#include <kvnlibs/load.h>
#include <kvnlibs/misc.h>

#include <algorithm>

#include "frame/convert.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"

namespace kvn::graphviz {
namespace {

using namespace kernel;

// --- names of types

// Null where the interface's own name, without its prefix, says enough.
const char* ShortNameOf(KVNEntityType type) {
  // Null sends TypeOf on to the library's message for the type. "Unknown" is an answer of its own
  // and stops that, so a type listed here as "Unknown" does not show its library name.
  switch (type) {
    case kKVNTypeRiRepresentationItem:
      return "Ri";
    case kKVNTypeRiBrepModel:
      return "Brep";
    case kKVNTypeRiCurve:
      return "Curve";
    case kKVNTypeRiDirection:
      return "Direction";
    case kKVNTypeRiPlane:
      return "Plane";
    case kKVNTypeRiPointSet:
      return "PointSet";
    case kKVNTypeRiPolyBrepModel:
      return "PolyBrep";
    case kKVNTypeRiPolyWire:
      return "PolyWire";
    case kKVNTypeRiSet:
      return "Set";
    case kKVNTypeRiCoordinateSystem:
      return "Csys";
    case kKVNTypeRiCoordinateSystemItem:
      return "Csys Item";
    case kKVNTypeAsmModelFile:
      return "ModelFile";
    case kKVNTypeAsmProductOccurrence:
      return "ProductOccurrence";
    case kKVNTypeAsmPartDefinition:
      return "Part";
    case kKVNTypeMkpView:
      return "View";
    case kKVNTypeMkpLeader:
      return "Leader";
    case kKVNTypeMkpAnnotationItem:
      return "AnnotationItem";
    case kKVNTypeMkpAnnotationSet:
      return "AnnotationSet";
    case kKVNTypeMkpAnnotationReference:
      return "AnnotationReference";
    case kKVNTypeMarkupText:
      return "Markup Text";
    case kKVNTypeMarkupRichText:
      return "Markup RichText";
    case kKVNTypeMarkupCoordinate:
      return "Markup Coordinate";
    case kKVNTypeMarkupBalloon:
      return "Markup Balloon";
    case kKVNTypeMarkupDatum:
      return "Markup Datum";
    case kKVNTypeMarkupGDT:
      return "Markup GDT";
    case kKVNTypeMarkupRoughness:
      return "Markup Roughness";
    case kKVNTypeMarkupDimension:
      return "Markup Dimension";
    case kKVNTypeMarkupLocator:
      return "Markup Locator";
    case kKVNTypeMarkupMeasurementPoint:
      return "Markup Measurement Point";
    case kKVNTypeMarkupFastener:
      return "Markup Fastener";
    case kKVNTypeMarkupSpotWelding:
      return "Markup Spot Welding";
    case kKVNTypeMarkupLineWelding:
      return "Markup Line Welding";
    case kKVNTypeMiscConstraintLinkedItem:
    case kKVNTypeAsmPublication:
    case kKVNTypeAsmPublicationSet:
    case kKVNTypeAsmPublicationLinkedItem:
    case kKVNTypeAsmConstraint:
    case kKVNTypeMDFCFIndicator:
    case kKVNTypeMDFCFDraftingIndicator:
      return "Unknown";
    default:  // features and what only buildings have
      // This relies on the order of the enumeration: whatever is numbered between the two ends,
      // both included, counts as unknown unless a case above names it.
      return type >= kKVNTypeFRMFeature && type <= kKVNTypeBIMRelConnectsPathElements ? "Unknown" : nullptr;
  }
}

std::string TypeOf(const Markup& markup) {
  static constexpr const char* kTypes[] = {" Unknown",   " Text",          " Dimension",  " Arrow",
                                           " Balloon",   " Circle Center", " Coordinate", " Datum",
                                           " Fastener",  " GDT",           " Locator",    " Measurement Point",
                                           " Roughness", " Welding",       " Table",      " Other"};
  // A type outside the table, also a negative one, which turns into a huge size_t, leaves the bare
  // word "Markup". That is why the names carry their own leading space.
  const auto type = static_cast<size_t>(markup.type());
  return std::string("Markup") + (type < std::size(kTypes) ? kTypes[type] : "");
}

std::string TypeOf(const ReferenceOnTopology& reference) {
  switch (reference.item_kind) {
    case Kind::MultipleVertex:
      return "MultipleVertex";
    case Kind::UniqueVertex:
      return "Vertex";
    case Kind::Edge:
      return "Edge";
    case Kind::CoEdge:
      return "CoEdge";
    case Kind::Face:
      return "Face";
    default:
      return "";
  }
}

// Goes from the special to the general: no public type gives an empty string, markups and
// references name their own kind, then comes the short name, and last the library's text.
std::string TypeOf(const Object& entity) {
  const auto type = static_cast<KVNEntityType>(InfoOf(entity.kind()).public_type);
  if (type == 0) return "";
  // The cast chooses the overload, since that goes by the static type; passing the entity as it is
  // would call this function again without end.
  if (type == kKVNTypeMkpMarkup) return TypeOf(static_cast<const Markup&>(entity));
  if (const auto* reference = As<ReferenceOnTopology>(&entity)) return TypeOf(*reference);
  if (const char* name = ShortNameOf(type)) return name;
  // Moves the pointer past the 8 characters of the prefix kKVNType, so the message has to begin
  // with it.
  return KVNMiscGetEntityTypeMsg(type) + std::string_view("kKVNType").size();
}

// --- rows of occurrences

struct BitName {
  uint32_t bit;
  const char* name;
};

DotText FlagRows(const ProductOccurrence& occurrence) {
  static constexpr BitName kFlags[] = {{ProductInternal, "Internal"},
                                       {ProductContainer, "Container"},
                                       {ProductConfiguration, "Config"},
                                       {ProductView, "View"},
                                       {ProductUnloadable, "Unloadable"},
                                       {ProductSuppressed, "Suppressed"},
                                       {ProductTerminal, "Terminal"},
                                       {ProductConfigurationNotUpdated, "ConfigNotUpdated"},
                                       {ProductRequested, "Requested"},
                                       {ProductFlexible, "Flexible"},
                                       {ProductExternalReference, "ExternalReference"}};
  DotText flags, rows;
  for (const auto& [bit, name] : kFlags)
    if (occurrence.flags & bit) flags << (flags.empty() ? "" : ", ") << name;
  if (!flags.empty()) rows << Row("Flags = ", flags);

  static constexpr const char* kModes[] = {"ASSEMBLY_TREE", "GRAPHICS", "SURFACE", "BREP",
                                           "CSG",           "FULL",     nullptr,   "FAIL"};
  // The table starts at mode -2, so -2 gives ASSEMBLY_TREE and 0 gives SURFACE. Anything lower
  // turns into a huge size_t and fails the size test, and mode 4 meets the null entry; neither
  // gets a row.
  const auto mode = static_cast<size_t>(static_cast<int32_t>(occurrence.read_mode) + 2);
  if (mode < std::size(kModes) && kModes[mode]) rows << Row(" ReadMode = ", kModes[mode]);
  return rows;
}

// The tag is left open so that its users can add attributes, such as BGCOLOR, before they close
// it.
constexpr const char* kTable = R"(<TABLE BORDER="0" CELLBORDER="1" CELLSPACING="0" CELLPADDING="0")";

DotText SolidWorksRows(const SolidWorksInformation& information) {
  static constexpr const char* kTypes[] = {"ContainerTess", "Container", "Part",           "Assembly",
                                           "Drawing",       "Unknown",   "PartTesselated", "AssemblyTesselated",
                                           "StandalonePart"};
  // The table starts two below zero: value 0 gives Part and 6 gives StandalonePart. A value
  // outside it gets "Unknown" in front of the enumeration's name and no suffix.
  const uint32_t type = information.value + 2;
  DotText rows;
  // Opens a row, a cell and a table, which the return below closes in reverse order. GraphViz
  // rejects a label whose tags do not match, so the two have to change together.
  rows << "<TR><TD CELLPADDING=\"0\" BGCOLOR=\"lightyellow2\">\n"
       << kTable << " BGCOLOR=\"white\">\n"
       << "<TR><TD colspan=\"1\">KVNAsmProductOccurrenceDataSLW</TD></TR>\n"
       << Row("NodeSlwID = ", PlainHtml(information.node)) << Row("IndexCfg = ", information.configuration);
  if (!information.configuration_name.empty()) rows << Row("Config = ", PlainHtml(information.configuration_name));
  rows << Row("Type = ", type < std::size(kTypes) ? "" : "Unknown ", "KVNEProductOccurrenceTypeSLW",
              type < std::size(kTypes) ? "_" : "", type < std::size(kTypes) ? kTypes[type] : "");
  return rows << "</TABLE></TD></TR>\n";
}

DotText MaterialTable(const MaterialValues& material);

// One row of up to four cells: the title, a table of plain values, then the material and the
// placement if the record has them.
DotText RecordRow(const ProductRecord& record) {
  static constexpr const char* kTypes[] = {"AssemblyOccurrence", "ViewMarkup", "ViewOccurrence",
                                           "AssemblyPlacement",  "MarkupFace", "MarkupEdge"};
  DotText row, paths;
  for (const std::string& path : record.names) paths << (paths.empty() ? "" : ", ") << PlainHtml(path);
  row << "<TR><TD ALIGN=\"LEFT\"> MVI </TD>\n<TD CELLPADDING=\"0\">\n" << kTable << ">\n";
  if (!record.names.empty()) row << "<TR><TD>Path = " << paths << "</TD></TR>\n";
  row << Row("Type = ", record.value_c < std::size(kTypes) ? kTypes[record.value_c] : "Unknown", " ")
      << Row("IsSuppressed = ", record.flag, " ") << Row("Layer = ", record.value_a, " ")
      << Row("Behaviour = ", record.value_b, " ") << "</TABLE>\n</TD>\n";
  if (record.material) row << "<TD>" << MaterialTable(*record.material) << "</TD>\n";
  if (record.transformation)
    row << "<TD>" << PlacementTable(CartesianTransformation(*record.transformation)) << "</TD>\n";
  return row << "</TR>\n";
}

DotText RecordRows(const std::vector<ProductRecord>& records) {
  DotText rows;
  if (records.empty()) return rows;
  rows << Row(" <b> MatAndVizInfos </b> ") << "<TR><TD CELLPADDING=\"0\">\n" << kTable << ">\n";
  for (const ProductRecord& record : records) rows << RecordRow(record);
  return rows << "</TABLE>\n</TD></TR>\n";
}

DotText FileRow(const char* title, const std::string& file) {
  std::string path;  // a label reads two backslashes as one
  // The doubling comes before PlainHtml, which leaves backslashes alone, so C:\a goes out as
  // C:\\a. HtmlText would not do here, as it writes each backslash as an entity.
  for (const char c : file) path.append(c == '\\' ? 2 : 1, c);
  return file.empty() ? DotText() : Row(title, PlainHtml(path));
}

DotText InformationRows(const ProductOccurrence& occurrence) {
  // An occurrence without information reads from one shared default object, so its unit row is
  // written too and the rows below need no null check.
  static const ProductInformation kNone;
  const ProductInformation& information = occurrence.information() ? *occurrence.information() : kNone;
  DotText rows;
  rows << Row("Unit = ", information.unit, information.unit_from_cad ? " (From CAD)" : "");
  if (occurrence.information())
    rows << Row(" Density Volume Unit = ", information.density_volume_unit)
         << Row(" Density Mass Unit = ", information.density_mass_unit);
  if (occurrence.location)
    rows << "<TR><TD CELLPADDING=\"0\" BGCOLOR=\"white\">\n" << PlacementTable(*occurrence.location) << "</TD></TR>\n";
  return rows << RecordRows(information.records) << FileRow("FilePath = ", information.file)
              << FileRow("Original FilePath = ", information.original_file);
}

// --- attributes

struct ValueText {
  // std::visit needs an overload that accepts each alternative the value can hold, or the code
  // does not compile. An attribute value that holds nothing gives empty text, and its row then
  // ends after the equals sign.
  DotText operator()(std::monostate) const { return {}; }
  DotText operator()(int32_t value) const { return Text(value); }
  DotText operator()(const RealValue& real) const { return Text(real.value); }
  DotText operator()(TimeValue time) const { return Text(static_cast<double>(time.seconds)); }
  DotText operator()(const std::string& text) const { return Text(HtmlText(text)); }
};

// A lone value without a title of its own goes on one line with the attribute's title, across both
// columns. Otherwise the title stands on the left and the values in a table on the right. An
// attribute without values gives nothing, as GraphViz wants at least one row in a table.
DotText AttributeRow(const Attribute& attribute) {
  const std::string title = HtmlText(TextOf(attribute.title));
  if (attribute.values.size() == 1 && TextOf(attribute.values[0].title).empty())
    return Text("<TR><TD align=\"left\" colspan=\"2\" CELLPADDING=\"2\">", title, " = ",
                std::visit(ValueText(), attribute.values[0].value), "</TD></TR>\n");
  DotText rows;
  for (const AttributeValue& value : attribute.values)
    rows << "<TR><TD align=\"left\">" << PlainHtml(TextOf(value.title)) << " = " << std::visit(ValueText(), value.value)
         << "</TD></TR>\n";
  if (rows.empty()) return rows;
  return Text("<TR><TD align=\"left\">", title, "</TD><TD><TABLE CELLPADDING=\"0\" CELLSPACING=\"0\">\n", rows,
              "</TABLE>\n</TD></TR>\n");
}

// What JT files say of a node is worth a look even without the other attributes.
DotText JtRows(const Entity& entity) {
  // Clearing bit 0x20 makes both cases of a letter equal: j, 0x6a, becomes 0x4a, which is J. The
  // underscore lacks that bit and stays as it is. The lengths have to match too, so SUBNODES is
  // not taken for SUBNODE.
  const auto is = [](const std::string& title, const char* name) {
    return std::ranges::equal(title, std::string_view(name), [](char a, char b) { return (a & ~0x20) == (b & ~0x20); });
  };
  DotText rows;
  for (const auto& attribute : entity.attributes()) {
    const std::string title = TextOf(attribute->title);
    if (!is(title, "JT_PROP_NAME") && !is(title, "SUBNODE")) continue;
    for (const AttributeValue& value : attribute->values) {
      const std::string name = PlainHtml(TextOf(value.title));
      rows << "<TR><TD BGCOLOR=\"lightgrey\" align=\"left\">" << HtmlText(title) << (name.empty() ? "" : "/") << name
           << " = " << std::visit(ValueText(), value.value) << "</TD></TR>\n";
    }
  }
  return rows;
}

// --- looks

const Graphics* GraphicsOf(const Object* entity) {
  const auto* const graphic = As<GraphicEntity>(entity);
  return graphic ? graphic->graphics() : nullptr;
}

DotText Cell(Color background, const DotText& text) {
  return Text("<TD BGCOLOR=\"#", HexColor(background), "\"><FONT COLOR=\"", ReadableOn(background), "\">", text,
              "</FONT></TD>");
}

// The index points into the flat list of components, three to a colour, so it is shown divided by
// three: index 6 is colour 2. An empty label leaves out the equals sign, and alpha is shown if it
// is not 1.
DotText ColorCell(uint32_t index, const char* label, double alpha = 1) {
  const Color* const color = Tables().ColorAt(index);
  if (!color) return Text("<TD>bad color</TD>");
  DotText text;
  if (*label) text << label << " = ";
  text << index / 3;
  if (alpha != 1) text << "<br/>Alpha=" << alpha;
  return Cell(*color, text);
}

DotText MaterialTable(const MaterialValues& material) {
  DotText table;
  table << "<TABLE BORDER=\"1\" CELLBORDER=\"1\" CELLSPACING=\"0\" CELLPADDING=\"0\">\n";
  for (const DotText& cell : {ColorCell(material.ambient, "Ambient", material.ambient_alpha),
                              ColorCell(material.diffuse, "Diffuse", material.diffuse_alpha),
                              ColorCell(material.specular, "Specular", material.specular_alpha),
                              ColorCell(material.emissive, "Emissive", material.emissive_alpha)})
    table << "<TR>" << cell << "</TR>\n";
  return table << "<TR><TD>Shininess = " << double{material.shininess} << "</TD></TR>\n</TABLE>\n";
}

// The kind is the index as it stands, so the names must keep the order of the enumeration, and a
// new kind needs a name here.
const char* KindOf(const PhysicalMaterialValues& material) {
  static constexpr const char* kKinds[] = {"None",           "Fiber",          "Honey Comb", "Isotropic",
                                           "Orthotropic 2D", "Orthotropic 3D", "Anisotropic"};
  return kKinds[material.kind];
}

DotText PhysicalMaterialTable(uint32_t index) {
  const auto* const material = Tables().physical_materials.At(index);
  DotText table;
  if (!material) return table;
  const auto& [name, density, kind, constants] = material->values;
  table << kTable << ">\n";
  // With neither a name nor a kind, just the density is left to tell, so the outer frame and the
  // index are left out.
  if (name.empty() && kind == PhysicalMaterialValues::None) return table << Row("Density = ", density) << "</TABLE>\n";
  table << "<TR><TD>Physic</TD><TD>" << kTable << ">\n" << Row("Index = ", index);
  if (!name.empty()) table << Row("Name = ", PlainHtml(name));
  table << Row("Density = ", density);
  if (kind != PhysicalMaterialValues::None) table << Row(KindOf(material->values));
  return table << "</TABLE>\n</TD></TR>\n</TABLE>\n";
}

DotText BehaviourRows(uint16_t behaviour, uint16_t reference) {
  static constexpr BitName kInherited[] = {{GraphicsBehaviourShowFatherHerit, "Show: Father"},
                                           {GraphicsBehaviourShowSonHerit, "Show: Son"},
                                           {GraphicsBehaviourColorFatherHerit, "Color: Father"},
                                           {GraphicsBehaviourColorSonHerit, "Color: Son"},
                                           {GraphicsBehaviourLayerFatherHerit, "Layer: Father"},
                                           {GraphicsBehaviourLayerSonHerit, "Layer: Son"},
                                           {GraphicsBehaviourLinePatternFatherHerit, "LinePattern: Father"},
                                           {GraphicsBehaviourLinePatternSonHerit, "LinePattern: Son"},
                                           {GraphicsBehaviourLineWidthFatherHerit, "LineWidth: Father"},
                                           {GraphicsBehaviourLineWidthSonHerit, "LineWidth: Son"},
                                           {GraphicsBehaviourTransparencyFatherHerit, "Transparency: Father"},
                                           {GraphicsBehaviourTransparencySonHerit, "Transparency: Son"}};
  constexpr uint16_t kReserved = 0x8000;
  // Exclusive or leaves the bits that differ: 0x0005 against 0x0001 gives 0x0004, and just that
  // bit can lead to a row. The show and inheritance rows then tell the value the bit has in
  // behaviour, not in the reference.
  const uint32_t different = behaviour ^ reference;
  DotText rows;
  if (different & GraphicsBehaviourShow) rows << Row("Show = ", (behaviour & GraphicsBehaviourShow) != 0);
  for (const auto& [bit, name] : kInherited)
    if (different & bit) rows << Row(name, " Herit = ", (behaviour & bit) != 0);
  if (different & GraphicsBehaviourRemoved) rows << Row("Removed = true");
  if (different & kReserved) rows << Row("Reserved1 = true");
  return rows;
}

}  // namespace

// --- names

std::string EntityRows::PlainTitle(const Object& entity) const {
  // A name counts only together with a number, that is, for an entity numbers_ knows; 0 means it
  // does not. Otherwise the type is the title, followed by the number if there is one, as in
  // Face_12. The result is not escaped; Title does that.
  const auto* const named = As<Entity>(&entity);
  const uint32_t number = numbers_.Find(&entity);
  if (named && number && !named->name().empty()) return named->name();
  return TypeOf(entity) + (number ? "_" + std::to_string(number) : "");
}

std::string EntityRows::Title(const Object& entity) const { return HtmlText(PlainTitle(entity)); }

// Null gives an empty title. The type is added in brackets only when Title shows a name, since a
// title without one is made of the type already. The test for a number repeats the one in
// PlainTitle and must stay in step with it, or the type would show up twice.
std::string EntityRows::TitleWithType(const Object* entity) const {
  if (!entity) return "";
  const auto* const named = As<Entity>(entity);
  const std::string type = TypeOf(*entity);
  const bool has_name = named && !named->name().empty() && numbers_.Find(entity);
  return Title(*entity) + (has_name && !type.empty() ? " <i>(" + type + ")</i>" : "");
}

// --- rows

DotText EntityRows::Identifiers(const Entity& entity) const {
  DotText rows;
  if (!options_.details) return rows;
  // The textual identifier wins; the number is used when there is no text, and 0 counts as no
  // identifier.
  std::string persistent = PlainHtml(entity.persistent_id_text());
  if (persistent.empty() && entity.persistent_id()) persistent = std::to_string(entity.persistent_id());
  if (!persistent.empty()) rows << Row("PersistentID = ", persistent);
  if (entity.non_persistent_id()) rows << Row("Non-PersistentID = ", entity.non_persistent_id());
  return rows;
}

// Keeps the attributes that IsListed lets through and nests them in one grey table. Without any,
// the result is empty, so no table without rows is written.
DotText EntityRows::Attributes(const Entity& entity) const {
  DotText rows;
  if (options_.attributes)
    for (const auto& attribute : entity.attributes())
      if (attribute->IsListed()) rows << AttributeRow(*attribute);
  if (rows.empty()) return rows;
  return Nested(Text("<TABLE CELLPADDING=\"0\" CELLSPACING=\"0\" BGCOLOR=\"lightgrey\">\n", rows, "</TABLE>\n"));
}

DotText EntityRows::Looks(const Object& entity) const {
  const DotText table = options_.looks ? LooksTable(entity, nullptr) : DotText();
  return table.empty() ? table : Nested(table);
}

// The order here is the order in the label. The first block depends on no option, while
// Identifiers, Attributes and Looks check their own option again. JtRows steps in when details are
// on but attributes are off, so the same attributes are not listed twice.
DotText EntityRows::Details(const ProductOccurrence& occurrence) const {
  DotText rows;
  const ProductInformation* const information = occurrence.information();
  if (const auto* solid_works = information ? information->Specific<SolidWorksInformation>() : nullptr)
    rows << SolidWorksRows(*solid_works);
  if (options_.details) rows << Identifiers(occurrence) << FlagRows(occurrence) << InformationRows(occurrence);
  if (options_.attributes) rows << Attributes(occurrence);
  else if (options_.details) rows << JtRows(occurrence);
  return rows << Looks(occurrence);
}

// --- tables

DotText PlacementTable(const Transformation& transformation) {
  static constexpr BitName kBehaviours[] = {{kKVNTransformationMirror, "kKVNTransformationMirror, "},
                                            {kKVNTransformationNonUniformScale, "kKVNTransformationNonUniformScale, "},
                                            {kKVNTransformationRotate, "kKVNTransformationRotate, "},
                                            {kKVNTransformationScale, "kKVNTransformationScale, "},
                                            {kKVNTransformationTranslate, "kKVNTransformationTranslate, "}};
  DotText table;
  table << kTable << " BGCOLOR=\"white\">\n<TR><TD colspan=\"4\">Transformation</TD></TR>\n";
  const Matrix4x4 matrix = transformation.ToMatrix();
  // Sixteen values in the order they are stored, four to a row: i = 0 opens the first row and i =
  // 3 closes it.
  for (size_t i = 0; i < 16; ++i)
    table << (i % 4 == 0 ? "<TR>" : "") << "<TD>" << matrix.m[i] << "</TD>" << (i % 4 == 3 ? "</TR>\n" : "");
  table << "<TR><TD>Behaviour</TD><TD colspan=\"3\">";
  // The flags are read from a Cartesian transformation; for another kind the cell stays empty but
  // is still written, so the row keeps its four columns.
  if (const auto* cartesian = As<CartesianTransformation>(&transformation))
    for (const auto& [bit, name] : kBehaviours)
      if (ToHost(cartesian->frame).m_ucBehaviour & bit) table << name;
  return table << "</TD></TR>\n</TABLE>\n";
}

// Describes the colour or material, the physical material and the behaviour of an entity. With a
// reference, colour and behaviour show only where they differ from it, and the physical material
// is left out. Without one, any colour shows and the behaviour is compared with that of a default
// Graphics.
DotText LooksTable(const Object& entity, const Object* reference) {
  const auto& tables = Tables();
  const Graphics* const own = GraphicsOf(&entity);
  const Graphics* const other = GraphicsOf(reference);
  const Style* const style = own ? tables.StyleAt(own->style) : nullptr;
  // A style index has to lead to a style without a fill pattern, otherwise the whole table is
  // dropped, behaviour included. An entity with kNone can still get its other rows.
  if (!own || (own->style != Graphics::kNone && (!style || style->has_fill_pattern))) return {};

  DotText rows;
  const Style* const other_style = other ? tables.StyleAt(other->style) : nullptr;
  const bool is_colored = style && style->color != kNoIndex;
  // A reference without a style counts as colour 0: against it, colour 3 gets a row and colour 0
  // does not.
  if (is_colored && (!reference || style->color != (other_style ? other_style->color : 0))) {
    // The field color has two meanings: with has_material it is the index of a material, without
    // it the index of a colour. So has_material must be tested before either lookup.
    const Material* const material = style->has_material ? tables.MaterialAt(style->color) : nullptr;
    if (material) rows << "<TR><TD>" << MaterialTable(Tables().Complete(material->values)) << "</TD></TR>\n";
    else if (style->has_material) rows << "<TR><TD>bad material</TD></TR>\n";
    else
      rows << "<TR><TD>" << kTable << ">\n<TR>" << ColorCell(style->color, "Color Index")
           << "</TR>\n</TABLE></TD></TR>\n";
  }
  if (const DotText material = reference ? DotText() : PhysicalMaterialTable(own->physical_material); !material.empty())
    rows << "<TR><TD>" << material << "</TD></TR>\n";
  const DotText behaviour = BehaviourRows(own->behaviour, other ? other->behaviour : Graphics().behaviour);
  if (!behaviour.empty())
    rows << "<TR><TD><TABLE BORDER=\"0\" CELLSPACING=\"0\" CELLPADDING=\"0\">\n"
         << behaviour << "</TABLE>\n</TD></TR>\n";
  return rows.empty() ? rows : Text(kTable, " BGCOLOR=\"white\">\n", rows, "</TABLE>");
}

// The step scales the index that is shown, not the one looked up: step 1 lists 0, 1, 2, while 3
// would list 0, 3, 6, the values by which ColorAt finds the colours.
DotText ColorRows(uint32_t step) {
  DotText rows;
  rows << "<TR><TD>Index</TD><TD>R</TD><TD>G</TD><TD>B</TD><TD>Color</TD></TR>\n";
  for (uint32_t i = 0; i < Tables().color_count(); ++i) {
    const Color color = *Tables().ColorAt(3 * i);
    rows << "<TR><TD>" << step * i << "</TD>";
    for (const float component : {color.red, color.green, color.blue}) rows << "<TD>" << double{component} << "</TD>";
    rows << "<TD BGCOLOR=\"#" << HexColor(color) << "\"></TD></TR>\n";
  }
  return rows;
}

namespace {

DotText MaterialRows() {
  DotText rows;
  rows << "<TR><TD>Index</TD><TD>Ambient</TD><TD>Diffuse</TD><TD>Specular</TD><TD>Emissive</TD><TD>Shininess</TD></"
          "TR>\n";
  for (uint32_t i = 0; i < Tables().materials.size(); ++i) {
    rows << "<TR><TD>" << i << "</TD>";
    if (const Material* material = Tables().MaterialAt(i)) {
      const MaterialValues values = Tables().Complete(material->values);
      rows << ColorCell(values.ambient, "", values.ambient_alpha) << ColorCell(values.diffuse, "", values.diffuse_alpha)
           << ColorCell(values.specular, "", values.specular_alpha)
           << ColorCell(values.emissive, "", values.emissive_alpha) << "<TD>" << double{values.shininess} << "</TD>";
    } else {
      // Spans the five columns after the index, so that the row stays as wide as the others.
      rows << "<TD colspan=\"5\">bad material</TD>";
    }
    rows << "</TR>\n";
  }
  return rows;
}

DotText StyleRows() {
  const auto& tables = Tables();
  DotText rows;
  rows << "<TR><TD>Index</TD><TD>Material</TD><TD>Width</TD></TR>\n";
  for (uint32_t i = 0; i < tables.styles.size(); ++i) {
    const Style& style = *tables.StyleAt(i);
    rows << "<TR><TD>" << i << "</TD>";
    const Material* const material = style.has_material ? tables.MaterialAt(style.color) : nullptr;
    const Color* const diffuse = material ? tables.ColorAt(material->values.diffuse) : nullptr;
    // The order of the cases matters. A material whose diffuse colour is found comes first; if
    // either is missing, has_material leads to the bad cell before color could be misread as a
    // colour index. Then comes a style without a colour, with an empty cell, and last a plain
    // colour.
    if (diffuse) rows << Cell(*diffuse, Text("Material = ", style.color));
    else if (style.has_material) rows << "<TD>bad material</TD>";
    else if (style.color == kNoIndex) rows << "<TD></TD>";
    else rows << ColorCell(style.color, "Color");
    rows << "<TD>" << double{style.width} << "</TD></TR>\n";
  }
  return rows;
}

DotText PhysicalMaterialRows() {
  const auto& materials = Tables().physical_materials;
  DotText rows;
  rows << "<TR><TD>Index</TD><TD>Name</TD><TD>Density</TD><TD>Type</TD></TR>\n";
  for (uint32_t i = 0; i < materials.size(); ++i) {
    const PhysicalMaterialValues& material = materials.At(i)->values;
    // The kind is written even when it is None, unlike in PhysicalMaterialTable, so that the
    // column stays filled.
    rows << "<TR>\n<TD>" << i << "</TD><TD ALIGN=\"LEFT\">" << PlainHtml(material.name) << "</TD><TD ALIGN=\"RIGHT\">"
         << material.density << "</TD><TD ALIGN=\"LEFT\">" << KindOf(material) << "</TD></TR>\n";
  }
  return rows;
}

}  // namespace

// Writes one node for each of the four tables that has entries, in a cluster without a visible
// frame, and ties the nodes together with invisible edges so that the layout keeps their order.
DotText GlobalTables() {
  constexpr const char* kWhite = R"(<TABLE BORDER="0" CELLBORDER="1" CELLSPACING="0" BGCOLOR="white">)";
  // Held until the function returns, so the sizes passed to write and the rows read afterwards
  // belong to the same state, provided whoever changes the tables takes the same mutex.
  const std::lock_guard lock(tables_mutex);
  DotText text, chain;
  // The size decides whether a node appears, since the rows alone would still hold a heading. The
  // rows come through a plain function pointer, so ColorRows, which takes an argument, needs a
  // lambda without captures around it.
  const auto write = [&](const char* node, const char* title, uint32_t size, DotText (*rows)()) {
    if (size == 0) return;
    text << node << "[shape=plaintext, label=<" << kWhite << "\n<TR><TD><b>" << title << "</b></TD></TR>\n<TR><TD>"
         << kWhite << "\n"
         << rows() << "</TABLE></TD></TR>\n</TABLE>>];\n";
    chain << (chain.empty() ? "" : " -> ") << node;
  };
  text << "subgraph cluster_globaldata\n{\nstyle = invis;\n";
  write("ColorTable", "Color Table", Tables().color_count(), [] { return ColorRows(1); });
  write("MaterialTable", "Material Table", Tables().materials.size(), MaterialRows);
  write("StyleTable", "Style Table", Tables().styles.size(), StyleRows);
  write("PhysicTable", "Material Properties", Tables().physical_materials.size(), PhysicalMaterialRows);
  // The chain holds an arrow only from two nodes on. A single name followed by [style=invis] would
  // be a node statement and hide the one table there is, and with no table the attributes would
  // belong to nothing.
  if (chain.str().find('>') != std::string::npos) text << chain << " [style=invis];\n";
  return text << "}\n";
}

// The number is the index of the name, so the null entries keep the places of numbers without a
// name and must stay: 18 gives Step, while 17 and anything past the end give Unknown.
DotText ModellerRow(uint32_t modeller) {
  static constexpr const char* kNames[] = {nullptr,
                                           nullptr,
                                           "Catia",
                                           "CatiaV5",
                                           "Cadds",
                                           "Unigraphics",
                                           "Parasolid",
                                           "Euclid",
                                           nullptr,
                                           "Iges",
                                           "Unisurf",
                                           "Vda",
                                           "Stl",
                                           "Wrl",
                                           "Dxf",
                                           "Acis",
                                           "ProE",
                                           nullptr,
                                           "Step",
                                           "Ideas",
                                           "Jt",
                                           nullptr,
                                           "Slw",
                                           "Cgr",
                                           "Prc",
                                           "Xvl",
                                           "Hpgl",
                                           "TopSolid",
                                           "OneSpaceDesigner",
                                           "3dxml",
                                           "Inventor",
                                           "PostScript",
                                           "PDF",
                                           "U3D",
                                           "IFC",
                                           "DWG",
                                           "DWF",
                                           "SE",
                                           "OBJ",
                                           "KMZ",
                                           "DAE",
                                           "3DS",
                                           nullptr,
                                           "Rhino",
                                           "XML",
                                           "3mf"};
  const char* const name = modeller < std::size(kNames) && kNames[modeller] ? kNames[modeller] : "Unknown";
  return Text("<TR><TD ALIGN = \"LEFT\"> Modeler Type = ", name, "</TD></TR>\n");
}

}  // namespace kvn::graphviz
