/*
 * Turns the content of a DWG file into the groups that a DXF file of the same drawing would have,
 * section by section. A first pass over the directory collects names, blocks and the entries of
 * tables; the writing that follows looks names up by handle, so it can't start earlier. Entities
 * are then written block by block, with the model and the paper last. Objects are mostly tried one
 * at a time through losses_, while an Unreadable that gets out of the conversion ends it as a
 * ReadFailure.
 */
#include "kernel/formats/dwg/drawing.h"

#include <algorithm>
#include <map>
#include <set>

#include "kernel/formats/dwg/entities.h"
#include "kernel/formats/dwg/scales.h"
#include "kernel/formats/dwg/stored_data.h"
#include "kernel/formats/dwg/variables.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::dwg {
namespace {

// The numbers that files have for code pages, from the first that isn't the usual one on.
std::string CodePageOf(int number) {
  // The first page belongs to number 28, so 31 is at index 3 and gives ANSI_936. Numbers outside
  // the table get 1252.
  static constexpr int kPages[] = {1250, 1251, 1252, 936, 1253, 1254, 1255, 1256, 1257, 874, 932, 936, 949, 950, 1361};
  constexpr int kFirst = 28;
  const bool is_known = number >= kFirst && number < kFirst + static_cast<int>(std::size(kPages));
  return "ANSI_" + std::to_string(is_known ? kPages[number - kFirst] : 1252);
}

// Widths of lines, in hundredths of a millimetre, by their numbers.
int WidthOf(int number) {
  // The number is an index: 7 gives 25, a quarter of a millimetre. Negative results aren't widths
  // but the marks of DXF: -1 for that of the layer, -2 for that of the block, -3 for the default,
  // which unknown numbers get too.
  static constexpr int kWidths[] = {0,  5,  9,  13, 15, 18,  20,  25,  30,  35,  40,  50,
                                    53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200, 211};
  constexpr int kByLayer = 29, kByBlock = 30;
  if (number == kByLayer) return -1;
  if (number == kByBlock) return -2;
  return number >= 0 && static_cast<size_t>(number) < std::size(kWidths) ? kWidths[number] : -3;
}

// Good for one conversion, since Convert moves the result out. It is handed to WriteEntity as
// Names, so that entities can ask for the names collected here. The directory is built from
// sections_, which therefore has to be declared before it.
class Converter : public Names {
 public:
  Converter(std::string_view content, Allowance& allowance)
      : allowance_(allowance), sections_(content, allowance), directory_(sections_) {}

  Groups Convert() {
    ReadTables();
    if (blocks_.empty()) throw Unreadable{"a drawing without blocks"};
    // Has to come before any entity is written: it takes views out of the model's list and fills
    // views_, which WriteEntityAt consults for each window.
    FindViews();
    Section("HEADER");
    WriteVariables();
    Section("TABLES");
    WriteTables();
    Section("BLOCKS");
    for (const Block& block : blocks_) {
      // These two aren't blocks to be inserted; their entities go to the section ENTITIES below.
      // Their handles and names still appear as BLOCK_RECORD.
      if (&block == model_ || &block == paper_) continue;
      out_.Begin("BLOCK");
      out_.PutText(2, block.name), out_.PutPoint(10, block.base);
      // In DXF, 4 marks a block that is another drawing, and 8 is added for an overlay, which
      // makes 12.
      if (!block.path.empty()) out_.Put(70, block.is_overlay ? 12 : 4), out_.PutText(1, block.path);
      WriteEntities(block.entities, false);
      out_.Begin("ENDBLK");
    }
    Section("ENTITIES");
    if (model_) WriteEntities(model_->entities, false);
    if (paper_) WriteEntities(paper_->entities, true);
    Section("OBJECTS");
    WriteObjects();
    losses_.Try([&] { WriteScales(directory_, out_); });
    Section("ACDSDATA");
    // What out_ holds in stored is moved away here, so this has to stay behind everything that
    // passes out_ to WriteEntity.
    for (const auto& stored : {std::move(out_.stored), StoredData(sections_.stored, allowance_)})
      for (const auto& [handle, bytes] : stored) {
        out_.Begin("ACDSRECORD");
        out_.PutHandle(320, handle), out_.PutText(2, "ASM_Data"), out_.PutBytes(310, bytes);
      }
    losses_.ReportAs("Objects of the drawing");
    // Section closes the one before it only when another begins, so the last needs its own end.
    out_.Begin("ENDSEC");
    return std::move(out_.result);
  }

