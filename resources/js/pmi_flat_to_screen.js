// Keeps PMI at their places on the screen wherever the camera goes. sArrayOfMarkups says which: the name of the node, and
// its pixels from a corner of the picture.
var sMarkupNodes;
var zb7nFlatCanvas;
var zb7nFlatCamera;

function parse_node_name(name) {
  var place = / <([-\d.]+):([-\d.]+)>::Anchor(Top|Bottom)Left::(AnchorOffset<([-\d.]+):([-\d.]+)>::)?$/.exec(name);
  var node;
  try {
    node = place ? scene.nodes.getByName(name.substr(0, place.index)) : null;
  } catch (e) {
    return null;  // some viewers throw when there is none
  }
  if (!node) return null;
  var box = node.computeBoundingBox(), center = box.min.add(box.max);
  center.scaleInPlace(0.5);
  return {
    node: node,
    x: parseFloat(place[1]) + (place[4] ? parseFloat(place[5]) : 0),
    y: parseFloat(place[2]) + (place[4] ? parseFloat(place[6]) : 0),
    isFromTop: place[3] == "Top",
    transform: new Matrix4x4(node.transform),
    center: center
  };
}

function place_pmi_with_screen_position(camera, width, height) {
  var forward = camera.targetPosition.subtract(camera.position), up = camera.up.subtract(camera.position);
  var isFlat = camera.projectionType == camera.TYPE_ORTHOGRAPHIC;
  var pixel = (isFlat ? camera.viewPlaneSize : 2 * forward.length * Math.tan(camera.fov / 2)) / height;
  var right = new Vector3(forward.y * up.z - forward.z * up.y, forward.z * up.x - forward.x * up.z,
                          forward.x * up.y - forward.y * up.x);
  right.normalize();
  up.normalize();
  for (var i = 0; i < sMarkupNodes.length; i++) {
    var markup = sMarkupNodes[i];
    var x = (markup.x - width / 2) * pixel;
    var y = (markup.isFromTop ? height / 2 - markup.y : markup.y - height / 2) * pixel;
    var place = new Vector3(right.x * x + up.x * y, right.y * x + up.y * y, right.z * x + up.z * y);
    var transform = new Matrix4x4(markup.transform);
    transform.translateInPlace(place.add(camera.targetPosition).subtract(markup.center));
    markup.node.transform.set(transform);
  }
}

// Since this was asked last.
function HasCameraChanged(camera) {
  var p = camera.position, t = camera.targetPosition, u = camera.up;
  var now = [p.x, p.y, p.z, t.x, t.y, t.z, u.x, u.y, u.z, camera.projectionType, camera.fov, camera.viewPlaneSize].join();
  var haschanged = now != zb7nFlatCamera;
  zb7nFlatCamera = now;
  return haschanged;
}
// While the user moves the camera, PMI follow at once and not one picture later.
function zb7nFollowCamera(event) {
  var camera = scene.cameras.getByIndex(0);
  if (sMarkupNodes && HasCameraChanged(camera))
    place_pmi_with_screen_position(camera, zb7nFlatCanvas.width, zb7nFlatCanvas.height);
}
var _zb7nlm_FlatToScreenMouseEventHandler = new MouseEventHandler();
_zb7nlm_FlatToScreenMouseEventHandler.onMouseMove = true;
_zb7nlm_FlatToScreenMouseEventHandler.onEvent = zb7nFollowCamera;
runtime.addEventHandler(_zb7nlm_FlatToScreenMouseEventHandler);
var _zb7nlm_FlatToScreenToolEventHandler = new ToolEventHandler();
_zb7nlm_FlatToScreenToolEventHandler.onEvent = zb7nFollowCamera;
runtime.addEventHandler(_zb7nlm_FlatToScreenToolEventHandler);
var _zb7nlm_FlatToScreenCameraEventHandler = new CameraEventHandler();
_zb7nlm_FlatToScreenCameraEventHandler.onEvent = zb7nFollowCamera;
runtime.addEventHandler(_zb7nlm_FlatToScreenCameraEventHandler);

var _zb7nlm_FlatToScreenRenderEventHandler = new RenderEventHandler();
_zb7nlm_FlatToScreenRenderEventHandler.onEvent = function (event) {
  if (!sMarkupNodes) {
    sMarkupNodes = [];
    for (var i = 0; i < iNbMarkups; i++) {
      var markup = parse_node_name(sArrayOfMarkups[i]);
      if (markup) sMarkupNodes.push(markup);
    }
  }
  zb7nFlatCanvas = { width: event.canvasPixelWidth, height: event.canvasPixelHeight };
  place_pmi_with_screen_position(scene.cameras.getByIndex(0), zb7nFlatCanvas.width, zb7nFlatCanvas.height);
};
runtime.addEventHandler(_zb7nlm_FlatToScreenRenderEventHandler);
