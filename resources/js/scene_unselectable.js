// Parts that users can't select: a click goes to what is behind them. What is in front of it and can be selected counts;
// a second click selects the assembly around it.
runtime.overrideSelection = true;
var upPartsMouseEventHandler = new MouseEventHandler;
upPartsMouseEventHandler.onMouseUp = true;
var downPartsMouseEventHandler = new MouseEventHandler;
downPartsMouseEventHandler.onMouseDown = true;
downPartsMouseEventHandler.onMouseMove = true;
var globalIsdownpushed = false;
var downMouseEventHandler = new MouseEventHandler;
downMouseEventHandler.onMouseDown = true;
var globalIsLeftPushed = false;
var unSelectablePartsArray = new Array;
var childArray = new Array();
var zb7nUnselectable = {};

function getEveryChildren(node) {
  for (var child = node.firstChild; child; child = child.nextSibling) {
    childArray.push(child.name);
    getEveryChildren(child);
  }
}
function fillUnselectablePart() {
  for (var i = 0; i < unSelectablePartsArray.length; i++) {
    var node = undefined;
    try {
      node = scene.nodes.getByName(unSelectablePartsArray[i]);
    } catch (e) {
      // some viewers throw when there is none
    }
    if (node) getEveryChildren(node);
  }
  unSelectablePartsArray = unSelectablePartsArray.concat(childArray);
  for (var n = 0; n < unSelectablePartsArray.length; n++) zb7nUnselectable["n" + unSelectablePartsArray[n]] = true;
}
function partClickISAllreadySelected(selectedNode, hitObject) {
  for (var node = hitObject; node; node = node.parent) if (node.name == selectedNode.name) return true;
  return false;
}
function isSelectable(nodeName) {
  return zb7nUnselectable["n" + nodeName] != true;
}

downMouseEventHandler.onEvent = function (event) {
  if (event.leftButtonDown) globalIsLeftPushed = true;
};
// Turning the model is no click.
downPartsMouseEventHandler.onEvent = function (event) {
  globalIsdownpushed = event.isMouseMove;
};
upPartsMouseEventHandler.onEvent = function (event) {
  var isclick = globalIsLeftPushed && !globalIsdownpushed;
  globalIsdownpushed = false;
  globalIsLeftPushed = false;
  if (!isclick) return;
  if (!event.hits || event.hits.length == 0) {
    scene.selectedNode = undefined;
    return;
  }
  for (var i = 0; i < event.hits.length; i++) {
    var hit = event.hits[i].target, selected = scene.selectedNode;
    if (!isSelectable(hit.name)) continue;
    var isagain = selected && selected.parent && selected.parent.parent && partClickISAllreadySelected(selected, hit);
    scene.selectedNode = isagain ? selected.parent : hit;
    return;
  }
};
runtime.addEventHandler(downMouseEventHandler);
runtime.addEventHandler(upPartsMouseEventHandler);
runtime.addEventHandler(downPartsMouseEventHandler);
