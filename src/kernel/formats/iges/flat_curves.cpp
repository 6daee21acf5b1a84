#include "kernel/formats/iges/flat_curves.h"

#include <IGESBasic_HArray1OfHArray1OfIGESEntity.hxx>
#include <IGESBasic_HArray1OfHArray1OfInteger.hxx>
#include <IGESData_HArray1OfIGESEntity.hxx>
#include <IGESSolid_ConicalSurface.hxx>
#include <IGESSolid_CylindricalSurface.hxx>
#include <IGESSolid_Face.hxx>
#include <IGESSolid_Loop.hxx>
#include <TColStd_HArray1OfInteger.hxx>
#include <set>

namespace kvn::kernel {
namespace {

using Entities = std::set<Handle(IGESData_IGESEntity)>;

void TakeFlatCurves(IGESSolid_Loop& loop, Entities& taken) {
  const int count = loop.NbEdges();
  const Handle(TColStd_HArray1OfInteger) types = new TColStd_HArray1OfInteger(1, count),
                                         indices = new TColStd_HArray1OfInteger(1, count),
                                         orientations = new TColStd_HArray1OfInteger(1, count),
                                         curve_counts = new TColStd_HArray1OfInteger(1, count, 0);
  const Handle(IGESData_HArray1OfIGESEntity) edges = new IGESData_HArray1OfIGESEntity(1, count);
  for (int i = 1; i <= count; ++i) {
    types->SetValue(i, loop.EdgeType(i));
    indices->SetValue(i, loop.ListIndex(i));
    orientations->SetValue(i, loop.Orientation(i));
    edges->SetValue(i, loop.Edge(i));
    for (int k = 1; k <= loop.NbParameterCurves(i); ++k) taken.insert(loop.ParametricCurve(i, k));
  }
  loop.Init(types, edges, indices, orientations, curve_counts, new IGESBasic_HArray1OfHArray1OfInteger(1, count),
            new IGESBasic_HArray1OfHArray1OfIGESEntity(1, count));
}

}  // namespace

Handle(IGESData_IGESModel) WithoutFlatCurves(const Handle(IGESData_IGESModel)& model) {
  Entities taken;
  for (int i = 1; i <= model->NbEntities(); ++i) {
    const auto face = Handle(IGESSolid_Face)::DownCast(model->Entity(i));
    if (!face) continue;
    const Handle(IGESData_IGESEntity) surface = face->Surface();
    if (!surface->IsKind(STANDARD_TYPE(IGESSolid_CylindricalSurface)) &&
        !surface->IsKind(STANDARD_TYPE(IGESSolid_ConicalSurface)))
      continue;
    for (int k = 1; k <= face->NbLoops(); ++k) TakeFlatCurves(*face->Loop(k), taken);
  }
  const Handle(IGESData_IGESModel) rest = new IGESData_IGESModel;
  rest->SetGlobalSection(model->GlobalSection());
  for (int i = 1; i <= model->NbEntities(); ++i)
    if (const Handle(IGESData_IGESEntity) entity = model->Entity(i); !taken.contains(entity)) rest->AddEntity(entity);
  return rest;
}

}  // namespace kvn::kernel
