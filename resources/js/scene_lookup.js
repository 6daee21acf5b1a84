function _zb7nSTD_getAnnot3DContext(docObject, annot3dname, annot3duid) {
  for (var page = 0; page < docObject.numPages; page++) {
    var annots = docObject.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      var annot = annots[i];
      if (annot.name != annot3dname) continue;
      annot.activated = true;
      var scene = annot.context3D;
      if (!scene || !scene._zb7n_getAnnot3DUUID) {
        annot.activated = false;
        annot.activated = true;
        scene = annot.context3D;
      }
      if (scene && scene._zb7n_getAnnot3DUUID && scene._zb7n_getAnnot3DUUID(annot3dname) == annot3duid) return scene;
    }
  }
  return undefined;
}
