// How the scenes of the document highlight what is chosen elsewhere, for scripts of hosts:
//
//   getHighlightManagerFor3DAnnot(0, 0).setHighlightColor(0, 0, 1);
function getHighlightManagerFor3DAnnotWithId(annotuuid) {
  var control = annotuuid != undefined ? this.mapAnnot3DControls[annotuuid] : undefined;
  if (control) return control.oHighlightMgr;
  console.println("HighlightManager could not be found for annotuuid " + annotuuid);
}
function getHighlightManagerFor3DAnnot(pageindex, annotindex) {
  var annotuuid = ZB7N_findAnnot3DUUID(pageindex, annotindex);
  if (annotuuid != undefined) return getHighlightManagerFor3DAnnotWithId(annotuuid);
  console.println("HighlightManager could not be found for annot on pageindex " + pageindex + " - annotindex " +
                  annotindex);
}
