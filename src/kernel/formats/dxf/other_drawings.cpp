// Blocks that are other drawings: each has its own file, and tables of its own.
#include <filesystem>

#include "base/progress.h"
#include "base/report.h"
#include "base/reported_file.h"
#include "kernel/formats/dwg/dwg.h"
#include "kernel/formats/dxf/blocks.h"

namespace kvn::kernel::dxf {

// The order of the members matters: the content is built from the source beside it, and the blocks
// from that content, so they are built in this order and destroyed in reverse. The host is passed
// on, which makes the chain that Open searches for loops.
struct BlockBuilder::OtherDrawing {
  OtherDrawing(Source file, const Content& host, const Block& block)
      : source(std::move(file)),
        content(source, host.options, host.drawings, &host, host.file.TextOf(block.name)),
        blocks(content) {}

  const Source source;
  Content content;
  BlockBuilder blocks;
};

BlockBuilder::BlockBuilder(Content& content) : content_(content) {}
// Stands here because the other drawings can be destroyed only where their type is complete.
BlockBuilder::~BlockBuilder() = default;

void BlockBuilder::ReportLeftOut() const {
  const ReportedFile file(content_.source.path());
  content_.ReportLeftOut();
  // Goes down into other drawings; those that could not be opened are null.
  for (const auto& [block, other] : others_)
    if (other) other->blocks.ReportLeftOut();
}

// Null for a block that is no other drawing, for an overlay when this drawing is itself shown by
// another, and when opening fails. The entry is made first, so a failure is remembered as null and
// not tried again.
BlockBuilder* BlockBuilder::OtherAt(const Block& block) {
  if (block.path.empty() || (block.is_overlay && content_.host)) return nullptr;
  const auto [known, is_new] = others_.try_emplace(&block);
  if (is_new) known->second = Open(block);
  return known->second ? &known->second->blocks : nullptr;
}

std::unique_ptr<BlockBuilder::OtherDrawing> BlockBuilder::Open(const Block& block) {
  const std::string reference = content_.file.TextOf(block.path);
  const auto path = content_.drawings.search.Find(reference, content_.source.path());
  std::error_code ignored;
  // Compares with this file and all its hosts up to the outermost, or a loop of references would
  // never end. Files that cannot be compared count as different.
  for (const Content* around = &content_; path && around; around = around->host)
    if (std::filesystem::equivalent(*path, around->source.path(), ignored)) {
      Report(Severity::Warning, "Reference leads back to a file that contains it: " + reference);
      return nullptr;
    }
  if (path) try {
      Source source = content_.source.Another(*path);
      // Each is read anew for each name that another one has for it, and takes room even when it is empty.
      constexpr size_t kLeast = 1 << 14;
      if (!source.budget().unpacked.Take(kLeast + source.Content().size())) throw ReadFailure{ReadStatus::TooBig};
      if (IsDxf(source) || IsDwg(source)) {
        content_.drawings.files.try_emplace(content_.file.TextOf(block.name), *path);
        return std::make_unique<OtherDrawing>(std::move(source), content_, block);
      }
    } catch (const ReadFailure& failure) {
      // Limits and breaks concern the whole reading and go up to the caller. Other failures end
      // below as a missing file, like those of an unknown format.
      if (failure.status == ReadStatus::TooBig || IsBreakRequested()) throw;
    }
  // One warning per reference, however many blocks name it.
  if (content_.drawings.missing.insert(reference).second)
    Report(Severity::Warning, "Component file missing or unreadable: " + reference);
  return nullptr;
}

}  // namespace kvn::kernel::dxf
