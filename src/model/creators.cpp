// Short ways to a body of one face, a curve, and a model of one item.
#include <kvnlibs/references.hpp>

#include "frame/entry.h"
#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"

using namespace kvn;
using kernel::Make;
using kernel::Ref;
using kernel::TopologyContext;

namespace {

// The structure is checked before its context is read through the pointer. A null context handle
// is allowed and gives a null context; a handle of another type is an error.
TopologyContext* ContextOf(const KVNTopoBodyData* body) {
  CheckData(body);
  return NeedOrNull<TopologyContext>(body->m_pContext);
}

// Builds from the inside out: the face goes into a shell, the shell into a connex, the connex into
// the body data, and that into the model. Release gives up the local reference, so the returned
// handle carries it.
KVNEntityHandle CreateModel(kernel::Face* face, TopologyContext* context) {
  auto shell = Make<kernel::Shell>();
  shell->Add(face);
  auto connex = Make<kernel::Connex>();
  connex->shells.push_back(std::move(shell));
  auto brep = Make<kernel::BrepData>();
  brep->Add(connex.get());
  brep->context = context;
  return HandleOf(Make<kernel::BrepModel>(std::move(brep)).Release());
}

}  // namespace

KVNResultCode KVNCreateRiBrepModelFromFace(KVNEntityHandle face, const KVNTopoBodyData* body, KVNEntityHandle& item) {
  return Enter([&] {
    auto& only_face = Need<kernel::Face>(face);
    item = CreateModel(&only_face, ContextOf(body));
  });
}

KVNResultCode KVNCreateRiBrepModelFromSurface(KVNEntityHandle surface, const KVNTopoBodyData* body,
                                              KVNEntityHandle& item) {
  return Enter([&] {
    // The surface and then the context are checked before a face is made, so a bad argument fails
    // before anything is built.
    auto& shape = Need<kernel::Surface>(surface, KVN_FACE_INCONSISTENT_DATA);
    TopologyContext* const context = ContextOf(body);
    // The temporary reference lives until the end of the statement, so the raw face pointer stays
    // valid throughout CreateModel.
    item = CreateModel(Make<kernel::Face>(&shape).get(), context);
  });
}

// The body data is unnamed and not read, so even null passes here.
KVNResultCode KVNCreateRiCurveFromCurve(KVNEntityHandle curve, const KVNTopoBodyData*, KVNEntityHandle& item) {
  return Enter([&] {
    auto body = Make<kernel::SingleWireBody>();
    body->wire_edge = Make<kernel::WireEdge>(&Need<kernel::Curve>(curve));
    item = HandleOf(Make<kernel::CurveItem>(std::move(body)).Release());
  });
}

KVNResultCode KVNCreateModelFileFromRI(KVNEntityHandle item, KVNEntityHandle& model_file) {
  return Enter([&] { model_file = HandleOf(ModelAround(Need<kernel::RepresentationItem>(item)).Release()); });
}
