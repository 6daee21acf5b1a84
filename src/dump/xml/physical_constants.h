// The constants of physical materials by the names that the interface gives them, in its order.
#pragma once

#include <array>
#include <span>

namespace kvn::xml {

struct PhysicalConstants {
  const char* element = nullptr;
  std::span<const char* const> names;
};

inline constexpr const char* kFiberConstants[] = {
    "m_dYoungModulus_X",           "m_dYoungModulus_Y",       "m_dPoissonRatio_XY",          "m_dShearModulus_XY",
    "m_dShearModulus_YZ",          "m_dThermalExpansion_X",   "m_dThermalExpansion_Y",       "m_dTensileStressLimit_X",
    "m_dCompressiveStressLimit_X", "m_dTensileStressLimit_Y", "m_dCompressiveStressLimit_Y", "m_dShearStressLimit_XY",
    "m_dShearStressLimit_YZ"};
inline constexpr const char* kHoneyCombConstants[] = {"m_dYoungModulus",        "m_dShearModulus_XZ",
                                                      "m_dShearModulus_YZ",     "m_dShearStressLimit_XZ",
                                                      "m_dShearStressLimit_YZ", "m_dThermalExpansion"};
inline constexpr const char* kIsotropicConstants[] = {
    "m_dYoungModulus",        "m_dPoissonRatio", "m_dShearModulus",  "m_dThermalExpansion",
    "m_dThermalConductivity", "m_dSpecificHeat", "m_dYieldStrength", "m_dTensileStrength"};
inline constexpr const char* kOrthotropic2DConstants[] = {
    "m_dYoungModulus_X",       "m_dYoungModulus_Y",           "m_dPoissonRatio_XY",      "m_dShearModulus_XY",
    "m_dShearModulus_XZ",      "m_dShearModulus_YZ",          "m_dTensileStressLimit_X", "m_dCompressiveStressLimit_X",
    "m_dTensileStressLimit_Y", "m_dCompressiveStressLimit_Y", "m_dThermalExpansion_X",   "m_dThermalExpansion_Y",
    "m_dTensileStrainLimit_X", "m_dCompressiveStrainLimit_X", "m_dTensileStrainLimit_Y", "m_dCompressiveStrainLimit_Y",
    "m_dShearStressLimit_XY"};
inline constexpr const char* kOrthotropic3DConstants[] = {
    "m_dYoungModulus_X",       "m_dYoungModulus_Y",           "m_dYoungModulus_Z",       "m_dPoissonRatio_XY",
    "m_dPoissonRatio_XZ",      "m_dPoissonRatio_YZ",          "m_dShearModulus_XY",      "m_dShearModulus_XZ",
    "m_dShearModulus_YZ",      "m_dThermalExpansion_X",       "m_dThermalExpansion_Y",   "m_dThermalExpansion_Z",
    "m_dTensileStressLimit_X", "m_dCompressiveStressLimit_X", "m_dTensileStressLimit_Y", "m_dCompressiveStressLimit_Y",
    "m_dShearStressLimit_XY",  "m_dShearStressLimit_XZ",      "m_dShearStressLimit_YZ"};
inline constexpr const char* kAnisotropicConstants[] = {
    "m_dShearModulus_XX",    "m_dShearModulus_XY",    "m_dShearModulus_XZ",        "m_dShearModulus_YY",
    "m_dShearModulus_YZ",    "m_dShearModulus_ZZ",    "m_dThermalExpansion_X",     "m_dThermalExpansion_Y",
    "m_dThermalExpansion_Z", "m_dTensileStressLimit", "m_dCompressiveStressLimit", "m_dShearStressLimit"};

// By kernel::PhysicalMaterialValues::Kind.
inline constexpr PhysicalConstants kPhysicalConstants[] = {
    {},
    {"KVNMiscMaterialFiberData", kFiberConstants},
    {"KVNMiscMaterialHoneyCombData", kHoneyCombConstants},
    {"KVNMiscMaterialIsotropicData", kIsotropicConstants},
    {"KVNMiscMaterialOrthotropic2DData", kOrthotropic2DConstants},
    {"KVNMiscMaterialOrthotropic3DData", kOrthotropic3DConstants},
    {"KVNMiscMaterialAnisotropicData", kAnisotropicConstants}};

// The model dump alone lists the compressive limits of fibres before the tensile ones.
inline constexpr size_t kFiberOrder[] = {0, 1, 2, 3, 4, 5, 6, 8, 10, 7, 9, 11, 12};

}  // namespace kvn::xml
