// Annotations: their lines and triangles, what they are about, and how they are read from all sides.
import { cross, determinant, dot, length, scale, sub, transform } from './math.js';

// An annotation, and the stretches of triangles that it is about.
export function readNote({ name, id: key, node: index, lines, triangles, colors, marks = [], at = [0, 0, 0], reading, plane }, id, { byIndex, model }, file) {
  const { node } = byIndex.get(index), points = index => (index === undefined ? new Float32Array() : file.read(index).values);
  // Faces say more than the whole part that some files name beside them.
  const faces = marks.filter(mark => mark.length > 2);
  const ranges = (faces.length ? faces : marks).flatMap(([index, primitive, first = 0, count]) => {
    const { node, pieces } = byIndex.get(index);
    const marked = primitive === undefined ? model.nodes.slice(node.id, node.end).flatMap(each => each.pieces) : [pieces[primitive]];
    return marked.map(piece => ({ piece, first, count }));
  });
  const directions = reading || plane, texts = directions && { right: directions.slice(0, 3), up: directions.slice(3), isSure: !!reading };
  const note = { id, key, node, name, at, lines: points(lines), triangles: points(triangles), colors, ranges, texts };
  return Object.assign(note, { feet: () => feetOf(note, model), turns: () => (note.texts ? turnsOf(note) : {}) });
}

// Files don't agree on which side of a plane its texts are read from. The saved views that show them know.
export function turnToReaders({ notes, views }) {
  const unsure = ({ texts }) => texts && !texts.isSure;
  let side = 0;
  for (const { camera, pmi = [] } of views)
    for (const { texts: { right, up }, node } of camera ? pmi.map(id => notes[id]).filter(unsure) : [])
      side += Math.sign(dot(transform([...node.matrix.slice(0, 12), 0, 0, 0, 1], cross(right, up)), sub(camera.eye, camera.target)));
  for (const note of notes.filter(unsure)) note.texts = side ? { ...note.texts, up: scale(note.texts.up, Math.sign(side)) } : null;
}

// How far from the origin its points may be: many annotations stand well beside their part.
export function reachOf(note) {
  const { lines, triangles, matrix } = note;
  note.size ??= [lines, triangles].reduce((most, points) => {
    for (let i = 0; i < points.length; i += 3) most = Math.max(most, Math.hypot(points[i], points[i + 1], points[i + 2]));
    return most;
  }, 0);
  return length(matrix.slice(12, 15)) + note.size * Math.cbrt(Math.abs(determinant(matrix)));
}

// Some places that an annotation is about; where it says nothing of that, some of its own.
function feetOf({ ranges, lines, triangles, matrix }, { places, faces }) {
  const feet = ranges.slice(0, 8).flatMap(({ piece, first, count }) => {
    const [from, all] = piece.copy.faces, corners = count ?? all;
    return [0, .25, .5, .75].filter(() => corners).map(part => {
      const at = faces[from + first + Math.floor(corners * part)] * 5;
      return transform(piece.matrix, places.subarray(at, at + 3));
    });
  });
  const own = lines.length ? lines : triangles;
  return feet.length ? feet : [0, .25, .5, .75].map(part => transform(matrix, own.subarray(Math.floor(own.length / 3 * part) * 3)));
}

// Texts are read from all sides: where they would be mirrored or stand on their heads, their letters change places, from left
// to right and from top to bottom, together with the frames around them; lines that lead to the part stay. Answers for each
// point how far it goes both ways then.
function turnsOf({ lines, triangles, texts: { right, up } }) {
  const strokes = strokesOf({ lines, triangles }, right, up), text = textAmong(strokes);
  const turns = { lines: new Float32Array(lines.length / 3 * 2), triangles: new Float32Array(triangles.length / 3 * 2) };
  if (!text) return turns;
  const isWithin = ({ box }, margin) => box[0] > text.box[0] - margin && box[1] > text.box[1] - margin && box[2] < text.box[2] + margin && box[3] < text.box[3] + margin;
  // Signs have slanting lines too.
  const turned = strokes.filter(stroke => !isArrow(stroke) && isWithin(stroke, (leads(stroke, text.height) ? .3 : .6) * text.height));
  const [left, low, rightmost, high] = turned.map(({ box }) => box).reduce(around, text.box);
  for (const { points } of turned)
    for (const { kind, at, x, y } of points) turns[kind].set([left + rightmost - 2 * x, low + high - 2 * y], at / 3 * 2);
  return turns;
}

