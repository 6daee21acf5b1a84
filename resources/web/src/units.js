// The units in which lengths, areas and volumes are told: that of the model. Of metric ones the most readable is chosen.

// Name, the least value in millimetres that it is for, and its own size where that is another.
const kMetric = {
  length: [['m', 1e4, 1e3], ['mm', 1]],
  area: [['m²', 1e6], ['dm²', 1e5, 1e4], ['cm²', 1e3, 100], ['mm²', 1]],
  volume: [['m³', 1e9], ['dm³', 1e6], ['cm³', 1e3], ['mm³', 1]]
};
const kOthers = [['µm', .001], ['mil', .0254], ['cm', 10], ['in', 25.4], ['ft', 304.8], ['yd', 914.4]];

export function unitsOf(millimetres) {
  const [name, size] = kOthers.find(([, size]) => Math.abs(millimetres / size - 1) < 1e-5) || [];
  return name ? { length: [[name, size]], area: [[`${name}²`, size ** 2]], volume: [[`${name}³`, size ** 3]] } : kMetric;
}

// That in which a value reads best.
export function unitFor(value, units) {
  const [name, least, size = least] = units.find(([, least]) => value >= least) || units.at(-1);
  return { name, size };
}
