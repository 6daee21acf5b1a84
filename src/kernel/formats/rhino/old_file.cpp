// The first release of the format: entities of a few kinds, one behind the other, each with its attributes in chunks
// of their own. Faces carry their borders along, and tell by numbers which of them are glued together.

#include "base/text.h"
#include "kernel/formats/rhino/annotations.h"
#include "kernel/formats/rhino/file.h"
#include "kernel/formats/rhino/mesh.h"

namespace kvn::kernel::rhino {
namespace {

// A curve of type 0x00010008, for example, keeps its data in an inner chunk of type 0x00010108.
constexpr uint32_t kContent = 0x100;  // added to the type of what holds it

// Types with the highest bit set carry their number in the chunk itself and are read through its
// value. The others have content to be read.
enum OldType : uint32_t {
  kShell = 0x00010003,
  kFace = 0x00010004,
  kLoop = 0x00010005,
  kTrim = 0x00010006,
  kSurface = 0x00010007,
  kCurve = 0x00010008,
  kSpline = 0x00010009,
  kPoint = 0x00100001,
  kMeshObject = 0x00100015,
  kPackedMesh = 0x00100017,
  kTextBlock = 0x00200004,
  kLeader = 0x00200005,
  kLinear = 0x00200006,
  kAngular = 0x00200007,
  kRadial = 0x00200008,
  kLight = 0x00800001,
  kName = 0x02000001,
  kUnit = 0x02000010,
  kLayer = 0x00400010,
  kLayerName = 0x00400011,
  kPicture = 0x00400002,
  kMore = 0x40000001,
  kMaterialColor = 0x80400001,
  kTransparency = 0x80400004,
  kColor = 0x80400006,
  kLayerState = 0x80400033,
  kLayerNumber = 0xa0000001
};

// Text ends at the first zero byte, or with the bytes if there is none.
std::string TextIn(std::string_view bytes) { return ToUtf8(bytes.substr(0, bytes.find('\0'))); }
std::string ReadText(Chunk& data) { return TextIn(data.Take(data.Count(1))); }

// The lowest byte is the first part of the colour: 0x0080ff gives 1, about 0.5 and 0. A fourth
// byte is ignored here; for materials it holds the shininess.
Color ColorOf(int64_t value) {
  const auto part = [&](int shift) { return static_cast<float>(value >> shift & 0xff) / 255; };
  return {part(0), part(8), part(16)};
}

// The next chunk of that type; others before it don't matter.
Chunk Find(Chunk& in, uint32_t type) {
  // The position in the outer chunk moves on with the search, so pieces have to be asked for in
  // the order of the file: what was passed over can't be found afterwards.
  while (in.HasChunk())
    if (Chunk chunk = in.Next(); chunk.type == type) return chunk;
  throw Unreadable{"a piece is missing"};
}

// --- curves and surfaces

CurvePiece ReadSpline(Chunk data) {
  const int dimension = data.Get<uint8_t>();
  const bool is_rational = data.Flag();
  const int order = data.Get<uint8_t>();
  const size_t count = data.Get<uint16_t>();
  data.Pass(2);
  if (dimension < 2 || dimension > 3 || order < 2 || count < static_cast<size_t>(order)) throw Unreadable{"a spline"};
  data.Pass(2 * dimension * sizeof(double));
  // Knots at the ends are given once where they are repeated.
  const int repeated = order > 2 ? data.Get<uint8_t>() : 0;
  // Bit 1 of repeated means that the first knot stands for order - 1 equal ones, bit 2 that the
  // last one is to be repeated up to the full number. With order 4, 4 points and both bits set,
  // all is 6: one number fills three knots, a second one is read, and two copies of it complete
  // the list.
  const size_t all = order + count - 2, first = order - 1;
  std::vector<double> knots(repeated % 2 ? first : 1, data.Number());
  while (knots.size() < count) knots.push_back(data.Number());
  while (knots.size() < all) knots.push_back(repeated >= 2 ? knots.back() : data.Number());
  // The knots of a straight line may run downwards. Changing their signs makes them rise without
  // changing their distance: 5 and 2 become -5 and -2.
  if (order == 2 && count == 2 && knots[0] > knots[1]) knots = {-knots[0], -knots[1]};
  // Rational points come as plain coordinates followed by a weight, and are multiplied by it for
  // SplineOf: an x of 3 with a weight of 0.5 becomes 1.5. The weight itself stays as it is.
  std::vector<double> numbers = data.List<double>(count * (dimension + is_rational));
  for (size_t i = 0; is_rational && i < numbers.size(); i += dimension + 1)
    for (int k = 0; k < dimension; ++k) numbers[i + k] *= numbers[i + dimension];
  return SplineOf(order, knots, numbers, dimension, is_rational);
}

Pieces ReadPieces(Chunk data) {
  const int dimension = data.Get<uint8_t>();
  data.Pass(1);
  const int count = data.Get<uint16_t>();
  if (dimension < 2 || dimension > 3) throw Unreadable{"a curve of odd dimension"};
  data.Pass(2 * dimension * sizeof(double));
  Pieces pieces;
  for (int i = 0; i < count; ++i) {
    // Each spline is wrapped twice, in a chunk of its own and in the content of that. A missing
    // one throws, so a curve is never returned with fewer pieces than it announces.
    Chunk spline = Find(data, kSpline);
    pieces.push_back(ReadSpline(Find(spline, kSpline + kContent)));
    // Each piece gets a stretch of length 1 on the whole curve, the third one from 2 to 3.
    pieces.back().share = {i * 1., i + 1.};
  }
  return pieces;
}

// Moves the given chunk past the curve, so a second call would read the next one. ReadTrim relies
// on this to tell its two curves apart.
Pieces ReadBorder(Chunk& data) {
  Chunk curve = Find(data, kCurve);
  return ReadPieces(Find(curve, kCurve + kContent));
}

FileSurface ReadSurface(Chunk& face) {
  Chunk surface = Find(face, kSurface), data = Find(surface, kSurface + kContent);
  const int dimension = data.Get<uint8_t>();
  data.Pass(1);
  // The file has degrees, which are one less than orders. Values within braces are evaluated from
  // left to right, so the two directions are read in file order here and below.
  const int order[2] = {data.Get<uint8_t>() + 1, data.Get<uint8_t>() + 1};
  // The stored numbers lack order - 1: a 5 with order 4 stands for 8 points, and these need 4 + 8
  // - 2 = 10 knots. Unlike those of curves, the knots are stored in full.
  const size_t count[2] = {order[0] - 1u + data.Get<uint16_t>(), order[1] - 1u + data.Get<uint16_t>()};
  const int rational[2] = {data.Get<uint8_t>(), data.Get<uint8_t>()};
  const bool is_rational = rational[0] || rational[1];
  data.Pass(4);
  if (dimension < 2 || dimension > 3) throw Unreadable{"a surface of odd dimension"};
  data.Pass(2 * dimension * sizeof(double));
  const std::vector<double> knots[2] = {data.List<double>(order[0] + count[0] - 2),
                                        data.List<double>(order[1] + count[1] - 2)};
  std::vector<double> numbers = data.List<double>(count[0] * count[1] * (dimension + is_rational));
  // If either direction has this mark, the coordinates contain their weights already, and
  // multiplying again would distort the surface.
  constexpr int kMultiplied = 2;
  if (is_rational && rational[0] != kMultiplied && rational[1] != kMultiplied)
    for (size_t i = 0; i < numbers.size(); i += dimension + 1)
      for (int k = 0; k < dimension; ++k) numbers[i + k] *= numbers[i + dimension];
  return SplineSurfaceOf(order, knots, numbers, count[0], dimension, is_rational);
}

// --- bodies

class BodyReader {
 public:
  // Faces are read one after the other into the same lists. The numbers that join them are stored
  // before the faces, but count trims of the whole shell, so they can be used only after the last
  // face is in.
  Brep ReadShell(Chunk data) {
    data.Pass(4);
    const size_t faces = data.Count(1);
    data.Pass(6 * sizeof(double));
    const auto glue = data.List<int16_t>();
    for (size_t i = 0; i < faces; ++i) {
      Chunk face = Find(data, kFace);
      ReadFace(Find(face, kFace + kContent));
    }
    Glue(glue, 0, Mated);
    return Finished();
  }

