// Turns tessellations and styles into calls of the host's drawing functions.
#pragma once

#include <kvnlibs/draw.h>

#include "kernel/graphics/cascade.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn {

namespace kernel {
class DrawingBlock;
}

// Null before the host has given any.
const KVNDrawCallbacksData* DrawingFunctions();

class Painter {
 public:
  explicit Painter(const KVNDrawCallbacksData& host) : host_(host) {}

  // Functions that the host left out do nothing.
  template <class... Parameters, class... Arguments>
  void Call(void (*KVNDrawCallbacksData::*function)(Parameters...), Arguments... arguments) const {
    if (host_.*function) (host_.*function)(arguments...);
  }

  void PushMatrix(const kernel::Matrix4x4& matrix) const;
  void PopMatrix() const { Call(&KVNDrawCallbacksData::m_pfnPopMatrix); }

  // The appearance is that of the item.
  void Draw(const kernel::Tessellation& tessellation, const kernel::RepresentationItem& item, const char* name,
            const kernel::Appearance& appearance) const;
  void Draw(const kernel::TessellationMarkup& markup) const { Draw(markup, nullptr, {}); }
  // Of a block of a drawing, whose entities have looks of their own.
  void Draw(const kernel::TessellationMarkup& markup, const kernel::DrawingBlock* block,
            const kernel::Appearance& appearance) const;
  void SetStyle(const kernel::Style& style) const;

 private:
  void SetMaterial(uint32_t component, uint32_t color, float alpha) const;
  void DrawMesh(const kernel::Tessellation3D& mesh, const kernel::RepresentationItem& item, const char* name,
                const kernel::Appearance& appearance) const;
  void DrawFace(const kernel::Tessellation3D& mesh, const kernel::TessellationFace& face,
                const kernel::Appearance& appearance) const;

  const KVNDrawCallbacksData& host_;
};

}  // namespace kvn