  std::string NameOf(Handle handle) const override {
    // An unknown handle gives an empty name rather than a failure.
    const auto name = names_.find(handle);
    return name == names_.end() ? std::string() : name->second;
  }

 private:
  struct Block {
    Handle handle;
    std::string name;
    Vec3 base;
    std::vector<Handle> entities;
    std::string path = {};  // of another drawing
    bool is_overlay = false;
  };

  void Section(std::string_view name) {
    if (!out_.result.groups.empty()) out_.Begin("ENDSEC");
    out_.Begin("SECTION");
    out_.PutText(2, std::string(name));
  }

  // --- tables

  void ReadTables() {
    // Blocks are read completely here, while other tables only give their names and wait in
    // objects_ to be written. All names have to be known first, because an entry may refer to one
    // that comes later in the directory.
    for (const auto& [handle, place] : directory_.places)
      losses_.Try([&] {
        Entry entry(directory_, place);
        const int kind = entry.kind;
        const bool is_table =
            kind == Layer || kind == TextStyle || kind == LinePattern || kind == DimensionStyle || kind == BlockHeader;
        if (is_table) {
          std::string name = entry.ReadText();
          // These values aren't used, but they stand between the name and the rest. The entry is
          // kept with its place behind them, which is where WriteTableEntry goes on reading.
          if (sections_.release < R2007) entry.data.Flag(), entry.data.Short(), entry.data.Flag();
          else entry.data.Short();
          if (kind == BlockHeader) return ReadBlock(entry, std::move(name));
          names_[handle] = std::move(name);
        }
        if (is_table || kind == Layout || directory_.ClassOf(kind) == "LAYOUT" ||
            directory_.ClassOf(kind) == "IMAGEDEF" || directory_.ClassOf(kind) == "SPATIAL_FILTER" ||
            directory_.ClassOf(kind) == "SORTENTSTABLE")
          objects_.push_back(std::move(entry));
      });
    // Pointers into blocks_ are taken only now that it is complete, since a growing vector moves
    // its elements. Nothing may be added to it or removed from it afterwards.
    for (Block& block : blocks_) {
      const std::string name = dxf::UpperCase(block.name);
      if (name == "*MODEL_SPACE") model_ = &block;
      if (name == "*PAPER_SPACE") paper_ = &block;
    }
  }

  void ReadBlock(Entry& entry, std::string name) {
    Bits& data = entry.data;
    const Release release = sections_.release;
    data.Flag(), data.Flag();
    const bool is_attached = data.Flag(), is_overlay = data.Flag();
    const bool is_file = is_attached || is_overlay;            // another drawing
    const bool is_unloaded = release >= R2000 && data.Flag();  // users do so with what shall not be seen
    // Only files from R2004 on tell how many entities a block has. The count stands before the
    // base point, and the braces below read that point after it, as they are evaluated from left
    // to right.
    const int count = release >= R2004 && !is_file ? data.Long() : 0;
    Block block{entry.handle, std::move(name), data.Point(), {}};
    if (is_file && !is_unloaded) block.path = entry.ReadText(), block.is_overlay = is_overlay;
    // Handles follow an order of their own: one that isn't needed, the beginning of the block,
    // then its entities.
    entry.ReadHandle();
    const auto start = entry.ReadHandle();
    if (release >= R2004) {
      for (int i = 0; i < count && entry.HasReferences(); ++i) block.entities.push_back(entry.ReadHandle());
    } else if (!is_file) {
      // Older files give just the first and the last entity, and each entity knows the next. The
      // walk ends at the last, at handle 0 or at one that the directory lacks. A chain that runs
      // in a circle ends once it is longer than the directory.
      const Handle first = entry.ReadHandle(), last = entry.ReadHandle();
      for (Handle at = first; at && block.entities.size() <= directory_.places.size();) {
        const size_t* const place = directory_.Find(at);
        if (!place) break;
        block.entities.push_back(at);
        if (at == last) break;
        at = Entry(directory_, *place).next;
      }
    }
    // Names that the program gives are cut short here, but whole where the block begins.
    if (const size_t* const place = directory_.Find(start); place && block.name.starts_with('*')) {
      Entry begin(directory_, *place);
      if (std::string whole = begin.ReadText(); begin.kind == BlockStart && !whole.empty()) block.name = whole;
    }
    // Names have to differ regardless of case, because entities refer to blocks by name. A second
    // DOOR becomes DOOR~0 and a third DOOR~1: whatever follows the last '~' is replaced in each
    // round, so suffixes don't pile up.
    for (int i = 0; !taken_.insert(dxf::UpperCase(block.name)).second; ++i)
      block.name = block.name.substr(0, block.name.rfind('~')) + '~' + std::to_string(i);
    names_[entry.handle] = block.name;
    blocks_.push_back(std::move(block));
  }

