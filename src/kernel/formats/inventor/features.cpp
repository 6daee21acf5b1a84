/*
 * Turns the blocks of the browser segment into a tree of features. Reading starts at the first
 * root block. EntryIn decodes a block into its name, its kind and the numbers of its parts, and
 * AddParts follows those numbers downwards, naming what it finds by the tables of kinds. Two
 * things last through the whole descent: which blocks were met and whether the origin folder was
 * passed. So a reader serves for one reading.
 */
#include "kernel/formats/inventor/features.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "kernel/features/design.h"
#include "kernel/formats/inventor/fields.h"

namespace kvn::kernel::inventor {
namespace {

using std::string_view_literals::operator""sv;

constexpr uint32_t kRoot = 0xF7676AB1, kFeature = 0xF7676AB2, kCopies = 0xE82BC461, kFolder = 0x6CDD3AB0,
                   kWorkFeature = 0x50C73580;
// The sv literal keeps the zeros, so the mark is four bytes long; as a plain C string it would end
// after the first.
constexpr std::string_view kList = "\2\0\0\x30"sv;

// Entries of one kind tell by the class of their feature what that is, others by their own kind. The numbers are how
// class ids begin.
struct KnownKind {
  uint32_t number;
  const char* text;
  DesignType type;
};
constexpr KnownKind kKinds[] = {{0x4A156CBC, "3D Sketch", DesignType::Sketch},
                                {0x0CA9112D, "Base", DesignType::ImportedSolid},
                                {0xF900713F, "Chamfer", DesignType::Chamfer},
                                {0xC0236733, "Combine", DesignType::BooleanOperation},
                                {0xD3166E68, "Delete Face", DesignType::RemoveFace},
                                {0xF4FA0900, "Draft", DesignType::Draft},
                                {0x0CA91131, "Extrusion", DesignType::Extrusion},
                                {0x82EBFBD9, "Direct Edit", DesignType::Other},
                                {0xF1F715DC, "Fillet", DesignType::Fillet},
                                {kFolder, "Folder", DesignType::Group},
                                {0x1F757D1A, "Hole", DesignType::Hole},
                                {0x2F54EFE0, "Loft", DesignType::Other},
                                {0xB6C226A3, "Mirror", DesignType::Mirror},
                                {0xB6C22694, "Pattern", DesignType::Pattern},
                                {0x767AC2DA, "Pattern", DesignType::Pattern},
                                {0x0054015F, "Revolution", DesignType::Revolution},
                                {0xD968D1E0, "Rib", DesignType::Rib},
                                {0xB83C9612, "Shell", DesignType::Shell},
                                {0xF7676AB0, "Sketch", DesignType::Sketch},
                                {0x8371A8BA, "Split", DesignType::Split},
                                {0x90BADA05, "Sweep", DesignType::Sweep},
                                {0x7281F4EC, "Thicken", DesignType::Thickness},
                                {0x28AA1906, "Thread", DesignType::Thread},
                                {0x7FC32FE5, "User Coordinate System", DesignType::CoordinateSystem},
                                {kWorkFeature, "Work Feature", DesignType::Other}};
// Planes, axes and points are of one kind. Those of the origin, the first folder, always come in this order.
constexpr KnownKind kOrigin[] = {
    {kWorkFeature, "Work Plane", DesignType::Plane}, {kWorkFeature, "Work Plane", DesignType::Plane},
    {kWorkFeature, "Work Plane", DesignType::Plane}, {kWorkFeature, "Work Axis", DesignType::Other},
    {kWorkFeature, "Work Axis", DesignType::Other},  {kWorkFeature, "Work Axis", DesignType::Other},
    {kWorkFeature, "Work Point", DesignType::Point}};
// Its number 0 is how AddParts recognises a kind that the table lacks.
constexpr KnownKind kUnknown{0, "", DesignType::Other};

class FeatureReader {
 public:
  FeatureReader(const Segment& browser, Quota& nodes) : browser_(browser), nodes_(nodes) {}

