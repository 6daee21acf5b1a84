// A model that holds one of everything that the interface can make, each with other values, names, looks and
// attributes.
#pragma once

#include "model/entities.h"

namespace kvn::test {

class WholeModel : public Entities {
 public:
  // The item is a body that the model shows, and that much of the rest is about.
  explicit WholeModel(KVNEntityHandle body) : Entities(Filled) {
    Name(body, "body");
    const KVNEntityHandle wheel =
        Make("Wheel", api.KVNAsmProductOccurrenceCreate, [&](auto& data) { data.m_pPrototype = nullptr; });
    const KVNEntityHandle face = Make("FaceReference", api.KVNMiscReferenceOnTopologyCreate, [&](auto& data) {
      auto item = Prepared<KVNRiBrepModelData>();
      api.KVNRiBrepModelGet(body, &item);
      static uint32_t second = 1;
      data.m_eTopoType = kKVNTypeTopoFace, data.m_pBrepData = item.m_pBrepData;
      data.m_uiIndexCount = 1, data.m_puiIndices = &second;
    });
    const KVNEntityHandle link =
        Make("LinkToFace", api.KVNMiscMarkupLinkedItemCreate, [&](auto& data) { data.m_pReference = face; });
    const KVNEntityHandle link_to_body = Make("LinkToBody", api.KVNMiscMarkupLinkedItemCreate,
                                              [&](auto& data) { data.m_pTarget = wheel, data.m_pReference = body; });

    // Markups, each in an item of its own
    std::vector<KVNEntityHandle> annotations, drawings, items{body}, filters;
    for (KVNEntityHandle entity : std::vector(all())) {
      const int type = TypeOf(entity);
      if ((type >= kKVNTypeMarkupText && type <= kKVNTypeMarkupLineWelding) || type == kKVNTypeMkpMarkup) {
        annotations.push_back(
            Make("Of" + NameOf(entity), api.KVNMkpAnnotationItemCreate, [&](auto& data) { data.m_pMarkup = entity; }));
        Describe(annotations.back());
      }
      if (type == kKVNTypeDrawingModel) drawings.push_back(entity);
      if (type == kKVNTypeMkpAnnotationSet || type == kKVNTypeMkpAnnotationReference) annotations.push_back(entity);
      if (type >= kKVNTypeRiCurve && type <= kKVNTypeRiCoordinateSystem) items.push_back(entity);
      if (type < kKVNTypeTopoContext || type > kKVNTypeTopoWireBody) Describe(entity);
    }
    const KVNEntityHandle view = Make("WholeView", api.KVNMkpViewCreate, [&](auto& data) {
      data.m_uiAnnotationsSize = 2, data.m_ppAnnotations = annotations.data();
      data.m_uiLinkedItemsSize = 1, data.m_ppLinkedItems = List({link_to_body});
      data.m_uiDisplayFiltersSize = 1, data.m_ppDisplayFilters = List({An(kKVNTypeAsmFilter)});
      data.m_pSceneDisplayParameters = An(kKVNTypeGraphSceneDisplayParameters);
      data.m_pPlane = An(kKVNTypeSurfPlane);
    });
    Describe(view);
    auto markup = Prepared<KVNMkpMarkupData>();
    markup.m_uiLeadersSize = markup.m_uiLinkedItemsSize = 1;
    markup.m_ppLeaders = List({An(kKVNTypeMkpLeader)}), markup.m_ppLinkedItems = List({link});
    EXPECT_EQ(api.KVNMkpMarkupSet(An(kKVNTypeMarkupDimension), &markup), KVN_SUCCESS);

    const KVNEntityHandle part = Make("WholePart", api.KVNAsmPartDefinitionCreate, [&](auto& data) {
      data.m_sBoundingBox = Prepared<KVNBoundingBoxData>();
      data.m_sBoundingBox.m_sMin.m_dX = 1, data.m_sBoundingBox.m_sMax.m_dX = -1;  // none given
      data.m_uiRepItemsSize = items.size(), data.m_ppRepItems = items.data();
      data.m_uiAnnotationsSize = annotations.size(), data.m_ppAnnotations = annotations.data();
      data.m_uiViewsSize = 1, data.m_ppViews = List({view});
      data.m_uiDrawingModelsSize = drawings.size(), data.m_ppDrawingModels = drawings.data();
    });
    Describe(part);
    EXPECT_EQ(api.KVNAsmProductOccurrenceInsertPartDefinition(wheel, part), KVN_SUCCESS);
    const KVNEntityHandle reference =
        Make("Look", api.KVNMiscEntityReferenceCreate, [&](auto& data) { data.m_pEntity = An(kKVNTypeRiPlane); });
    Describe(reference);
    root = Make("Root", api.KVNAsmProductOccurrenceCreate, [&](auto& data) {
      data.m_uiChildrenSize = 1, data.m_ppChildren = List({wheel});
      data.m_uiEntityReferencesSize = 1, data.m_ppEntityReferences = List({reference});
      data.m_uiDisplayFiltersSize = 1, data.m_ppDisplayFilters = List({An(kKVNTypeAsmFilter)});
      data.m_uiLeadersSize = 1, data.m_ppLeaders = List({An(kKVNTypeMkpLeader)});
      data.m_pLocation = An(kKVNTypeMiscCartesianTransformation);
    });
    Describe(wheel), Describe(root);
    SetTexture(body);
    EXPECT_EQ(api.KVNRootBaseAnimationLibrarySet(root, MakeAnimation(wheel)), KVN_SUCCESS);
    model = Make("WholeModel", api.KVNAsmModelFileCreate, [&](auto& data) {
      data.m_dUnit = 10;
      data.m_uiProductOccurrencesSize = 1, data.m_ppProductOccurrences = List({root});
    });
  }

