// What the cards of the built-in deck are laid out with: a landscape page of 66 by 44 cells (20 pixels each), text on the
// left, and on the right a panel in the colour of the section that shows what the text is about.

/** Colours of a section: `panel` behind pictures, `line` for marks, `ink` for small text. */
export const sections = {
  memory: {
    title: 'Как запоминать',
    panel: 'lavender',
    pale: 'lavender-subtle',
    line: 'primary',
    ink: 'lavender-deep',
  },
  sessions: { title: 'Как заниматься', panel: 'teal-soft', pale: 'teal-subtle', line: 'teal-strong', ink: 'teal' },
  blocks: {
    title: 'Как собрать карточку',
    panel: 'apricot',
    pale: 'apricot-subtle',
    line: 'apricot-strong',
    ink: 'apricot-deep',
  },
  library: { title: 'Как всё хранить', panel: 'sky', pale: 'sky-subtle', line: 'sky-strong', ink: 'sky-deep' },
}

const page = { width: 1340, height: 900 }
const whole = { x: 0, y: 0, w: page.width / 20, h: page.height / 20 }

/** A place is [x, y, width, height] in cells. Later blocks of a card lie above earlier ones. */
const placed = (type, [x, y, w, h], more) => ({ type, x, y, w, h, ...more })

export const colored = (token, html) => `<span data-color-token="${token}">${html}</span>`
export const marked = (token, html) => `<span data-highlight-token="${token}">${html}</span>`
/** Nothing is smaller than the text itself: in the window's first size that is 12 pixels already. */
export const note = (html) => `<p>${html}</p>`
export const link = (key, label) => `<a href="#${key}" data-card-id="${key}">${label}</a>`

export const text = (place, html, style = {}) =>
  placed('text', place, {
    content: { format: 'html', html },
    style: {
      textRole: 'body',
      align: 'left',
      wrapMode: 'words',
      opacity: 'solid',
      highlightColor: 'transparent',
      borderColor: 'transparent',
      borderWidth: 'medium',
      ...style,
    },
  })

export const image = (place, assetKey, style = {}) =>
  placed('image', place, {
    assetKey,
    fit: 'contain',
    crop: null,
    style: {
      radius: 'square',
      opacity: 1,
      backgroundColor: 'transparent',
      borderColor: 'transparent',
      borderWidth: 'medium',
      ...style,
    },
  })

/** Shapes are measured from the edge of the page, other blocks half a cell further in. */
export const box = (place, fill, style = {}) =>
  placed('shape', place, {
    shape: 'rectangle',
    style: {
      fill,
      stroke: 'transparent',
      strokeWidth: 'thin',
      strokeStyle: 'solid',
      opacity: 'solid',
      radius: 'square',
      ...style,
    },
  })

/** From one point to another, in cells. */
export function line([x1, y1], [x2, y2], stroke, style = {}) {
  const [x, y, w, h] = [Math.min(x1, x2), Math.min(y1, y2), Math.abs(x2 - x1), Math.abs(y2 - y1)]
  const share = (value, start, length) => (length ? ((value - start) / length) * 100 : 50)
  const place = [w ? x : x - 0.5, h ? y : y - 0.5, w || 1, h || 1]
  return placed('shape', place, {
    shape: style.endMarker ? 'arrow' : 'line',
    line: { x1: share(x1, x, w), y1: share(y1, y, h), x2: share(x2, x, w), y2: share(y2, y, h) },
    style: { fill: 'transparent', stroke, strokeWidth: 'medium', strokeStyle: 'solid', opacity: 'solid', ...style },
  })
}

/** Rows of cells; a cell is its html, or {html, …} with a colour or an alignment of its own. */
export const table = (place, rows, { widths = [], heights = [], ...style } = {}) =>
  placed('table', place, {
    content: {
      columns: rows[0].map((_, column) => ({ id: `col_${column + 1}`, width: widths[column] ?? 1 })),
      rows: rows.map((cells, row) => ({
        id: `row_${row + 1}`,
        height: heights[row] ?? 1,
        cells: cells.map((cell, column) => {
          const { html, ...more } = typeof cell === 'string' ? { html: cell } : cell
          return { columnId: `col_${column + 1}`, text: plain(html), html, wrapMode: 'words', ...more }
        }),
      })),
    },
    style: {
      variant: 'simple',
      headerRow: true,
      backgroundColor: 'white',
      headerBackgroundColor: 'white',
      borderColor: 'slate-soft',
      borderWidth: 'thin',
      ...style,
    },
  })

