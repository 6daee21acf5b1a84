// Sequences of actions: what a document does when a field is clicked, a row of a table or a node of a scene is
// selected, or a view is shown.
//
//   <ZB7NActions>
//     <Sequence Id="bolts">
//       <BOM Id="Parts" tr="3"/>                                            what starts it
//       <ChangeView ViewName="Top"><Annot3D Id="..."/></ChangeView>         steps, with what they act on
//       <ChangeText Text="Bolts" AutoReset="1"><Field Id="Title"/></ChangeText>
//     </Sequence>
//     <Sequence Id="any part">
//       <Node3D Id="..." NodeIds="Any Parts"/>
//       <ChangeText Text="[$Material$]"><Field Id="Material"/></ChangeText>
//     </Sequence>
//   </ZB7NActions>
#pragma once

#include <set>
#include <string>

#include "pdf/document.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

// Writes the sequences in place of all that the document had. The section of the layout description may be null.
void SetActions(const Document& document, const pugi::xml_node& section);

// The attributes of nodes that texts ask for when something is selected in this scene.
std::set<std::string> AttributesInTexts(const pugi::xml_node& actions, const std::string& scene_uid);

}  // namespace kvn::pdf
