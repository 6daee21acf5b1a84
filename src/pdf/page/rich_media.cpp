// Videos and sounds on pages.
#include <kvnlibs/pdf_page.h>

#include <cstdio>
#include <filesystem>
#include <map>

#include "base/files.h"
#include "base/text.h"
#include "frame/host_path.h"
#include "pdf/call.h"
#include "pdf/library.h"
#include "pdf/page/images.h"
#include "pdflib/annotation.h"
#include "pdflib/name_tree.h"

namespace kvn::pdf {
namespace {

using pdflib::Name;

constexpr const char* kSkins[] = {"SkinOverPlay.swf",
                                  "SkinOverPlayMute.swf",
                                  "SkinOverPlaySeekMute.swf",
                                  "SkinOverPlaySeekStop.swf",
                                  "SkinOverPlayStopSeekMuteVol.swf",
                                  "SkinOverAllNoVolNoCaptionNoFull.swf",
                                  "SkinOverAllNoFullNoCaption.swf"};

class RichMedia final : public Of<Part, Kind::PdfRichMedia> {
 public:
  struct Settings {
    std::string name, path;
    bool is_sound;
    uint32_t activation, deactivation;  // codes of the interface
    int border_width;
    std::string skin;  // of the video player, empty for none
    pdflib::Color skin_color;
    double skin_opacity, volume;  // 0 to 1
    bool hides_skin;
    const Image* poster;  // the document's, or null
  };
  explicit RichMedia(Settings settings) : settings_(std::move(settings)) {}

  void PlaceOn(const Page& page, const pdflib::Rectangle& rectangle) const;

 private:
  struct Assets {
    pdflib::Object names;     // of the embedded files, each followed by its file
    pdflib::Object instance;  // what is played, and how
  };
  Assets Embed(const pdflib::Document& file) const;
  std::string PlayerSettings(std::string_view file) const;