  // There are no other faces to join, so just the seams within the face are glued, by ReadFace.
  Brep ReadSingleFace(Chunk data) {
    ReadFace(std::move(data));
    return Finished();
  }

 private:
  // A seam has its neighbour among the trims of the same face, a mated trim among those of the
  // whole shell.
  enum Neighbour : uint8_t { None, Seam, Mated };
  struct OldTrim {
    Brep::Trim trim;
    Neighbour neighbour;
  };

  void ReadFace(Chunk data) {
    // Trims of earlier faces are in the list already. Seam numbers start anew in each face, so
    // Glue must begin here.
    const size_t first = trims_.size();
    Brep::Face& face = brep_.faces.emplace_back();
    face.is_reversed = data.Whole() != 0;
    data.Pass(4);
    const int loops = data.Whole() / 2;
    data.Pass(6 * sizeof(double));
    const auto glue = data.List<int16_t>();
    // Every face brings its own surface, so the number is the size of the list before the surface
    // is added.
    face.surface = static_cast<int>(brep_.surfaces.size());
    brep_.surfaces.push_back(ReadSurface(data));
    for (int i = 0; i < loops; ++i) {
      Chunk loop = Find(data, kLoop), content = Find(loop, kLoop + kContent);
      const size_t count = content.Count(1);
      content.Pass(4 + 4 * sizeof(double));
      auto& places = places_.emplace_back(brep_.faces.size() - 1, std::vector<size_t>()).second;
      for (size_t k = 0; k < count; ++k) {
        // Numbers are kept instead of pointers or copies: the list still grows, and a trim may get
        // its edge later from its neighbour.
        places.push_back(trims_.size());
        Chunk trim = Find(content, kTrim);
        ReadTrim(Find(trim, kTrim + kContent));
      }
    }
    Glue(glue, first, Seam);
  }

