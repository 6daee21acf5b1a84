// Makes this scene known to the document as "c_" and the UID of the annotation that shows it.
var thisannotname;
var thisannotuid;
var thisannotindexes;
function lookupinstance() {
  for (var page = 0; page < host.numPages; page++) {
    var annots = host.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      if (!annots[i].activated) continue;
      var uid = _zb7n_getAnnot3DUUID_fromname(annots[i].name);
      var isknown = host["c_" + uid] != undefined && !host["_zb7n_reset3dcontext_" + uid];
      if (annots[i].context3D != this && (isknown || annots[i].context3D)) continue;
      thisannotname = annots[i].name;
      thisannotuid = uid;
      thisannotindexes = [page, i];
      host["c_" + uid] = this;
      host["_zb7n_reset3dcontext_" + uid] = false;
      return;
    }
  }
}
lookupinstance();
