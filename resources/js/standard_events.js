// Tells the document of double clicks into the void, changes of the view, and selections. Others may have an action of
// their own for the double click.
function zb7nSceneDoubleClickOn3dHandler(c3d, action) {
  this.context = c3d;
  this.handler = new MouseEventHandler();
  this.handler.onMouseDown = true;
  this.handler.onMouseUp = false;
  this.handler.onMouseMove = false;
  this.handler.onMouseDoubleClick = false;
  var x = -100, y = -100, time = 0;
  this.handler.onEvent = function (event) {
    var now = new Date().getTime();
    var isdouble = now - time < 500 && Math.abs(event.mouseX - x) <= 5 && Math.abs(event.mouseY - y) <= 5;
    x = event.mouseX;
    y = event.mouseY;
    time = isdouble ? 0 : now;
    if (!isdouble || (event.hits && event.hits.length > 0)) return;
    if (action) action();
    else host.zb7nEmitDocumentCallback(c3d, "3D_DOUBLE_CLICK");
  };
  runtime.addEventHandler(this.handler);
}
var oDoubleClickOn3dHandler = new zb7nSceneDoubleClickOn3dHandler(this);

var zb7ncurrentViewIndex = -1;
function ZB7N_getViewIndexFromName(viewName) {
  for (var i = 0; i < runtime.viewCount; i++) if (runtime.getView(i).name == viewName) return i;
  return -1;
}
function ZB7N_getCurrentViewIndex() {
  return zb7ncurrentViewIndex;
}
function ZB7N_updateCurrentViewIndex(index) {
  zb7ncurrentViewIndex = index;
  host.zb7nEmitDocumentCallback(this, "VIEW_CHANGE", index);
}
// Several views may have one name: who sets one by its place says so first.
function zb7nIsCurrentView(name) {
  var index = zb7ncurrentViewIndex;
  return index >= 0 && index < runtime.viewCount && runtime.getView(index).name == name;
}
var zb7nViewEvents = 0, zb7nViewTold = -1;
var zb7nViewChangeHandler = new CameraEventHandler();
zb7nViewChangeHandler.onEvent = function (event) {
  var name = event.view ? event.view.name : undefined, told = zb7nViewTold;
  if (name == undefined) return;
  zb7nViewEvents++;
  zb7nViewTold = -1;
  var index = zb7nIsCurrentView(name) ? zb7ncurrentViewIndex : ZB7N_getViewIndexFromName(name);
  if (index != told) ZB7N_updateCurrentViewIndex(index);
};
// Some viewers tell of the views that scripts set, now or later, and some don't.
function zb7nSetView(index, isanimated) {
  var events = zb7nViewEvents;
  zb7ncurrentViewIndex = index;
  runtime.setView(index, isanimated);
  if (typeof zb7nIsViewNew != "undefined") zb7nIsViewNew = true;
  if (zb7nViewEvents != events) return;
  zb7nViewTold = index;
  ZB7N_updateCurrentViewIndex(index);
}
runtime.addEventHandler(zb7nViewChangeHandler);

function ZB7N_nodeIsSelected(node, isSelected) {
  host.zb7nEmitDocumentCallback(this, "3DNODE_SELECTED", { node: node, isSelected: isSelected, selected: isSelected });
}
var zb7nSelectionEvents = 0;
var zb7nNodeSelectionHandler = new SelectionEventHandler();
zb7nNodeSelectionHandler.onEvent = function (event) {
  zb7nSelectionEvents++;
  ZB7N_nodeIsSelected(event.node, event.selected);
};
runtime.addEventHandler(zb7nNodeSelectionHandler);