  const Settings settings_;
};

// What separates the settings from each other may stand in a name.
std::string Escaped(std::string_view name) {
  std::string text;
  for (const char c : name) {
    if (c == '&') text += "%26";
    else if (c == '=') text += "%3D";
    else if (c == '%') text += "%25";
    else text += c;
  }
  return text;
}

std::string RichMedia::PlayerSettings(std::string_view file) const {
  const std::string source = "source=" + Escaped(file), volume = "&volume=" + NumberText(settings_.volume);
  if (settings_.is_sound) return source + "&autoPlay=true" + volume;
  char color[12];
  const auto channel = [](double value) { return static_cast<unsigned>(value * 255); };
  std::snprintf(color, sizeof color, "0x%02x%02x%02x", channel(settings_.skin_color.red),
                channel(settings_.skin_color.green), channel(settings_.skin_color.blue));
  return source + "&skin=" + settings_.skin + "&skinAutoHide=" + (settings_.hides_skin ? "true" : "false") +
         "&skinBackgroundColor=" + color + "&skinBackgroundAlpha=" + NumberText(settings_.skin_opacity) + volume;
}

// Viewers play the file themselves. Those of old want a player, which the host may have put into the resources.
RichMedia::Assets RichMedia::Embed(const pdflib::Document& file) const {
  const std::optional<std::string> content = ReadFile(settings_.path);
  Require(content.has_value(), KVNPDF_CANNOT_ACCESS_FILE);
  std::map<std::string, pdflib::Object> files;  // sorted, as viewers search them
  const auto embed = [&](const std::string& name, const char* type, const std::string& data) {
    return files[pdflib::TextStringBytes(name)] = AddFileSpecification(file, {.name = name, .mime_type = type}, data);
  };
  const PathParts path = SplitPath(settings_.path);
  const std::string name = ToUtf8(path.name + path.extension);
  pdflib::Object played = embed(name, "", *content);
  constexpr const char* kFlash = "application/x-shockwave-flash";
  const char* const player = settings_.is_sound ? "AudioPlayer.swf" : "VideoPlayer.swf";
  if (const std::optional<std::string> data = ReadResource(player)) {
    played = embed(player, kFlash, *data);
    const std::optional<std::string> skin = settings_.skin.empty() ? std::nullopt : ReadResource(settings_.skin);
    if (skin && !settings_.is_sound) embed(settings_.skin, kFlash, *skin);
  }
  pdflib::Object names = pdflib::Array();
  for (const auto& [key, asset] : files) {
    names.Append(pdflib::Bytes(key));
    names.Append(asset);
  }
  const pdflib::Object parameters =
      pdflib::Dictionary({{"Binding", Name("Background")}, {"FlashVars", pdflib::Text(PlayerSettings(name))}});
  return {names, pdflib::Dictionary({{"Asset", played}, {"Params", parameters}})};
}

void RichMedia::PlaceOn(const Page& page, const pdflib::Rectangle& rectangle) const {
  const pdflib::Document& file = document->file;
  const Assets assets = Embed(file);
  const pdflib::Object kind = Name(settings_.is_sound ? "Sound" : "Video");
  const pdflib::Object configuration =
      file.Add(pdflib::Dictionary({{"Instances", pdflib::Array({assets.instance})}, {"Subtype", kind}}));
  constexpr const char* kBegin[] = {"XA", "PO", "PV"};
  constexpr const char* kEnd[] = {"XD", "PC", "PI"};
  const pdflib::Object activation =
      pdflib::Dictionary({{"Condition", Name(settings_.activation < 3 ? kBegin[settings_.activation] : "XA")},
                          {"Type", Name("RichMediaActivation")},
                          {"Configuration", configuration}});
  const pdflib::Object deactivation =
      pdflib::Dictionary({{"Condition", Name(settings_.deactivation < 3 ? kEnd[settings_.deactivation] : "PI")},
                          {"Type", Name("RichMediaDeactivation")}});
  pdflib::Object annotation = pdflib::MakeAnnotation(page.page, "RichMedia", rectangle);
  annotation.Set("NM", pdflib::Text(settings_.name));
  pdflib::SetBorder(file, annotation, settings_.border_width);
  annotation.Set("RichMediaSettings", pdflib::Dictionary({{"Activation", activation}, {"Deactivation", deactivation}}));
  annotation.Set("RichMediaContent", pdflib::Dictionary({{"Assets", pdflib::Dictionary({{"Names", assets.names}})},
                                                         {"Configurations", pdflib::Array({configuration})},
                                                         {"Subtype", settings_.is_sound ? pdflib::Object() : kind}}));
  if (settings_.poster) pdflib::SetAppearance(file, annotation, settings_.poster->Form());
  page.page.Append(annotation);
}

}  // namespace
}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDFRichMediaAnnotCreateFromFile(KVNPDFDocument document, const KVNPDFRichMediaAnnotData* data,
                                                 const char* file, KVNPDFRichMediaAnnot* annotation) {
  if (annotation) *annotation = nullptr;
  return Call([&] {
    Document& owner = Need<Document>(document);
    Require(file, KVNPDF_BAD_PARAMETERS);
    CheckData(data);
    Require(annotation, KVN_INVALID_ENTITY_NULL);
    const std::string path = PathFromHost(file);
    std::error_code error;
    Require(std::filesystem::is_regular_file(path, error), KVNPDF_CANNOT_ACCESS_FILE);
    const std::string extension = SplitPath(path).extension;
    *annotation = HandleOf(&owner.Add<RichMedia>(
        RichMedia::Settings{.name = data->m_pcName ? TextFromHost(data->m_pcName) : MakeUniqueName("RMAnnot_"),
                            .path = path,
                            .is_sound = extension == ".mp3" || extension == ".Mp3",
                            .activation = data->m_eActivation,
                            .deactivation = data->m_eDeactivation,
                            .border_width = data->m_iBorderWidth,
                            .skin = data->m_eSkin < std::size(kSkins) ? kSkins[data->m_eSkin] : "",
                            .skin_color = FromHost(data->m_sSkinBackgroundColor),
                            .skin_opacity = data->m_iSkinBackgroundAlpha / 100.0,
                            .volume = data->m_iVolume / 100.0,
                            .hides_skin = data->m_bSkinAutoHide == 1,
                            .poster = data->m_pPosterImage ? &NeedFor<Image>(owner, data->m_pPosterImage) : nullptr}));
  });
}

KVNResultCode KVNPDFPageInsertRichMediaAnnot(KVNPDFPage page, KVNPDFRichMediaAnnot annotation,
                                             const KVNPDFRectData* rectangle) {
  return Call([&] {
    const Page& place = Need<Page>(page);
    const auto& media = NeedFor<RichMedia>(*place.document, annotation);
    CheckData(rectangle);
    media.PlaceOn(place, FromHost(*rectangle));
  });
}
