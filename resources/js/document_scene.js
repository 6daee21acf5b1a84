// Users may edit what clicks do; then nothing of it happens.
function zb7nIsEditing() {
  return typeof zb7nActionEditingMode != "undefined" && zb7nActionEditingMode == true;
}

// What is to be done in a scene waits in turn until it is open: viewers take their time.
var zb7nWaitingForScenes = [];
function zb7nInScene(annot3duuid, act) {
  if (zb7nIsEditing()) return;
  zb7nWaitingForScenes.push({ uuid: annot3duuid, act: act, tries: 50 });
  if (zb7nWaitingForScenes.length == 1) zb7nActInScenes();
}
function zb7nActInScenes() {
  while (zb7nWaitingForScenes.length > 0) {
    var next = zb7nWaitingForScenes[0], annot = ZB7N_getAnnot3DFromUUID(next.uuid);
    if (!annot && --next.tries > 0) {
      app.setTimeOut("zb7nActInScenes()", 200);
      return;
    }
    zb7nWaitingForScenes.shift();
    if (annot) next.act(annot.context3D);
  }
}

// Where the nodes of a scene are, and cameras that show them.
function ZB7N_getAllBoundingBox(c3d, node, reslist, nodes, ignorePMI) {
  if (node.computeBoundingBox && !(ignorePMI && !node.faceCount)) {
    nodes.push(node);
    reslist.push(node.computeBoundingBox());
  }
  for (var child = node.firstChild; child; child = child.nextSibling)
    ZB7N_getAllBoundingBox(c3d, child, reslist, nodes, ignorePMI);
}
function ZB7N_computeGlobalTranslation(c3d, node) {
  var result = new c3d.Matrix4x4();
  for (var at = node; at; at = at.parent) if (at.transform) result = result.multiply(at.transform);
  return result;
}
function ZB7N_getBoundingBoxInfos(c3d, rootNodes, ignorePMI) {
  var infos = {};
  if (!rootNodes || rootNodes.length == 0) return infos;
  var boxes = [], nodes = [];
  for (var i = 0; i < rootNodes.length; i++)
    if (rootNodes[i]) ZB7N_getAllBoundingBox(c3d, rootNodes[i], boxes, nodes, ignorePMI);
  if (boxes.length == 0) return ignorePMI ? ZB7N_getBoundingBoxInfos(c3d, rootNodes, false) : infos;
  for (var j = 0; j < boxes.length; j++) {
    var matrix = ZB7N_computeGlobalTranslation(c3d, nodes[j]);
    for (var corner = 0; corner < 8; corner++) {
      var point = matrix.transformPosition(new c3d.Vector3(corner & 1 ? boxes[j].max.x : boxes[j].min.x,
                                                           corner & 2 ? boxes[j].max.y : boxes[j].min.y,
                                                           corner & 4 ? boxes[j].max.z : boxes[j].min.z));
      if (!infos.min) {
        infos.min = new c3d.Vector3(point.x, point.y, point.z);
        infos.max = new c3d.Vector3(point.x, point.y, point.z);
      }
      infos.min.set3(Math.min(infos.min.x, point.x), Math.min(infos.min.y, point.y), Math.min(infos.min.z, point.z));
      infos.max.set3(Math.max(infos.max.x, point.x), Math.max(infos.max.y, point.y), Math.max(infos.max.z, point.z));
    }
    infos.globalMatrix = matrix;
  }
  infos.center = new c3d.Vector3((infos.min.x + infos.max.x) / 2, (infos.min.y + infos.max.y) / 2,
                                 (infos.min.z + infos.max.z) / 2);
  infos.distance = infos.max.subtract(infos.min).length;
  return infos;
}
function ZB7N_fitSelectedNodes(c3d, rootNodes, ignorePMI) {
  var infos = ZB7N_getBoundingBoxInfos(c3d, rootNodes, ignorePMI);
  if (!infos.center || !(infos.distance > 0)) return;
  var camera = c3d.scene.cameras.getByIndex(0);
  var roll = camera.roll;
  var direction = camera.position.subtract(camera.targetPosition);
  if (direction.length > 0) direction.normalize();
  else direction.set3(0, -1, 0);
  direction.scaleInPlace(2 * infos.distance);
  camera.position.set(infos.center.add(direction));
  camera.targetPosition.set(infos.center);
  camera.roll = roll;
  camera.viewPlaneSize = 1.25 * infos.distance;
}
function ZB7N_fitSelected(annot3duuid, ignorePMI) {
  if (annot3duuid)
    zb7nInScene(annot3duuid, function (c3d) {
      ZB7N_fitSelectedNodes(c3d, zb7nSelectedNodes(c3d), ignorePMI);
    });
}
function zb7nSelectedNodes(c3d) {
  if (c3d.scene.selectedNode) return [c3d.scene.selectedNode];
  return c3d.oMultiSelectMgr ? c3d.oMultiSelectMgr.getSelectedNodes() : [];
}
function ZB7N_GetDistanceTargetBoundingBox(c3d, orbitCenterPt) {
  var farthest = 0;
  var roots = [];
  for (var i = 0; i < c3d.scene.meshes.count; i++) {
    var mesh = c3d.scene.meshes.getByIndex(i);
    if (mesh.faceCount) roots.push(mesh);
  }
  var infos = ZB7N_getBoundingBoxInfos(c3d, roots, true);
  for (var corner = 0; infos.min && corner < 8; corner++) {
    var point = new c3d.Vector3(corner & 1 ? infos.max.x : infos.min.x, corner & 2 ? infos.max.y : infos.min.y,
                                corner & 4 ? infos.max.z : infos.min.z);
    var distance = point.subtract(orbitCenterPt).length;
    if (isFinite(distance) && distance > farthest) farthest = distance;
  }
  return farthest;
}