  // The root isn't entered in known_, but EntryIn gives it no name, so a list that leads back to
  // it adds nothing.
  Ref<FeatureTree> Read() {
    const auto root = std::ranges::find(browser_.blocks(), kRoot, &Block::kind);
    if (root == browser_.blocks().end()) return nullptr;
    auto tree = Make<FeatureTree>();
    AddParts(EntryIn(*root), 0, tree->parameters);
    return tree;
  }

 private:
  struct Entry {
    std::string name;
    std::vector<uint32_t> parts;
    uint32_t kind = 0;
  };

  static Entry EntryIn(const Block& block) {
    // Counted from the end of the list of parts, so its place varies: a list of three takes 4 + 4
    // + 8 + 12 = 28 bytes, which puts the class 63 bytes behind the start of the mark.
    constexpr size_t kClass = 35;
    Entry entry;
    Fields fields(block.data, 0);
    if (block.kind == kCopies) {  // what it copies comes first, in three lists; the last may be a zero instead
      fields.Pass(4), fields.List(), fields.List();
      // The lists may have led behind the end, where substr would throw.
      const size_t last = std::min(fields.position(), block.data.size());
      if (block.data.substr(last).starts_with(kList)) fields.List();
      else fields.Pass(4);
      fields.Pass(1);
    }
    if (block.kind != kRoot) entry.name = fields.Text();
    // The search begins behind the name, so that the lists of a copy aren't taken for that of its
    // parts. Without a mark reading starts at the end, where the count is zero, and the entry has
    // no parts.
    Fields parts(block.data, std::min(block.data.find(kList, fields.position()), block.data.size()));
    entry.parts = parts.List();
    const bool tells_class = block.kind == kFeature || block.kind == kCopies;
    entry.kind = tells_class ? LittleEndian<uint32_t>(block.data, parts.position() + kClass) : block.kind;
    return entry;
  }

  // What has no name is there for the program. Within features stand copies and references too.
  void AddParts(const Entry& entry, int depth, std::vector<Ref<FeatureParameter>>& holder) {
    constexpr int kDeepest = 10;
    // The exchange runs for folders only, so the first one entered takes the flag and later ones
    // are ordinary.
    const bool is_origin = entry.kind == kFolder && !std::exchange(has_origin_, true);
    for (size_t i = 0; i < entry.parts.size(); ++i) {
      // Numbers count blocks from one, and the top bit is no part of them: 0x80000005 leads to
      // blocks()[4].
      const uint32_t number = entry.parts[i] & 0x7FFFFFFF;
      // A block is taken only where it is met first, which also ends circles of references. The
      // range is checked before the insertion and the access.
      if (number == 0 || number > browser_.blocks().size() || !known_.insert(number).second) continue;
      const Entry part = EntryIn(browser_.blocks()[number - 1]);
      // The place in the stored list decides, skipped entries included: a work feature at index 3
      // is the first axis.
      const KnownKind kind =
          is_origin && part.kind == kWorkFeature && i < std::size(kOrigin) ? kOrigin[i] : KindOf(part.kind);
      // At the top an unknown kind stays, as Other without a text. Further down it is dropped with
      // all that it holds, and so are folders.
      const bool may_be_within = kind.number != 0 && kind.type != DesignType::Group;
      if (part.name.empty() || depth == kDeepest || (depth > 0 && !may_be_within)) continue;
      nodes_.Take(1);
      Ref<Feature> feature = MakeFeature(kind.type, part.name, kind.text);
      // AddFeature takes the feature away, so its own parts have to be in it before.
      AddParts(part, depth + 1, feature->parameters);
      AddFeature(holder, std::move(feature));
    }
  }

  static KnownKind KindOf(uint32_t number) {
    const auto* const kind = std::ranges::find(kKinds, number, &KnownKind::number);
    return kind == std::end(kKinds) ? kUnknown : *kind;
  }

  const Segment& browser_;
  Quota& nodes_;
  std::unordered_set<uint32_t> known_;
  bool has_origin_ = false;
};

}  // namespace

Ref<FeatureTree> ReadFeatures(const Segment& browser, Quota& nodes) { return FeatureReader(browser, nodes).Read(); }

}  // namespace kvn::kernel::inventor
