#include "kernel/formats/inventor/design_view.h"

#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "kernel/formats/inventor/fields.h"
#include "kernel/formats/inventor/notes.h"

namespace kvn::kernel::inventor {
namespace {

// What may be given to whatever has a colour. Views refer to a style by its number, older ones by its name.
class Styles {
 public:
  explicit Styles(const Segment& segment) {
    constexpr uint32_t kStyle = 0x6759D86F;
    for (const Block& block : segment.blocks())
      if (block.kind == kStyle) Add(block);
  }

  const Look* At(uint32_t number) const { return Find(by_number_, number); }
  const Look* Named(const std::string& name) const { return Find(by_name_, name); }

 private:
  template <class Map, class Key>
  static const Look* Find(const Map& looks, const Key& key) {
    const auto look = looks.find(key);
    return look == looks.end() ? nullptr : &look->second;
  }

  void Add(const Block& block) {
    for (const size_t begin : {25, 27}) {  // newer ones have one more number before the name
      Fields fields(block.data, begin);
      const std::string name = fields.Text();
      fields.Text();
      fields.Pass(2);
      if (!fields.Text().ends_with('\n')) continue;
      if (const std::optional<Look> look = LookBehind(block, fields)) {
        by_number_.emplace(block.Number(), *look);
        by_name_.emplace(name, *look);
      }
      return;
    }
  }

  // Behind a colour for the light around; since 2013 three texts and an id stand before both.
  static std::optional<Look> LookBehind(const Block& block, Fields& fields) {
    constexpr size_t kColor = 16, kId = 20;
    constexpr float kLeastAlpha = 1.f / 255;  // as colours, texts would be nearly zero
    if (const auto light = LookAt(block, fields.position()); !light || light->alpha < kLeastAlpha) {
      for (int i = 0; i < 3; ++i) fields.Text();
      fields.Pass(kId);
    }
    return LookAt(block, fields.position() + kColor);
  }

  std::unordered_map<uint32_t, Look> by_number_;
  std::unordered_map<std::string, Look> by_name_;
};

// The view that was active last tells the changes.
class ViewReader {
 public:
  ViewReader(const Segment& views, const Styles& styles) : views_(views), styles_(styles) {}

  Changes Read() {
    constexpr uint32_t kViews = 0x328FC2EA, kView = 0x9DC2A241;
    std::string active;
    for (const Block& block : views_.blocks()) {
      if (block.kind != kViews) continue;
      Fields fields(block.data, kHeader);
      fields.List();
      active = fields.Text();
    }
    for (const Block& view : views_.blocks()) {
      Fields fields(view.data, kHeader);
      if (view.kind == kView && fields.Text() == active) AddListed(view, fields, 0);
    }
    return std::move(changes_);
  }

 private:
  enum Change : uint32_t { Visibility = 0x71C22321, Style = 0x9B043321, ViewWithin = 0xD4DDE1F5 };
  static constexpr size_t kHeader = 6;

  // What views of assemblies further down say comes first.
  void AddListed(const Block& block, Fields fields, int depth) {
    constexpr int kDeepest = 50;
    if (depth > kDeepest || !listed_.insert(&block).second) return;
    const size_t count = fields.List().size();
    for (const bool is_within : {true, false})
      for (size_t at = fields.position() - 4 * count; at < fields.position(); at += 4)
        if (const Block* const change = views_.At(block, at); change && (change->kind == ViewWithin) == is_within)
          Add(*change, depth);
  }

  void Add(const Block& change, int depth) {
    constexpr uint32_t kList = 0x30000002;
    if (change.kind != Visibility && change.kind != Style && change.kind != ViewWithin) return;
    // Newer files have the component itself here, others refer to it.
    Fields fields(change.data, kHeader);
    std::vector<uint32_t> component;
    if (LittleEndian<uint32_t>(change.data, kHeader) == kList) {
      component = fields.List();
    } else {
      const Block* const use = views_.At(change, kHeader);
      if (!use) return;
      component = Fields(use->data, kHeader).List();
      fields.Pass(4);
    }
    if (change.kind == ViewWithin) {
      fields.Text();
      return AddListed(change, fields, depth + 1);
    }
    Look& look = changes_[component];
    const size_t value = fields.position();
    if (change.kind == Visibility) look.hidden = LittleEndian<uint8_t>(change.data, value) == 0;
    else if (const Look* const style = StyleAt(change, value)) look.color = style->color, look.alpha = style->alpha;
  }

  const Look* StyleAt(const Block& change, size_t position) const {
    constexpr size_t kNumbers = 8;
    if (change.data.size() > position + kNumbers) return styles_.Named(Fields(change.data, position).Text());
    return styles_.At(views_.NumberAt(change, position));
  }

  const Segment& views_;
  const Styles& styles_;
  std::unordered_set<const Block*> listed_;  // in damaged files, lists may name each other
  Changes changes_;
};

}  // namespace

Changes ReadChanges(const Segment& views, const Segment& styles) { return ViewReader(views, Styles(styles)).Read(); }

}  // namespace kvn::kernel::inventor
