// Ties the views of the scene to a data table: changing to one chooses its row, and the other way round.
function zb7nViewsControl() {
  return host.mapAnnot3DViewControls && !host.zb7nActionEditingMode ? host.mapAnnot3DViewControls[lookupinstance()] : undefined;
}

// By the index of the view, by its name when that is -1.
function getrowidx_forselectedview(dataTable, colName, colIndex, viewName, viewIdx) {
  for (var row = 0; row < dataTable.nbrows; row++) {
    if (viewIdx != -1 && dataTable.getData(row, colIndex, "caption") == viewIdx) return row;
    if (viewIdx == -1 && dataTable.getData(row, colName, "caption") == viewName) return row;
  }
  return -1;
}
function actionSelectViewFrom3D(control, viewName, viewIdx) {
  var columns = control.aTableDataMapCols;
  var row = getrowidx_forselectedview(control.aTableData, columns[1], columns[0], viewName, viewIdx);
  var position = row == -1 ? -1 : control.GetIndexInMap(row);
  if (position != -1) control.actionSelectRow(true, position);
}

// The view that the data model is changing to: hearing of it is no news.
var zb7nViewFromDataModel;
function actionSelectViewFromDataModel(viewIdx, transition) {
  if (viewIdx < 0 || viewIdx >= runtime.viewCount) return;
  zb7nViewFromDataModel = runtime.getView(viewIdx).name;
  zb7nSetView(viewIdx, transition);
}

var zb7nViewHandler = new CameraEventHandler();
zb7nViewHandler.onEvent = function (event) {
  if (!event.view || event.view.name == undefined) return;
  var isnews = event.view.name != zb7nViewFromDataModel;
  zb7nViewFromDataModel = undefined;
  var control = zb7nViewsControl();
  if (isnews && control && control.iInitView == -1) actionSelectViewFrom3D(control, event.view.name, -1);
};
runtime.addEventHandler(zb7nViewHandler);

// What the document chose before the scene was there. Viewers may set the first view after this script.
function zb7nCatchUpWithViews(control) {
  var view = control.iInitView;
  control.iInitView = -1;
  actionSelectViewFromDataModel(view, control.bIsViewTransitionActiv);
}
var zb7nViewsRenderHandler = new RenderEventHandler();
zb7nViewsRenderHandler.onEvent = function (event) {
  var control = zb7nViewsControl();
  if (control && control.iInitView != -1) zb7nCatchUpWithViews(control);
};
runtime.addEventHandler(zb7nViewsRenderHandler);