  void ReadTrim(Chunk data) {
    constexpr int kHasEdge = 1, kIsSeam = 2, kIsMated = 4;
    const int flags = data.Get<uint8_t>();
    OldTrim& trim = trims_.emplace_back();
    // The mark of a seam goes before that of a mate. Flags of 3 mean a seam with an edge of its
    // own, flags of 4 a mate that has to get its edge from the neighbour.
    trim.neighbour = flags & kIsSeam ? Seam : flags & kIsMated ? Mated : None;
    trim.trim.is_backwards = data.Whole() != 0;
    data.Pass(2 * 4 + 2 * sizeof(double));
    // The curve is not used but has to be passed, otherwise ReadBorder would take it for the edge
    // in space.
    Find(data, kCurve);  // in surface parameters
    if (!(flags & kHasEdge)) return;
    trim.trim.edge = static_cast<int>(brep_.edges.size());
    brep_.edges.push_back(ReadBorder(data));
  }

  // For each trim that has a neighbour of that kind, the number of the neighbour among them.
  void Glue(const std::vector<int16_t>& glue, size_t first, Neighbour kind) {
    // Pointers are fine here, as no trims are added while they are in use.
    std::vector<Brep::Trim*> glued;
    for (size_t i = first; i < trims_.size(); ++i)
      if (trims_[i].neighbour == kind) glued.push_back(&trims_[i].trim);
    // If the lengths differ, the numbers can't be matched to trims, and nothing is glued.
    if (glued.size() != glue.size()) return;
    for (size_t i = 0; i < glue.size(); ++i) {
      if (glue[i] < 0 || static_cast<size_t>(glue[i]) >= glued.size()) continue;
      const Brep::Trim& other = *glued[glue[i]];
      // Just a trim without an edge takes over that of its neighbour, so both end up with the same
      // one. With glue {1, 0}, where trim 0 has edge 7 and trim 1 has none, trim 1 gets edge 7.
      if (glued[i]->edge < 0) glued[i]->edge = other.edge;
    }
  }

