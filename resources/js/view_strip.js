// Buttons that show the views of a 3D annotation in turn, with their names and pictures. They know the views themselves.
function zb7nViewCarousel(thedoc, vcuniqname, annot3dname, annot3duid, aButCarouselNames, increment, isViewTransitionActiv,
                          aViewsLabel, aViewsIndex) {
  zb7nViewCarousel.super_.call(this, thedoc, vcuniqname, "", aButCarouselNames, increment, isViewTransitionActiv);
  this.uniqname = vcuniqname;
  this.annot3dname = annot3dname;
  this.annot3duid = annot3duid;
  this.aViewsLabel = aViewsLabel;
  this.aViewsIndex = aViewsIndex;
  this.aTableDataMapRows = aViewsLabel;
  zb7nUnregisterDocumentCallback(vcuniqname);
  zb7nRegisterDocumentCallback(vcuniqname, 1000, this, "VIEW_CHANGE", this.viewChangeHandler);
  // For scripts of hosts.
  if (!(vcuniqname in thedoc)) thedoc[vcuniqname] = this;
}
_zb7n_inherits(zb7nViewCarousel, zb7nControl3DViewCarousel);

// Views keep their rows, or columns: at the end some buttons may be empty.
zb7nViewCarousel.prototype.GetLastFirst = function () {
  var rest = this.aViewsLabel.length - this.iNbButtons;
  return Math.ceil(rest / this.iIncrementViewDisp) * this.iIncrementViewDisp;
};
zb7nViewCarousel.prototype.GetCell = function (view, column, property) {
  return property == "icon" ? this.sIconNamePrefix + view : this.aViewsLabel[view];
};
zb7nViewCarousel.prototype.actionSelectRow = function (bdirectclick, view) {
  var index = this.aViewsIndex[view], isanimated = this.bIsViewTransitionActiv;
  if (index != -1)
    _zb7n_withScene(this.docObject, this.annot3dname, this.annot3duid, function (scene) {
      scene.zb7nSetView(index, isanimated);
    });
};
// Views may also be chosen in the scene.
zb7nViewCarousel.prototype.viewChangeHandler = function (sender, object, viewIndex) {
  if (!sender.lookupinstance || sender.lookupinstance() != object.annot3duid) return;
  for (var view = 0; view < object.aViewsIndex.length; view++)
    if (object.aViewsIndex[view] == viewIndex) object.idxViewSelected = object.idxViewSelectedInMap = view;
  object.updateHighlightViewframes();
};
