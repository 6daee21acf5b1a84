// Keeps the whole model between the near and the far plane of the camera.
var g_near;
var g_far;
function ZB7N_updateClippingPlane(camera) {
  var center = camera.targetPosition;
  var d = camera.position.subtract(center).length;
  var m = host.ZB7N_GetDistanceTargetBoundingBox(this, center);
  if (camera.projectionType == camera.TYPE_PERSPECTIVE) {
    g_near = 0.1;
    g_far = (d + m) * 10;
  } else {
    g_near = -m * 100;
    g_far = (d + m) * 100;
  }
  camera.near = g_near;
  camera.far = g_far;
}
var zb7nCurrentViewEventHandler = new CameraEventHandler();
zb7nCurrentViewEventHandler.onEvent = function (event) {
  ZB7N_updateClippingPlane(scene.cameras.getByIndex(0));
};
runtime.addEventHandler(zb7nCurrentViewEventHandler);
var zb7nRenderEventHandler = new RenderEventHandler();
zb7nRenderEventHandler.onEvent = function (event) {
  runtime.removeEventHandler(this);
  ZB7N_updateClippingPlane(scene.cameras.getByIndex(0));
};
runtime.addEventHandler(zb7nRenderEventHandler);
