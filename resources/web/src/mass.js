// How large parts are, with their volume and surface. They are more than their triangles: the normals at the corners tell
// how far the real face bulges out between them, like a parabola over each side. That leaves little of the error.
import { center, emptyBox } from './math.js';

export function massOf({ places, normals, faces }, pieces) {
  const box = emptyBox(), errors = new Float64Array(6); // how far off each side of the box may be
  const p = new Float64Array(9), n = new Float64Array(9); // of the three corners
  let area = 0, volume = 0;
  const reach = (axis, x, error) => {
    if (x < box[axis]) box[axis] = x, errors[axis] = error;
    if (x > box[axis + 3]) box[axis + 3] = x, errors[axis + 3] = error;
  };
  for (const { node, firstFace, corners, curved } of pieces) {
    const origin = center(node.box);
    for (let at = firstFace; at < firstFace + corners; at += 3) {
      for (let i = 0; i < 9; i++) {
        const axis = i % 3, from = faces[at + (i - axis) / 3] * 5;
        reach(axis, places[from + axis], 0);
        p[i] = places[from + axis] - origin[axis];
        n[i] = curved ? normals[from * 4 + 12 + axis] / 127 : 0;
      }
      const ux = p[3] - p[0], uy = p[4] - p[1], uz = p[5] - p[2], vx = p[6] - p[0], vy = p[7] - p[1], vz = p[8] - p[2];
      const nx = uy * vz - uz * vy, ny = uz * vx - ux * vz, nz = ux * vy - uy * vx, flat = Math.sqrt(nx * nx + ny * ny + nz * nz) / 2;
      if (!flat) continue;
      let sum = 0, squares = 0, weighted = 0, all = 0; // of the bulges over the three sides, and these times the sides
      for (let i = 0; i < 9; i += 3) {
        const j = (i + 3) % 9, dx = p[j] - p[i], dy = p[j + 1] - p[i + 1], dz = p[j + 2] - p[i + 2], side = dx * dx + dy * dy + dz * dz;
        const bulge = (dx * (n[j] - n[i]) + dy * (n[j + 1] - n[i + 1]) + dz * (n[j + 2] - n[i + 2])) / 8;
        sum += bulge;
        squares += bulge * bulge * side;
        weighted += bulge * side;
        all += side;
        const error = Math.sqrt(side) / 1000; // normals have few digits
        if (Math.abs(bulge) < error) continue;
        for (let axis = 0; axis < 3; axis++) {
          const d = p[j + axis] - p[i + axis], height = 2 * bulge * (n[i + axis] + n[j + axis]), peak = .5 + d / (2 * height);
          if (peak > 0 && peak < 1) reach(axis, origin[axis] + p[i + axis] + d * peak + height * peak * (1 - peak), error);
        }
      }
      area += flat + (sum * sum * all - 4 * sum * weighted + 4 * squares) / (6 * flat);
      if (node.open) continue;
      const outward = Math.sign(nx * (n[0] + n[3] + n[6]) + ny * (n[1] + n[4] + n[7]) + nz * (n[2] + n[5] + n[8]));
      volume += (p[0] * nx + p[1] * ny + p[2] * nz) / 6 + outward * flat * sum / 3;
    }
  }
  return { area, volume: Math.abs(volume), size: [0, 1, 2].map(axis => shortest(box[axis + 3] - box[axis], errors[axis] + errors[axis + 3])) };
}

// Of all numbers that the value may be the one with the fewest digits.
function shortest(value, error) {
  const isNear = digits => Math.abs(+value.toPrecision(digits) - value) <= error + value * 1e-6;
  return +value.toPrecision([1, 2, 3, 4, 5, 6].find(isNear) || 7);
}
