/*
 * Works out colour, line pattern, width, transparency and visibility of records. The constructor
 * reads line types before layers, since layers refer to them by name. Of then starts from the look
 * of the layer and lets the record override it or take values from the look around it, that of an
 * insert for instance. Drawings with a host share its layer table, so rows can be changed by more
 * than one Looks, and a place in the table means the same layer for all of them.
 */
#include "kernel/formats/dxf/looks.h"

#include <cmath>

#include "base/whole.h"
#include "kernel/formats/dxf/scales.h"

namespace kvn::kernel::dxf {
namespace {

constexpr int kByBlock = 0, kInk = 7, kByLayer = 256;

}  // namespace

// Pure white would vanish on white paper, so it is drawn black; all other colours stay.
uint32_t InkOf(const Color& color) { return Tables().AddColor(color == Color{1, 1, 1} ? Color{0, 0, 0} : color); }

uint32_t InkNumbered(int number) {
  return number == kByBlock || number == kByLayer ? kNoIndex : InkOf(NumberedColor(number));
}

void Look::ApplyTo(GraphicEntity& entity, bool is_face) const {
  Style style;
  // Faces in the ink colour become white, where lines in it stay black. Pattern and width are left
  // to lines.
  style.color = is_face && is_ink ? Tables().AddColor({1, 1, 1}) : color;
  if (!is_face) style.pattern = pattern, style.width = width;
  if (transparency != 255) style.has_transparency = true, style.transparency = transparency;
  Graphics& graphics = entity.EditGraphics();
  graphics.style = Tables().AddStyle(style);
  graphics.layer = layer;
  if (!shown) graphics.behaviour &= ~GraphicsBehaviourShow;
}

uint16_t LayerTable::Add(std::string name) {
  const size_t count = layers.size();
  const auto [place, is_new] = places.try_emplace(UpperCase(name), static_cast<uint16_t>(count));
  // layers and rows grow together, so one place serves both. When the table is full, further names
  // all get the last layer.
  if (is_new && count < Graphics::kNone) {
    layers.push_back({std::move(name), place->second});
    rows.push_back({});
  }
  return std::min(place->second, static_cast<uint16_t>(layers.size() - 1));
}

Looks::Looks(const File& file, const Looks* host, std::string name)
    : file_(file),
      ink_(Tables().AddColor({0, 0, 0})),
      name_(std::move(name)),
      table_(host ? host->table_ : std::make_shared<LayerTable>()),
      hidden_(NotesForOtherScales(file.objects)) {
  if (!host) {
    const Record *const scale = file.Variable("$LTSCALE"), *const decides = file.Variable("$VISRETAIN");
    // Must come before the line types, whose lengths are multiplied by it: 0.5 and -0.25 at scale
    // 2 become 1 and 0.5. The sign, which marks gaps, is dropped.
    if (scale && scale->Number(40) > 0) table_->line_scale = scale->Number(40);
    table_->decides = !decides || decides->Integer(70, 1) != 0;
  }
  for (const Record& record : file_.tables) {
    if (record.type != "LTYPE") continue;
    LinePatternValues pattern{.lengths = {}, .phase = 0, .real_length = true};
    for (const double length : record.Numbers(49))
      pattern.lengths.push_back(static_cast<float>(std::abs(length * table_->line_scale)));
    // A line type without lengths is a solid line. It gets no entry, and a look that names it ends
    // up without a pattern.
    if (!pattern.lengths.empty()) patterns_[UpperCase(record.Text(2))] = Tables().AddLinePattern(pattern);
  }
  // Gives layer 0 the place 0, on which the tests for place 0 rely.
  LayerOf("0");
  for (const Record& record : file_.tables) {
    if (record.type != "LAYER") continue;
    const uint16_t place = LayerOf(record.Text(2));
    handles_.emplace(record.Text(5), place);
    LayerTable::Row& layer = table_->rows[place];
    const std::string pattern_name = UpperCase(record.Text(6));
    const auto pattern = patterns_.find(pattern_name);
    // Layer 0 belongs to the host, and so do layers it knows when it decides. Then this file only
    // supplies a pattern that the host named but didn't have.
    if (host && (place == 0 || (layer.is_known && table_->decides))) {
      if (layer.has_others_pattern && pattern != patterns_.end()) layer.look.pattern = pattern->second;
      continue;
    }
    const Look plain = OfSheet();
    ReadColor(record, layer.look, plain, plain);
    // A negative colour number means off; ReadColor takes it without the sign, so -3 is colour 3
    // on a layer that is off.
    layer.off = record.Integer(62) < 0;
    // What helps to draw dimensions is never printed.
    const std::string_view name = record.Text(2);
    // The part before the last bar is the name of another drawing, so "plan|Defpoints" is
    // recognised too.
    layer.frozen = record.Integer(70) & 1 || UpperCase(name.substr(name.rfind('|') + 1)) == "DEFPOINTS";
    if (const int width = record.Integer(370); width > 0) layer.look.width = static_cast<float>(width) / 100;
    if (pattern != patterns_.end()) layer.look.pattern = pattern->second;
    else layer.has_others_pattern = pattern_name.find('|') != std::string::npos;
    layer.is_known = true;
  }
}

std::vector<uint16_t> Looks::LayersAt(const std::vector<std::string_view>& handles) const {
  std::vector<uint16_t> found;
  for (const std::string_view handle : handles)
    if (const auto place = handles_.find(handle); place != handles_.end()) found.push_back(place->second);
  return found;
}

uint16_t Looks::LayerOf(std::string_view name) {
  if (name.empty()) name = "0";
  const auto [place, is_new] = places_.try_emplace(UpperCase(name), 0);
  if (!is_new) return place->second;
  const bool is_own = !name_.empty() && name != "0" && name.find('|') == name.npos;
  // In a drawing named plan, "Walls" becomes "plan|Walls". Layer 0 and names that already have a
  // bar stay as they are.
  place->second = table_->Add((is_own ? name_ + '|' : std::string()) + file_.TextOf(name));
  // Add may move the rows, so a reference to one is taken only after it.
  LayerTable::Row& layer = table_->rows[place->second];
  if (layer.look.layer == Graphics::kNone) layer.look = OfSheet(), layer.look.layer = place->second;
  return place->second;
}

void Looks::ReadColor(const Record& record, Look& look, const Look& of_layer, const Look& around) const {
  // Without a colour number the layer decides. A full colour at 420 goes before any number.
  const int number = std::abs(record.Integer(62, kByLayer));
  const Group* const full = record.Find(420);
  if (full || (number != kByBlock && number != kByLayer)) {
    // color is for lines and has white turned to black, while filling keeps the colour as stored.
    // If they differ, it was white and counts as ink.
    const Color color = full ? FullColor(ToWhole(full->number)) : NumberedColor(number);
    look.color = InkOf(color), look.filling = Tables().AddColor(color);
    look.is_ink = look.color != look.filling || (!full && number == kInk);
  } else {
    const Look& source = number == kByBlock ? around : of_layer;
    look.color = source.color, look.filling = source.filling, look.is_ink = source.is_ink;
  }
}

Look Looks::Of(const Record& record, const Look& around) {
  uint16_t place = LayerOf(record.Text(8));
  // What lies on layer 0 inside a block goes to the layer of its insert.
  if (place == 0 && around.layer != Graphics::kNone) place = around.layer;
  const LayerTable::Row& layer = table_->rows[place];
  Look look = layer.look;
  ReadColor(record, look, layer.look, around);

  constexpr int kWidthByBlock = -2;
  if (const int width = record.Integer(370, -1); width == kWidthByBlock) look.width = around.width;
  else if (width >= 0) look.width = static_cast<float>(width) / 100;

  if (const std::string name = UpperCase(record.Text(6)); name == "BYBLOCK") {
    look.pattern = around.pattern;
  } else if (!name.empty() && name != "BYLAYER") {
    const auto pattern = patterns_.find(name);
    look.pattern = pattern == patterns_.end() ? kNoIndex : pattern->second;
  }

  if (const double scale = record.Number(48, 1); scale > 0 && scale != 1)
    if (const LinePattern* const pattern = Tables().line_patterns.At(look.pattern)) {
      // Scales a copy, as other looks may use the same pattern. The scale of the drawing is
      // already in it.
      LinePatternValues scaled = pattern->values;
      for (float& length : scaled.lengths) length *= static_cast<float>(scale);
      look.pattern = Tables().AddLinePattern(scaled);
    }

  constexpr int kByBlockAlpha = 0x01000000, kOwnAlpha = 0x02000000;
  // The high bits tell the source and the lowest byte the value: 0x0200007F gives 127. Without
  // either bit the layer's stays.
  if (const int alpha = record.Integer(440); alpha & kOwnAlpha) look.transparency = static_cast<uint8_t>(alpha & 0xff);
  else if (alpha & kByBlockAlpha) look.transparency = around.transparency;

  // What an insert shows on layers of its own stays when only the layer of the insert is off.
  look.shown = !layer.frozen && (!layer.off || record.type == "INSERT") && record.Integer(60) == 0;
  // Notes for other scales, and the texts of such inserts.
  constexpr int kOwner = 330;
  if (!hidden_.empty() &&
      (hidden_.contains(record.Handle(5)) || (record.type == "ATTRIB" && hidden_.contains(record.Handle(kOwner)))))
    look.shown = false;
  return look;
}

}  // namespace kvn::kernel::dxf
