// Each view colours the bodies and faces that it names a colour for. Stands behind the PMI cross-highlighting.
var _zb7nlm_setColorsPerView = host.app.viewerVersion >= 11;

function setNodeColorFromView(reference) {
  if (reference.color) setNodeColorFromPMI(reference.node, reference.color, reference.face);
}
// A view's node is called like the view, with a number behind it.
function _zb7nlm_findNodeOfView(viewName) {
  var node = scene.nodes.getByName(viewName);
  for (var i = 0; !node && i < scene.nodes.count; i++) {
    var name = scene.nodes.getByIndex(i).name;
    if (name.substr(0, name.lastIndexOf(".")) == viewName) node = scene.nodes.getByIndex(i);
  }
  return node;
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
