#include "pdf/widgets/view_table.h"

#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/page/images.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/scene/poster.h"
#include "pdflib/image.h"

namespace kvn::pdf {
namespace {

std::vector<std::string> CellsOf(const std::vector<ListedView>& views) {
  std::vector<std::string> cells;
  for (const ListedView& listed : views) {
    const std::string& name = listed.view->record.name;
    cells.insert(cells.end(), {std::to_string(listed.position), name, listed.text.empty() ? name : listed.text, ""});
    cells.insert(cells.end(), listed.extra.begin(), listed.extra.end());
  }
  return cells;
}

}  // namespace

pdflib::Object PosterOf(const Document& document, const kernel::ModelFile& model, const View& view) {
  if (!view.record.camera) return {};
  const std::string picture = MakeSnapshot(model, view, 484, 428);
  return pdflib::MakePictureForm(document.file, pdflib::AddJpeg(document.file, picture));
}

void AddPosterIcons(const Document& document, const std::string& prefix, const std::vector<pdflib::Object>& posters) {
  const std::vector<uint8_t> white(100, 255);
  const pdflib::Object none =
      pdflib::MakePictureForm(document.file, pdflib::AddPicture(document.file, 10, 10, 1, white.data()));
  for (size_t i = 0; i < posters.size(); ++i)
    AddIcon(document, prefix + "_v" + std::to_string(i), posters[i] ? posters[i] : none);
}

ViewTable::ViewTable(const std::vector<ListedView>& views)
    : Of(int32_t(views.size()), kExtra + int32_t(views.empty() ? 0 : views[0].extra.size()), CellsOf(views)) {
  for (const ListedView& listed : views) posters_.push_back(listed.poster);
}

void ViewTable::AddIcons(const std::string& prefix) {
  AddPosterIcons(*document, prefix, posters_);
  for (int32_t row = 0; row < row_count; ++row) SetText(row, kIcon, prefix + "_v" + std::to_string(row));
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

namespace {

std::vector<ListedView> ListedViewsOf(const Artwork& artwork) {
  std::vector<ListedView> views;
  for (const kernel::Ref<View>& view : artwork.views()) views.push_back({view.get(), int32_t(views.size())});
  return views;
}

std::vector<ListedView> GivenViews(const Document& document, const Artwork& artwork,
                                   const KVNPDFDataTable3DViewsData& data) {
  const std::vector<ListedView> all = ListedViewsOf(artwork);
  const KVNPDFDataTableData* const extra = data.m_pExtraColumns;
  const size_t extra_count = extra ? size_t(std::max(extra->m_iNbColumns, 0)) : 0;
  Require(data.m_iNbViews >= 0 && (!extra || extra->m_iNbRows == data.m_iNbViews), KVN_INVALID_DATA);
  Require(extra_count == 0 || extra->m_ppcTexts, KVN_INVALID_DATA);
  std::vector<ListedView> views;
  for (const int32_t position : ArrayOf(data.m_piViewIndices, data.m_iNbViews)) {
    Require(position >= 0 && size_t(position) < all.size(), KVNPDF_INVALID_VIEW_INDEX);
    const size_t i = views.size();
    ListedView& view = views.emplace_back(all[size_t(position)]);
    if (data.m_ppcViewTexts) view.text = TextFromHost(data.m_ppcViewTexts[i]);
    if (data.m_ppPosterImages && data.m_ppPosterImages[i])
      view.poster = NeedFor<Image>(document, data.m_ppPosterImages[i]).Form();
    for (size_t column = 0; column < extra_count; ++column)
      view.extra.push_back(TextFromHost(extra->m_ppcTexts[i * extra_count + column]));
  }
  return views;
}

}  // namespace

KVNResultCode KVNPDFDataTable3DViewsCreate(KVNPDFDocument document, KVNPDF3DAnnot annotation,
                                           KVNEntityHandle model_file, uint32_t options,
                                           const KVNPDFDataTable3DViewsData* data, KVNPDFDataTable* table) {
  if (table) *table = nullptr;
  return Call([&] {
    Document& owner = Need<Document>(document);
    const Artwork& artwork = NeedFor<Annotation3D>(owner, annotation).artwork();
    Require(table, KVN_INVALID_ENTITY_NULL);
    if (options & kKVNPDFViewTableGiven) CheckData(data);
    else if (!(options & kKVNPDFViewTableAll)) return;
    std::vector<ListedView> views =
        options & kKVNPDFViewTableAll ? ListedViewsOf(artwork) : GivenViews(owner, artwork, *data);
    // Users know nothing of the view that the scene made for itself.
    std::erase_if(views, [](const ListedView& listed) { return listed.view->is_automatic; });
    if (options & kKVNPDFViewTablePosters) {
      const auto& model = Need<kernel::ModelFile>(model_file);
      for (ListedView& listed : views) listed.poster = PosterOf(owner, model, *listed.view);
    }
    auto& made = owner.Add<ViewTable>(views);
    owner.data_model.tables.push_back(&made);
    *table = HandleOf(&made);
  });
}
