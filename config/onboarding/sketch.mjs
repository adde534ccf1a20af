// What a hand would draw on the card about drawings: three squares on the sides of a triangle, and marks on the text.

/** A smooth line through the given points. */
function curve(points, steps = 8) {
  const at = (index) => points[Math.min(points.length - 1, Math.max(0, index))]
  const blend = (a, b, c, d, t) =>
    0.5 * (2 * b + (c - a) * t + (2 * a - 5 * b + 4 * c - d) * t * t + (3 * b - a - 3 * c + d) * t * t * t)
  return points.slice(0, -1).flatMap((_, index) => {
    const around = [-1, 0, 1, 2].map((offset) => at(index + offset))
    return Array.from({ length: steps + (index === points.length - 2) }, (_, step) =>
      [0, 1].map((axis) => blend(...around.map((point) => point[axis]), step / steps)),
    )
  })
}

/** Almost straight: a hand bends a line a little and passes its end. */
function stroke([x1, y1], [x2, y2], bend = 0.012) {
  const [dx, dy] = [x2 - x1, y2 - y1]
  const along = (share, side) => [x1 + dx * share - dy * side, y1 + dy * share + dx * side]
  return curve([along(-0.02, 0), along(0.3, bend), along(0.7, -bend / 2), along(1.03, bend / 2)])
}

const square = (color, corners) =>
  corners.map((corner, index) => [color, 'bold', stroke(corner, corners[(index + 1) % 4], index % 2 ? 0.014 : -0.01)])

/** Back and forth with a wide marker over a square. */
function hatch(color, [a, b, c, d]) {
  const between = ([x1, y1], [x2, y2], share) => [x1 + (x2 - x1) * share, y1 + (y2 - y1) * share]
  const points = Array.from({ length: 9 }, (_, index) => {
    const share = 0.14 + index * 0.09
    const [from, to] = [between(a, d, share), between(b, c, share)]
    return between(from, to, index % 2 ? 0.87 : 0.13)
  })
  return [color, 'wide-marker', curve(points, 5), 'light']
}

/** Written letters, in a square of 100 by 100. */
const letters = {
  a: [
    [
      [66, 40],
      [46, 32],
      [26, 50],
      [28, 76],
      [48, 82],
      [64, 62],
      [67, 38],
      [67, 66],
      [78, 82],
    ],
  ],
  b: [
    [
      [30, 4],
      [31, 40],
      [31, 80],
    ],
    [
      [31, 56],
      [46, 38],
      [68, 46],
      [70, 68],
      [54, 82],
      [32, 76],
    ],
  ],
  c: [
    [
      [70, 44],
      [52, 34],
      [32, 46],
      [28, 66],
      [42, 82],
      [62, 80],
      [72, 72],
    ],
  ],
  2: [
    [
      [28, 26],
      [42, 10],
      [62, 18],
      [58, 42],
      [30, 70],
      [28, 76],
      [48, 74],
      [70, 75],
    ],
  ],
  '+': [
    [
      [20, 58],
      [70, 57],
    ],
    [
      [45, 32],
      [46, 84],
    ],
  ],
  '=': [
    [
      [20, 48],
      [72, 46],
    ],
    [
      [20, 68],
      [72, 67],
    ],
  ],
}
function write(text, x, y, size, color = 'ink') {
  return [...text].flatMap((letter) => {
    const raised = letter === '2'
    const scale = (raised ? 0.55 : 1) * (size / 100)
    const [left, top] = [x, y - (raised ? size * 0.18 : 0)]
    x += (raised ? 0.5 : 0.78) * size
    return letters[letter].map((points) => [
      color,
      'medium',
      curve(points.map(([across, down]) => [left + across * scale, top + down * scale])),
    ])
  })
}

const corner = [905, 482]
const top = [905, 347]
const end = [1085, 482]
const a = [top, corner, [770, 482], [770, 347]]
const b = [corner, end, [1085, 662], [905, 662]]
const c = [top, end, [1220, 302], [1040, 167]]

export const sketch = [
  hatch('mint-strong', a),
  hatch('sky-strong', b),
  hatch('rose-strong', c),
  ...square('ink', a),
  ...square('ink', b),
  ...square('ink', c),
  ...write('a2', 798, 376, 74),
  ...write('b2', 956, 530, 74),
  ...write('c2', 1024, 284, 74),
  ...write('a2+b2=c2', 800, 708, 72, 'accent-strong'),
  // Under the first words of the text.
  [
    'accent',
    'medium',
    curve([
      [68, 288],
      [130, 284],
      [200, 287],
      [262, 283],
      [322, 286],
    ]),
  ],
]
