/*
 * Puts pictures into a PDF document, draws them on pages and keeps some as icons under names. The
 * host's calls check their arguments and then go down to AddPicture, which turns bytes into a
 * picture object. AddImage keeps that object in an Image part for later placing, while an icon
 * needs only a form around the picture, stored in the name tree "AP". An Image makes its form anew
 * for each drawing or icon, from the same picture. Further calls read, list and delete entries of
 * that tree.
 */
#include "pdf/page/images.h"

#include <kvnlibs/references.hpp>

#include "base/files.h"
#include "base/lower_case.h"
#include "frame/host_path.h"
#include "kernel/pictures/picture.h"
#include "pdf/call.h"
#include "pdflib/content.h"
#include "pdflib/image.h"
#include "pdflib/name_tree.h"

namespace kvn::pdf {

void Image::DrawOn(const Page& page, const pdflib::Rectangle& rectangle) {
  placed = Form();
  const pdflib::Rectangle box = pdflib::RectangleOf(placed["BBox"]);
  // The scale is the rectangle's size divided by that of the form's BBox: 200 on a box of 50 gives
  // 4. Just the rectangle's left and bottom are added, which fits a box that begins at 0, 0.
  page.page.content().End().DrawObject(placed, {rectangle.width() / box.width(), 0, 0,
                                                rectangle.height() / box.height(), rectangle.left, rectangle.bottom});
}

pdflib::Object Image::Form() const { return pdflib::MakePictureForm(document->file, picture); }

namespace {

bool IsKnown(uint32_t format) {
  constexpr uint32_t kFormats[] = {kKVNPDFPictureBmp, kKVNPDFPicturePng,  kKVNPDFPictureJpeg, kKVNPDFPictureEmf,
                                   kKVNPDFPictureGif, kKVNPDFPictureTiff, kKVNPDFPicturePcx,  kKVNPDFPictureTga,
                                   kKVNPDFPicturePpm, kKVNPDFPicturePsd,  kKVNPDFPictureDds};
  return std::ranges::find(kFormats, format) != std::end(kFormats);
}

uint32_t FormatByExtension(std::string_view extension) {
  constexpr std::pair<std::string_view, uint32_t> kExtensions[] = {{".bmp", kKVNPDFPictureBmp},
                                                                   {".png", kKVNPDFPicturePng},
                                                                   {".jpg", kKVNPDFPictureJpeg},
                                                                   {".gif", kKVNPDFPictureGif},
                                                                   {".tif", kKVNPDFPictureTiff}};
  for (const auto& [known, format] : kExtensions)
    if (extension == known) return format;
  // This value isn't in the list of IsKnown, so a file with another ending fails in AddPicture.
  return kKVNPDFPictureByExtension;
}

// A file that was cut off shows what it has, but not every reader bears it.
bool IsWholeJpeg(std::string_view file) {
  constexpr size_t kMostBehind = 64;  // what some programs leave behind the end mark
  // The end mark has to begin in the last 64 bytes. Taking the larger of size and 64 keeps the
  // subtraction from wrapping: 1000 bytes are searched from 936, 40 bytes from 0.
  return file.starts_with("\xFF\xD8") &&
         file.find("\xFF\xD9", std::max(file.size(), kMostBehind) - kMostBehind) != file.npos;
}

// JPEG files go in as they are, all others without loss.
pdflib::Object AddPicture(const Document& document, std::string_view bytes, uint32_t format) {
  // Comes first, so an unlisted format fails even if the bytes are a whole JPEG.
  Require(IsKnown(format), KVNPDF_IMAGE_UNKNOWNFORMAT);
  // The bytes decide, not the format: a whole JPEG passed as PNG goes in unchanged too, while one
  // that was cut off has to be decoded below and is stored as pixels.
  if (IsWholeJpeg(bytes)) return pdflib::AddJpeg(document.file, bytes);
  const auto pixels = kernel::Decode({static_cast<kernel::PictureFormat>(format), {bytes.begin(), bytes.end()}});
  Require(pixels.has_value(), KVNPDF_IMAGE_UNKNOWNFORMAT);
  return pdflib::AddPicture(document.file, pixels->width, pixels->height, 4, pixels->rgba.data());
}

Image& AddImageOfFile(Document& document, const char* file, uint32_t format, int width, int height) {
  Require(file, KVNPDF_BAD_PARAMETERS);
  const std::string path = PathFromHost(file);
  // A file that can't be read and one that is empty give different results, so they are tested
  // apart.
  const std::optional<std::string> bytes = ReadFile(path);
  Require(bytes.has_value(), KVNPDF_CANNOT_ACCESS_FILE);
  Require(!bytes->empty(), KVNPDF_EMPTY_DOCUMENT);
  if (format == kKVNPDFPictureByExtension) format = FormatByExtension(Lower(SplitPath(path).extension));
  return AddImage(document, *bytes, format, width, height);
}

// The callers add and erase icons through this reference, without a further step to store them.
std::map<std::string, pdflib::Object>& Icons(const Document& document) { return pdflib::NameTree(document.file, "AP"); }

// In the order of their codes, which begin with 1.
constexpr std::string_view kColorSpaces[] = {"DeviceGray", "DeviceRGB", "DeviceCMYK", "CalGray",    "CalRGB", "Lab",
                                             "ICCBased",   "Indexed",   "Pattern",    "Separation", "DeviceN"};

}  // namespace

Image& AddImage(Document& document, std::string_view bytes, uint32_t format, int width, int height) {
  return document.Add<Image>(AddPicture(document, bytes, format), width, height);
}

void AddIcon(const Document& document, const std::string& name, const pdflib::Object& form) {
  Icons(document)[name] = form;
}

// One pixel with an alpha of 0 shows nothing. The name is fixed, so another call replaces the icon
// instead of adding one.
void AddBlankIcon(const Document& document) {
  constexpr uint8_t kTransparent[4] = {};
  const pdflib::Object picture = pdflib::AddPicture(document.file, 1, 1, 4, kTransparent);
  AddIcon(document, "_zb7nicoblank", pdflib::MakePictureForm(document.file, picture));
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDFImageCreate(KVNPDFDocument document, const KVNPDFImageData* data, KVNPDFImage* image) {
  return CreatePart(document, data, image, [](Document& document, const KVNPDFImageData& data) -> Part& {
    return AddImageOfFile(document, data.m_pcFileName, data.m_eFormat, data.m_iWidth, data.m_iHeight);
  });
}

KVNResultCode KVNPDFImageCreateFromFile(KVNPDFDocument document, const char* file, uint32_t format,
                                        KVNPDFImage* image) {
  // Cleared ahead of all checks, so that after a failure the host doesn't find an old handle here.
  if (image) *image = nullptr;
  return Call([&] {
    Document& object = Need<Document>(document);
    Require(image, KVN_INVALID_ENTITY_NULL);
    *image = HandleOf(&AddImageOfFile(object, file, format, 0, 0));
  });
}

KVNResultCode KVNPDFImageCreateFromStream(KVNPDFDocument document, const char* bytes, int32_t size, uint32_t format,
                                          KVNPDFImage* image) {
  if (image) *image = nullptr;
  return Call([&] {
    Document& object = Need<Document>(document);
    Require(image, KVN_INVALID_ENTITY_NULL);
    // The size has a sign: -1 cast to size_t would be an enormous length, so it is refused before
    // the cast.
    Require(bytes && size > 0, KVNPDF_BAD_PARAMETERS);
    *image = HandleOf(&AddImage(object, {bytes, static_cast<size_t>(size)}, format));
  });
}

KVNResultCode KVNPDFPageInsertImage(KVNPDFPage page, KVNPDFImage image, int32_t x, int32_t y) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    Image& placed = NeedFor<Image>(*object.document, image);
    // The point x, y is the lower left corner, and the image's own width and height give the size.
    placed.DrawOn(object, {double(x), double(y), double(x) + placed.width, double(y) + placed.height});
  });
}

