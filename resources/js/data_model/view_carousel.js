// Buttons that show views in turn: the third bound column has their captions, the fourth their icons.
function zb7nControl3DViewCarousel(thedoc, ctrluuid, layername, aButtonsNames, increment, bIsViewTransitionActiv) {
  zb7nControl3DViewCarousel.super_.call(this, thedoc, ctrluuid, layername);
  this.sIconNamePrefix = this.sUuid + "_v";
  this.idxViewSelectedInMap = -1;
  this.idxFirstViewDispInCarousel = -1;
  this.iNbButtons = aButtonsNames.length;
  this.aButCarouselNames = aButtonsNames;
  this.aMapButCarouselNamesToButtonIdx = {};
  for (var i = 0; i < this.iNbButtons; i++) this.aMapButCarouselNamesToButtonIdx[aButtonsNames[i]] = i;
  this.iIncrementViewDisp = increment;
  this.bIsViewTransitionActiv = bIsViewTransitionActiv;
}
_zb7n_inherits(zb7nControl3DViewCarousel, zb7nControl);

zb7nControl3DViewCarousel.prototype.ForEachButton = function (write) {
  for (var i = 0; i < this.iNbButtons; i++) {
    var button = this.docObject.getField(this.aButCarouselNames[i]);
    if (button) write.call(this, button, this.idxFirstViewDispInCarousel + i);
    else console.println("\ncan't find button " + this.aButCarouselNames[i] + " for index " + i);
  }
};
zb7nControl3DViewCarousel.prototype.updateHighlightViewframes = function () {
  this.WriteFields(function () {
    this.ForEachButton(function (button, rowInMap) {
      button.strokeColor = rowInMap == this.idxViewSelectedInMap ? color.black : color.transparent;
    });
  });
};
zb7nControl3DViewCarousel.prototype.populateButton = function (button, rowInMap) {
  var isview = rowInMap < this.aTableDataMapRows.length;
  if (isview) {
    if (button.buttonPosition != position.textOnly) this.DocSetIcon(button, this.GetCell(rowInMap, 3, "icon"));
    this.DocSetTextValue("button", button, this.GetCell(rowInMap, 2));
  }
  button.display = isview ? display.visible : display.hidden;
};
// The first view that is shown at the end.
zb7nControl3DViewCarousel.prototype.GetLastFirst = function () {
  return this.aTableDataMapRows.length - this.iNbButtons;
};
zb7nControl3DViewCarousel.prototype.populateIcons = function (first) {
  first = Math.max(0, Math.min(first, this.GetLastFirst()));
  if (first != this.idxFirstViewDispInCarousel) {
    this.idxFirstViewDispInCarousel = first;
    this.WriteManyFields(function () {
      this.ForEachButton(this.populateButton);
    });
  }
  this.updateHighlightViewframes();
};
zb7nControl3DViewCarousel.prototype.scrollToNext = function () {
  this.populateIcons(this.idxFirstViewDispInCarousel + this.iIncrementViewDisp);
};
zb7nControl3DViewCarousel.prototype.scrollToPrevious = function () {
  this.populateIcons(this.idxFirstViewDispInCarousel - this.iIncrementViewDisp);
};
zb7nControl3DViewCarousel.prototype.selectButtonView = function (buttonName) {
  var rowInMap = this.idxFirstViewDispInCarousel + this.aMapButCarouselNamesToButtonIdx[buttonName];
  if (!(rowInMap < this.aTableDataMapRows.length)) return;
  this.idxViewSelectedInMap = rowInMap;
  this.updateHighlightViewframes();
  this.actionSelectRow(true, rowInMap);
};

zb7nControl3DViewCarousel.prototype.FilterFromTable = function () {
  this.NbDataMappedRows = this.aTableDataMapRows.length;
  this.idxViewSelectedInMap = -1;
  this.idxFirstViewDispInCarousel = -1;
  this.populateIcons(0);
};
zb7nControl3DViewCarousel.prototype.SelectFromTable = function (rows) {
  var rowInMap = rows ? this.GetIndexInMap(rows[0]) : -1;
  if (rowInMap == -1 || rowInMap == this.idxViewSelectedInMap) return;
  this.idxViewSelectedInMap = rowInMap;
  var button = rowInMap - this.idxFirstViewDispInCarousel;
  if (button < 0 || button >= this.iNbButtons) this.populateIcons(rowInMap);
  else this.updateHighlightViewframes();
  this.actionSelectRow(false, rowInMap);
};
