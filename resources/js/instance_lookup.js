// Makes this scene known to the document as "c_" and the UID of the annotation that shows it.
//
// Viewers tell different things while a scene starts: its annotation may not be active yet, may not have the scene yet, or
// have it in a wrapper of its own. Who needs the UID later calls this again: it returns it once it is known.
var thisannotname;
var thisannotuid;
var thisannotindexes;
var zb7nSceneId = "scene" + Math.random();
function lookupinstance() {
  if (thisannotuid != undefined) return thisannotuid;
  var own, starting = [], closed = [];
  for (var page = 0; page < host.numPages; page++) {
    var annots = host.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      var context = annots[i].activated ? annots[i].context3D : undefined;
      var found = { name: annots[i].name, indexes: [page, i] };
      if (context && context.zb7nSceneId == zb7nSceneId) own = found;
      else if (annots[i].activated && !context) starting.push(found);
      else if (!context) closed.push(found);
    }
  }
  if (!own && starting.length == 1) own = starting[0];
  if (!own && starting.length == 0 && closed.length == 1) own = closed[0];
  if (!own) return undefined;
  thisannotname = own.name;
  thisannotuid = _zb7n_getAnnot3DUUID_fromname(own.name);
  thisannotindexes = own.indexes;
  host["c_" + thisannotuid] = this;
  return thisannotuid;
}
lookupinstance();