  void WriteVariables() {
    Variables variables;
    // The assignment happens only if all of them could be read; otherwise the values that
    // Variables starts with are written.
    losses_.Try([&] { variables = ReadVariables(sections_); });
    const auto begin = [&](const char* name) { out_.PutText(9, name); };
    // The values of Release are the numbers in the file's own mark, so R2000 gives AC1015.
    begin("$ACADVER"), out_.PutText(1, "AC" + std::to_string(sections_.release));
    begin("$DWGCODEPAGE"), out_.PutText(3, CodePageOf(sections_.code_page));
    begin("$INSUNITS"), out_.Put(70, variables.unit);
    begin("$LTSCALE"), out_.Put(40, variables.line_scale);
    begin("$VISRETAIN"), out_.Put(70, variables.decides_layers);
    begin("$TILEMODE"), out_.Put(70, variables.shows_model);
  }

  void WriteTables() {
    // objects_ also holds layouts, pictures and the like. They match no case of WriteTableEntry,
    // which writes nothing for them and leaves their data unread for WriteObjects.
    for (Entry& entry : objects_) losses_.Try([&] { WriteTableEntry(entry); });
    for (const Block& block : blocks_) {
      out_.Begin("BLOCK_RECORD");
      out_.PutHandle(5, block.handle), out_.PutText(2, block.name);
    }
  }

  void WriteTableEntry(Entry& entry) {
    Bits& data = entry.data;
    const Release release = sections_.release;
    const auto begin = [&](const char* type) {
      out_.Begin(type);
      out_.PutHandle(5, entry.handle), out_.PutText(2, NameOf(entry.handle));
    };
    switch (entry.kind) {
      case Layer: {
        begin("LAYER");
        int flags = 0, width = -3;
        bool is_off = false;
        if (release < R2000) {
          flags = data.Flag(), is_off = data.Flag();
          data.Few(2);
        } else {
          const int values = data.Short();
          // One number holds it all: bit 0 is the flag, bit 1 turns the layer off, and bits 5 to 9
          // are the number of the width. 226 is 7 * 32 + 2, a layer that is off, with width number
          // 7, or 25.
          flags = values & 1, is_off = values & 2, width = WidthOf(values >> 5 & 31);
        }
        out_.Put(70, flags), out_.Put(370, width);
        out_.PutColor(entry.ReadColor(), is_off);
        // The line pattern comes behind one to three other handles, depending on the release.
        // Skipping one too few would name the wrong object.
        entry.ReadHandle();
        if (release >= R2000) entry.ReadHandle();
        if (release >= R2007) entry.ReadHandle();
        out_.PutText(6, NameOf(entry.ReadHandle()));
        break;
      }
      case LinePattern: {
        begin("LTYPE");
        entry.ReadText();
        data.Number(), data.Raw<uint8_t>();
        for (int dashes = data.Raw<uint8_t>(); dashes > 0; --dashes) {
          out_.Put(49, data.Number());
          // Only the length of a dash is kept, but the rest has to be read to reach the next one.
          data.Short(), data.RawPoint(), data.Number(), data.Number(), data.Short();
        }
        break;
      }
      case TextStyle:
        begin("STYLE");
        data.Few(2), data.Number(), out_.Put(41, data.Number());
        data.Number(), data.Raw<uint8_t>(), data.Number();
        out_.PutText(3, entry.ReadText());
        if (!entry.font.empty()) out_.PutText(1000, entry.font);
        break;
      case DimensionStyle:
        WriteDimensionStyle(entry);
        break;
    }
  }

