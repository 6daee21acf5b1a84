#include "kernel/formats/u3d/mesh_refiner.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel::u3d {
namespace {

// The predictions of normals below choose between values that are often equal but for rounding. So each operation has
// to round to float, in this order, as it did when the file was written.
float DotOf(const Float3& a, const Float3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

Float3 UnitOf(const Float3& v) {
  const float length = std::sqrt(DotOf(v, v));
  if (length == 0) return v;
  const float scale = 1 / length;
  return {v[0] * scale, v[1] * scale, v[2] * scale};
}

bool IsTiny(const Float3& v) { return std::max({std::abs(v[0]), std::abs(v[1]), std::abs(v[2])}) < 1e-7f; }

// The null vector for a face without area.
Float3 FaceNormal(const Resource& mesh, uint32_t face) {
  const Corners& at = mesh.positions_of[face];
  const Float3 &a = mesh.positions[at[0]], &b = mesh.positions[at[1]], &c = mesh.positions[at[2]];
  Float3 u{b[0] - a[0], b[1] - a[1], b[2] - a[2]}, v{c[0] - a[0], c[1] - a[1], c[2] - a[2]};
  if (IsTiny(u) || IsTiny(v)) return {};
  u = UnitOf(u), v = UnitOf(v);
  const Float3 normal{u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]};
  return IsTiny(normal) ? Float3{} : UnitOf(normal);
}

float SineOf(float angle) { return static_cast<float>(std::sin(double{angle})); }

// The way from one direction to another, as far as the weight says.
Float3 Between(float weight, const Float3& from, const Float3& to) {
  float cosine = DotOf(from, to);
  const float sign = cosine < 0 ? -1 : 1;
  cosine *= sign;
  float keep = 1 - weight, take = weight;
  if (1 - cosine > 1e-6f) {
    const float angle = static_cast<float>(std::acos(std::min(1.0, double{cosine}))), sine = SineOf(angle);
    keep = SineOf((1 - weight) * angle) / sine, take = SineOf(weight * angle) / sine;
  }
  Float3 result;
  for (int i = 0; i < 3; ++i) result[i] = keep * from[i] + take * (sign * to[i]);
  return result;
}

// Directions that stand for those of the faces around a position: as different as can be, then each moved to the middle
// of the faces that are nearest to it.
std::vector<Float3> PredictedNormals(const std::vector<Float3>& faces, uint32_t count, BlockReader& in) {
  std::vector<Float3> picked;
  if (!faces.empty()) picked.push_back(faces[0]);
  in.Spend(uint64_t{count} * (faces.size() + 1));
  std::vector<float> nearest(faces.size(), -2);  // to any that is picked
  while (picked.size() < count) {
    float best = 1;
    Float3 pick = faces.empty() ? Float3{} : faces[0];
    for (size_t i = 0; i < faces.size(); ++i) {
      nearest[i] = std::max(nearest[i], DotOf(faces[i], picked.back()));
      if (nearest[i] < best) best = nearest[i], pick = faces[i];
    }
    picked.push_back(pick);
  }
  std::vector<uint32_t> members(picked.size());
  for (const Float3& face : faces) {
    size_t best = 0;
    float best_cosine = DotOf(face, picked[0]);
    for (size_t i = 1; i < picked.size(); ++i)
      if (const float cosine = DotOf(face, picked[i]); cosine > best_cosine) best_cosine = cosine, best = i;
    picked[best] = Between(1 / static_cast<float>(++members[best]), picked[best], face);
  }
  return picked;
}

// The prediction turned by a rotation whose axis and sign of the cosine are stored.
Float3 ReadNormal(BlockReader& in, float quant, const Float3& prediction) {
  const uint32_t signs = in.Adaptive<uint8_t>(41);
  double turn[3];
  for (uint32_t i = 0; i < 3; ++i) {
    turn[i] = double{quant} * in.Adaptive(42 + i);
    if (signs >> (i + 1) & 1) turn[i] = -turn[i];
  }
  const auto [x, y, z] = turn;
  double w = std::sqrt(std::max(0.0, 1 - x * x - y * y - z * z));
  if (signs & 1) w = -w;
  const double a = prediction[0], b = prediction[1], c = prediction[2];
  return {static_cast<float>(a * w + b * z - c * y), static_cast<float>(b * w + c * x - a * z),
          static_cast<float>(c * w + a * y - b * x)};
}

void SortSet(std::vector<uint32_t>& set) {
  std::sort(set.begin(), set.end(), std::greater());
  set.erase(std::unique(set.begin(), set.end()), set.end());
}

uint32_t ElementOf(const std::vector<uint32_t>& set, uint32_t place) {
  if (place >= set.size()) throw Unreadable{"a point that is missing"};
  return set[place];
}

struct Contexts {
  uint32_t count, signs;
  std::array<uint32_t, 4> parts;
};
constexpr Contexts kNewValues[] = {
    {99, 100, {60, 61, 62, 63}}, {101, 102, {60, 61, 62, 63}}, {123, 103, {33, 34, 35, 36}}};
constexpr uint32_t kMovedValues[] = {104, 109, 114};  // and the four behind each

uint32_t ListOf(uint32_t channel) { return std::min(channel, Resource::kTexture); }

}  // namespace

