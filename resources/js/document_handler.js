// Scenes by the UID of their 3D annotation.
function ZB7N_getAnnot3DFromUUID(uuid) {
  for (var page = 0; page < this.numPages; page++) {
    var annots = this.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      annots[i].activated = true;
      var scene = annots[i].context3D;
      if (scene && scene._zb7n_getAnnot3DUUID && scene._zb7n_getAnnot3DUUID(annots[i].name) == uuid) return annots[i];
    }
  }
}
function ZB7N_getAnnot3DFromUUID_IfActivated(uuid) {
  for (var page = 0; page < this.numPages; page++) {
    var annots = this.getAnnots3D(page);
    for (var i = 0; annots && i < annots.length; i++) {
      var scene = annots[i].activated ? annots[i].context3D : undefined;
      if (scene && scene._zb7n_getAnnot3DUUID && scene._zb7n_getAnnot3DUUID(annots[i].name) == uuid) return annots[i];
    }
  }
}
function ZB7N_findAnnot3DUUID(pageIndex, annotIndex) {
  var annots = this.getAnnots3D(pageIndex || 0);
  var annot = annots ? annots[annotIndex || 0] : undefined;
  if (!annot) return undefined;
  annot.activated = true;
  if (!annot.context3D || !annot.context3D._zb7n_getAnnot3DUUID) {
    annot.activated = false;
    annot.activated = true;
  }
  var scene = annot.context3D;
  return scene && scene._zb7n_getAnnot3DUUID ? scene._zb7n_getAnnot3DUUID(annot.name) : undefined;
}

// Callbacks between fields, tables and scenes. The lists are parallel and sorted by priority.
if (typeof zb7nDocumentCallbackObjets == "undefined") var zb7nDocumentCallbackObjets = [];
if (typeof zb7nDocumentCallbackIds == "undefined") var zb7nDocumentCallbackIds = [];
if (typeof zb7nDocumentCallbacks == "undefined") var zb7nDocumentCallbacks = [];
if (typeof zb7nDocumentTypes == "undefined") var zb7nDocumentTypes = [];
if (typeof zb7nDocumentCallbackPriorities == "undefined") var zb7nDocumentCallbackPriorities = [];

function ZB7N_indexOf(tab, value) {
  for (var i = 0; i < tab.length; i++) if (tab[i] == value) return i;
  return -1;
}
function zb7nRegisterDocumentCallback(id, priority, objet, type, callback) {
  if (ZB7N_indexOf(zb7nDocumentCallbackIds, id) != -1) return;
  var at = 0;
  while (at < zb7nDocumentCallbackPriorities.length && zb7nDocumentCallbackPriorities[at] < priority) at++;
  zb7nDocumentCallbackObjets.splice(at, 0, objet);
  zb7nDocumentCallbackIds.splice(at, 0, id);
  zb7nDocumentCallbacks.splice(at, 0, callback);
  zb7nDocumentTypes.splice(at, 0, type);
  zb7nDocumentCallbackPriorities.splice(at, 0, priority);
}
function zb7nEraseAllDocumentCallbacks() {
  zb7nDocumentCallbackObjets = [];
  zb7nDocumentCallbackIds = [];
  zb7nDocumentCallbacks = [];
  zb7nDocumentTypes = [];
  zb7nDocumentCallbackPriorities = [];
}
function zb7nUnregisterDocumentCallback(id) {
  var at = ZB7N_indexOf(zb7nDocumentCallbackIds, id);
  if (at == -1) return;
  zb7nDocumentCallbackObjets.splice(at, 1);
  zb7nDocumentCallbackIds.splice(at, 1);
  zb7nDocumentCallbacks.splice(at, 1);
  zb7nDocumentTypes.splice(at, 1);
  zb7nDocumentCallbackPriorities.splice(at, 1);
}
// A callback may register and unregister others.
function zb7nEmitDocumentCallback(sender, type, args) {
  var callbacks = [], objets = [];
  for (var i = 0; i < zb7nDocumentCallbacks.length; i++)
    if (zb7nDocumentTypes[i] == type) {
      callbacks.push(zb7nDocumentCallbacks[i]);
      objets.push(zb7nDocumentCallbackObjets[i]);
    }
  for (var j = 0; j < callbacks.length; j++) {
    try {
      callbacks[j](sender, objets[j], args);
    } catch (e) {
    }
  }
}

// What widgets show is no change of the document. Viewers that only read have no mark to set.
function zb7nSetDirty(doc, isdirty) {
  try {
    doc.dirty = isdirty;
  } catch (e) {
  }
}
// Between two events of a field, such as mouse down and mouse up.
var zb7nDirtyAt = {};
function zb7nKeepDirty(doc, event) {
  zb7nDirtyAt[event] = doc.dirty;
}
function zb7nRestoreDirty(doc, event) {
  if (zb7nDirtyAt[event] != undefined) zb7nSetDirty(doc, zb7nDirtyAt[event]);
}

function ZB7N_setCaption(field, newText) {
  if (field.type == "button") field.buttonSetCaption(newText);
  else if (field.type == "text") field.value = newText;
}
function ZB7N_updateLabels(language) {
  if (typeof fieldsToTranslate == "undefined" || typeof ZB7NTransMap == "undefined") return;
  var texts = ZB7NTransMap[language], wasdirty = this.dirty;
  for (var i = 0; texts && i < fieldsToTranslate.length; i++) {
    var field = this.getField(fieldsToTranslate[i]);
    var text = texts[fieldsToTranslate[i]];
    if (field && text != undefined) ZB7N_setCaption(field, text);
  }
  zb7nSetDirty(this, wasdirty);
}

// Scripts run in the order of their names. What makes a widget waits here until its class is there.
if (typeof zb7nWaiting == "undefined") var zb7nWaiting = [];
if (typeof zb7nClasses == "undefined") var zb7nClasses = { "ZB7N_DocHelper": true };
function zb7nMakeWaiting() {
  var waiting = zb7nWaiting;
  zb7nWaiting = [];
  for (var i = 0; i < waiting.length; i++) {
    if (zb7nClasses[waiting[i].sClass]) waiting[i].make.call(this);
    else zb7nWaiting.push(waiting[i]);
  }
}
zb7nMakeWaiting();