  // What dimensions, leaders and tolerances look like: the values follow each other by their codes.
  void WriteDimensionStyle(Entry& entry) {
    Bits& data = entry.data;
    const Release release = sections_.release;
    // Reads one value for each code, in the order of the list. The lists therefore follow the file
    // and not the numbers: 171 stands before 78 because its byte does. Sorting them, or moving a
    // call, would give every later value the wrong code.
    const auto put = [&](std::initializer_list<int> codes, auto&& read) {
      for (const int code : codes) out_.Put(code, static_cast<double>(read()));
    };
    const auto flag = [&] { return data.Flag(); };
    const auto byte = [&] { return data.Raw<uint8_t>(); };
    const auto whole = [&] { return data.Short(); };
    const auto number = [&] { return data.Number(); };
    const auto text = [&](std::initializer_list<int> codes) {
      for (const int code : codes) out_.PutText(code, entry.ReadText());
    };
    out_.Begin("DIMSTYLE");
    out_.PutText(2, NameOf(entry.handle));
    if (release < R2000) {
      put({71, 72, 73, 74, 75, 76, 170, 172, 173, 174, 175}, flag), put({171, 78}, byte), put({281, 282}, flag);
      put({283, 280, 287}, byte), put({288}, flag), put({284, 285, 286, 77}, byte);
      put({270, 275, 271, 272, 273, 274}, whole);
    } else {
      text({3, 4});
    }
    put({40, 41, 42, 43, 44, 45, 46, 47, 48}, number);
    if (release >= R2007) put({49, 50}, number), data.Short(), entry.ReadColor();
    if (release >= R2000) put({71, 72, 73, 74, 75, 76}, flag), put({77, 78, 79}, whole);
    if (release >= R2007) data.Short();
    put({140, 141, 142, 143, 144, 145, 146, 147}, number);
    if (release < R2000) text({3, 4, 5, 6, 7});
    if (release >= R2000) put({148}, number), put({170}, flag), put({171}, whole), put({172, 173, 174, 175}, flag);
    put({176, 177, 178}, [&] { return entry.ReadColor(); });
    // Older styles end here, with texts 3 to 7 already read. Later ones have only 3 and 4 as
    // texts, at their start, and refer to other objects by the handles 340 to 344.
    if (release < R2000) return;
    put({179, 271, 272, 273, 274, 275, 276, 277, 278, 279, 280}, whole), put({281, 282}, flag);
    put({283, 284, 285, 286}, whole), put({288}, flag), put({289}, whole);
    if (release >= R2007) put({290}, flag);
    entry.ReadHandle();
    for (int code = 340; code <= 344; ++code) out_.PutHandle(code, entry.ReadHandle());
  }

  // --- entities

  void WriteEntities(const std::vector<Handle>& handles, bool is_on_paper) {
    // Windows are numbered anew for each list of entities, so the first of the paper gets 1.
    viewports_ = 0;
    for (const Handle handle : handles) losses_.Try([&] { WriteEntityAt(handle, is_on_paper, true); });
  }

  // Drawings of models keep their views far out in the model, one on top of the other. Each knows the window of a paper
  // that shows it alone, and stands there instead.
  void FindViews() {
    if (!model_) return;
    // The condition does more than test: it also notes the view under its window. A view leaves
    // the model only if that worked, so a second one for the same window stays where it is.
    std::erase_if(model_->entities, [&](Handle handle) {
      const size_t* const place = directory_.Find(handle);
      if (!place) return false;
      try {
        Entry entry(directory_, *place);
        if (!IsView(entry, directory_)) return false;
        Output unused;
        // Written only to be thrown away: this reads past all that belongs to the insert itself,
        // after which the next handle is that of the window.
        WriteEntity(entry, "INSERT", directory_, *this, unused);
        const Handle window = entry.HasReferences() ? entry.ReadHandle() : 0;
        const size_t* const place_of_window = directory_.Find(window);
        // The order matters: emplace comes last, so that only handles of real windows get into
        // views_.
        return place_of_window && Entry(directory_, *place_of_window).kind == Viewport &&
               views_.emplace(window, handle).second;
      } catch (const Unreadable&) {
        return false;  // which is told when it is written
      }
    });
  }

