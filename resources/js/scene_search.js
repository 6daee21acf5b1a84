// Highlights the nodes whose name or attribute has the text. Patterns are names, or "*" for any.
function ZB7N_searchParts(partPattern, attributePattern, text, settings) {
  var names = [], nodes = scene.nodes;
  text = String(text || "").toLowerCase();
  partPattern = partPattern.toLowerCase();
  attributePattern = attributePattern.toLowerCase();
  for (var i = 0; text && i < nodes.count; i++) {
    var node = nodes.getByIndex(i);
    if (zb7nHasName(node, partPattern, text) || zb7nHasAttribute(node, attributePattern, text)) names.push(node.name);
  }
  zb7nHighlightNodes(names, settings);
}
function zb7nFits(pattern, name) {
  return pattern == "*" || pattern == name;
}
// The number behind the last point tells nodes of one name apart.
function zb7nHasName(node, pattern, text) {
  var end = node.name ? node.name.lastIndexOf(".") : -1;
  var name = end > 0 ? utf8to16(node.name.substr(0, end)).toLowerCase() : "";
  return name != "" && zb7nFits(pattern, name) && name.indexOf(text) != -1;
}
function zb7nHasAttribute(node, pattern, text) {
  if (!pattern) return false;
  var items = utf8to16(String(ZB7N_getCompleteMetadataString(node))).toLowerCase().split("<item");
  for (var i = 1; i < items.length; i++) {
    var name = /name="([^"]*)"/.exec(items[i]), value = /value="([^"]*)"/.exec(items[i]);
    if (name && value && zb7nFits(pattern, zb7nPlain(name[1])) && zb7nPlain(value[1]).indexOf(text) != -1) return true;
  }
  return false;
}
// As it was before it became XML.
function zb7nPlain(text) {
  return text.replace(/&lt;/g, "<").replace(/&gt;/g, ">").replace(/&quot;/g, "\"").replace(/&apos;/g, "'")
      .replace(/&amp;/g, "&");
}
