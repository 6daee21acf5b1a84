// Plays the animations whose data stands above.
//
// A motion moves its targets from where they stand in the model, in the coordinates of their assembly. Actions of the
// document call playAnims and playSequence.

var KVNPDFAnimationArray = [];
var stTimer;
var stbIsPlaying = false;
var stbFirstTime = true; // no frame was shown since the start
var stNbRepeat = 0; // how often the whole is played again
var stElapsedTime = 0;
var stFirstAnimToPlay = 0;
var stLastAnimToPlay = -1; // -1 for all animations
var stStartAnimTime = 0;
var stEndAnimTime = -1; // -1 for the last key frame
var stFncallbackStart = null;
var stFncallbackStop = null;

// --- numbers

function KVNInterpolateVector(a, b, part) {
  var result = [];
  for (var i = 0; i < a.length; i++) result.push(a[i] + (b[i] - a[i]) * part);
  return result;
}

function KVNPDFLength(v) {
  var sum = 0;
  for (var i = 0; i < v.length; i++) sum += v[i] * v[i];
  return Math.sqrt(sum);
}

// As a quaternion, the scalar last. The axes are the images of x, y and z.
function KVNPDFRotationOf(x, y, z) {
  // These are all the same quaternion, times one of its numbers: the largest is safe to divide by.
  var multiples = [
    [1 + x[0] - y[1] - z[2], x[1] + y[0], x[2] + z[0], y[2] - z[1]],
    [x[1] + y[0], 1 - x[0] + y[1] - z[2], y[2] + z[1], z[0] - x[2]],
    [x[2] + z[0], y[2] + z[1], 1 - x[0] - y[1] + z[2], x[1] - y[0]],
    [y[2] - z[1], z[0] - x[2], x[1] - y[0], 1 + x[0] + y[1] + z[2]]
  ];
  var best = 0;
  for (var i = 1; i < 4; i++) if (multiples[i][i] > multiples[best][best]) best = i;
  return KVNPDFScaled(multiples[best], 1 / KVNPDFLength(multiples[best]));
}

function KVNPDFScaled(v, factor) {
  var result = [];
  for (var i = 0; i < v.length; i++) result.push(v[i] * factor);
  return result;
}

// At an even speed, the shorter way round.
function KVNPDFInterpolateRotation(a, b, part) {
  var cosine = a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
  if (cosine < 0) {
    b = KVNPDFScaled(b, -1);
    cosine = -cosine;
  }
  var from = 1 - part;
  var to = part;
  if (cosine < 0.9999) {
    var angle = Math.acos(cosine);
    from = Math.sin(from * angle) / Math.sin(angle);
    to = Math.sin(to * angle) / Math.sin(angle);
  }
  var result = [];
  for (var i = 0; i < 4; i++) result.push(a[i] * from + b[i] * to);
  return KVNPDFScaled(result, 1 / KVNPDFLength(result));
}

// --- data

// Sixteen numbers, the images of the axes in rows; a scale of its own may follow.
function KVNPDFParseMatrix(m) {
  var axes = [[m[0], m[1], m[2]], [m[4], m[5], m[6]], [m[8], m[9], m[10]]];
  var scale = [];
  for (var i = 0; i < 3; i++) {
    var length = KVNPDFLength(axes[i]);
    scale.push(m.length > 16 ? m[16 + i] : length);
    if (length > 0) axes[i] = KVNPDFScaled(axes[i], 1 / length);
  }
  var x = axes[0];
  var y = axes[1];
  var z = axes[2];
  var volume = x[0] * (y[1] * z[2] - y[2] * z[1]) + x[1] * (y[2] * z[0] - y[0] * z[2]) +
      x[2] * (y[0] * z[1] - y[1] * z[0]);
  if (volume < 0) {
    x = KVNPDFScaled(x, -1);
    scale[0] = -scale[0];
  }
  return { position: [m[12], m[13], m[14]], rotation: KVNPDFRotationOf(x, y, z), scale: scale };
}