KVNResultCode KVNPDFPageInsertImage2(KVNPDFPage page, KVNPDFImage image, const KVNPDFRectData* rectangle) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    Image& placed = NeedFor<Image>(*object.document, image);
    CheckData(rectangle);
    placed.DrawOn(object, FromHost(*rectangle));
  });
}

// --- icons

KVNResultCode KVNPDFDocumentAddImageAsIcon(KVNPDFDocument document, KVNPDFImage image, const char* name) {
  return Call([&] {
    const Document& object = Need<Document>(document);
    AddIcon(object, TextFromHost(name), NeedFor<Image>(object, image).Form());
  });
}

KVNResultCode KVNPDFDocumentAddImageAsIcon2(KVNPDFDocument document, KVNPDFImage image, const char* name,
                                            char** used_name) {
  return Call([&] {
    if (!document || !image) {
      // With no document or image this call only clears: it frees the text in *used_name, sets
      // null and raises no error. So *used_name must be set before the call and must not point to
      // memory of another kind.
      Require(used_name, KVN_INVALID_ENTITY_NULL);
      FreeAllocated(std::exchange(*used_name, nullptr));
      return;
    }
    const Document& object = Need<Document>(document);
    // Without a name the icon gets a made one, which used_name hands back; from here on used_name
    // may be null.
    const std::string used = name ? TextFromHost(name) : MakeUniqueName("ico");
    AddIcon(object, used, NeedFor<Image>(object, image).Form());
    if (used_name) *used_name = CopyText(used);
  });
}

