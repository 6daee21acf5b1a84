function utf8to16(str) {
  var out = "";
  for (var i = 0; i < str.length; i++) {
    var c = str.charCodeAt(i);
    if (c >= 0xc0 && c < 0xe0) {
      out += String.fromCharCode(((c & 0x1f) << 6) | (str.charCodeAt(++i) & 0x3f));
    } else if (c >= 0xe0 && c < 0xf0) {
      var second = str.charCodeAt(++i), third = str.charCodeAt(++i);
      out += String.fromCharCode(((c & 0x0f) << 12) | ((second & 0x3f) << 6) | (third & 0x3f));
    } else {
      out += str.charAt(i);
    }
  }
  return out;
}
