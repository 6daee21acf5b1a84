// What of IGES files other programs misread.
#pragma once

#include <IGESData_IGESModel.hxx>

namespace kvn::kernel {

// The model without the curves that solids have in the parameters of cylinders and cones. Open CASCADE takes their
// heights for millimetres, whatever the unit, and believes them rather than the edges where a face is small.
Handle(IGESData_IGESModel) WithoutFlatCurves(const Handle(IGESData_IGESModel)& model);

}  // namespace kvn::kernel
