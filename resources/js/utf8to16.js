// What is no UTF-8 stays as it is.
function utf8to16(str) {
  return str.replace(/[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}/g, function (bytes) {
    var code = bytes.charCodeAt(0) & (bytes.length == 2 ? 0x1f : 0x0f);
    for (var i = 1; i < bytes.length; i++) code = (code << 6) | (bytes.charCodeAt(i) & 0x3f);
    return String.fromCharCode(code);
  });
}
