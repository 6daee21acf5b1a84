#include "kernel/formats/u3d/blocks.h"

namespace kvn::kernel::u3d {
namespace {

void FillUp(std::string& bytes) { bytes.resize((bytes.size() + 3) / 4 * 4); }

}  // namespace

std::string Block(BlockType type, std::string_view data, std::string_view metadata) {
  BlockWriter out;
  for (const size_t value : {size_t{type}, data.size(), metadata.size()}) out.U32(static_cast<uint32_t>(value));
  std::string block = out.Finish();
  block += data;
  FillUp(block);
  block += metadata;
  FillUp(block);
  return block;
}

std::string Chain(ChainType type, std::string_view name, std::initializer_list<std::string_view> blocks) {
  BlockWriter out;
  out.Text(name);
  out.U32(type);
  out.U32(0);  // no box
  std::string data = out.Finish();
  FillUp(data);
  out.U32(static_cast<uint32_t>(blocks.size()));
  data += out.Finish();
  for (const std::string_view block : blocks) data += block;
  return Block(kModifierChain, data);
}

BlockWriter Named(std::string_view name) {
  BlockWriter out;
  out.Text(name);
  return out;
}

void Put(BlockWriter& out, const Color& color) { out.Floats(color.red, color.green, color.blue); }

void Put(BlockWriter& out, const Matrix4x4& matrix) {
  for (const double value : matrix.m) out.Floats(value);
}

}  // namespace kvn::kernel::u3d
