// Shows the layers of the controls that a choice filled. Of a group in aLayerRBGroups only one is on.
function zb7nLayerHandler(thedoc) {
  this.docObject = thedoc;
  this.aListLayersToBeActivated = new zb7nArray();
  this.bIsCollecting = false;
  this.aLayerRBGroups = [];
  this.aMapLayerNames = {};
  var layers = thedoc.getOCGs();
  for (var i = 0; layers && i < layers.length; i++) this.aMapLayerNames[layers[i].name] = i;
}
zb7nLayerHandler.prototype.showLayer = function (name) {
  if (name) this.aListLayersToBeActivated.addUniqueToEnd(name);
};
zb7nLayerHandler.prototype.resetListLayersToBeActivated = function () {
  this.aListLayersToBeActivated.reset();
};
zb7nLayerHandler.prototype.SwitchLayer = function (layers, name, ison) {
  var layer = layers[this.aMapLayerNames[name]];
  if (!layer) console.println(" ERROR - couldn't find index layer for layer " + name);
  else if (layer.state != ison) layer.state = ison;
  return layer;
};
zb7nLayerHandler.prototype.ActivateLayers = function () {
  var layers = this.docObject.getOCGs(), names = this.aListLayersToBeActivated;
  for (var i = 0; layers && i < names.length; i++) {
    if (!this.SwitchLayer(layers, names[i], true)) continue;
    for (var g = 0; g < this.aLayerRBGroups.length; g++) this.SwitchOthersOff(layers, this.aLayerRBGroups[g], names[i]);
  }
};
zb7nLayerHandler.prototype.SwitchOthersOff = function (layers, group, name) {
  if (group.getIdxElem(name) == -1) return;
  for (var i = 0; i < group.length; i++) if (group[i] != name) this.SwitchLayer(layers, group[i], false);
};
