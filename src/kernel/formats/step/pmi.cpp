#include "kernel/formats/step/pmi.h"

#include <StepAP242_DraughtingModelItemAssociation.hxx>
#include <StepAP242_ItemIdentifiedRepresentationUsageDefinition.hxx>
#include <StepBasic_ProductDefinition.hxx>
#include <StepRepr_PropertyDefinitionRepresentation.hxx>
#include <StepRepr_RepresentationRelationship.hxx>
#include <StepVisual_AnnotationOccurrence.hxx>
#include <StepVisual_TessellatedAnnotationOccurrence.hxx>
#include <unordered_set>

#include "base/report.h"
#include "kernel/formats/step/drawings.h"
#include "kernel/formats/step/saved_views.h"
#include "kernel/formats/step/shape_aspects.h"
#include "kernel/formats/step/stated_markups.h"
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
    const auto add = [&](const StatedMarkup& stated) { Add(stated); };
    ReadDimensions(file_, add);
    ReadTolerances(file_, add);
    file_.UseUnits();
    if (file_.Has<StepVisual_DraughtingModel>()) FindSubjects();
    ReadDrawings();
    for (const auto& [markup, item] : items_) item->set_name(markup->name());
    ReadViews();
  }

 private:
  using Transient = const Standard_Transient*;
  using Annotation = Handle(StepRepr_RepresentationItem);

  void Add(const StatedMarkup& stated) {
    for (const Transient entity : stated.entities) markups_.emplace(entity, stated.markup);
    for (const auto& aspect : stated.about)
      for (const TopoDS_Shape& shape : aspects_.ShapesOf(aspect))
        pmi_.links_.push_back({stated.markup, ShapeNotes::KeyOf(shape)});
    auto item = Make<AnnotationItem>();
    item->markup = stated.markup;
    pmi_.contents_[stated.subject].annotations.push_back(item);
    items_.emplace(stated.markup.get(), item);
  }

  // Draughting models are about products, or go with the shapes of products.
  void FindSubjects() {
    file_.ForEach<StepRepr_PropertyDefinitionRepresentation>([&](const auto& link) {
      const auto property = link->Definition().PropertyDefinition();
      if (property.IsNull()) return;
      auto shape = Handle(StepRepr_ProductDefinitionShape)::DownCast(property);
      if (shape.IsNull()) shape = property->Definition().ProductDefinitionShape();
      const Handle(Standard_Transient) product = property->Definition().ProductDefinition();
      const Transient subject = shape.IsNull() ? product.get() : StepShapeAspects::SubjectOf(shape);
      if (subject) subjects_.emplace(link->UsedRepresentation().get(), subject);
    });
    file_.ForEach<StepRepr_RepresentationRelationship>([&](const auto& relation) {
      for (const auto& [one, other] :
           {std::pair(relation->Rep1(), relation->Rep2()), {relation->Rep2(), relation->Rep1()}})
        if (const auto known = subjects_.find(other.get());
            known != subjects_.end() && !one.IsNull() && one->IsKind(STANDARD_TYPE(StepVisual_DraughtingModel)))
          subjects_.emplace(one.get(), Transient(known->second));
    });
    file_.ForEach<StepVisual_DraughtingModel>([&](const auto& model) {
      if (const Transient subject = SubjectOf(model.get()))
        for (const Transient annotation : AnnotationsOf(*model)) subjects_.emplace(annotation, subject);
    });
  }

  // What the drawings are about, and those that say nothing but what they show.
  void ReadDrawings() {
    std::unordered_map<Transient, std::vector<Handle(Standard_Transient)>> meanings;
    file_.ForEach<StepAP242_DraughtingModelItemAssociation>([&](const auto& link) {
      for (Standard_Integer i = 1; !link->IdentifiedItem().IsNull() && i <= link->NbIdentifiedItem(); ++i)
        meanings[link->IdentifiedItemValue(i).get()].push_back(link->Definition().Value());
    });
    const StepDrawings drawings(file_, options_.pmi);
    const auto read = [&](const Annotation& annotation) {
      if (markups_.contains(annotation.get())) return;  // within a callout
      try {
        if (const auto drawing = drawings.DrawingOf(annotation)) Add(annotation, drawing, meanings[annotation.get()]);
      } catch (const Standard_Failure&) {
        Report(Severity::Warning, "A damaged annotation is left out: " + TextOf(annotation->Name()));
      }
    };
    file_.ForEach<StepVisual_DraughtingCallout>([&](const auto& callout) {
      read(callout);
      const Ref<Markup> markup = markups_[callout.get()];
      for (const auto& part : StepDrawings::AnnotationsOf(callout)) markups_.emplace(part.get(), markup);
    });
    file_.ForEach<StepVisual_AnnotationOccurrence>(read);
    file_.ForEach<StepVisual_TessellatedAnnotationOccurrence>(read);
  }

  void Add(const Annotation& annotation, const Ref<TessellationMarkup>& drawing,
           const std::vector<Handle(Standard_Transient)>& meanings) {
    const std::string name = TextOf(annotation->Name());
    std::vector<Handle(StepRepr_ShapeAspect)> about;
    for (const auto& meaning : meanings) {
      const auto known = markups_.find(meaning.get());
      if (const Ref<Markup> stated = known == markups_.end() ? nullptr : known->second;
          stated && !stated->tessellation) {
        stated->tessellation = drawing;
        if (!name.empty()) stated->set_name(name);
        markups_.emplace(annotation.get(), stated);
        return;
      }
      if (const auto aspect = Handle(StepRepr_ShapeAspect)::DownCast(meaning); !aspect.IsNull())
        about.push_back(aspect);
    }
    auto markup = Make<Markup>();
    markup->SetType(StepDrawings::TypeOf(annotation));
    markup->set_name(name);
    markup->tessellation = drawing;
    Add({{annotation.get()},
         markup,
         about,
         about.empty() ? SubjectOf(annotation.get()) : StepShapeAspects::SubjectOf(about[0])});
  }

  Transient SubjectOf(Transient drawn) const {
    const auto subject = subjects_.find(drawn);
    return subject == subjects_.end() ? nullptr : subject->second;
  }

  void ReadViews() {
    file_.ForEach<StepVisual_DraughtingModel>([&](const Handle(StepVisual_DraughtingModel)& model) {
      const Ref<View> view = SavedViewOf(*model);
      if (!view) return;
      std::unordered_set<const Markup*> shown;
      for (const Transient annotation : AnnotationsOf(*model)) {
        const auto markup = markups_.find(annotation);
        if (markup == markups_.end() || !markup->second || !shown.insert(markup->second.get()).second) continue;
        view->annotations.push_back(items_.at(markup->second.get()));
      }
      pmi_.contents_[SubjectOf(model.get())].views.push_back(view);
    });
  }

  const StepFile& file_;
  const LoadOptions& options_;
  StepPmi& pmi_;
  const StepShapeAspects aspects_;
  std::unordered_map<Transient, Ref<Markup>> markups_;  // by what states their meaning, or draws them
  std::unordered_map<const Markup*, Ref<AnnotationItem>> items_;
  std::unordered_map<Transient, Transient> subjects_;  // of draughting models and what they show
};

StepPmi::StepPmi(const StepFile& file, const LoadOptions& options) {
  if (options.read_pmi) Reader(file, options, *this).Read();
}

void StepPmi::AddTo(const Standard_Transient* subject, ProductOccurrence& occurrence) const {
  const auto found = contents_.find(subject);
  if (found == contents_.end()) return;
  const auto add = [&](auto& holder) {
    const auto& [annotations, views] = found->second;
    holder.annotations.insert(holder.annotations.end(), annotations.begin(), annotations.end());
    holder.views.insert(holder.views.end(), views.begin(), views.end());
  };
  if (occurrence.part) add(*occurrence.part);
  else add(occurrence);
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