const plain = (html) =>
  html
    .replace(/<br>|<\/(p|li|h\d)>(?=.)/g, '\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&amp;/g, '&')

/** The numbers fill the block: n lines and one more need 1.95 × n + 1.4 cells, rounded up. */
export const code = (place, language, source, style = {}) =>
  placed('code', place, {
    content: { language, code: source.trim() },
    style: {
      lineNumbers: true,
      fontSize: 'large',
      backgroundColor: 'ink',
      borderColor: 'transparent',
      borderWidth: 'thin',
      ...style,
    },
  })

export const formula = (place, latex, style = {}) =>
  placed('formula', place, {
    content: { latex },
    style: { align: 'center', fontSize: 'large', color: 'ink', ...style },
  })

export const diagram = (place, source, description, style = {}) =>
  placed('diagram', place, {
    content: { engine: 'mermaid', source: source.trim(), description },
    style: { align: 'center', scale: 'fit', theme: 'default', ...style },
  })

/** Pen strokes: [colour, width, points in pixels of the page, opacity]. The stored frame belongs to the upright page. */
export const drawing = (strokes) =>
  placed('drawing', Object.values(whole), {
    strokes: strokes.map(([color, width, points, opacity]) => ({
      color,
      width,
      ...(opacity && { opacity }),
      points: points.flatMap(([x, y]) => [
        Math.round((y * 4096) / page.height),
        Math.round(4096 - (x * 4096) / page.width),
      ]),
    })),
  })

/** The coloured right side of the page. */
export const panel = (section, from = 33) => box([from, 0, whole.w - from, whole.h], sections[section].panel)

/** The left side: section, title, text, and at the foot something to try at once. */
export function story(section, title, body, { attempt, titleLines = 2, width = 28 } = {}) {
  const { ink, line: mark } = sections[section]
  const top = 5 + Math.ceil((titleLines * 57 + 24) / 20)
  return [
    text([3, 3, width, 2], note(`<strong>${colored(ink, sections[section].title)}</strong>`)),
    text([3, 5, width, top - 5], `<h1>${title}</h1>`),
    text([3, top, width, (attempt ? 34 : 42) - top], body),
    ...(attempt
      ? [
          line([3.5, 35], [6.5, 35], mark),
          text([3, 36, width, 8], note(`<strong>${colored(ink, 'Попробуйте')}</strong>`) + `<p>${attempt}</p>`),
        ]
      : []),
  ]
}

/** Answers of a quiz: the right ones are marked with an asterisk, an explanation follows after " — ". */
const answer = (line) => {
  const [, star, words, explanation = ''] = /^(\* )?(.*?)(?: \/\/ (.*))?$/s.exec(line)
  return { text: words, explanation, isCorrect: star !== undefined }
}

/** A card as the archive holds it. `recall` and `quizzes` are lists of [question, answer or answers, kind of block]. */
export function card({
  key,
  title,
  description,
  section,
  tags = [],
  background = 'white',
  cover,
  blocks,
  recall = [],
  quizzes = [],
}) {
  const counts = {}
  const nodes = blocks.flat().map((block, index) => {
    counts[block.type] = (counts[block.type] ?? 0) + 1
    return { id: `${block.type}_${counts[block.type]}`, z: index + 1, ...block }
  })
  const about = (nodeId) => (nodeId ? { kind: 'node', nodeId } : { kind: 'card' })
  return {
    key,
    title,
    description,
    assignment: null,
    tags: [sections[section].title, ...tags],
    isCoverCard: cover === true,
    document: {
      schemaVersion: 2,
      card: { orientation: 'landscape', ...page, background: { fill: background, opacity: 'solid' } },
      grid: { columns: 66, rowHeight: 20, gap: 0 },
      nodes,
      annotations: [],
      meta: { editorVersion: '0.1.0', visualTokenSet: 'sorvela-editor-v2' },
    },
    recallItems: recall.map(([prompt, answer, node]) => ({ prompt, answer, context: about(node) })),
    quizzes: quizzes.map(([prompt, answers, node], index) => ({
      prompt,
      position: index + 1,
      context: about(node),
      items: answers.map(answer),
    })),
  }
}
