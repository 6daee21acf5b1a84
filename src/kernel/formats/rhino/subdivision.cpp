/*
 * Reads the coarsest net of a subdivision surface, refines it and gives a mesh of quadrangles.
 * NetReader turns the file's numbers for points, edges and faces into indexes of a Net, which
 * works only in that order, as each kind refers to the one before. Subdivided then builds a finer
 * Net from the sums in Surroundings, up to three times, and LimitOf moves the points onto the
 * surface. The first round makes each face a quadrangle, which LimitOf and the mesh rely on, so it
 * can't be left out.
 */
#include "kernel/formats/rhino/subdivision.h"

#include <algorithm>
#include <array>

#include "kernel/formats/rhino/mesh.h"

namespace kvn::kernel::rhino {
namespace {

// These are compared with bytes from the file, so the numbers are fixed. A dart moves as a smooth
// point does.
enum Tag : uint8_t { kSmooth = 1, kCrease = 2, kCorner = 3, kDart = 4 };

// The rules are those of Catmull and Clark. Beside creases, an edge leans towards the end that lies there; edges may
// also be sharp for some rounds only.
struct Net {
  struct Edge {
    std::array<uint32_t, 2> ends{};
    bool is_crease = false;
    std::array<double, 2> lean{0.5, 0.5};  // the weight of an end when the other one is smooth
    // For each end, how many more rounds it stays sharp; a fraction blends the sharp and the
    // smooth rule.
    std::array<double, 2> sharpness{};
  };
  struct Use {
    uint32_t edge = 0;
    bool is_backwards = false;
  };

  // The flag serves as index: forwards starts at ends[0], backwards at ends[1]. Corner i of a face
  // is the start of its use i.
  uint32_t StartOf(Use use) const { return edges[use.edge].ends[use.is_backwards]; }

  std::vector<Vec3> points;
  std::vector<uint8_t> tags;  // of the points
  std::vector<Edge> edges;
  std::vector<std::vector<Use>> faces;
};

// What lies around each point.
struct Surroundings {
  struct Sum {
    Vec3 sum;
    int count = 0;
    void Add(Vec3 point) { sum += point, ++count; }
  };
  explicit Surroundings(const Net& net)
      : neighbours(net.points.size()),
        on_creases(neighbours),
        sharp(neighbours),
        centres(neighbours),
        sharpness(net.points.size()) {
    for (const Net::Edge& edge : net.edges)
      for (int i = 0; i < 2; ++i) {
        const uint32_t here = edge.ends[i];
        const Vec3 there = net.points[edge.ends[1 - i]];
        neighbours[here].Add(there);
        // A crease counts as a crease only, whatever its sharpness says.
        if (edge.is_crease) on_creases[here].Add(there);
        else if (edge.sharpness[i] > 0)
          sharp[here].Add(there), sharpness[here] = std::max(sharpness[here], edge.sharpness[i]);
      }
    for (const auto& face : net.faces) {
      Vec3 sum;
      for (const Net::Use use : face) sum += net.points[net.StartOf(use)];
      // The size can't be zero, as the reader drops faces of fewer than three edges and Subdivided
      // makes only quadrangles.
      middles.push_back(sum * (1. / static_cast<double>(face.size())));
      for (const Net::Use use : face) centres[net.StartOf(use)].Add(middles.back());
    }
  }

