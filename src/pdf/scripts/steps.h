// The steps of sequences of actions: what each kind is called in a layout description, and how it is called in scripts.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

struct StepKind {
  const char* element;
  std::string_view script;  // has its functions
  const char* function;     // for the document
  bool has_target;          // a scene or field, its first argument
  // The arguments behind it, as scripts write them.
  std::string (*arguments)(const pugi::xml_node& step);

  // Started by a view: at each, or just when it is another one than before (false), or the same again (true).
  std::optional<bool> on_same_view;
  // Started by a node: also when something else highlights it. The function in the scene knows the node then.
  bool on_highlight = false;
  const char* node_function = nullptr;
};

std::span<const StepKind> StepKinds();
const StepKind* FindStepKind(std::string_view element);

}  // namespace kvn::pdf