// What hangs together: a letter, a frame, an arrow. Boxes are left, low, right, high.
function strokesOf(drawing, right, up) {
  const parts = new Map(), byPlace = new Map(); // a stroke that grew into another one names it
  const whole = stroke => { while (stroke.into) stroke = stroke.into; return stroke; };
  for (const [kind, corners] of [['lines', 2], ['triangles', 3]])
    for (let at = 0; at < drawing[kind].length; at += 3 * corners) {
      let stroke = { points: [] };
      parts.set(stroke);
      for (let k = at; k < at + 3 * corners; k += 3) {
        const place = drawing[kind].subarray(k, k + 3), key = place.join(), other = byPlace.has(key) ? whole(byPlace.get(key)) : null;
        stroke.points.push({ kind, at: k, x: dot(place, right), y: dot(place, up) });
        if (other && other !== stroke) {
          const [small, large] = stroke.points.length < other.points.length ? [stroke, other] : [other, stroke];
          for (const point of small.points) large.points.push(point);
          small.into = large;
          parts.delete(small);
          stroke = large;
        }
        byPlace.set(key, stroke);
      }
    }
  return [...parts.keys()].map(({ points }) => {
    const box = [Infinity, Infinity, -Infinity, -Infinity];
    for (const { x, y } of points) box[0] = Math.min(box[0], x), box[1] = Math.min(box[1], y), box[2] = Math.max(box[2], x), box[3] = Math.max(box[3], y);
    return { points, box, height: box[3] - box[1], width: box[2] - box[0] };
  });
}

// Letters have more points than all else: that tells their height. Strokes of about that size that stand near to each other are
// words. Where there are only single ones, a letter has most points.
function textAmong(strokes) {
  const byHeight = [...strokes].sort((a, b) => a.height - b.height);
  let half = strokes.reduce((sum, { points }) => sum + points.length, 0) / 2;
  const { height } = byHeight.find(({ points }) => (half -= points.length) <= 0);
  const letters = strokes.filter(stroke => stroke.height <= 2 * height && stroke.width <= 3 * height && !leads(stroke, height) && !isArrow(stroke)), groups = [];
  for (const { box, points } of letters.sort((a, b) => a.box[0] - b.box[0])) {
    const near = groups.filter(group => box[0] < group.box[2] + 3.5 * height && box[1] < group.box[3] + 2 * height && box[3] > group.box[1] - 2 * height);
    for (const group of near) groups.splice(groups.indexOf(group), 1);
    groups.push(near.reduce(join, { box, count: 1, points: points.length, height }));
  }
  const [most, ...others] = groups.sort((a, b) => b.count - a.count || b.points - a.points);
  return others.filter(({ count }) => count > 2).reduce(join, most);
}

// A single slanting line, longer than any in a letter.
const leads = (stroke, height) => stroke.points.length === 2 && Math.min(stroke.width, stroke.height) > .2 * height && Math.hypot(stroke.width, stroke.height) > 1.5 * height;

// With a single triangle, and perhaps its line.
const isArrow = ({ points }) => points.filter(({ kind }) => kind === 'triangles').length === 3;

const around = (a, b) => a.map((x, i) => (i < 2 ? Math.min : Math.max)(x, b[i]));
const join = (a, b) => ({ ...a, box: around(a.box, b.box), count: a.count + b.count, points: a.points + b.points });