  // neighbours has to be declared first: the constructor copies it, still empty, to size the
  // others.
  std::vector<Sum> neighbours, on_creases, sharp, centres;
  std::vector<double> sharpness;
  std::vector<Vec3> middles;  // of the faces
};

Vec3 Blend(Vec3 a, Vec3 b, double share) { return a * (1 - share) + b * share; }

Vec3 NewPoint(const Net& net, const Surroundings& around, uint32_t i) {
  const Vec3 point = net.points[i];
  const auto& crease = around.on_creases[i];
  const auto on_line = [&](Vec3 ends) { return point * 0.75 + ends * 0.125; };
  if (net.tags[i] == kCorner) return point;
  Vec3 moved = point;
  if (net.tags[i] == kCrease) {
    // Takes 3/4 of the point and 1/8 of each end along the crease. With another number of creases
    // than two the point stays.
    if (crease.count == 2) moved = on_line(crease.sum);
  } else if (const int n = around.neighbours[i].count; n > 0 && n == around.centres[i].count) {
    moved = (around.centres[i].sum * (1. / n) + around.neighbours[i].sum * (1. / n) + point * (n - 2.)) * (1. / n);
  }
  const auto& sharp = around.sharp[i];
  const int lines = sharp.count + crease.count;
  if (!sharp.count || lines < 2) return moved;
  // Two lines through the point act as a crease, more hold it as a corner. A sharpness of 0.5 goes
  // halfway there, 1 or more all the way.
  return Blend(moved, lines == 2 ? on_line(sharp.sum + crease.sum) : point, std::min(around.sharpness[i], 1.));
}

// The order of the new things is fixed, as indexes are worked out from it: old points, then one
// for each edge, then one for each face. Edge i becomes 2i, from its first end to the new point,
// and 2i + 1, from there to its second end; behind all halves come the edges to the face centres.
Net Subdivided(const Net& net) {
  const Surroundings around(net);
  const auto point_count = static_cast<uint32_t>(net.points.size()),
             edge_count = static_cast<uint32_t>(net.edges.size());
  Net finer;
  for (uint32_t i = 0; i < point_count; ++i) finer.points.push_back(NewPoint(net, around, i));
  finer.tags = net.tags;

  std::vector<Surroundings::Sum> beside(edge_count);  // the middles of faces
  for (size_t f = 0; f < net.faces.size(); ++f)
    for (const Net::Use use : net.faces[f]) beside[use.edge].Add(around.middles[f]);
  for (uint32_t i = 0; i < edge_count; ++i) {
    const Net::Edge& edge = net.edges[i];
    const Vec3 a = net.points[edge.ends[0]], b = net.points[edge.ends[1]], middle = (a + b) * 0.5;
    Vec3 point = middle;
    // Creases and edges without exactly two faces are split in the middle.
    if (!edge.is_crease && beside[i].count == 2) {
      const bool leans[2] = {net.tags[edge.ends[0]] != kSmooth, net.tags[edge.ends[1]] != kSmooth};
      // The mean of both ends and both face middles.
      point = (middle * 2 + beside[i].sum) * 0.25;
      // Only where a single end isn't smooth. leans[1] picks the weight of that end: 0.5 shifts
      // nothing, 0.6 shifts by 0.075 of the edge towards it.
      if (leans[0] != leans[1]) point += (leans[0] ? a - b : b - a) * (0.75 * (edge.lean[leans[1]] - 0.5));
      point = Blend(point, middle, std::min((edge.sharpness[0] + edge.sharpness[1]) / 2, 1.));
    }
    finer.points.push_back(point);
    finer.tags.push_back(edge.is_crease ? kCrease : kSmooth);
    // Each round uses up one: ends of 2.5 and 0.5 become 1.5 and 0 with 0.75 between them, so the
    // halves get 1.5 to 0.75 and 0.75 to 0.
    const std::array sharp{std::max(edge.sharpness[0] - 1, 0.), std::max(edge.sharpness[1] - 1, 0.)};
    const double between = (sharp[0] + sharp[1]) / 2;
    const uint32_t there = point_count + i;
    finer.edges.push_back({{edge.ends[0], there}, edge.is_crease, {edge.lean[0], 0.5}, {sharp[0], between}});
    finer.edges.push_back({{there, edge.ends[1]}, edge.is_crease, {0.5, edge.lean[1]}, {between, sharp[1]}});
  }
  for (size_t f = 0; f < net.faces.size(); ++f) {
    const auto& face = net.faces[f];
    const auto centre = static_cast<uint32_t>(finer.points.size()), first = static_cast<uint32_t>(finer.edges.size());
    finer.points.push_back(around.middles[f]);
    finer.tags.push_back(kSmooth);
    for (const Net::Use use : face) finer.edges.push_back({{point_count + use.edge, centre}});
    for (size_t i = 0; i < face.size(); ++i) {
      const size_t before = (i + face.size() - 1) % face.size();
      const Net::Use from = face[i], to = face[before];
      // One quadrangle for each corner: from the corner to the middle of its edge, to the centre,
      // to the middle of the edge before and back. A backwards use starts at ends[1], so its first
      // half is 2 * edge + 1. The sense of the old face is kept.
      finer.faces.push_back({{2 * from.edge + from.is_backwards, from.is_backwards},
                             {first + static_cast<uint32_t>(i), false},
                             {first + static_cast<uint32_t>(before), true},
                             {2 * to.edge + !to.is_backwards, to.is_backwards}});
    }
  }
  return finer;
}

// Where each point of a net of quadrangles ends when that is subdivided forever.
std::vector<Vec3> LimitOf(const Net& net) {
  const Surroundings around(net);
  std::vector<Vec3> limit = net.points;
  for (size_t i = 0; i < limit.size(); ++i) {
    const auto& [sum, count] = around.neighbours[i];
    // Reads the points of net, not those already moved; corners and open borders fall through both
    // tests and stay.
    if (net.tags[i] == kCrease && around.on_creases[i].count == 2)
      limit[i] = (net.points[i] * 4 + around.on_creases[i].sum) * (1. / 6);
    if ((net.tags[i] == kSmooth || net.tags[i] == kDart) && count > 0 && count == around.centres[i].count)
      limit[i] = (net.points[i] * (count * (count - 1.)) + sum * 2 + around.centres[i].sum * 4) *
                 (1. / (count * (count + 5.)));
  }
  return limit;
}

// --- in files

class NetReader {
 public:
  explicit NetReader(Chunk& data) : data_(data), is_new_(data.release().format >= 70) {}

