// Hides all PMI, and shows again what the current view shows of them.
var _zb7nlm_ArrayOfPMIStatus = [];
var _zb7nlm_showPMI = true;
var _zb7nlm_PMICollected = false;

function ArrayOfPMIState(node) {
  this.node = node;
  this.visible = node.visible;
}
function CollectAllPMI() {
  _zb7nlm_ArrayOfPMIStatus = [];
  for (var i = 0; i < scene.nodes.count; i++) {
    var node = scene.nodes.getByIndex(i);
    if (node.parent && node.parent.name && node.parent.name.indexOf(".3D PMI.") >= 0)
      _zb7nlm_ArrayOfPMIStatus.push(new ArrayOfPMIState(node));
  }
  _zb7nlm_PMICollected = true;
}
// A scene without any visible PMI tells nothing new: they may be hidden by us.
function UpdatePMIStatus() {
  if (!_zb7nlm_PMICollected) CollectAllPMI();
  var status = _zb7nlm_ArrayOfPMIStatus, isany = false;
  for (var i = 0; i < status.length; i++) isany = isany || status[i].node.visible;
  for (var j = 0; isany && j < status.length; j++) status[j].visible = status[j].node.visible;
}
function ChangePMIVisibility(isshown) {
  if (isshown && _zb7nlm_showPMI) return;
  if (!isshown) UpdatePMIStatus();
  _zb7nlm_showPMI = isshown;
  for (var i = 0; i < _zb7nlm_ArrayOfPMIStatus.length; i++)
    _zb7nlm_ArrayOfPMIStatus[i].node.visible = isshown && _zb7nlm_ArrayOfPMIStatus[i].visible;
}

// A new view shows PMI of its own.
var _zb7nlm_CameraEventHandler = new CameraEventHandler();
_zb7nlm_CameraEventHandler.onEvent = function (event) {
  if (!_zb7nlm_showPMI) ChangePMIVisibility(false);
};
runtime.addEventHandler(_zb7nlm_CameraEventHandler);