  // Copies the trims into their loops, which has to wait until gluing has given them their edges.
  // The result is moved out, so a reader serves for one body.
  Brep Finished() {
    for (const auto& [face, places] : places_) {
      auto& loop = brep_.faces[face].loops.emplace_back();
      for (const size_t place : places) loop.push_back(trims_[place].trim);
    }
    return std::move(brep_);
  }

  Brep brep_;
  std::vector<OldTrim> trims_;
  std::vector<std::pair<size_t, std::vector<size_t>>> places_;  // for each loop its face and its trims
};

// Points lie on a grid in a box.
SceneMesh ReadPackedMesh(Chunk data) {
  const size_t points = data.Get<uint32_t>(), faces = data.Get<uint32_t>();
  const bool has_normals = data.Whole() != 0, has_texture_points = data.Whole() != 0;
  // The box is stored as two corners. A step of 0 is the lower corner and 65535 the upper one: in
  // a box from 0 to 10, step 13107 is at 2.
  const Vec3 low = data.Point(), size = data.Point() - low;
  constexpr double kSteps = 65535;
  if (points > data.left() / 6) throw Unreadable{"a mesh that ends too early"};
  SceneMesh mesh;
  const auto grid = data.List<uint16_t>(3 * points);
  for (size_t i = 0; i < grid.size(); i += 3)
    mesh.points.insert(mesh.points.end(), {low.x + size.x * grid[i] / kSteps, low.y + size.y * grid[i + 1] / kSteps,
                                           low.z + size.z * grid[i + 2] / kSteps});
  if (faces > data.left() / 8) throw Unreadable{"a mesh that ends too early"};
  for (size_t i = 0; i < faces; ++i) {
    uint32_t corners[4];
    // Small meshes have corners of two bytes, and those of 65535 points or more have four. The
    // points must be in the mesh by now, as AddQuadrangle refers to them.
    for (uint32_t& corner : corners) corner = points < 65535 ? data.Get<uint16_t>() : data.Get<uint32_t>();
    AddQuadrangle(corners, mesh);
  }
  // Parts of normals are signed bytes: 127 becomes 1 and -127 becomes -1. Texture points below go
  // from 0 to 65535 for 0 to 1.
  if (has_normals)
    for (const int8_t part : data.List<int8_t>(3 * points)) mesh.normals.push_back(static_cast<float>(part) / 127);
  if (has_texture_points)
    for (const uint16_t part : data.List<uint16_t>(2 * points))
      mesh.texture_points.push_back(static_cast<float>(part) / 65535);
  return mesh;
}

// --- the file

class OldFileReader {
 public:
  explicit OldFileReader(File& file) : file_(file) {}

  // The position is past a chunk before its content is read, so the next one starts at the right
  // place however far that reading came. A point without a length is different: its content
  // follows in rest itself, and ReadAttributes moves rest up to the end mark.
  void Read(Chunk rest) {
    while (rest.HasChunk()) {
      Chunk chunk = rest.Next();
      file_.losses.Try([&] {
        // Some writers never came back to tell the length of a point.
        if (chunk.type == kPoint && chunk.left() == 0) ReadObject(kPoint, rest);
        else if (chunk.type == kLayer) ReadLayer(chunk);
        else if (chunk.type == kUnit) ReadUnit(chunk);
        else ReadObject(chunk.type, chunk);
      });
    }
  }

 private:
  void ReadUnit(Chunk& data) {
    data.Pass(4);
    // In newer files the numbers are the same up to this one.
    constexpr int kMiles = 10;
    const int unit = data.Whole();
    // Larger numbers have no counterpart that could be looked up, and give a unit of 0.
    file_.unit = unit <= kMiles ? rhino::UnitOf(unit, 0) : 0;
    file_.tolerance = data.Number();
  }

  void ReadLayer(Chunk& data) {
    constexpr int kHidden = 1;
    FileLayer layer;
    while (data.HasChunk()) {
      Chunk part = data.Next();
      if (part.type == kEndOfTable) break;
      if (part.type == kLayerName) layer.name = ReadText(part);
      else if (part.type == kMaterialColor) layer.color = ColorOf(part.value);
      else if (part.type == kLayerState) layer.is_visible = part.value != kHidden;
    }
    // Layers have no number of their own in this release. They are counted from 0 in file order,
    // and the layer number of an object refers to that count.
    file_.layers.emplace(static_cast<int>(file_.layers.size()), std::move(layer));
  }