  // The window was written last, from this group on.
  void ReplaceWindow(size_t start, Handle view, bool is_on_paper) {
    std::vector<dxf::Group>& groups = out_.result.groups;
    const dxf::Record window{"VIEWPORT", std::span(groups).subspan(start)};
    // window only looks at the groups, so everything needed from it has to be copied before resize
    // removes them.
    const Vec3 place = window.Point(10), target = window.Point(12);
    // The height on paper divided by the height that is shown there. With 50 and 100 the scale is
    // 0.5; if the window stands at x = 200 and looks at x = 1000, an insert at 1010 lands at 200 +
    // 10 * 0.5 = 205. A missing or zero height leaves the size as it is.
    const double shown = window.Number(45), scale = shown > 0 ? window.Number(41) / shown : 1;
    groups.resize(start);
    WriteEntityAt(view, is_on_paper, false);
    // The groups of the view now stand where those of the window were. Its place is moved, and 41
    // to 43, the scales of an insert, grow or shrink along with it.
    for (dxf::Group& group : std::span(groups).subspan(start)) {
      if (group.code == 10) group.number = place.x + (group.number - target.x) * scale;
      if (group.code == 20) group.number = place.y + (group.number - target.y) * scale;
      if (group.code >= 41 && group.code <= 43) group.number *= scale;
    }
  }

  // Writes one entity, and behind it the parts that it owns. Handles without a place and objects
  // without a type are passed over silently. may_own is false for parts and for views in place of
  // windows, so ownership goes one level deep.
  void WriteEntityAt(Handle handle, bool is_on_paper, bool may_own) {
    const size_t* const place = directory_.Find(handle);
    if (!place) return;
    Entry entry(directory_, *place);
    const std::string_view type = TypeOf(entry, directory_);
    if (type.empty()) return;
    const size_t before = out_.result.groups.size();
    std::vector<Handle> owned;
    try {
      out_.Begin(out_.result.texts.emplace_back(type));
      WriteLook(entry, is_on_paper);
      if (entry.kind == Viewport) out_.Put(69, ++viewports_);  // the first is the paper itself
      if (!IsRead(type)) WritePictureOf(entry);
      owned = WriteEntity(entry, type, directory_, *this, out_);
    } catch (const Unreadable&) {
      // Groups that were begun are taken back, so that no half entity remains, and the failure
      // goes on to the caller.
      out_.result.groups.resize(before);
      throw;
    }
    // The window had to be written first, because ReplaceWindow takes its place and scale from
    // those groups.
    if (const auto view = views_.find(handle); view != views_.end())
      return ReplaceWindow(before, view->second, is_on_paper);
    if (owned.empty() || !may_own) return;
    for (const Handle part : owned) losses_.Try([&] { WriteEntityAt(part, is_on_paper, false); });
    // Ends the parts, as DXF wants it behind attributes and vertices; it comes even if some of
    // them failed.
    out_.Begin("SEQEND");
  }

  void WritePictureOf(const Entry& entry) {
    const std::string picture = entry.ReadPicture();
    // The size goes before the bytes.
    if (!picture.empty()) out_.Put(160, static_cast<double>(picture.size())), out_.PutBytes(310, picture);
  }

  // Writes what entities have in common. Usual values are mostly left out, such as the colour and
  // line pattern of the layer or a line scale of 1, since a missing group means the same in DXF.
  void WriteLook(const Entry& entry, bool is_on_paper) {
    enum { ByLayer, ByBlock, Continuous, Own };
    constexpr int kByLayer = 256;
    out_.PutHandle(5, entry.handle);
    out_.PutText(8, NameOf(entry.layer));
    if (is_on_paper) out_.Put(67, 1);
    if (entry.kind == Attribute) out_.PutHandle(330, entry.owner);
    if (entry.is_invisible) out_.Put(60, 1);
    // A named colour goes before a full one, and that before a number. If the directory lacks the
    // named one, the others still get their turn.
    if (const size_t* const place = entry.named_color ? directory_.Find(entry.named_color) : nullptr)
      out_.PutColor(Entry(directory_, *place).ReadColor());
    else if (entry.full_color >= 0) out_.Put(420, entry.full_color);
    else if (entry.color != kByLayer) out_.Put(62, entry.color);
    if (entry.transparency) out_.Put(440, entry.transparency);
    if (sections_.release >= R2000) out_.Put(370, WidthOf(entry.width));
    if (entry.line_form == Own) out_.PutText(6, NameOf(entry.line_pattern));
    else if (entry.line_form != ByLayer) out_.PutText(6, entry.line_form == ByBlock ? "BYBLOCK" : "CONTINUOUS");
    if (entry.line_scale != 1) out_.Put(48, entry.line_scale);
  }

  // --- papers and pictures

