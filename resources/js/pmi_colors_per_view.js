// Each view colours the bodies and faces that it names a colour for. Stands behind the PMI cross-highlighting.
var _zb7nlm_setColorsPerView = host.app.viewerVersion >= 11;

function setNodeColorFromView(reference) {
  if (reference.color) setNodeColorFromPMI(reference.node, reference.color, reference.face);
}
// A view's node is called like the view, most often with a number behind it.
function _zb7nlm_findNodeOfView(viewName) {
  for (var i = 0; i < scene.nodes.count; i++) {
    var node = scene.nodes.getByIndex(i), name = node.name;
    if (name == viewName || name.substr(0, name.lastIndexOf(".")) == viewName) return node;
  }
  return null;
}
function zb7nlm_setColorPerView(viewName) {
  var node = _zb7nlm_setColorsPerView ? _zb7nlm_findNodeOfView(viewName) : null;
  _zb7nlm_colorsOfView = node ? _zb7nlm_readReferences(node, "Referenced Item") : [];
  _zb7nlm_ResetCrossHighlight();
}

var _zb7nlm_CameraEventHandler = new CameraEventHandler();
_zb7nlm_CameraEventHandler.onEvent = function (event) {
  if (event.view && event.view.name != undefined) zb7nlm_setColorPerView(event.view.name);
};
runtime.addEventHandler(_zb7nlm_CameraEventHandler);