  // Up to the chunk that has the shape, where there is one.
  void ReadAttributes(Chunk& data, uint32_t end, Object& object) {
    // Collects what stands around a shape until a chunk of type end. A material is gathered on the
    // way and stored only if some part of it says something.
    Attributes& attributes = object.attributes;
    FileMaterial material;
    bool has_material = false;
    std::string hidden_layer;
    while (data.HasChunk()) {
      // The copy allows a step back: a chunk that holds the shape must still be there for the Find
      // of the caller, whereas an end mark is used up.
      Chunk before = data, part = data.Next();
      if (part.type == end) {
        if (end != kEndOfTable) data = before;
        break;
      }
      switch (part.type) {
        case kLayerNumber:
          attributes.layer = static_cast<int>(part.value);
          break;
        case kName:
          attributes.name = ReadText(part);
          break;
        case kColor:
          attributes.color = ColorOf(part.value);
          break;
        case kMaterialColor:
          // White stands for no material colour, whatever the highest byte says.
          if ((part.value & 0xffffff) == 0xffffff) break;
          material.diffuse = ColorOf(part.value);
          // The highest byte counts in hundredths and is brought to the scale of up to 255 that
          // Looks expects: 50 becomes 127.5, which is half.
          material.shininess = static_cast<double>(part.value >> 24 & 0xff) / 100 * 255;
          has_material = true;
          break;
        case kTransparency:
          // 51 becomes 0.2. Full opacity alone, a 0, is no reason to make a material.
          material.transparency = static_cast<double>(std::clamp<int64_t>(part.value, 0, 255)) / 255;
          has_material |= material.transparency > 0;
          break;
        case kPicture: {
          Texture texture;
          // Use 1 is the one that Looks takes for colours.
          texture.file = ReadText(part), texture.use = 1;
          has_material |= !texture.file.empty();
          if (!texture.file.empty()) material.textures.push_back(std::move(texture));
          break;
        }
        case kMore: {
          // Both sizes come first, then the name, then the data that the name explains.
          const size_t name_size = part.Get<uint32_t>(), size = part.Get<uint32_t>();
          const std::string name(part.Take(name_size));
          // Dots and arrows are points with such a note. Their shape must therefore be set before
          // the attributes are read, as ReadObject does for points.
          const auto* const point = std::get_if<OldPoint>(&object.shape);
          if (name.starts_with("RhHidePrevLayer")) {
            hidden_layer = TextIn(part.Take(size)), attributes.is_hidden = true;
          } else if (name.starts_with("RhAnnotateDot") && point) {
            Annotation dot;
            // The dot is completed before it replaces the shape, because point refers into that
            // shape and is invalid afterwards.
            dot.plane.origin = point->point, dot.text = TextIn(part.Take(size));
            object.shape = std::move(dot);
          } else if (name.starts_with("RhAnnotateArrow") && point) {
            // The second end of the arrow is stored relative to the point: (0, 2, 0) at a point
            // (1, 0, 0) leads to (1, 2, 0).
            object.shape = ArrowFrom(point->point, point->point + part.Point());
          }
          break;
        }
      }
    }
    // What is hidden lies on a layer of its own, and knows where it was before.
    for (const auto& [index, layer] : file_.layers)
      if (!hidden_layer.empty() && layer.name == hidden_layer) attributes.layer = index;
    if (!has_material) return;
    // Materials belong to single objects here. The new one gets the size of the table as its
    // number, and the source must be set too, or MaterialOf would ask the layer.
    attributes.material = static_cast<int>(file_.materials.size()), attributes.material_source = FromObject;
    file_.materials.emplace(attributes.material, std::move(material));
  }

