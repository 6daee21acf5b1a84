// Makes a STEP file safe to work with.
#pragma once

#include <Interface_Protocol.hxx>
#include <StepData_StepModel.hxx>
#include <string>
#include <string_view>

namespace kvn::kernel {

// Open CASCADE breaks down over some statements while it reads them. Answers the content, or what of it is harmless in
// the buffer.
std::string_view HarmlessText(std::string_view content, std::string& buffer);

// Open CASCADE may never come to an end over two entities of one number. References lead to the first; the others get
// numbers that nothing refers to.
std::string WithOwnNumbers(std::string_view content);

// Takes out what is broken, and what can't do without it: a body goes with its broken edge, the others stay.
void RemoveDamage(const Handle(StepData_StepModel)& model, const Handle(Interface_Protocol)& protocol);

}  // namespace kvn::kernel
