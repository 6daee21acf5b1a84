// Steps that show a scene from somewhere else, or in another style.
function ZB7N_changeview(annot3duuid, viewName) {
  zb7nInScene(annot3duuid, function (scene) {
    var index = scene.ZB7N_getViewIndexFromName(viewName);
    if (index != -1) zb7nShowView(scene, index);
  });
}
// The first view comes after the last one. Not every viewer says which one the scene begins with.
function zb7nShowNextView(annot3duuid, step) {
  zb7nInScene(annot3duuid, function (scene) {
    var count = scene.runtime.viewCount, index = scene.ZB7N_getCurrentViewIndex();
    if (index == -1) index = scene.zb7nFirstView;
    index += step;
    if (count > 0) zb7nShowView(scene, index < 0 ? count - 1 : index % count);
  });
}
function ZB7N_previousview(annot3duuid) {
  zb7nShowNextView(annot3duuid, -1);
}
function ZB7N_nextview(annot3duuid) {
  zb7nShowNextView(annot3duuid, 1);
}

function ZB7N_changerendermode(annot3duuid, scenerendermode) {
  zb7nInScene(annot3duuid, function (scene) {
    if (!scene.zb7n_renderToReset) scene.zb7n_renderToReset = scene.scene.renderMode;
    scene.scene.renderMode = scenerendermode;
  });
}
function ZB7N_restorerendermode(annot3duuid) {
  zb7nInScene(annot3duuid, function (scene) {
    if (scene.zb7n_renderToReset) scene.scene.renderMode = scene.zb7n_renderToReset;
    scene.zb7n_renderToReset = "";
  });
}

function ZB7N_fitVisible(annot3duuid, ignorePmi) {
  ZB7N_fitRootNode(annot3duuid, ignorePmi);
}
