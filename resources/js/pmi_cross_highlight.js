// A selected PMI shows what it is about: its bodies and faces red; on demand the PMI that share them, and the datums it
// names, green. Numbered attributes of the PMI's node say where to look.
var _zb7nlm_showPMICrossHighlight = true;
var _zb7nlm_PMIDataModelCrossSelect = false;
var _zb7nlm_CROSS_isDisplayed;
var _zb7nlm_colorSelectRed = new Color(1, 0, 0);
var _zb7nlm_colorSelectGreen = new Color(0, 1, 0);
var _zb7nlm_nodeSolidToReset = [];
var _zb7nlm_colorsOfView = [];
var _zb7nlm_selectedPMI;

// A node, one of its faces or -1, and a colour if the attribute gives one: "name", "name,face" or "name,face,r,g,b".
function KVNPDFDatum(value) {
  var parts = value.split(",");
  try {
    this.node = scene.nodes.getByName(parts[0]);
  } catch (e) {
    this.node = null;  // some viewers throw when there is none
  }
  this.face = parts.length > 1 ? parseInt(parts[1], 10) : -1;
  if (parts.length > 4 && parts[2] >= 0)
    this.color = new Color(parseFloat(parts[2]), parseFloat(parts[3]), parseFloat(parts[4]));
}
// The kind is "Referenced Item", "Associated Item" or "Referenced Datum".
function _zb7nlm_readReferences(node, kind) {
  var found = [], match;
  var items = new RegExp('name="[^"]*PDF ' + kind + ' ID[^"]*"\\s+value="([\\s\\S]*?)"\\s*/>', "g");
  var metadata = node.metadataString ? utf8to16(String(node.metadataString)) : "";
  while ((match = items.exec(metadata))) {
    var value = match[1].replace(/&lt;/g, "<").replace(/&gt;/g, ">").replace(/&quot;/g, '"').replace(/&apos;/g, "'");
    var datum = new KVNPDFDatum(value.replace(/&amp;/g, "&"));
    if (datum.node) found.push(datum);
  }
  return found;
}

// Edges and vertices that PMI are about have hidden nodes.
function _zb7nlm_showAdditionalGeometry(node, isshown) {
  if (/^Additional(Curve|Point)_/.test(node.name)) node.visible = isshown;
}
function SaveNodeToReset(node) {
  _zb7nlm_nodeSolidToReset.push(node);
}
// Colours the face, or everything below the node.
function setNodeColorFromPMI(node, color, face) {
  if (node.setColor) {
    SaveNodeToReset(node);
    _zb7nlm_showAdditionalGeometry(node, true);
    try {
      if (face >= 0) node.setColor(color, face);
      else node.setColor(color);
    } catch (e) {
      node.setColor(color);  // a viewer that colours whole bodies only
    }
  }
  for (var child = node.firstChild; child; child = child.nextSibling) setNodeColorFromPMI(child, color, -1);
}
function _zb7nlm_highlightReferences(node, kind, color) {
  var references = _zb7nlm_readReferences(node, kind);
  for (var i = 0; i < references.length; i++) setNodeColorFromPMI(references[i].node, color, references[i].face);
}
// What remains are the colours of the current view.
function _zb7nlm_ResetCrossHighlight() {
  var nodes = _zb7nlm_nodeSolidToReset;
  _zb7nlm_nodeSolidToReset = [];
  for (var i = 0; i < nodes.length; i++) {
    nodes[i].setColor();
    _zb7nlm_showAdditionalGeometry(nodes[i], false);
  }
  for (var j = 0; j < _zb7nlm_colorsOfView.length; j++) setNodeColorFromView(_zb7nlm_colorsOfView[j]);
}
// The second colour is for datums.
function _zb7nlm_CrossHighlightPMI(node, color, datumColor) {
  _zb7nlm_ResetCrossHighlight();
  if (!_zb7nlm_showPMICrossHighlight) return;
  _zb7nlm_highlightReferences(node, "Referenced Item", color || _zb7nlm_colorSelectRed);
  if (datumColor) _zb7nlm_highlightReferences(node, "Referenced Datum", datumColor);
}

function _zb7nlm_offer(item, label, isoffered) {
  runtime.removeCustomMenuItem(item);
  if (isoffered) runtime.addCustomMenuItem(item, label, "default", 0);
}
var _zb7nlm_SelectionEventHandler = new SelectionEventHandler();
_zb7nlm_SelectionEventHandler.onEvent = function (event) {
  var node = event.selected ? event.node : null;
  _zb7nlm_selectedPMI = node;
  if (node) _zb7nlm_CrossHighlightPMI(node);
  else _zb7nlm_ResetCrossHighlight();
  _zb7nlm_offer("LINKEDPMIS", "Highlight associated PMIs",
                node && _zb7nlm_readReferences(node, "Associated Item").length > 0);
  _zb7nlm_offer("DATUMS", "Highlight associated datums",
                node && _zb7nlm_readReferences(node, "Referenced Datum").length > 0);
};
runtime.addEventHandler(_zb7nlm_SelectionEventHandler);

var _zb7nlm_MenuEventHandler = new MenuEventHandler();
_zb7nlm_MenuEventHandler.onEvent = function (event) {
  var node = _zb7nlm_selectedPMI;
  if (event.menuItemName == "CROSSHIGHLIGHT") {
    _zb7nlm_showPMICrossHighlight = event.menuItemChecked;
    if (node) _zb7nlm_CrossHighlightPMI(node);
  }
  if (node && event.menuItemName == "LINKEDPMIS")
    _zb7nlm_highlightReferences(node, "Associated Item", _zb7nlm_colorSelectGreen);
  if (node && event.menuItemName == "DATUMS")
    _zb7nlm_highlightReferences(node, "Referenced Datum", _zb7nlm_colorSelectGreen);
};
runtime.addEventHandler(_zb7nlm_MenuEventHandler);
if (!_zb7nlm_CROSS_isDisplayed) runtime.addCustomMenuItem("CROSSHIGHLIGHT", "Visual Response", "checked", 1);
_zb7nlm_CROSS_isDisplayed = true;
