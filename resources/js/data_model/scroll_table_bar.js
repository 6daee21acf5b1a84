// The scroll bar of a scroll table: two arrows, and between them the scroller. Its height stands for the rows on the
// page, all of the bar for all rows. Positions go upwards.
var eScrollType = { gotopos: 1, gotoposfrom3D: 2, goup: 3, godown: 4 };

zb7nControlScrollTable.prototype.MeasureScrollBar = function () {
  var up = this.docObject.getField(this.sUuid + "ButScrollBarArrowUp").rect;
  var down = this.docObject.getField(this.sUuid + "ButScrollBarArrowDown").rect;
  this.fScroller = this.docObject.getField(this.sUuid + "ButScroller");
  this.bMouseDownOnScroller = false;
  this.scrollbarborderSize = 1;
  this.scrollBarPosX = down[0];
  this.scrollBarWidth = down[2] - down[0];
  this.scrollBarHeight = up[3] - down[1];
  this.scrollBarPosYBottom = down[1];
  this.scrollBarPosYTop = up[3] - this.scrollbarborderSize;
  this.scrollWidth = this.scrollBarWidth - this.scrollbarborderSize;
  this.FitScroller();
};
zb7nControlScrollTable.prototype.FitScroller = function () {
  var height = this.scrollBarHeight - 2 * this.scrollbarborderSize, pages = Math.max(1, this.ScrollableNbPages);
  var smallest = Math.min(8, height / 2);  // one that stands for thousands of rows can still be seen and hit
  this.scrollerHeight = Math.max(height / pages, smallest);
  this.scrollermoveSize = pages > 1 ? (height - this.scrollerHeight) / (pages - 1) : this.scrollerHeight;
  this.scrollermoveSizeOneLine = this.scrollermoveSize / this.ScrollableNbRows;
  this.PlaceScroller(this.scrollBarPosYTop);
};
zb7nControlScrollTable.prototype.KeepInBar = function (top) {
  var lowest = this.scrollBarPosYBottom + this.scrollbarborderSize + this.scrollerHeight;
  return Math.min(this.scrollBarPosYTop, Math.max(lowest, top));
};
// The fields of some viewers stand at whole points only, so the exact place is kept here.
zb7nControlScrollTable.prototype.PlaceScroller = function (top) {
  this.scrollerTop = top;
  this.WriteFields(function () {
    this.fScroller.rect = [this.scrollBarPosX + this.scrollbarborderSize, top, this.scrollBarPosX + this.scrollWidth,
                           top - this.scrollerHeight];
  });
};
zb7nControlScrollTable.prototype.GetScrollerTop = function (first) {
  return this.scrollBarPosYTop - first * this.scrollermoveSizeOneLine;
};

// To the rectangle newPos, or up or down by moveSize.
zb7nControlScrollTable.prototype.scrollToSliderPos = function (direction, moveSize, newPos) {
  var top = newPos ? newPos[1] : this.scrollerTop;
  if (direction == eScrollType.goup) top = this.scrollerTop + moveSize;
  if (direction == eScrollType.godown) top = this.scrollerTop - moveSize;
  top = this.KeepInBar(top);
  if (Math.abs(top - this.scrollerTop) <= this.scrollermoveSizeOneLine / 10) return;
  this.PlaceScroller(top);
  this.ShowRowsFrom(Math.round((this.scrollBarPosYTop - top) / this.scrollermoveSizeOneLine));
};

zb7nControlScrollTable.prototype.butScrollArrowUpFunc = function () {
  this.scrollToSliderPos(eScrollType.goup, this.scrollermoveSizeOneLine);
};
zb7nControlScrollTable.prototype.butScrollArrowDownFunc = function () {
  this.scrollToSliderPos(eScrollType.godown, this.scrollermoveSizeOneLine);
};
zb7nControlScrollTable.prototype.mouseDownOnScrollBar = function () {
  this.mouseDownY = this.GetMouseY();
};
// Places of fields count as the page is seen, those of the mouse as the file has it: it may be turned.
zb7nControlScrollTable.prototype.GetMouseY = function () {
  var doc = this.docObject, turn = doc.getPageRotation(doc.pageNum);
  var y = turn % 180 == 0 ? doc.mouseY : doc.mouseX;
  return turn == 90 || turn == 180 ? doc.getPageBox("Crop", doc.pageNum)[1] - y : y;
};
// The scroller goes where it was dragged, or a page towards the click.
zb7nControlScrollTable.prototype.mouseUpOnScrollBar = function () {
  var y = this.GetMouseY(), half = this.scrollerHeight / 2;
  if (Math.abs(y - this.mouseDownY) > 2)
    this.scrollToSliderPos(eScrollType.gotopos, -1, [this.scrollBarPosX, y + half, this.scrollBarPosX, y - half]);
  else if (y > this.scrollerTop) this.scrollToSliderPos(eScrollType.goup, this.scrollermoveSize);
  else if (y < this.scrollerTop - this.scrollerHeight)
    this.scrollToSliderPos(eScrollType.godown, this.scrollermoveSize);
};
zb7nControlScrollTable.prototype.mouseEnterOnScroller = function () {};
zb7nControlScrollTable.prototype.mouseDownOnScroller = function () {
  this.bMouseDownOnScroller = true;
  this.mouseDownOnScrollBar();
};
zb7nControlScrollTable.prototype.mouseUpOnScroller = function () {
  if (!this.bMouseDownOnScroller) return;
  this.bMouseDownOnScroller = false;
  this.mouseUpOnScrollBar();
};
zb7nControlScrollTable.prototype.mouseExitOfScroller = zb7nControlScrollTable.prototype.mouseUpOnScroller;
