// Sequences of actions. What they change lasts until the next one starts, or the user chooses something else: each change
// says who takes it back.
var zb7nAnnotToReset = [], zb7nAnnotToResetCallback = [];
var zb7nAnnotToResetToopTip = [], zb7nAnnotToResetToopTipCallBack = [];
function zb7nTakeBackLater(name, callback) {
  zb7nAnnotToReset.push(name);
  zb7nAnnotToResetCallback.push(callback);
}
function ZB7N_resetAllDocumentAnd3D(sender) {
  if (zb7nIsEditing()) return;
  var names = zb7nAnnotToReset, callbacks = zb7nAnnotToResetCallback;
  zb7nAnnotToReset = [];
  zb7nAnnotToResetCallback = [];
  for (var i = 0; i < names.length; i++) if (names[i] && callbacks[i]) callbacks[i](names[i]);
}
function ZB7N_EraseTextFieldWithLink(sender) {
  if (zb7nIsEditing()) return;
  var names = zb7nAnnotToResetToopTip, callbacks = zb7nAnnotToResetToopTipCallBack;
  zb7nAnnotToResetToopTip = [];
  zb7nAnnotToResetToopTipCallBack = [];
  for (var i = 0; i < names.length; i++) callbacks[i](names[i]);
  ZB7N_resetAllDocumentAnd3D(sender);
}

// What a sequence writes is no change of the document.
function zb7nWriteField(name, write) {
  var field = getField(name), doc = field ? field.doc : null;
  if (!field) return;
  var wasdirty = doc.dirty;
  try {
    write(field, doc);
  } finally {
    zb7nSetDirty(doc, wasdirty);
  }
}

// --- scenes

// That the view changes then is no news, or it would take back what the sequence has done so far.
function zb7nShowView(scene, index) {
  scene.zb7nViewOfStep = index;
  scene.zb7nSetView(index, true);
}
function ZB7N_fitRootNode(annot3duuid, ignorePMI) {
  zb7nInScene(annot3duuid, function (scene) {
    var shown = [], meshes = scene.scene.meshes;
    for (var i = 0; i < meshes.count; i++) if (meshes.getByIndex(i).visible) shown.push(meshes.getByIndex(i));
    ZB7N_fitSelectedNodes(scene, shown, ignorePMI);
  });
}
function ZB7N_nodeSelected(sender, object, args) {
  if (zb7nIsEditing()) return;
  ZB7N_resetAllDocumentAnd3D(sender);
  if (args.isSelected && sender._zb7nlm_CrossHighlightPMI) sender.ZB7N_crossHighlight(args.node);
}

// --- what starts a sequence

function zb7nStartSequence(id) {
  zb7nEmitDocumentCallback(id, "STACT_SEQUENCE_WILL_START");
}
function zb7nOnRows(id, priority, react) {
  zb7nUnregisterDocumentCallback(id);
  zb7nRegisterDocumentCallback(id, priority, this, "BOM_ROW_SELECTED", function (sender, object, rowIndex) {
    if (!zb7nIsEditing()) react(sender, rowIndex);
  });
}
function zb7nStartOnRows(sequence) {
  zb7nOnRows(sequence + "Seq", 750, function () {
    zb7nStartSequence(sequence);
  });
}
function zb7nOnRow(step, table, row, act) {
  zb7nOnRows(step, 1000, function (sender, rowIndex) {
    if (sender == table && rowIndex == row) act();
  });
}

zb7nRegisterDocumentCallback("doc_row_selected", 500, this, "BOM_SELECTED", ZB7N_resetAllDocumentAnd3D);
zb7nRegisterDocumentCallback("doc_3d_double_click", 500, this, "3D_DOUBLE_CLICK", ZB7N_EraseTextFieldWithLink);
zb7nRegisterDocumentCallback("doc_view_change", 500, this, "VIEW_CHANGE", function (sender, object, index) {
  if (sender.zb7nViewOfStep == index) return;
  sender.zb7nViewOfStep = undefined;
  ZB7N_resetAllDocumentAnd3D(sender);
});
zb7nRegisterDocumentCallback("doc_part_click", 500, this, "3DNODE_SELECTED", ZB7N_nodeSelected);
zb7nRegisterDocumentCallback("doc_seq_will_start", 500, this, "STACT_SEQUENCE_WILL_START", ZB7N_resetAllDocumentAnd3D);
zb7nRegisterDocumentCallback("doc_will_save", 500, this, "DOC_WILL_SAVE", ZB7N_resetAllDocumentAnd3D);

// --- attached files: documents open here, others in their own program

var zb7nAttachedDocument;
function zb7nOpenAttachment(name) {
  var isthere = false;
  for (var i = 0; dataObjects && i < dataObjects.length; i++)
    isthere = isthere || dataObjects[i].name == name;
  if (!isthere) return;
  if (name.toLowerCase().indexOf(".pdf") == -1) {
    exportDataObject({ cName: name, nLaunch: 2 });
    return;
  }
  zb7nAttachedDocument = openDataObject(name);
  app.setTimeOut("app.openDoc(zb7nAttachedDocument.path)", 100);
}
