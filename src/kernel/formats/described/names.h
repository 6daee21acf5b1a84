// The words by which an assembly is described in XML, for those who write and those who read it.
#pragma once

namespace kvn::kernel::xml {

// Elements.
inline constexpr char kRoot[] = "Root";
inline constexpr char kGlobalData[] = "GlobalData";
inline constexpr char kColorTable[] = "ColorTable";
inline constexpr char kModelFile[] = "ModelFile";
inline constexpr char kProductOccurrence[] = "ProductOccurrence";
inline constexpr char kTransformation[] = "Transformation";

// Attributes of colours and styles.
inline constexpr char kSize[] = "size";
inline constexpr char kData[] = "data";
inline constexpr char kMaterialIndex[] = "MaterialIndex";
inline constexpr char kColorIndex[] = "ColorIndex";
inline constexpr char kTransparency[] = "Transparency";
inline constexpr char kWidth[] = "Width";

// Attributes of entities.
inline constexpr char kName[] = "Name";
inline constexpr char kPersistentId[] = "PersistentId";
inline constexpr char kLayer[] = "Layer";
inline constexpr char kStyle[] = "Style";
inline constexpr char kBehaviour[] = "Behaviour";
inline constexpr char kUnit[] = "Unit";
inline constexpr char kUnitFromCad[] = "UnitFromCAD";
inline constexpr char kModellerType[] = "ModellerType";

// Attributes of occurrences, which refer to each other by their numbers.
inline constexpr char kId[] = "Id";
inline constexpr char kPrototype[] = "InstanceRef";
inline constexpr char kExternalData[] = "InstanceRefExt";
inline constexpr char kChildren[] = "Children";
inline constexpr char kFilePath[] = "FilePath";
inline constexpr char kProductFlag[] = "ProductFlag";
inline constexpr char kLoadStatus[] = "ProductLoadStatus";  // only of models that were written
inline constexpr char kMatrix[] = "RelativeTransfo";

}  // namespace kvn::kernel::xml