function KVNPDFAppearanceType(color, opacity, renderMode, isReset) {
  this.color = color;
  this.opacity = opacity;
  this.renderMode = renderMode;
  this.isReset = isReset;
}
function KVNPDFParseAppearance(a) {
  return new KVNPDFAppearanceType([a[0], a[1], a[2]], a[3], KVNPDFGetStringFromRenderModeLowerCase(a[4]), a[5] == 1);
}

function KVNPDFGetStringFromRenderModeLowerCase(mode) {
  return ["transparent bounding box", "solid", "transparent", "solid wireframe", "illustration", "solid outline",
          "shaded illustration", "bounding box", "transparent bounding box outline", "wireframe", "shaded wireframe",
          "transparent wireframe", "hidden wireframe", "vertices", "shaded vertices"][mode];
}

function KVNPDFCameraType(position, target, up, scale, isOrthographic, fieldOfView) {
  this.position = position;
  this.target = target;
  this.up = up;
  this.scale = scale;
  this.isOrthographic = isOrthographic;
  this.fieldOfView = fieldOfView;
}
function KVNPDFParseCamera(c) {
  return new KVNPDFCameraType(c.slice(0, 3), c.slice(3, 6), c.slice(6, 9), c[9], c[11] == 1, c[12]);
}

function KVNPDFKeyFrameType(time, value, isSmooth, isOpacitySmooth) {
  this.time = time;
  this.value = value;
  this.isSmooth = isSmooth;
  this.isOpacitySmooth = isOpacitySmooth;
}
function KVNPDFCopyKeyFrame(frame) {
  return new KVNPDFKeyFrameType(frame.time, frame.value, frame.isSmooth, frame.isOpacitySmooth);
}
function KVNPDFAnimationMotionType() {
  this.targets = [];
  this.placements = [];
  this.appearances = [];
  this.cameras = [];
  this.start = Infinity;
  this.end = 0;
  this.repeats = false;
}
function KVNPDFAnimationType(name, framesPerSecond) {
  this.name = name;
  this.framesPerSecond = framesPerSecond;
  this.motions = [];
}

// A track for each thing that changes, so that a key frame may leave the others alone.
function KVNPDFParseKeyFrames(data, motion) {
  var i = 0;
  function next(table, parse) {
    return data[i++] == 1 ? parse(table[data[i++]]) : null;
  }
  while (i < data.length) {
    var time = data[i++];
    var placement = next(aMatrix, KVNPDFParseMatrix);
    var appearance = next(aApp, KVNPDFParseAppearance);
    var camera = next(aCamera, KVNPDFParseCamera);
    if (placement) motion.placements.push(new KVNPDFKeyFrameType(time, placement, data[i]));
    if (appearance) motion.appearances.push(new KVNPDFKeyFrameType(time, appearance, data[i + 1], data[i + 2]));
    if (camera) motion.cameras.push(new KVNPDFKeyFrameType(time, camera, data[i + 3]));
    motion.start = Math.min(motion.start, time);
    motion.end = Math.max(motion.end, time);
    i += 4;
  }
}

function KVNPDFMeshesBelow(node, meshes) {
  if (!node.firstChild) meshes.push({ node: node, opacity: node.opacity, renderMode: node.renderMode });
  for (var child = node.firstChild; child; child = child.nextSibling) KVNPDFMeshesBelow(child, meshes);
}

// Targets are known by the ends of their nodes' names, which viewers leave as they are.
function KVNPDFAssociateTarget() {
  var nodes = {};
  for (var i = scene.nodes.count - 1; i >= 0; i--) {
    var node = scene.nodes.getByIndex(i);
    nodes["n" + node.name] = node;
    nodes["n" + node.name.substring(node.name.lastIndexOf("."))] = node;
  }
  var targets = [];
  for (i = 0; i < iNbTargets; i++) {
    var found = nodes["n" + aTargetUUIDs[i]];
    var target = null;
    if (found) {
      target = { node: found, placement: new Matrix4x4(found.transform), meshes: [] };
      KVNPDFMeshesBelow(found, target.meshes);
    }
    targets.push(target);
  }
  return targets;
}

