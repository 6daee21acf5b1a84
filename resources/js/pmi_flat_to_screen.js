// Keeps PMI at their places on the screen wherever the camera goes. sArrayOfMarkups says which: the name of the node, and
// its pixels from a corner of the picture.
var sMarkupNodes;

function parse_node_name(name) {
  var place = / <([-\d.]+):([-\d.]+)>::Anchor(Top|Bottom)Left::(AnchorOffset<([-\d.]+):([-\d.]+)>::)?$/.exec(name);
  var node = place ? scene.nodes.getByName(name.substr(0, place.index)) : null;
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

var _zb7nlm_FlatToScreenRenderEventHandler = new RenderEventHandler();
_zb7nlm_FlatToScreenRenderEventHandler.onEvent = function (event) {
  if (!sMarkupNodes) {
    sMarkupNodes = [];
    for (var i = 0; i < iNbMarkups; i++) {
      var markup = parse_node_name(sArrayOfMarkups[i]);
      if (markup) sMarkupNodes.push(markup);
    }
  }
  place_pmi_with_screen_position(scene.cameras.getByIndex(0), event.canvasPixelWidth, event.canvasPixelHeight);
};
runtime.addEventHandler(_zb7nlm_FlatToScreenRenderEventHandler);
