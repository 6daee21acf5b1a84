// The scripts of the 3D scene that an annotation of this name shows, if it answers to the UID. Viewers may have several
// annotations of one name, and sometimes activate one without its scripts.
function _zb7n_findAnnot3DContext(doc, name, uid, find) {
  for (var page = 0; page < doc.numPages; page++) {
    var annots = doc.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      var context = annots[i].name == name ? find(annots[i]) : undefined;
      if (_zb7n_isAnswering(context) && context._zb7n_getAnnot3DUUID(name) == uid) return context;
    }
  }
  return undefined;
}
function _zb7n_isAnswering(context) {
  return context != undefined && context._zb7n_getAnnot3DUUID != undefined;
}
function _zb7n_reactivate(annot) {
  annot.activated = false;
  annot.activated = true;
}

// Activates the annotation.
function _zb7n_getAnnot3DContext(doc, name, uid) {
  return _zb7n_findAnnot3DContext(doc, name, uid, function (annot) {
    if (!annot.activated) annot.activated = true;
    if (!_zb7n_isAnswering(annot.context3D)) _zb7n_reactivate(annot);
    return annot.context3D;
  });
}
function _zb7n_getAnnot3DContextIfActivated(doc, name, uid) {
  return _zb7n_findAnnot3DContext(doc, name, uid, function (annot) {
    if (annot.activated && !_zb7n_isAnswering(annot.context3D)) {
      console.println("3D annot activated but no context ; try to reactivate it");
      _zb7n_reactivate(annot);
    }
    return annot.activated ? annot.context3D : undefined;
  });
}
// Leaves the annotation as it is.
function _zb7n_getAnnot3DContextIfActivated2(doc, name, uid) {
  return _zb7n_findAnnot3DContext(doc, name, uid, function (annot) {
    return annot.activated ? annot.context3D : undefined;
  });
}

// Opens the scene, if need be, and does something with it once it is there: viewers take their time. Who comes later takes
// the place of who still waits.
function _zb7n_withScene(doc, name, uid, act) {
  var tries = 50;
  doc.zb7nTryScene = function () {
    var scene = _zb7n_getAnnot3DContextIfActivated2(doc, name, uid);
    if (!scene && --tries > 0) {
      app.setTimeOut("zb7nTryScene()", 200);
      return;
    }
    doc.zb7nTryScene = function () {};
    if (scene) act(scene);
  };
  _zb7n_getAnnot3DContext(doc, name, uid);
  doc.zb7nTryScene();
}
