/* CAD product data for any application: the whole interface. */
#ifndef KVNLIBS_H
#define KVNLIBS_H

#include <kvnlibs/assembly.h>
#include <kvnlibs/base.h>
#include <kvnlibs/bim.h>
#include <kvnlibs/collision.h>
#include <kvnlibs/comparison.h>
#include <kvnlibs/curve.h>
#include <kvnlibs/dimension.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/export.h>
#include <kvnlibs/file_queries.h>
#include <kvnlibs/draw.h>
#include <kvnlibs/fonts.h>
#include <kvnlibs/gdt.h>
#include <kvnlibs/graphics.h>
#include <kvnlibs/hidden_lines.h>
#include <kvnlibs/load.h>
#include <kvnlibs/items.h>
#include <kvnlibs/mesh.h>
#include <kvnlibs/math.h>
#include <kvnlibs/markup.h>
#include <kvnlibs/markup_symbols.h>
#include <kvnlibs/markup_text.h>
#include <kvnlibs/misc.h>
#include <kvnlibs/pdf_3d.h>
#include <kvnlibs/pdf_document.h>
#include <kvnlibs/pdf_form.h>
#include <kvnlibs/pdf_layout.h>
#include <kvnlibs/pdf_page.h>
#include <kvnlibs/pdf_script.h>
#include <kvnlibs/pdf_table.h>
#include <kvnlibs/physical_material.h>
#include <kvnlibs/prc.h>
#include <kvnlibs/physical_properties.h>
#include <kvnlibs/point_cloud.h>
#include <kvnlibs/root_base.h>
#include <kvnlibs/scene.h>
#include <kvnlibs/section.h>
#include <kvnlibs/shared.h>
#include <kvnlibs/surface.h>
#include <kvnlibs/topology.h>
#include <kvnlibs/tessellation.h>
#include <kvnlibs/web.h>

#endif
