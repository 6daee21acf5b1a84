// A file that is being written: its graph, the segments beside it, and what nodes say in the same way wherever they stand.
#pragma once

#include "kernel/formats/jt/graph_output.h"
#include "kernel/formats/jt/notes_output.h"
#include "kernel/formats/jt/segments.h"
#include "kernel/formats/write.h"

namespace kvn::kernel::jt {

struct FileOutput {
  using Node = GraphOutput::Node;

  FileOutput(const ModelFile& model, const WriteOptions& options);

  Matrix4x4 Scaled(Matrix4x4 placement) const;

  // Readers look for the kind, a version and a number behind the name, which tells components of one name apart.
  static std::string NameOf(const std::string& name, bool is_assembly, uint32_t number = 0) {
    return name + (is_assembly ? ".asm;0;" : ".part;0;") + std::to_string(number) + ':';
  }
  void AddUnit(const Node& node) { graph.AddProperty(node, kUnitsKey, std::string(unit.name)); }
  void AddAttributes(const Node& node, const std::vector<Ref<Attribute>>& attributes);
  void AddLayer(const Node& node, const GraphicEntity& entity);
  void AddNotes(const Node& node, const NotesToWrite& notes, const NoteTargets& targets);

  const WriteOptions& options;
  const int major;  // version of the format
  const double model_unit;
  const LengthUnit unit;
  const double factor;  // from lengths of the model to those of the file
  GraphOutput graph;
  Segments segments;
  WrittenPieces pieces;
  NoteLosses note_losses;
  bool shows_anything = false;
};

}  // namespace kvn::kernel::jt