function KVNPDFParseAnimationData() {
  var targets = KVNPDFAssociateTarget();
  var index = 0; // motions are counted through all animations
  for (var i = 0; i < iNbAnims; i++) {
    var animation = new KVNPDFAnimationType(aAnimName[i], aiNbFramesPerSecond[i]);
    for (var j = 0; j < aiNbMotions[i]; j++, index++) {
      var motion = new KVNPDFAnimationMotionType();
      for (var k = 0; k < aMotionUUIDIdx[index].length; k++) {
        var target = targets[aMotionUUIDIdx[index][k]];
        if (target) motion.targets.push(target);
      }
      KVNPDFParseKeyFrames(aKeyFrames[index], motion);
      animation.motions.push(motion);
    }
    KVNPDFAnimationArray.push(animation);
  }
  for (i = 0; i < abRepeat.length; i += 2) KVNPDFAnimationArray[abRepeat[i]].motions[abRepeat[i + 1]].repeats = true;
}

// --- playing

// The last key frame until this time, the one after it, and how far it is between them. Null before the first.
function KVNPDFFindKeyFrames(track, time) {
  var low = 0;
  var high = track.length;
  while (low < high) {
    var middle = (low + high) >> 1;
    if (track[middle].time <= time) low = middle + 1;
    else high = middle;
  }
  if (low == 0) return null;
  var from = track[low - 1];
  var to = low < track.length ? track[low] : from;
  return { from: from, to: to, part: to.time > from.time ? (time - from.time) / (to.time - from.time) : 0 };
}

function KVNPDFVector(v) {
  return new Vector3(v[0], v[1], v[2]);
}

function KVNPDFApplyPlacement(targets, between) {
  var from = between.from.value;
  var to = between.to.value;
  var part = between.from.isSmooth ? between.part : 0;
  var position = KVNInterpolateVector(from.position, to.position, part);
  var scale = KVNInterpolateVector(from.scale, to.scale, part);
  var q = KVNPDFInterpolateRotation(from.rotation, to.rotation, part);
  var y = [2 * (q[0] * q[1] - q[2] * q[3]), 1 - 2 * (q[0] * q[0] + q[2] * q[2]), 2 * (q[1] * q[2] + q[0] * q[3])];
  var z = [2 * (q[0] * q[2] + q[1] * q[3]), 2 * (q[1] * q[2] - q[0] * q[3]), 1 - 2 * (q[0] * q[0] + q[1] * q[1])];
  var rotation = new Matrix4x4();
  rotation.setView(new Vector3(0, 0, 0), KVNPDFVector(z), KVNPDFVector(y));
  var isScaled = KVNPDFLength([scale[0] - 1, scale[1] - 1, scale[2] - 1]) > 1e-6;
  for (var i = 0; i < targets.length; i++) {
    var transform = new Matrix4x4(targets[i].placement);
    if (isScaled) transform.scaleInPlace(scale[0], scale[1], scale[2]);
    transform.multiplyInPlace(rotation);
    transform.translateInPlace(KVNPDFVector(position));
    targets[i].node.transform.set(transform);
  }
}

function KVNPDFApplyAppearance(targets, between) {
  var from = between.from.value;
  var to = between.to.value.isReset ? from : between.to.value;
  var color = KVNInterpolateVector(from.color, to.color, between.from.isSmooth ? between.part : 0);
  var opacity = from.opacity + (to.opacity - from.opacity) * (between.from.isOpacitySmooth ? between.part : 0);
  for (var i = 0; i < targets.length; i++) {
    for (var j = 0; j < targets[i].meshes.length; j++) {
      var mesh = targets[i].meshes[j];
      if (mesh.node.setColor && from.isReset) mesh.node.setColor();
      else if (mesh.node.setColor) mesh.node.setColor(new Color(color[0], color[1], color[2]));
      mesh.node.opacity = from.isReset ? mesh.opacity : opacity;
      mesh.node.renderMode = from.isReset ? mesh.renderMode : from.renderMode;
    }
  }
}

