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
// Nodes have no commas and line breaks in their names, and a number behind the last point, which tells those of one name apart.
function zb7nHasName(node, pattern, text) {
  pattern = pattern.replace(/[,\x00-\x1f]/g, "_");
  text = text.replace(/[,\x00-\x1f]/g, "_");
  var end = node.name ? node.name.lastIndexOf(".") : -1;
  var name = end > 0 ? utf8to16(node.name.substr(0, end)).toLowerCase() : "";
  return name != "" && zb7nFits(pattern, name) && name.indexOf(text) != -1;
}
function zb7nHasAttribute(node, pattern, text) {
  var attributes = pattern ? zb7nAttributesOf(ZB7N_getCompleteMetadataString(node)) : [];
  for (var i = 0; i < attributes.length; i++)
    if (zb7nFits(pattern, String(attributes[i].name).toLowerCase()) &&
        String(attributes[i].value).toLowerCase().indexOf(text) != -1)
      return true;
  return false;
}
