// Steps that change fields: their texts, pictures, and whether they are shown.
function ZB7N_getCaption(field) {
  return field.type == "button" ? field.buttonGetCaption() : util.spansToXML(field.richValue);
}
// With a link the text looks like one; what it leads to stands in zb7nLinks.
function ZB7N_changetext(annotName, newText, autoreset, newLink) {
  zb7nWriteField(annotName, function (field) {
    if (autoreset) zb7nTakeBackLater(annotName, ZB7N_restoretext);
    if (newLink && autoreset) {
      zb7nAnnotToResetToopTip.push(annotName);
      zb7nAnnotToResetToopTipCallBack.push(ZB7N_eraseLink);
    }
    if (newLink || field.type == "text") field.userName = newLink || "";
    if (newLink && field.type == "text") {
      field.richText = true;
      field.richValue = [{ text: newText, underline: true, textColor: color.blue }];
    } else ZB7N_setCaption(field, newText);
  });
}
function ZB7N_restoretext(annotName) {
  zb7nWriteField(annotName, function (field) {
    if (field.type == "button") field.userName = "";
    ZB7N_setCaption(field, "");
  });
}
function ZB7N_eraseLink(annotName) {
  zb7nWriteField(annotName, function (field) {
    field.userName = "";
  });
}

// The fields whose texts are links: { url: ..., attachment: ... }
var zb7nLinks = {};
function zb7nOpenLink(annotName) {
  var link = zb7nLinks[annotName], field = getField(annotName);
  if (!link || !field || !field.userName || zb7nIsEditing()) return;
  if (link.url) app.launchURL(link.url, true);
  if (link.attachment) zb7nOpenAttachment(link.attachment);
}

// Whether fields were shown before.
var zb7nDisplays = {};
function ZB7N_changevisibility(annotName, visibility, autoreset) {
  zb7nWriteField(annotName, function (field) {
    if (autoreset) zb7nTakeBackLater(annotName, ZB7N_restorevisibility);
    if (autoreset && typeof zb7nDisplays[annotName] != "number") zb7nDisplays[annotName] = field.display;
    field.display = visibility;
  });
}
function ZB7N_restorevisibility(annotName) {
  zb7nWriteField(annotName, function (field) {
    field.display = typeof zb7nDisplays[annotName] == "number" ? zb7nDisplays[annotName] : display.hidden;
    delete zb7nDisplays[annotName];
  });
}

// What a button shows when the picture is taken back.
var zb7nDefaultImages = {};
function zb7nShowImage(annotName, imageName) {
  zb7nWriteField(annotName, function (field, doc) {
    var icon = imageName ? doc.getIcon(imageName) : null;
    if (icon) field.buttonSetIcon(icon);
  });
}
function ZB7N_changeImage(annotName, newText, defaultImage) {
  zb7nDefaultImages[annotName] = defaultImage;
  zb7nShowImage(annotName, newText);
  zb7nTakeBackLater(annotName, ZB7N_restoreImage);
}
function ZB7N_restoreImage(annotName) {
  zb7nShowImage(annotName, zb7nDefaultImages[annotName]);
}
