#include "kernel/tessellation/markup_stream.h"

#include <cmath>

namespace kvn::kernel {
namespace {

constexpr uint32_t kMostCodes = 0x000fffff;

uint32_t HeaderOf(Drawing kind) {
  if (kind == Drawing::Polyline) return 0;
  if (kind == Drawing::Matrix) return 0x08000000;
  return 0x04000000 | static_cast<uint32_t>(kind) << 21;
}

}  // namespace

std::optional<fonts::FontKey> FontOf(const DrawingEntry& entry) {
  if (entry.codes.size() < 2) return std::nullopt;
  const uint32_t packed = entry.codes[1];
  return fonts::FontKey{entry.codes[0], packed >> 24, packed >> 12 & 0xfff, static_cast<uint8_t>(packed)};
}

std::array<uint32_t, 2> CodesOf(const fonts::FontKey& font) {
  return {font.family, font.style << 24 | (font.size & 0xfff) << 12 | font.attributes};
}

const std::string* TextOf(const TessellationMarkup& markup, const DrawingEntry& entry) {
  if (entry.codes.empty() || entry.codes[0] >= markup.texts.size()) return nullptr;
  const std::optional<std::string>& text = markup.texts[entry.codes[0]];
  return text ? &*text : nullptr;
}

size_t MarkupWriter::Append(Drawing kind, std::span<const uint32_t> codes, std::span<const double> coordinates) {
  EndShape();
  const size_t at = markup_.codes.size();
  markup_.codes.push_back(HeaderOf(kind) | static_cast<uint32_t>(codes.size()));
  markup_.codes.push_back(static_cast<uint32_t>(coordinates.size()));
  markup_.codes.insert(markup_.codes.end(), codes.begin(), codes.end());
  AddNumbers(coordinates);
  return at;
}

// Drawings are seen, not measured: files get shorter by numbers of few digits. Far from the origin steps stay fine.
void MarkupWriter::AddNumbers(std::span<const double> numbers) {
  constexpr double kNear = 4096;
  for (const double value : numbers)
    markup_.coordinates.push_back(std::abs(value) < kNear ? static_cast<float>(value)
                                                          : std::round(value * kNear) / kNear);
}

void SetColors(TessellationMarkup& markup, uint32_t color_index) {
  ForEachDrawing(markup.codes, [&](const DrawingEntry& entry) {
    if (entry.kind == Drawing::Color && !entry.codes.empty())
      markup.codes[entry.codes.data() - markup.codes.data()] = color_index;
  });
}

void MarkupWriter::SetColor(uint32_t color_index) { Append(Drawing::Color, std::array{color_index}, {}); }

void MarkupWriter::SetFont(const fonts::FontKey& font) { Append(Drawing::Font, CodesOf(font), {}); }

void MarkupWriter::AddText(std::string text, double width, double height) {
  const auto number = static_cast<uint32_t>(markup_.texts.size());
  markup_.texts.emplace_back(std::move(text));
  Append(Drawing::Text, std::array{number}, std::array{width, height});
}

void MarkupWriter::AddPoint(Drawing shape, Vec3 point) {
  if (open_shape_ == kNoIndex || shape_ != shape) {
    open_shape_ = Append(shape, {}, {});
    shape_ = shape;
  }
  AddNumbers(std::array{point.x, point.y, point.z});
  markup_.codes[open_shape_ + 1] += 3;
}

void MarkupWriter::AddShape(Drawing shape, std::span<const Vec3> points) {
  const size_t at = Append(shape, {}, {});
  for (const Vec3& point : points) AddNumbers(std::array{point.x, point.y, point.z});
  markup_.codes[at + 1] = static_cast<uint32_t>(3 * points.size());
}

void MarkupWriter::AddFilling(uint32_t pattern, uint32_t mode, bool flag, std::span<const std::vector<Vec3>> loops) {
  std::vector<uint32_t> codes{pattern, mode, flag};
  std::vector<double> coordinates;
  for (const std::vector<Vec3>& loop : loops) {
    codes.push_back(static_cast<uint32_t>(loop.size()));
    for (const Vec3& point : loop) coordinates.insert(coordinates.end(), {point.x, point.y, point.z});
  }
  Append(Drawing::FillPattern, codes, coordinates);
}

void MarkupWriter::AddTextAt(std::string text, double width, Vec3 origin, Vec3 x, Vec3 y) {
  const Vec3 z = Cross(x, y);
  BeginMatrix(Matrix4x4({x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, origin.x, origin.y, origin.z, 1}));
  AddText(std::move(text), width, 1);
  EndMatrix();
}

// The format knows no matrix within a matrix, so the inner one is written as both together and the outer one opened
// anew.
void MarkupWriter::BeginMatrix(const Matrix4x4& matrix) {
  if (!matrices_.empty()) CloseMatrix();
  matrices_.push_back(matrices_.empty() ? matrix : matrix * matrices_.back());
  OpenMatrix(matrices_.back());
}

void MarkupWriter::EndMatrix() {
  if (matrices_.empty()) return;
  CloseMatrix();
  matrices_.pop_back();
  if (!matrices_.empty()) OpenMatrix(matrices_.back());
}

void MarkupWriter::OpenMatrix(const Matrix4x4& matrix) { open_matrix_ = Append(Drawing::Matrix, {}, matrix.m); }

void MarkupWriter::CloseMatrix() {
  const size_t within = markup_.codes.size() - open_matrix_ - 2;
  if (within <= kMostCodes) markup_.codes[open_matrix_] |= static_cast<uint32_t>(within);
  Append(Drawing::Matrix, {}, {});
}

}  // namespace kvn::kernel