  KVNEntityHandle model, root;

 private:
  static void Name(KVNEntityHandle entity, const char* name) { api.KVNMiscRootBaseSetName(entity, name); }
  static std::string NameOf(KVNEntityHandle entity) {
    auto data = Prepared<KVNRootBaseData>();
    api.KVNRootBaseGet(entity, &data);
    const std::string name = data.m_pcName ? data.m_pcName : "";
    api.KVNRootBaseGet(nullptr, &data);
    return name;
  }

  // Attributes of all kinds, and a colour of its own.
  void Describe(KVNEntityHandle entity) {
    int32_t integer = ++described_;
    double real = integer + 0.5;
    char text[] = "a text", name[] = "Values", *titles[] = {text, text, text, text};
    std::string title[] = {"Number", "Size", "Day", "Word"};
    KVNMiscSingleAttributeData values[4];
    void* const content[] = {&integer, &real, &integer, text};
    for (uint32_t i = 0; i < 4; ++i) {
      values[i] = Prepared<KVNMiscSingleAttributeData>();
      values[i].m_pcTitle = titles[i] = title[i].data();
      values[i].m_eType = i + 1, values[i].m_pData = content[i], values[i].m_usUnit = 0xffff;
    }
    auto attribute = Prepared<KVNMiscAttributeData>();
    attribute.m_pcTitle = name, attribute.m_uiSingleAttributesSize = 4, attribute.m_asSingleAttributes = values;
    KVNEntityHandle made = nullptr;
    EXPECT_EQ(api.KVNMiscAttributeCreate(&attribute, &made), KVN_SUCCESS);
    api.KVNMiscRootBaseInsertAttribute(entity, made);
    api.KVNEntityDelete(made);

    auto color = Prepared<KVNGraphRgbColorData>();
    color.m_dRed = described_ / 256.0, color.m_dGreen = 0.5;
    auto style = Prepared<KVNGraphStyleData>();
    api.KVNGlobalInsertGraphRgbColor(&color, &style.m_uiRgbColorIndex);
    style.m_uiLinePatternIndex = ~0u;
    SetStyle(entity, style);
  }
  void SetStyle(KVNEntityHandle entity, const KVNGraphStyleData& style) {
    auto look = Prepared<KVNGraphicsData>();
    api.KVNGlobalInsertGraphStyle(&style, &look.m_uiStyleIndex);
    const int type = TypeOf(entity);
    const bool is_hidden = type == kKVNTypeMarkupText || type == kKVNTypeMkpView;
    look.m_uiLayerIndex = described_, look.m_usBehaviour = is_hidden ? 0 : kKVNGraphicsShow;
    auto graphics = Prepared<KVNRootBaseWithGraphicsData>();
    EXPECT_EQ(api.KVNGraphicsCreate(&look, &graphics.m_pGraphics), KVN_SUCCESS);
    api.KVNRootBaseWithGraphicsSet(entity, &graphics);
    api.KVNGraphicsDelete(graphics.m_pGraphics);
  }

