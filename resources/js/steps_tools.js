// Steps that give the user another tool, or the whole screen.
function ZB7N_rotate(annot3duuid) {
  zb7nInScene(annot3duuid, function (scene) {
    scene.runtime.setCurrentTool(scene.runtime.TOOL_NAME_ROTATE);
  });
}
function ZB7N_zoom(annot3duuid) {
  zb7nInScene(annot3duuid, function (scene) {
    scene.runtime.setCurrentTool(scene.runtime.TOOL_NAME_ZOOM);
  });
}
function ZB7N_pan(annot3duuid) {
  zb7nInScene(annot3duuid, function (scene) {
    scene.runtime.setCurrentTool(scene.runtime.TOOL_NAME_PAN);
  });
}
function ZB7N_fullScreen() {
  if (!zb7nIsEditing()) app.execMenuItem("FullScreenMode");
}