  // Texts and leaders return from within the switch. Dimensions go on to the common end, where
  // their text follows the points.
  static Annotation ReadAnnotation(uint32_t type, Chunk& data) {
    using Shape = Annotation::Shape;
    constexpr int kDiameter = 7;
    Annotation result;
    data.Pass(4);
    const int use = data.Whole();
    result.plane = {data.Point(), Normalized(data.Point()), Normalized(data.Point())};
    const auto read_points = [&](size_t count) {
      // Points are kept as two coordinates in the plane of the annotation; the third one is
      // dropped.
      for (const Vec3 point : data.List<Vec3>(count)) result.points.push_back({point.x, point.y});
    };
    double radius = 0;
    switch (type) {
      case kTextBlock:
        result.text = ReadText(data);
        data.Pass(2 * 4);
        ReadText(data);  // its font
        data.Pass(4);
        result.style.height = data.Number();
        return result;
      case kLeader:
        result.shape = Shape::Leader;
        data.Pass(2 * 4);
        read_points(data.Count(sizeof(Vec3)));
        return result;
      case kLinear:
        result.shape = Shape::Linear;
        read_points(11);
        break;
      case kAngular:
        result.shape = Shape::Angular;
        data.Pass(sizeof(double));
        radius = data.Number();
        data.Pass(4 * sizeof(double));
        read_points(5);
        // The points have to be in the result before it is passed on, while the radius comes
        // before them in the file and is held until then.
        PutOnArc(result, radius);
        break;
      default:
        result.shape = use == kDiameter ? Shape::Diameter : Shape::Radius;
        read_points(5);
    }
    result.text = ReadText(data);
    // The second text is read in any case, to keep the position right for what follows, but used
    // only if the first is empty.
    if (const std::string usual = ReadText(data); result.text.empty()) result.text = usual;
    result.anchor = {0.5, 0};
    data.Pass(3 * 4);
    return result;
  }

  // A cone above its base.
  static Ref<AmbientLight> ReadLight(Chunk& data) {
    // The light sits at the tip, height above the base, and shines back down to it. The angle is
    // between the axis and the side: a radius equal to the height gives 45 degrees, in radians.
    const Placement base{data.Point(), Normalized(data.Point()), Normalized(data.Point())};
    const double radius = data.Number(), height = data.Number();
    auto light = Make<SpotLight>();
    light->location = base.origin + base.Z() * height, light->direction = base.Z() * -1;
    light->fall_off_angle = std::atan2(radius, height);
    return Ref<AmbientLight>(light.get());
  }

  void ReadObject(uint32_t type, Chunk& data) {
    // Objects of this release have no record to refer to, so an empty chunk of the same release
    // takes its place.
    Object object{{}, {{}, Chunk(file_.release, {}), {}}};
    switch (type) {
      case kPoint:
        // For points, meshes and annotations the shape comes first and attributes follow up to the
        // end mark. Curves, faces and shells have attributes first, which end at the chunk with
        // the shape.
        object.shape = OldPoint{data.Point()};
        ReadAttributes(data, kEndOfTable, object);
        break;
      case kMeshObject:
        object.shape = ReadPackedMesh(Find(data, kPackedMesh));
        ReadAttributes(data, kEndOfTable, object);
        break;
      case kCurve:
        ReadAttributes(data, kCurve + kContent, object);
        object.shape = ReadPieces(Find(data, kCurve + kContent));
        break;
      case kFace:
        ReadAttributes(data, kFace + kContent, object);
        object.shape = BodyReader().ReadSingleFace(Find(data, kFace + kContent));
        break;
      case kShell:
        ReadAttributes(data, kShell + kContent, object);
        object.shape = BodyReader().ReadShell(Find(data, kShell + kContent));
        break;
      case kTextBlock:
      case kLeader:
      case kLinear:
      case kAngular:
      case kRadial:
        object.shape = ReadAnnotation(type, data);
        ReadAttributes(data, kEndOfTable, object);
        break;
      case kLight:
        // Lights go to a list of their own without attributes, so they skip the common end that
        // adds an object.
        file_.lights.push_back(ReadLight(data));
        return;
      default:
        return;  // how the windows of the program look
    }
    file_.objects.push_back(std::move(object));
  }

  File& file_;
};

}  // namespace

void ReadOldFile(Chunk content, File& file) { OldFileReader(file).Read(std::move(content)); }

}  // namespace kvn::kernel::rhino
