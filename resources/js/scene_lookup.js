function _zb7nSTD_getAnnot3DContext(docObject, annot3dname, annot3duid) {
  // Pages from one template have the same scenes: the one beside the button is meant.
  var target = typeof event == "object" && event ? event.target : null;
  var first = target ? Number(target.page) : NaN;
  if (!(first >= 0)) first = docObject.pageNum;
  for (var n = 0; n < docObject.numPages; n++) {
    var annots = docObject.getAnnots3D((first + n) % docObject.numPages);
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