KVNResultCode KVNPDFDocumentAddImageStreamAsIcon(KVNPDFDocument document, const char* bytes, int32_t size,
                                                 uint32_t format, const char* name) {
  return Call([&] {
    Document& object = Need<Document>(document);
    Require(name, KVN_INVALID_ENTITY_NULL);
    Require(bytes && size > 0, KVNPDF_BAD_PARAMETERS);
    const pdflib::Object picture = AddPicture(object, {bytes, static_cast<size_t>(size)}, format);
    AddIcon(object, TextFromHost(name), pdflib::MakePictureForm(object.file, picture));
  });
}

KVNResultCode KVNPDFDocumentGetImageIconAsStream(KVNPDDoc document, const char* name, char** pixels, int32_t& width,
                                                 int32_t& height, int32_t& color_space) {
  return Call([&] {
    const Document& object = Need<Document>(document);
    Require(name && pixels, KVN_INVALID_ENTITY_NULL);
    const auto icon = Icons(object).find(TextFromHost(name));
    Require(icon != Icons(object).end(), KVN_INVALID_DATA);
    // The picture is looked for as Im0 in the form's resources; a form built otherwise ends as
    // invalid data.
    const pdflib::Object picture = icon->second["Resources"]["XObject"]["Im0"];
    Require(picture.IsStream(), KVN_INVALID_DATA);
    // All keys are checked before the first output is written, so a failure here leaves the host's
    // variables as they were.
    for (const char* const key : {"Width", "Height", "BitsPerComponent", "ColorSpace"})
      Require(static_cast<bool>(picture[key]), KVN_INVALID_DATA);
    *pixels = CopyText(picture.Bytes());
    width = static_cast<int32_t>(picture["Width"].Integer());
    height = static_cast<int32_t>(picture["Height"].Integer());
    const pdflib::Object space = picture["ColorSpace"];
    // A colour space is a name or an array that begins with one, as ICCBased does with its
    // profile. ICCBased is at index 6 and gives 7.
    const auto* const known = std::ranges::find(kColorSpaces, space.IsArray() ? space[0].Name() : space.Name());
    // An unlisted space leaves color_space as the caller set it, with no error.
    if (known != std::end(kColorSpaces)) color_space = static_cast<int32_t>(known - kColorSpaces) + 1;
  });
}

KVNResultCode KVNPDFDocumentGetEveryImageName(KVNPDDoc document, std::set<std::string>& names) {
  return Call([&] {
    // Names are added to what the set already holds.
    for (const auto& [name, icon] : Icons(Need<Document>(document)))
      if (!name.empty()) names.insert(name);
  });
}

KVNResultCode KVNPDFDocumentDeleteImageName(KVNPDDoc document, std::string name) {
  // Takes names just as the listing above gives them; one that isn't there is passed over without
  // an error.
  return Call([&] { Icons(Need<Document>(document)).erase(name); });
}