function KVNPDFApplyCamera(between) {
  var from = between.from.value;
  var to = between.to.value;
  var part = between.from.isSmooth ? between.part : 0;
  var camera = scene.cameras.getByIndex(0);
  var position = KVNInterpolateVector(from.position, to.position, part);
  var up = KVNInterpolateVector(from.up, to.up, part);
  camera.position.set(KVNPDFVector(position));
  camera.targetPosition.set(KVNPDFVector(KVNInterpolateVector(from.target, to.target, part)));
  // A point above the camera.
  camera.up.set(new Vector3(position[0] + up[0], position[1] + up[1], position[2] + up[2]));
  if (from.isOrthographic) {
    camera.projectionType = camera.TYPE_ORTHOGRAPHIC;
    camera.viewPlaneSize = 1 / (from.scale + (to.scale - from.scale) * part);
  } else {
    camera.projectionType = camera.TYPE_PERSPECTIVE;
    camera.fov = from.fieldOfView + (to.fieldOfView - from.fieldOfView) * part;
  }
}

function KVNPDFApplyMotion(motion, time) {
  if (motion.repeats && time > motion.end && motion.end > motion.start)
    time = motion.start + (time - motion.start) % (motion.end - motion.start);
  var placement = KVNPDFFindKeyFrames(motion.placements, time);
  var appearance = KVNPDFFindKeyFrames(motion.appearances, time);
  var camera = KVNPDFFindKeyFrames(motion.cameras, time);
  if (placement) KVNPDFApplyPlacement(motion.targets, placement);
  if (appearance) KVNPDFApplyAppearance(motion.targets, appearance);
  if (camera) KVNPDFApplyCamera(camera);
}

function KVNPDFAnimationsToPlay() {
  if (stLastAnimToPlay == -1) return KVNPDFAnimationArray;
  return KVNPDFAnimationArray.slice(stFirstAnimToPlay, stLastAnimToPlay + 1);
}

function KVNPDFEndOf(animations) {
  if (stEndAnimTime != -1) return stEndAnimTime;
  var end = 0;
  for (var i = 0; i < animations.length; i++)
    for (var j = 0; j < animations[i].motions.length; j++)
      end = Math.max(end, animations[i].motions[j].repeats ? Infinity : animations[i].motions[j].end);
  return end;
}

function KVNPDFEvent(event) {
  if (!stbIsPlaying) return;
  stElapsedTime += event.deltaTime;
  var animations = KVNPDFAnimationsToPlay();
  var end = KVNPDFEndOf(animations);
  var time = Math.min(stStartAnimTime + stElapsedTime, end);
  for (var i = 0; i < animations.length; i++) {
    var rate = animations[i].framesPerSecond;
    var frame = rate > 0 && time < end ? Math.floor(time * rate + 1e-6) / rate : time;
    for (var j = 0; j < animations[i].motions.length; j++) KVNPDFApplyMotion(animations[i].motions[j], frame);
  }
  stbFirstTime = false;
  if (time < end) return;
  if (stNbRepeat > 0) {
    stNbRepeat--;
    stElapsedTime = 0;
  } else KVNPDFStopAnimation();
}

// Plays from the start again.
function KVNPDFResetDoneFlags() {
  stElapsedTime = 0;
  stbFirstTime = true;
}
function KVNPDFStartAnimation() {
  KVNPDFResetDoneFlags();
  stbIsPlaying = true;
  if (stFncallbackStart) stFncallbackStart();
}

function KVNPDFStopAnimation() {
  stbIsPlaying = false;
  if (stFncallbackStop) stFncallbackStop();
}

// Times in seconds; an end of -1 is the last key frame.
function playSequence(start, end, onStart, onStop) {
  stStartAnimTime = start;
  stEndAnimTime = end;
  stFncallbackStart = onStart;
  stFncallbackStop = onStop;
  KVNPDFStartAnimation();
}

function restartSequence() {
  KVNPDFStartAnimation();
}

// From one animation to another, all at once.
function playAnims(first, last, onStart, onStop) {
  stFirstAnimToPlay = first;
  stLastAnimToPlay = last;
  playSequence(0, -1, onStart, onStop);
}

function restartAnims() {
  KVNPDFStartAnimation();
}

function KVNPDFRunAnimation() {
  KVNPDFParseAnimationData();
  stTimer = new TimeEventHandler();
  stTimer.onEvent = KVNPDFEvent;
  runtime.addEventHandler(stTimer);
  KVNPDFStartAnimation();
}

KVNPDFRunAnimation();
