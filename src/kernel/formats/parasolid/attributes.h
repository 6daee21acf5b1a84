// What a transmit file says of its bodies, faces and assemblies beside their shape.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/parasolid/transmission.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::parasolid {

// What the format has no place for, we write into attributes of our own.
constexpr std::string_view kPartAttribute = "KVNLIBS/PART";  // of bodies, and of assemblies that stand for one part
constexpr std::string_view kBodyAttribute = "KVNLIBS/BODY";  // the name of a body that is called as its part
// One for each value of an attribute, with these fields. Only the first value has the title.
constexpr std::string_view kValueAttribute = "KVNLIBS/ATTRIBUTE";
enum ValueField { kTitleField, kNameField, kTextField, kWholeField, kRealField, kValueFields };

struct TransmittedNotes {
  std::string name;
  std::optional<std::string> part;  // the name of the part whose body or bodies it is
  std::string body_name;            // where that isn't the name
  Look look;
  std::string layer;  // its name
  std::optional<uint16_t> layer_number;
  std::optional<double> density;  // in kg/m3
  std::vector<Ref<Attribute>> attributes;
  std::vector<uint32_t> marks;  // which features of SolidWorks made it, or its style in Solid Edge

  TransmittedNotes(const Transmission& file, const Node& entity);

 private:
  void AddValue(const Node& attribute);
  void SetLayer(const Node& attribute);
};

}  // namespace kvn::kernel::parasolid
