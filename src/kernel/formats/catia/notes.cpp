/*
 * Makes markups from the text objects in a part's drawing container. ReadNotes reads all objects,
 * and Reader keeps those whose father holds a text list, finds the plane of the view above that,
 * and lays out lines of text and leaders in this plane. Each markup gets both its plain lines and
 * a tessellation that draws them. A text that can't be used is only counted for one warning, while
 * a failure to read the container gives up all notes.
 */
#include "kernel/formats/catia/notes.h"

#include <algorithm>

#include "base/report.h"
#include "base/text.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/catia/looks.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/formats/formats.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/rich_text.h"
#include "kernel/markup/text.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::catia {
namespace {

constexpr std::string_view kText = "RTFString";

class Reader {
 public:
  // Keeps references only, so objects and options have to outlive it.
  Reader(const std::vector<Object>& objects, const PmiOptions& options) : objects_(objects), options_(options) {}

  std::vector<Ref<AnnotationEntity>> Read() const {
    std::vector<Ref<AnnotationEntity>> notes;
    size_t others = 0;
    for (const Object& object : objects_) {
      const Object* const group = Find(objects_, object.father);
      // Objects outside a text list are no annotations and are passed over without being counted.
      if (!group || !group->Find("DrwTextList")) continue;
      const std::optional<Placement> plane = PlaneOf(group->father);
      const Ref<Markup> markup = plane && object.Find(kText) ? MarkupOf(object, *plane) : nullptr;
      if (!markup) {
        ++others;
        continue;
      }
      auto item = Make<AnnotationItem>();
      item->markup = markup;
      item->set_name(markup->name());
      notes.emplace_back(item);
    }
    if (others > 0) Report(Severity::Warning, "Annotations that can't be read: " + std::to_string(others));
    return notes;
  }

 private:
  // Views lie in the plane of their sketch.
  std::optional<Placement> PlaneOf(uint32_t view) const {
    constexpr size_t kNumbers = 9;
    for (const Object& object : objects_)
      if (const Property* const data = object.Find("DataBloc");
          object.father == view && data && data->numbers.size() >= kNumbers) {
        const auto vector = [&](size_t i) {
          return Vec3{data->numbers[i], data->numbers[i + 1], data->numbers[i + 2]};
        };
        // Numbers 0 to 2 and 3 to 5 are the two directions, and 6 to 8, which go first here, the
        // place.
        return Placement{vector(6), vector(0), vector(3)};
      }
    return {};
  }

  // Gives 0 where the property is missing or has no numbers.
  static double NumberOf(const Object& object, std::string_view name) {
    const Property* const property = object.Find(name);
    return property && !property->numbers.empty() ? property->numbers[0] : 0;
  }

  Ref<Markup> MarkupOf(const Object& object, const Placement& plane) const {
    constexpr double kUsualHeight = 3.5, kPitch = 1.6;  // of letters, and of lines in such heights
    std::string rtf(object.TextOf(kText));
    // 65001 is the code page of UTF-8. The insertion goes behind the first brace, which then opens
    // the document.
    if (rtf.starts_with("{{")) rtf.insert(1, "\\rtf1\\ansicpg65001");  // CATIA leaves out what makes it one
    const RichText rich(rtf);
    std::string text;
    double height = 0;
    RichText::Position position;
    while (const auto piece = rich.Read(position)) {
      text += piece->text;
      // The largest piece decides for the whole note: a size of 1750 makes letters 3.5 high.
      height = std::max(height, 2 * piece->format.size / 1000.);  // in the place of half points
    }
    if (!(height > 0)) height = kUsualHeight;
    auto markup = Make<TextMarkup>();
    markup->texts = LinesOf(text);
    if (markup->texts.empty()) return nullptr;
    markup->set_name(markup->texts[0]);
    markup->reading = plane;
    if (ByteAt(object.LookOf("VPGlobal"), 1) & kIsHidden) SetShow(*markup, false);

    auto drawing = Make<TessellationMarkup>();
    MarkupWriter writer(*drawing);
    writer.SetColor(Tables().AddColor(options_.color));
    writer.SetFont(fonts::KeyOf({options_.font}));
    const auto in_space = [&](Vec2 v) { return plane.origin + plane.x * v.x + plane.y * v.y; };
    const Vec2 corner{NumberOf(object, "AnnPositionX"), NumberOf(object, "AnnPositionY")};
    // The corner is the upper left one, and lines are placed one height below it. With a corner at
    // 100 and a height of 3.5 they lie at 96.5, 90.9 and so on.
    double width = 0, y = corner.y - height;
    for (const std::string& line : markup->texts) {
      // Widths are told for letters of height 1. A line without any width isn't drawn, but still
      // takes its place.
      if (const double own = fonts::WidthOf(line, {options_.font}); own > 0) {
        writer.AddTextAt(line, own, in_space({corner.x, y}), plane.x * height, plane.y * height);
        width = std::max(width, own * height);
      }
      y -= kPitch * height;
    }
    // The loop has gone one pitch too far, so this is back at the last line.
    const double bottom = y + kPitch * height;
    for (const uint32_t number : object.ObjectsOf("LeaderList"))
      if (const Object* const leader = Find(objects_, number)) {
        const Vec2 end{NumberOf(*leader, "XList"), NumberOf(*leader, "YList")};
        // The place on the box around the text that is nearest to the leader's end. For a box from
        // 10 to 30 and from 90.9 to 100, an end at (50, 80) gives (30, 90.9).
        const Vec2 start{std::clamp(end.x, corner.x, corner.x + width), std::clamp(end.y, bottom, corner.y)};
        writer.AddShape(Drawing::Polyline, std::array{in_space(start), in_space(end)});
      }
    markup->tessellation = drawing;
    return markup;
  }

  // Empty lines in between are kept, as they move the later ones down; blank ones at the end go.
  // "a\n\nb\n" gives "a", "" and "b", and a blank text gives no lines, so no markup.
  static std::vector<std::string> LinesOf(const std::string& text) {
    std::vector<std::string> lines;
    for (size_t begin = 0; begin < text.size();) {
      const size_t end = std::min(text.find('\n', begin), text.size());
      lines.push_back(text.substr(begin, end - begin));
      begin = end + 1;
    }
    while (!lines.empty() && Trimmed(lines.back()).empty()) lines.pop_back();
    return lines;
  }

  const std::vector<Object>& objects_;
  const PmiOptions& options_;
};

}  // namespace

std::vector<Ref<AnnotationEntity>> ReadNotes(const File& part, const PmiOptions& options) try {
  const std::string container = part.ReadContainer("CATDrwCont").value_or("");
  // A part without this container simply has no notes, which is nothing to report.
  if (container.empty()) return {};
  const std::vector<Object> objects = ReadObjects(container, true);
  return Reader(objects, options).Read();
} catch (const ReadFailure&) {
  Report(Severity::Warning, "Annotations that can't be read");
  return {};
}

}  // namespace kvn::kernel::catia