  // A chessboard on a material.
  void SetTexture(KVNEntityHandle entity) {
    uint8_t pixels[] = {0, 255, 255, 0};
    auto picture = Prepared<KVNGraphPictureData>();
    picture.m_eFormat = kKVNPictureRaw3, picture.m_uiSize = 4, picture.m_pucBinaryData = pixels;
    picture.m_uiPixelWidth = picture.m_uiPixelHeight = 2;
    auto definition = Prepared<KVNGraphTextureDefinitionData>();
    api.KVNGlobalInsertGraphPicture(&picture, &definition.m_uiPictureIndex);
    double intensity = 0.75;
    uint8_t components = 15;
    definition.m_ucTextureDimension = 2, definition.m_uiMappingAttributes = 1;
    definition.m_uiAttributeIntensitiesSize = definition.m_uiAttributeComponentsSize = 1;
    definition.m_pdAttributeIntensities = &intensity, definition.m_pucAttributeComponents = &components;
    definition.m_pTextureTransformation = An(kKVNTypeGraphTextureTransformation);
    auto material = Prepared<KVNGraphMaterialData>();
    FillMembers(material);
    material.m_uiAmbient = material.m_uiDiffuse = material.m_uiEmissive = material.m_uiSpecular = 3;
    auto application = Prepared<KVNGraphTextureApplicationData>();
    application.m_uiNextTextureIndex = ~0u;
    EXPECT_EQ(api.KVNGlobalInsertGraphMaterial(&material, &application.m_uiMaterialIndex), KVN_SUCCESS);
    EXPECT_EQ(api.KVNGlobalInsertGraphTextureDefinition(&definition, &application.m_uiTextureDefinitionIndex),
              KVN_SUCCESS);
    auto style = Prepared<KVNGraphStyleData>();
    style.m_bMaterial = 1, style.m_uiLinePatternIndex = ~0u;
    EXPECT_EQ(api.KVNGlobalInsertGraphTextureApplication(&application, &style.m_uiRgbColorIndex), KVN_SUCCESS);
    SetStyle(entity, style);
  }

  KVNEntityHandle MakeAnimation(KVNEntityHandle moved) {
    const auto link = Make("Moved", api.KVNMiscMarkupLinkedItemCreate, [&](auto& data) { data.m_pReference = moved; });
    KVNAnimU3DKeyFrameData keys[2] = {Prepared<KVNAnimU3DKeyFrameData>(), Prepared<KVNAnimU3DKeyFrameData>()};
    for (auto& key : keys)
      key.m_dTime = &key - keys, key.m_sPosition.m_dX = 3 * key.m_dTime,
      key.m_sRotation.m_dW = key.m_sScale.m_dX = key.m_sScale.m_dY = key.m_sScale.m_dZ = 1;
    auto track = Prepared<KVNAnimU3DMotionTrackData>();
    track.m_pcName = text, track.m_uiKeyFramesSize = 2, track.m_asKeyFrames = keys;
    const auto motion = Make("Motion", api.KVNAnimU3DMotionResourceCreate,
                             [&](auto& data) { data.m_uiTracksSize = 1, data.m_asTracks = &track; });
    const auto channel = Make("Channel", api.KVNAnimU3DMotionInformationCreate,
                              [&](auto& data) { data.m_pMotionResource = motion, data.m_pTarget = link; });
    const auto animation = Make("Animation", api.KVNAnimU3DAnimationModifierCreate,
                                [&](auto& data) { data.m_uiChannelsSize = 1, data.m_ppChannels = List({channel}); });
    return Make("Animations", api.KVNAnimAnimationLibraryCreate, [&](auto& data) {
      data.m_uiResourcesSize = data.m_uiAnimationsSize = 1, data.m_ppResources = List({motion}),
      data.m_ppAnimations = List({animation});
    });
  }
  int described_ = 0;
};

}  // namespace kvn::test
