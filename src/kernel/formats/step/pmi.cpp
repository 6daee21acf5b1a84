#include "kernel/formats/step/pmi.h"

#include <StepAP242_DraughtingModelItemAssociation.hxx>
#include <StepAP242_ItemIdentifiedRepresentationUsageDefinition.hxx>
#include <StepVisual_AnnotationOccurrence.hxx>
#include <StepVisual_TessellatedAnnotationOccurrence.hxx>
#include <unordered_set>

#include "base/report.h"
#include "kernel/formats/step/dimensions.h"
#include "kernel/formats/step/drawings.h"
#include "kernel/formats/step/shape_aspects.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using Key = ShapeNotes::Key;

// Finds the pieces of bodies that were made from given shapes.
class PieceFinder {
 public:
  explicit PieceFinder(const std::vector<StepPmi::Link>& wanted) {
    for (const auto& [markup, shape] : wanted) {
      pieces_.try_emplace(shape);
      wants_edges_ |= shape->ShapeType() == TopAbs_EDGE;
    }
  }

  void Search(BrepData& body) {
    const std::vector<TopoDS_Face> faces = FacesOf(body);
    for (uint32_t i = 0; i < faces.size(); ++i) {
      Note(faces[i], body, Kind::Face, {i});
      if (wants_edges_) SearchEdges(faces[i], i, body);
    }
  }

  const Ref<ReferenceOnTopology>& At(Key shape) const { return pieces_.at(shape); }

 private:
  void SearchEdges(const TopoDS_Face& face, uint32_t face_index, BrepData& body) {
    const std::vector<TopoDS_Wire> loops = LoopsOf(face);
    for (uint32_t i = 0; i < loops.size(); ++i) {
      const std::vector<TopoDS_Edge> coedges = CoEdgesOf(loops[i], face);
      for (uint32_t j = 0; j < coedges.size(); ++j) Note(coedges[j], body, Kind::Edge, {face_index, i, j});
    }
  }

  void Note(const TopoDS_Shape& shape, BrepData& body, Kind kind, std::vector<uint32_t> indices) {
    const auto piece = pieces_.find(ShapeNotes::KeyOf(shape));
    if (piece == pieces_.end() || piece->second) return;
    piece->second = Make<ReferenceOnTopology>();
    piece->second->brep = &body;
    piece->second->item_kind = kind;
    piece->second->indices = std::move(indices);
  }

  std::unordered_map<Key, Ref<ReferenceOnTopology>> pieces_;
  bool wants_edges_ = false;
};

}  // namespace

class StepPmi::Reader {
 public:
  Reader(const StepFile& file, const LoadOptions& options, StepPmi& pmi)
      : file_(file), options_(options), pmi_(pmi), aspects_(file) {}

  void Read() {
    ForEachDimension(file_, [&](Transient entity, const auto& dimension, const auto& measured) {
      Add(entity, dimension, measured);
    });
    ReadDrawings();
  }

 private:
  using Transient = const Standard_Transient*;
  using Aspects = std::vector<Handle(StepRepr_ShapeAspect)>;
  using Annotation = Handle(StepRepr_RepresentationItem);

  void Add(Transient entity, const Ref<Markup>& markup, const Aspects& about) {
    markups_.emplace(entity, markup);
    for (const auto& aspect : about)
      for (const TopoDS_Shape& shape : aspects_.ShapesOf(aspect))
        pmi_.links_.push_back({markup, ShapeNotes::KeyOf(shape)});
    auto item = Make<AnnotationItem>();
    item->set_name(markup->name());
    item->markup = markup;
    pmi_.annotations_[about.empty() ? nullptr : StepShapeAspects::SubjectOf(about[0])].push_back(item);
  }

  // What the drawings are about, and those that say nothing but what they show.
  void ReadDrawings() {
    std::unordered_map<Transient, std::vector<Handle(Standard_Transient)>> meanings;
    file_.ForEach<StepAP242_DraughtingModelItemAssociation>([&](const auto& link) {
      for (Standard_Integer i = 1; !link->IdentifiedItem().IsNull() && i <= link->NbIdentifiedItem(); ++i)
        meanings[link->IdentifiedItemValue(i).get()].push_back(link->Definition().Value());
    });
    const StepDrawings drawings(file_, options_.pmi);
    std::unordered_set<Transient> drawn;  // within callouts
    const auto read = [&](const Annotation& annotation) {
      if (drawn.contains(annotation.get())) return;
      try {
        if (const auto drawing = drawings.DrawingOf(annotation)) Add(annotation, drawing, meanings[annotation.get()]);
      } catch (const Standard_Failure&) {
        Report(Severity::Warning, "A damaged annotation is left out: " + TextOf(annotation->Name()));
      }
    };
    file_.ForEach<StepVisual_DraughtingCallout>([&](const auto& callout) {
      read(callout);
      for (const auto& part : StepDrawings::AnnotationsOf(callout)) drawn.insert(part.get());
    });
    file_.ForEach<StepVisual_AnnotationOccurrence>(read);
    file_.ForEach<StepVisual_TessellatedAnnotationOccurrence>(read);
  }

  void Add(const Annotation& annotation, const Ref<TessellationMarkup>& drawing,
           const std::vector<Handle(Standard_Transient)>& meanings) {
    const std::string name = TextOf(annotation->Name());
    Aspects about;
    for (const auto& meaning : meanings) {
      if (const auto known = markups_.find(meaning.get()); known != markups_.end() && !known->second->tessellation) {
        known->second->tessellation = drawing;
        if (!name.empty()) known->second->set_name(name);
        return;
      }
      if (const auto aspect = Handle(StepRepr_ShapeAspect)::DownCast(meaning); !aspect.IsNull())
        about.push_back(aspect);
    }
    auto markup = Make<Markup>();
    markup->SetType(StepDrawings::TypeOf(annotation));
    markup->set_name(name);
    markup->tessellation = drawing;
    Add(annotation.get(), markup, about);
  }

  const StepFile& file_;
  const LoadOptions& options_;
  StepPmi& pmi_;
  const StepShapeAspects aspects_;
  std::unordered_map<Transient, Ref<Markup>> markups_;  // by what states their meaning, or draws them
};

StepPmi::StepPmi(const StepFile& file, const LoadOptions& options) {
  if (options.read_pmi) Reader(file, options, *this).Read();
}

void StepPmi::AddTo(const Standard_Transient* subject, ProductOccurrence& occurrence) const {
  const auto found = annotations_.find(subject);
  if (found == annotations_.end()) return;
  auto& annotations = occurrence.part ? occurrence.part->annotations : occurrence.annotations;
  annotations.insert(annotations.end(), found->second.begin(), found->second.end());
}

void StepPmi::SetLinks(const ModelFile& model) const {
  if (links_.empty()) return;
  PieceFinder finder(links_);
  for (const PartDefinition* part : model.Parts())
    for (const auto& item : part->items)
      if (const auto* body = As<BrepModel>(item.get()); body && body->brep) finder.Search(*body->brep);
  for (const auto& [markup, shape] : links_) {
    const Ref<ReferenceOnTopology>& piece = finder.At(shape);
    if (!piece) continue;
    auto link = Make<MarkupLinkedItem>();
    if (link->SetTarget(piece.get())) markup->linked_items.push_back(link);
  }
}

}  // namespace kvn::kernel
