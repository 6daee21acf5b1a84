#include "kernel/formats/u3d/motion.h"

#include <algorithm>
#include <cmath>

#include "kernel/formats/u3d/blocks.h"
#include "kernel/formats/u3d/resource.h"

namespace kvn::kernel::u3d {
namespace {

enum Contexts : uint32_t {
  kTimeSign = 1,
  kTime,
  kPositionSign,
  kPosition,
  kRotationSigns,
  kRotation,
  kScaleSigns,
  kScale
};

Vec3 VectorOf(BlockReader& in) {
  const auto [x, y, z] = in.Get<Float3>();
  return {x, y, z};
}
Vec3 ChangeOf(BlockReader& in, uint32_t signs, uint32_t values, float quant) {
  const auto [x, y, z] = ReadDifference<3>(in, signs, {values, values, values}, quant);
  return {x, y, z};
}

Quaternion operator*(const Quaternion& a, const Quaternion& b) {
  return {a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z, a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
          a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x, a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w};
}

// Of a rotation that is stored without its scalar part, whose sign comes first.
Quaternion TurnOf(uint32_t signs, const std::array<double, 3>& parts) {
  const auto part = [&](int i) { return signs >> (i + 1) & 1 ? -parts[i] : parts[i]; };
  const double w = std::sqrt(std::max(0., 1 - parts[0] * parts[0] - parts[1] * parts[1] - parts[2] * parts[2]));
  return {signs & 1 ? -w : w, part(0), part(1), part(2)};
}

bool IsFinite(const MotionKey& key) {
  const auto& [time, p, q, s] = key;
  return std::isfinite(time + p.x + p.y + p.z + q.w + q.x + q.y + q.z + s.x + s.y + s.z);
}

// Readers go on from what they made of the key before, and so does this.
class KeyWriter {
 public:
  KeyWriter(BlockWriter& out, std::span<const MotionKey> keys) : out_(out), keys_(keys) {
    for (const MotionKey& key : keys) {
      const auto& [time, p, q, s] = key;
      time_quant_ = std::max(time_quant_, std::abs(time));
      position_quant_ = std::max({position_quant_, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
      scale_quant_ = std::max({scale_quant_, std::abs(s.x), std::abs(s.y), std::abs(s.z)});
    }
    // As fine as the numbers at the ends, which are plain.
    for (double* quant : {&time_quant_, &position_quant_, &scale_quant_})
      *quant = static_cast<float>(std::max(std::ldexp(*quant, -23), 1e-30));
  }

  void Write() {
    out_.Floats(time_quant_, kRotationQuant);
    out_.Text({});  // the name of the track
    out_.U32(static_cast<uint32_t>(keys_.size()));
    out_.Floats(position_quant_, scale_quant_);
    for (size_t i = 0; i < keys_.size(); ++i)
      if (i == 0 || i + 1 == keys_.size()) AddPlain(keys_[i]);
      else AddCoded(keys_[i]);
  }

 private:
  static constexpr float kRotationQuant = 1.f / (1 << 23);

  void AddPlain(const MotionKey& key) {
    const Vec3 move = key.position - last_.position, growth = key.scale - last_.scale;
    const auto& [w, x, y, z] = key.rotation;
    out_.Floats(key.time - last_.time, move.x, move.y, move.z, w, x, y, z, growth.x, growth.y, growth.z);
    last_ = key;
  }

  void AddCoded(const MotionKey& key) {
    last_.time += Add<1>(kTimeSign, kTime, time_quant_, {key.time - last_.time})[0];
    last_.position = last_.position + Add(kPositionSign, kPosition, position_quant_, key.position - last_.position);
    AddTurn(key.rotation);
    last_.scale = last_.scale + Add(kScaleSigns, kScale, scale_quant_, key.scale - last_.scale);
  }

  void AddTurn(const Quaternion& rotation) {
    const auto& [w, x, y, z] = last_.rotation;
    const Quaternion turn = Quaternion{w, -x, -y, -z} * rotation;
    const double parts[] = {turn.w, turn.x, turn.y, turn.z};
    const uint32_t signs = (turn.w < 0) | (turn.x < 0) << 1 | (turn.y < 0) << 2 | (turn.z < 0) << 3;
    out_.Adaptive(kRotationSigns, static_cast<uint8_t>(signs));
    std::array<double, 3> written;
    for (int i = 0; i < 3; ++i) written[i] = AddMagnitude(kRotation, kRotationQuant, parts[i + 1]);
    last_.rotation = last_.rotation * TurnOf(signs, written);
  }

  Vec3 Add(uint32_t signs, uint32_t values, double quant, Vec3 v) {
    const auto [x, y, z] = Add<3>(signs, values, quant, {v.x, v.y, v.z});
    return {x, y, z};
  }
  template <size_t N>
  std::array<double, N> Add(uint32_t sign_context, uint32_t context, double quant, std::array<double, N> difference) {
    uint32_t signs = 0;
    for (size_t i = 0; i < N; ++i) signs |= (difference[i] < 0) << i;
    out_.Adaptive(sign_context, static_cast<uint8_t>(signs));
    for (double& part : difference) part = std::copysign(AddMagnitude(context, quant, part), part);
    return difference;
  }
  double AddMagnitude(uint32_t context, double quant, double value) {
    const auto steps = static_cast<uint32_t>(std::min(std::abs(value) / quant + 0.5, 4e9));
    out_.Adaptive(context, steps);
    return steps * quant;
  }

  BlockWriter& out_;
  const std::span<const MotionKey> keys_;
  double time_quant_ = 0, position_quant_ = 0, scale_quant_ = 0;
  MotionKey last_;
};

}  // namespace

std::vector<MotionKey> ReadMotion(BlockReader& in) {
  std::vector<MotionKey> keys;
  const uint32_t tracks = in.U32();
  const float time_quant = in.Float(), rotation_quant = in.Float();
  if (tracks == 0) return keys;
  in.Text();
  const uint32_t count = in.U32();
  const float position_quant = in.Float(), scale_quant = in.Float();
  MotionKey key;
  for (uint32_t i = 0; i < count; ++i) {
    in.Spend(kWorkPerElement);
    if (i == 0 || i + 1 == count) {
      key.time += in.Float();
      key.position = key.position + VectorOf(in);
      const auto [w, x, y, z] = in.Get<Float4>();
      key.rotation = Normalized(Quaternion{w, x, y, z});
      key.scale = key.scale + VectorOf(in);
    } else {
      key.time += ReadDifference<1>(in, kTimeSign, {kTime}, time_quant)[0];
      key.position = key.position + ChangeOf(in, kPositionSign, kPosition, position_quant);
      const uint32_t signs = in.Adaptive<uint8_t>(kRotationSigns);
      std::array<double, 3> parts;
      for (double& part : parts) part = std::min(1., double{rotation_quant} * in.Adaptive(kRotation));
      key.rotation = key.rotation * TurnOf(signs, parts);
      key.scale = key.scale + ChangeOf(in, kScaleSigns, kScale, scale_quant);
    }
    if (!IsFinite(key)) throw Unreadable{"a number without sense"};
    keys.push_back(key);
  }
  return keys;
}

std::string MotionBlock(const std::string& name, std::span<const MotionKey> keys, const std::string& animation) {
  BlockWriter out = Named(name), metadata;
  out.U32(1);  // track
  KeyWriter(out, keys).Write();
  metadata.U32(1), metadata.U32(kHidden), metadata.Text(kAnimationKey), metadata.Text(animation);
  return Block(kMotion, out.Finish(), metadata.Finish());
}

std::optional<std::vector<PlayedMotion>> ReadAnimationModifier(BlockReader& in) {
  in.U32();  // place in the chain
  if (!(in.U32() & kSingleTrack)) return {};
  const float speed = in.Float();
  std::vector<PlayedMotion> motions;
  for (uint32_t count = in.Count(2 + 3 * 4); count > 0; --count) {
    PlayedMotion& motion = motions.emplace_back();
    motion.motion = in.Text();
    motion.repeats = in.U32() & kLoop;
    motion.offset = in.Float() / 1000;
    motion.speed = double{speed} * in.Float();
    if (!(motion.speed > 0 && std::isfinite(motion.speed))) motion.speed = 1;
    if (!std::isfinite(motion.offset)) motion.offset = 0;
  }
  return motions;
}

std::string AnimationModifierOf(const std::string& node, std::span<const PlayedMotion> motions) {
  BlockWriter out = Named(node);
  out.U32(1);  // place in the chain
  out.U32(kPlaying | kSingleTrack);
  out.Floats(1);
  out.U32(static_cast<uint32_t>(motions.size()));
  for (const PlayedMotion& motion : motions) {
    out.Text(motion.motion);
    out.U32(motion.repeats * kLoop);
    out.Floats(motion.offset * 1000, motion.speed);
  }
  out.Floats(0);  // no time to turn from one motion to the next
  return out.Finish();
}

}  // namespace kvn::kernel::u3d
