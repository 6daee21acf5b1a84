// What stands where in the scripts of a document, who writes it, and which names scripts of hosts rely on.
//
// Many writers share the script of a scene or of an event: each has a section of its own there, see script.h.
#pragma once

namespace kvn::pdf::place {

// --- the document: its scripts run in the order of their names when it is opened

// Sections. Widgets and hosts may have more.
inline constexpr const char* kInit = "InitDoc";
// In it scene_lookup.js, by which actions find their scene. Hosts call it.
inline constexpr const char* kSceneLookup = "_ZB7nHelper";
// document_handler.js and document_scene.js: callbacks between fields, tables and scenes. Hosts call them.
inline constexpr const char* kDocumentHelper = "ZB7N_DocHelper";
// data_model/: what controls do. Hosts call those of check boxes and highlight managers.
inline constexpr const char* kDataModelClasses = "_zb7nDataModel classes";
// Tables, relationships and controls: a section for each time that widgets were added to the document.
inline constexpr const char* kDataModelInstances = "_zb7nDataModel control instances";
// Classes of widgets that hosts define in one call. Each of these has scripts of its own, "<its name> fns" first.
inline constexpr const char* kSlideTables = "_zb7nST class";             // slide_table.js, on data_model/
inline constexpr const char* kSlideTableLinks = "_zb7nST_3DLink class";  // slide_table_link.js
inline constexpr const char* kCarousels = "_zb7nVC class";               // view_strip.js
inline constexpr const char* kSearches = "_zb7nSE class";                // search.js
// What sequences of actions share: actions.js, and scene_actions.js in scenes. Each kind of steps has a script of its
// own name besides, see steps.h.
inline constexpr const char* kActions = "zb7nToolFunctions";

// --- a scene: sections that run when it is opened, in their order

// By artworks, as their data say.
inline constexpr const char* kAnimation = "Zb7n_Animation";  // animation_player.js behind its data. Hosts call it.
inline constexpr const char* kCrossHighlight = "Zb7n_PMICROSSHIGHLIGHT";  // pmi_cross_highlight.js. Hosts call it.
inline constexpr const char* kViewColors = "Zb7n_ColorsPerView";          // pmi_colors_per_view.js
inline constexpr const char* kFlatToScreen = "Zb7n_FLATTOSCREEN";         // pmi_flat_to_screen.js behind its data
inline constexpr const char* kDefaultView = "Zb7n_DefaultView";
// By annotations: instance_lookup.js, and the UIDs of all that show the scene. Everything calls it.
inline constexpr const char* kUid = "Zb7n_UID";
// By widgets, and by hosts through functions of the interface. Hosts call them.
inline constexpr const char* kSceneHelper = "ZB7N_Helper section";               // scene_helper.js
inline constexpr const char* kStandardEvents = "ZB7N_Std_Event section";         // standard_events.js
inline constexpr const char* kClippingPlane = "ZB7N_Std_ClippingPlane section";  // clipping_plane.js
inline constexpr const char* kSelection = "ZB7N_Selection section";              // scene_selection.js
// By tables whose rows stand for nodes.
inline constexpr const char* kTableLink = "Common_zb7nST_3DLink section";  // scene_table_link.js
// By searches.
inline constexpr const char* kSearch = "ZB7N_Search section";  // scene_search.js
// By layout descriptions, as documents have them under kDocumentHelper: translations of attributes.
inline constexpr const char* kSceneAttributes = "ZB7N_XML_Attr section";
inline constexpr const char* kUnselectable = "ZB7N_XML_Unselect section";  // scene_unselectable.js, before its parts
inline constexpr const char* kActivated = "zb7nActivatedNotification";
// By sequences of actions that start there; what these need has a section as in documents.
inline constexpr const char* kSceneActions = "ZB7NChunkActions";
// By widgets that are bound to data.
inline constexpr const char* kNodes = "Common_zb7nDataModel_3DNodes section";  // scene_nodes.js
inline constexpr const char* kViews = "Common_zb7nDataModel_3DViews section";  // scene_views.js
// By actions that start an animation of the stream.
inline constexpr const char* kNativeAnimation = "_zb7nAnim section";

// --- the events of a field: sections of the widgets and sequences that use it, by their names, and of these

inline constexpr const char* kDataModelEvents = "zb7nDataModel";
inline constexpr const char* kSequences = "ZB7NSequence";  // within those of sequences
inline constexpr const char* kLink = "zb7nLink";           // texts that lead to what they tell of
inline constexpr const char* kReadOnly = "zb7nReadOnly";   // cells whose texts users can't change

}  // namespace kvn::pdf::place