  Net Read() {
    data_.Pass(2 + 3 + 6 * sizeof(double));
    const auto numbers = data_.List<uint32_t>(4);  // the first of the points, edges and faces, and behind the last
    // Sorted bounds keep the differences from wrapping, and the total is held against the bytes
    // left, so a false count fails before the loops. Bounds of 1, 9, 21 and 27 mean 8 points, 12
    // edges and 6 faces.
    if (!std::ranges::is_sorted(numbers) || numbers[3] - numbers[0] > data_.left() / 20)
      throw Unreadable{"a net that ends too early"};
    Net net;
    for (uint32_t i = numbers[0]; i < numbers[1]; ++i) ReadPoint(net);
    for (uint32_t i = numbers[1]; i < numbers[2]; ++i) {
      PassHead();
      Net::Edge& edge = net.edges.emplace_back();
      edge.is_crease = data_.Get<uint8_t>() == kCrease;
      data_.Pass(2);
      edge.lean = {data_.Number(), data_.Number()};
      edge.sharpness[0] = edge.sharpness[1] = data_.Number();
      const auto ends = ReadLinks();
      if (ends.size() != 2) throw Unreadable{"an edge without ends"};
      for (int k = 0; k < 2; ++k) {
        edge.ends[k] = ends[k].first - numbers[0];
        // A number below the first point wraps to a huge one, so this one test catches both sides.
        if (edge.ends[k] >= net.points.size()) throw Unreadable{"an edge without ends"};
      }
      // Read only to get past them; the faces name their edges themselves.
      ReadLinks();
      constexpr int kTwoValues = 80;
      // A second sharpness may follow from here on, else both ends share the first. The end mark
      // in its place has been read already, so PassRest must not look for another.
      if (data_.release().format >= kTwoValues) {
        if (const auto size = data_.Get<uint8_t>(); size == sizeof(double)) edge.sharpness[1] = data_.Number();
        else if (size == kEnd) continue;
      }
      PassRest();
    }
    for (uint32_t i = numbers[2]; i < numbers[3]; ++i) {
      PassHead();
      data_.Pass(2 * 4 + 2);
      auto& face = net.faces.emplace_back();
      for (const auto& [number, flags] : ReadLinks()) {
        if (number - numbers[1] >= net.edges.size()) throw Unreadable{"a face without edges"};
        face.push_back({number - numbers[1], (flags & 1) != 0});
      }
      // Surroundings and Subdivided count on faces with corners.
      if (face.size() < 3) net.faces.pop_back();
      PassRest();
    }
    return net;
  }

 private:
  static constexpr uint8_t kEnd = 255, kChunk = 254;

  void ReadPoint(Net& net) {
    PassHead();
    net.tags.push_back(data_.Get<uint8_t>());
    net.points.push_back(data_.Point());
    data_.Pass(2 * 2);
    if (data_.Flag()) data_.Pass(101 * data_.Count(101));  // what the writer knew of the surface there
    ReadLinks(), ReadLinks();
    PassRest();
  }

  void PassHead() {
    data_.Pass(4 + 4 + 2);
    if (is_new_) return PassRest();
    for (int i = 0; i < 2; ++i)
      if (data_.Flag()) data_.Pass(3 * sizeof(double));
  }

  // Each thing that newer writers add comes with its size.
  void PassRest() {
    // Older files have a single byte here. In newer ones a 24 means 24 bytes to pass, 254 a chunk,
    // and 255 ends the list.
    if (!is_new_) return data_.Pass(1);
    for (uint8_t size = data_.Get<uint8_t>(); size != kEnd; size = data_.Get<uint8_t>())
      if (size == kChunk) data_.PassChunk();
      else data_.Pass(size);
  }

  std::vector<std::pair<uint32_t, uint8_t>> ReadLinks() {
    std::vector<std::pair<uint32_t, uint8_t>> links(data_.Get<uint16_t>());
    for (auto& [number, flags] : links) number = data_.Get<uint32_t>(), flags = data_.Get<uint8_t>();
    return links;
  }

  Chunk& data_;
  const bool is_new_;
};

}  // namespace

SceneMesh ReadSubdivisionSurface(Chunk& data) {
  if (!data.Flag()) throw Unreadable{"an empty net"};
  Version version;
  Chunk all = data.Next(version);
  if (all.Whole() < 1) throw Unreadable{"an empty net"};
  all.Pass(3 * 4 + 6 * sizeof(double));
  Chunk coarsest = all.Next(version);
  Net net = NetReader(coarsest).Read();
  constexpr int kRounds = 3;
  constexpr size_t kManyFaces = 50'000;
  // The first round always runs; others follow only below the limit, since each makes four faces
  // of a quadrangle. 1,000 quadrangles grow to 64,000 in three rounds, while 20,000 stop at 80,000
  // after one.
  for (int i = 0; i < kRounds && (i == 0 || net.faces.size() < kManyFaces); ++i) net = Subdivided(net);

  SceneMesh mesh;
  // The limit keeps the order of the points, so the indexes of the faces hold for the mesh.
  for (const Vec3 point : LimitOf(net)) mesh.points.insert(mesh.points.end(), {point.x, point.y, point.z});
  for (const auto& face : net.faces) {
    uint32_t corners[4];
    for (int i = 0; i < 4; ++i) corners[i] = net.StartOf(face[i]);
    AddQuadrangle(corners, mesh);
  }
  return mesh;
}

}  // namespace kvn::kernel::rhino