  void WriteObjects() {
    // The second walk over objects_; entries of tables match nothing here, as they have been
    // written already.
    for (Entry& entry : objects_)
      losses_.Try([&] {
        if (directory_.ClassOf(entry.kind) == "IMAGEDEF") {
          // Both stand before the path and have to be passed to reach it.
          entry.data.Long(), entry.data.RawPoint();
          out_.Begin("IMAGEDEF");
          out_.PutHandle(5, entry.handle), out_.PutText(1, entry.ReadText());
        } else if (directory_.ClassOf(entry.kind) == "SPATIAL_FILTER") {
          out_.Begin("SPATIAL_FILTER");
        } else if (directory_.ClassOf(entry.kind) == "SORTENTSTABLE") {
          WriteOrder(entry);
        } else if (entry.kind == Layout || directory_.ClassOf(entry.kind) == "LAYOUT") {
          WriteLayout(entry);
        }
      });
  }

  void WriteOrder(Entry& entry) {
    // A reference takes at least 8 bits, four for its code and four for its size, so Count can
    // turn down impossible lengths before the vector is made.
    std::vector<Handle> order(entry.data.Count(8));
    for (Handle& handle : order) handle = entry.data.Reference();
    entry.ReadHandle();  // the block
    out_.Begin("SORTENTSTABLE");
    // Pairs two lists by position: the entity from the entry's handles, and the handle from its
    // data that tells its turn in the drawing order.
    for (const Handle handle : order) out_.PutHandle(331, entry.ReadHandle()), out_.PutHandle(5, handle);
  }

  void WriteLayout(Entry& entry) {
    Bits& data = entry.data;
    const Release release = sections_.release;
    // Reads the whole row of values, wanted or not, since each is found only by passing those
    // before it. Two steps depend on the release: a text that ends with R2004, and three numbers
    // that begin with it.
    entry.ReadText(), entry.ReadText();
    const int flags = data.Short();
    double sizes[6];
    for (double& size : sizes) size = data.Number();
    const std::string paper = entry.ReadText();
    data.Number(), data.Number();
    const int unit = data.Short(), turn = data.Short();
    data.Short();
    for (int i = 0; i < 4; ++i) data.Number();
    if (release < R2004) entry.ReadText();
    data.Number(), data.Number();
    entry.ReadText();
    data.Short(), data.Number(), data.Number(), data.Number();
    if (release >= R2004) data.Short(), data.Short(), data.Short();
    const std::string name = entry.ReadText();
    const int order = data.Long();

    out_.Begin("LAYOUT");
    out_.PutHandle(5, entry.handle);
    // The same codes mean different things in the two halves of a layout, and these marks tell
    // them apart: 1 and 71 are its name and order only behind AcDbLayout.
    out_.PutText(100, "AcDbPlotSettings");
    out_.PutText(4, paper), out_.Put(70, flags), out_.Put(72, unit), out_.Put(73, turn);
    for (int i = 0; i < 6; ++i) out_.Put(40 + i, sizes[i]);
    out_.PutText(100, "AcDbLayout");
    out_.PutText(1, name), out_.Put(71, order);
    // The handle for 330 is the first before R2004, the second from then on, and the third from
    // R2007 on.
    if (release >= R2004) entry.ReadHandle();
    if (release >= R2007) entry.ReadHandle();
    out_.PutHandle(330, entry.ReadHandle());
  }

  Allowance& allowance_;
  const Sections sections_;
  const Directory directory_;
  std::vector<Entry> objects_;  // of tables, and what isn't drawn itself
  std::vector<Block> blocks_;
  std::set<std::string> taken_;  // names, in upper case
  std::map<Handle, std::string> names_;
  // Points into blocks_, as paper_ does; null if the drawing has no such block. FindViews removes
  // entities through it.
  Block* model_ = nullptr;
  const Block* paper_ = nullptr;    // the one that was open last
  std::map<Handle, Handle> views_;  // by their windows
  Output out_;
  Losses losses_;
  int viewports_ = 0;
};

}  // namespace

// Checks only what the numbers of all releases in Release have in common, so a mark such as AC1099
// passes as well.
bool IsDrawing(std::string_view content) { return content.starts_with("AC10"); }

// The try spans the whole function, so failures while the sections and the directory are set up
// become a ReadFailure too. Other exceptions pass through unchanged.
Groups GroupsOf(std::string_view content, Allowance& allowance) try {
  return Converter(content, allowance).Convert();
} catch (const Unreadable&) {
  throw ReadFailure{};
}

}  // namespace kvn::kernel::dwg