MeshRefiner::MeshRefiner(Resource& mesh) : mesh_(mesh), faces_at_(mesh.positions.size()) {
  for (uint32_t face = 0; face < mesh.positions_of.size(); ++face)
    for (const uint32_t position : mesh.positions_of[face])
      if (std::vector<uint32_t>& faces = faces_at_[position]; faces.empty() || faces.back() != face)
        faces.push_back(face);
}

void MeshRefiner::Read(BlockReader& in) {
  in_ = &in;
  for (Corners& values : last_values_) values = {};
  const uint32_t start = in.U32(), end = in.U32();
  if (start != mesh_.positions.size()) throw Unreadable{"a piece that is missing"};
  for (uint32_t i = start; i < end; ++i) Update(i);
}

void MeshRefiner::Update(uint32_t added) {
  in_->Spend(kWorkPerElement);
  added_ = added;
  split_ = in_->Range(added);
  if (added > 0 && split_ >= added) throw Unreadable{"a point that is missing"};
  faces_at_.emplace_back();
  marks_.resize(added + 1);
  if (added == 0) split_ = 0;  // itself, with nothing around it
  in_->Spend(faces_at_[split_].size() * (1 + mesh_.channels.size()));

  neighbours_ = NeighboursOf(split_);
  split_values_.clear();
  for (uint32_t channel = 0; channel < mesh_.channels.size(); ++channel)
    split_values_.push_back(ValuesAt(channel, split_));
  ReadNewValues();
  ReadNewFaces();
  ReadMoves();
  changes_.clear();
  for (const uint32_t face : moved_) ReadMovedCorners(face);
  for (NewFace& face : new_faces_)
    for (uint32_t channel = 0; channel < mesh_.channels.size(); ++channel)
      face.values.push_back(mesh_.Has(face.shading, channel) ? ReadValues(channel, face) : Corners{});

  // All is read that speaks of the mesh as it was.
  Set touched;
  for (const uint32_t face : moved_)
    touched.insert(touched.end(), mesh_.positions_of[face].begin(), mesh_.positions_of[face].end());
  for (const NewFace& face : new_faces_) touched.insert(touched.end(), {split_, added_, face.third});
  mesh_.positions.push_back(
      ReadPosition(*in_, mesh_.position_quant, added > 0 ? Float3(mesh_.positions[split_]) : Float3{}));
  for (const Change& change : changes_) (*change.corners)[change.corner] = change.value;
  MoveFaces();
  for (const NewFace& face : new_faces_) AddFace(face);
  if (!mesh_.has_normals) return;
  SortSet(touched);
  for (const uint32_t position : touched) ReadNormals(position);
  if (mesh_.normals.size() > 2 * used_normals_ + mesh_.positions_of.size() + 10'000) DropUnusedNormals();
}

void MeshRefiner::ReadNewValues() {
  const float quants[] = {mesh_.diffuse_quant, mesh_.specular_quant, mesh_.texture_quant};
  for (uint32_t list = 0; list < 3; ++list) {
    std::vector<Float4>& values = mesh_.values[list];
    first_value_[list] = static_cast<uint32_t>(values.size());
    const uint32_t count = in_->Adaptive<uint16_t>(kNewValues[list].count);
    if (count == 0) continue;
    Float4 prediction{};
    if (list < split_values_.size() && !split_values_[list].empty()) {
      for (const uint32_t value : split_values_[list])
        for (int i = 0; i < 4; ++i) prediction[i] += values[value][i];
      for (float& part : prediction) part /= static_cast<float>(split_values_[list].size());
    }
    for (uint32_t i = 0; i < count; ++i) {
      in_->Spend(kWorkPerElement / 2);
      if (list < Resource::kTexture) {
        values.push_back(ReadColor(*in_, kNewValues[list].signs, quants[list], prediction));
        continue;
      }
      const auto difference = ReadDifference<4>(*in_, kNewValues[list].signs, kNewValues[list].parts, quants[list]);
      Float4& value = values.emplace_back(prediction);
      for (int j = 0; j < 4; ++j) value[j] += static_cast<float>(difference[j]);
    }
  }
}

void MeshRefiner::ReadNewFaces() {
  new_faces_.clear();
  for (uint32_t count = in_->Adaptive(1); count > 0; --count) {
    in_->Spend(kWorkPerElement);
    NewFace face;
    face.shading = in_->Adaptive(65);
    if (face.shading >= mesh_.shadings.size()) throw Unreadable{"a shading that is missing"};
    const bool is_left = in_->Adaptive<uint8_t>(2) == 1;
    face.split_corner = is_left ? 0 : 1;
    if (in_->Adaptive<uint8_t>(3) == 1) {
      face.third = ElementOf(neighbours_, in_->Adaptive(4));
    } else {
      face.third = in_->Range(added_);
      if (face.third >= added_) throw Unreadable{"a point that is missing"};
      const auto place = std::lower_bound(neighbours_.begin(), neighbours_.end(), face.third, std::greater());
      if (place == neighbours_.end() || *place != face.third) neighbours_.insert(place, face.third);
      in_->Spend(neighbours_.size() / 16);
    }
    SetMark(face.third, is_left ? Left : Right);
    new_faces_.push_back(face);
  }
}

void MeshRefiner::ReadMoves() {
  moved_.clear();
  const std::vector<uint32_t>& faces = faces_at_[split_];
  for (size_t i = faces.size(); i-- > 0;) {
    const Corners& positions = mesh_.positions_of[faces[i]];
    const uint32_t corner = CornerAt(faces[i], split_);
    const uint32_t next = positions[(corner + 1) % 3], after = positions[(corner + 2) % 3];
    const uint32_t group = marks_[next] & Right        ? 1
                           : marks_[after] & Right     ? 2
                           : marks_[next] & Left       ? 2
                           : marks_[after] & Left      ? 1
                           : HasMark(positions, Moves) ? 3
                           : HasMark(positions, Stays) ? 4
                                                       : 0;
    const bool moves = in_->Adaptive<uint8_t>(15 + group) == 1;
    if (moves) moved_.push_back(faces[i]);
    for (const uint32_t position : {next, after}) SetMark(position, moves ? Moves : Stays);
  }
  for (const uint32_t position : marked_) marks_[position] = 0;
  marked_.clear();
}

// What a face has at the corner that goes to the new position.
void MeshRefiner::ReadMovedCorners(uint32_t face) {
  const uint32_t corner = CornerAt(face, split_);
  changes_.push_back({&mesh_.positions_of[face], corner, added_});
  for (uint32_t channel = 0; channel < mesh_.channels.size(); ++channel) {
    if (!mesh_.Has(mesh_.shading_of[face], channel)) continue;
    const uint32_t contexts = kMovedValues[ListOf(channel)];
    if (in_->Adaptive<uint8_t>(contexts) != 1) continue;  // stays as it is
    const uint32_t way = in_->Adaptive<uint8_t>(contexts + 1);
    const uint32_t value = way == 1   ? first_value_[ListOf(channel)] + in_->Adaptive(contexts + 2)
                           : way == 2 ? ElementOf(split_values_[channel], in_->Adaptive(contexts + 3))
                                      : in_->Adaptive(contexts + 4);
    if (value >= mesh_.ValuesOf(channel).size()) throw Unreadable{"a point that is missing"};
    changes_.push_back({&mesh_.channels[channel][face], corner, value});
  }
}

void MeshRefiner::MoveFaces() {
  if (moved_.empty()) return;
  std::vector<uint32_t>& at_split = faces_at_[split_];
  std::vector<uint32_t>& at_added = faces_at_[added_];
  at_added.assign(moved_.rbegin(), moved_.rend());
  std::vector<uint32_t> rest;
  std::set_difference(at_split.begin(), at_split.end(), at_added.begin(), at_added.end(), std::back_inserter(rest));
  at_split = std::move(rest);
}

void MeshRefiner::AddFace(const NewFace& face) {
  const auto number = static_cast<uint32_t>(mesh_.positions_of.size());
  Corners positions{added_, added_, face.third};
  positions[face.split_corner] = split_;
  mesh_.shading_of.push_back(face.shading);
  mesh_.positions_of.push_back(positions);
  mesh_.normals_of.emplace_back();
  for (uint32_t channel = 0; channel < mesh_.channels.size(); ++channel)
    mesh_.channels[channel].push_back(face.values[channel]);
  for (const uint32_t position : positions)
    if (std::vector<uint32_t>& faces = faces_at_[position]; faces.empty() || faces.back() != number)
      faces.push_back(number);
}

// Of the corners of a new face. Each may be that of the last new face.
Corners MeshRefiner::ReadValues(uint32_t channel, const NewFace& face) {
  const bool is_texture = channel >= Resource::kTexture;
  const uint32_t same = in_->Adaptive<uint8_t>(is_texture ? 39 : 56);
  Corners& last = last_values_[ListOf(channel)];  // at the split, the added and the third position
  for (int i = 0; i < 3; ++i) {
    if (same >> i & 1) continue;
    if (in_->Adaptive<uint8_t>(is_texture ? 29 : 55) == 2) {
      const uint32_t place = in_->Adaptive(is_texture ? 121 : 119);
      last[i] = i < 2 ? ElementOf(split_values_[channel], place) : ElementOf(ValuesAt(channel, face.third), place);
    } else {
      last[i] = in_->Adaptive(is_texture ? 122 : 120);
    }
  }
  const size_t count = mesh_.ValuesOf(channel).size();
  for (const uint32_t value : last)
    if (value >= count) throw Unreadable{"a point that is missing"};
  Corners values{last[1], last[1], last[2]};
  values[face.split_corner] = last[0];
  return values;
}

void MeshRefiner::ReadNormals(uint32_t position) {
  const uint32_t count = in_->Adaptive(40);
  const std::vector<uint32_t>& faces = faces_at_[position];
  in_->Spend(faces.size());
  std::vector<Float3> directions;
  for (size_t i = faces.size(); i-- > 0;)
    if (const Float3 normal = FaceNormal(mesh_, faces[i]); normal != Float3{}) directions.push_back(normal);
  const std::vector<Float3> predictions = PredictedNormals(directions, count, *in_);
  const auto first = static_cast<uint32_t>(mesh_.normals.size());
  for (uint32_t i = 0; i < count; ++i) mesh_.normals.push_back(ReadNormal(*in_, mesh_.normal_quant, predictions[i]));
  for (size_t i = faces.size(); i-- > 0;) {
    const uint32_t normal = in_->Adaptive(45);
    if (normal >= count) throw Unreadable{"a normal that is missing"};
    mesh_.normals_of[faces[i]][CornerAt(faces[i], position)] = first + normal;
  }
}

// Every update gives the faces around it new ones.
void MeshRefiner::DropUnusedNormals() {
  std::vector<uint32_t> places(mesh_.normals.size(), ~0u);
  std::vector<Float3> used;
  for (Corners& corners : mesh_.normals_of)
    for (uint32_t& corner : corners) {
      if (corner >= places.size()) continue;  // a mesh without any
      if (places[corner] == ~0u)
        places[corner] = static_cast<uint32_t>(used.size()), used.push_back(mesh_.normals[corner]);
      corner = places[corner];
    }
  mesh_.normals = std::move(used);
  used_normals_ = mesh_.normals.size();
}

MeshRefiner::Set MeshRefiner::NeighboursOf(uint32_t position) const {
  Set neighbours;
  for (const uint32_t face : faces_at_[position])
    for (const uint32_t corner : mesh_.positions_of[face])
      if (corner != position) neighbours.push_back(corner);
  SortSet(neighbours);
  return neighbours;
}

MeshRefiner::Set MeshRefiner::ValuesAt(uint32_t channel, uint32_t position) const {
  in_->Spend(faces_at_[position].size());
  Set values;
  for (const uint32_t face : faces_at_[position])
    if (mesh_.Has(mesh_.shading_of[face], channel))
      values.push_back(mesh_.channels[channel][face][CornerAt(face, position)]);
  SortSet(values);
  return values;
}

uint32_t MeshRefiner::CornerAt(uint32_t face, uint32_t position) const {
  const Corners& corners = mesh_.positions_of[face];
  for (uint32_t i = 0; i < 3; ++i)
    if (corners[i] == position) return i;
  throw Unreadable{"a point that is missing"};
}

void MeshRefiner::SetMark(uint32_t position, Mark mark) {
  if (marks_[position] == 0) marked_.push_back(position);
  marks_[position] |= mark;
}

bool MeshRefiner::HasMark(const Corners& positions, Mark mark) const {
  return std::any_of(positions.begin(), positions.end(), [&](uint32_t position) { return marks_[position] & mark; });
}

}  // namespace kvn::kernel::u3d
