/*
 * Answers questions about bodies, parameters and material out of the objects that a part's
 * containers hold. The constructor reads the objects of the part once, and the methods then search
 * that list, following the numbers of fathers upwards and the feature lists of bodies downwards.
 * The material has a container of its own and needs no Features.
 */
#include "kernel/formats/catia/features.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/catia/looks.h"
#include "kernel/formats/catia/parameters.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel::catia {
namespace {

constexpr uint32_t kPart = 2;
constexpr std::string_view kBody = "HybridBody";
constexpr Color kUnchosen{210 / 255.f, 210 / 255.f, 1};

// A container that can't be read counts as one without objects, so that the rest of the part can
// still be opened.
std::vector<Object> ObjectsIn(std::string_view container) try {
  return container.empty() ? std::vector<Object>() : ReadObjects(container, true);
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

Features::Features(const File& part)
    : container_(part.ReadContainer("CATPrtCont").value_or("")), objects_(ObjectsIn(container_)) {
  // A part without the container stays silent; the warning is for one that is there but yields no
  // object with a father.
  if (!container_.empty() && std::ranges::none_of(objects_, &Object::father))
    Report(Severity::Warning, "Features that can't be read: names of bodies, hidden ones and parameters are missing");
}

// Ends at an object without a father or at a number that isn't found, which is then still the last
// entry. Feature 9 in body 5 of the part gives 9, 5, 2.
std::vector<uint32_t> Features::WayUp(uint32_t feature) const {
  constexpr size_t kDeepest = 1000;  // it may go round
  std::vector<uint32_t> way{feature};
  for (const Object* at = Find(objects_, feature); at && at->father && way.size() < kDeepest;
       at = Find(objects_, at->father))
    way.push_back(at->father);
  return way;
}

// Bodies come right below the part. They have a name only when somebody gave them one.
std::string Features::BodyNameOf(uint32_t feature) const {
  // Only a way that reaches the part has a body, in the last place but one. That object was found
  // when WayUp read its father, so the pointer can't be null here.
  const std::vector<uint32_t> way = WayUp(feature);
  return way.size() < 2 || way.back() != kPart ? "" : NameOf(*Find(objects_, way[way.size() - 2]));
}

std::string Features::NameOf(const Object& body) const {
  const std::string_view name = body.TextOf("MMAlias");
  return name.empty() && body.name == kBody ? "PartBody" : ToUtf8(name);
}

// A body is hidden itself, or the first piece of its solid is. Sketches, wires and surfaces may stand before that.
std::vector<Features::HiddenBody> Features::HiddenBodies() const {
  const auto is_hidden = [](const Object& object) { return (ByteAt(object.LookOf("VPGlobal"), 1) & kIsHidden) != 0; };
  const auto starts_hidden = [&](const Object& body) {
    for (const uint32_t number : body.ObjectsOf("_FtrList"))
      if (const Object* const feature = Find(objects_, number);
          feature && feature->name != "Sketch" && !feature->name.starts_with("GSM"))
        return is_hidden(*feature);
    return false;
  };
  // Steps of the design have their solids below them; those from elsewhere are steps themselves.
  std::unordered_map<uint32_t, std::vector<uint32_t>> solids_of_steps;
  // Each solid is entered under its father and under its own number, so a body's list finds it
  // whichever of the two it names.
  for (const Object& object : objects_)
    if (object.name.starts_with("Solid"))
      for (const uint32_t step : {object.father, object.number}) solids_of_steps[step].push_back(object.number);
  std::vector<HiddenBody> bodies;
  for (const Object& object : objects_) {
    const bool is_body = object.name == kBody || object.name == "MechanicalTool";
    if (object.father != kPart || !is_body || !(is_hidden(object) || starts_hidden(object))) continue;
    HiddenBody body;
    body.name = NameOf(object);
    for (const uint32_t step : object.ObjectsOf("_FtrList"))
      if (const auto solids = solids_of_steps.find(step); solids != solids_of_steps.end())
        body.solids.insert(body.solids.end(), solids->second.begin(), solids->second.end());
    // Without solids there would also be no last one to ask for its look below.
    if (body.solids.empty()) continue;
    body.look.hidden = true;
    body.look.color = kUnchosen;
    // The body speaks first, then its last solid. If the body tells colour and alpha and the solid
    // only a colour, the colour is the solid's and the alpha stays the body's.
    for (const Object* const owner : {&object, Find(objects_, body.solids.back())})
      ReadLook(owner->LookOf("VPMesh"), body.look);
    bodies.push_back(std::move(body));
  }
  return bodies;
}

std::vector<Ref<Attribute>> Features::Parameters() const {
  std::vector<Ref<Attribute>> parameters;
  std::unordered_set<uint32_t> used;
  // Until 2008 the part doesn't list them itself.
  for (const Object& object : objects_)
    if (object.number == kPart || (object.father == kPart && object.name == "ParameterSet"))
      std::ranges::move(ParametersOf(object, objects_, used), std::back_inserter(parameters));
  return parameters;
}

std::string MaterialOf(const File& part) {
  const std::string container = part.ReadContainer("CATMaterialCont").value_or("");
  std::string name;
  for (const Object& object : ObjectsIn(container)) {
    const std::string own = ToUtf8(object.name);
    // The same name twice is still one material; a second, different one makes the answer empty.
    if (!object.Find("Pixmap") || own == name) continue;
    if (!name.empty()) return {};
    name = own;
  }
  return name;
}

}  // namespace kvn::kernel::catia
