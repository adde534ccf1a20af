import type { MathfieldElement } from 'mathlive'
import {
  isAccent,
  isArgument,
  isEmpty,
  isFraction,
  isIndex,
  isRoot,
  placeOf,
  takesLimits,
  type Place,
} from './fieldPlace'

const greek = 'alpha beta gamma delta epsilon varepsilon theta lambda mu nu rho sigma tau varphi phi psi omega'
const isRussian = (sign = '') => /^(?:\\text\{)?[а-яё]\}?$/i.test(sign)
const inBrackets = /^\\left\(([\s\S]*)\\right\)$/
/** What ends in letters or an index, and is no factor of what follows. */
const beforeTerm = /\\(?:cdot|times|pm|mp|(?:\w*int|sum|prod|lim)(?:[_^](?:\w|\\\w+|\{[^{}]*\}))*)$/
const isFunction = (sign = '') => /^\\(?:operatorname|[a-z]*(?:sin|cos|tan|cot|ln|lg|log))/.test(sign)
/** "x" of "3x^2". */
const variable = (latex: string) => /^[\d{,}]*([a-z]|\\[a-z]+)(?:\^.*)?$/i.exec(latex)?.[1]
/** Several atoms in brackets, as in "Ca(OH)2". */
const atoms = /^(?:[A-Z][a-z]?(?:_\{?\d+\}?)?){2,}$/

/** Commands whose arguments are written in the formula itself, where every key works. */
const withArguments =
  /^\\(?:[dtc]?frac|[dt]?binom|sqrt|vec|hat|bar|d*dot|tilde|overline|underline|wide\w+|over\w+|boxed)$/
const brackets = /^\\(?:left|right|middle|[bB]igg?[lrm]?)$/

/**
 * Writes keys into the field as hands mean them. Formulas are typed as one line, "1/(a+b)=x^2+1", and the field has no
 * end for an index, a fraction or a root but the arrow key.
 */
export function createTyping(field: MathfieldElement, isKnown: (command: string) => boolean) {
  let last = ''
  /** How deep the arguments lie that were opened with "{", and end with "}" only. */
  let opened: number[] = []
  /** A text that began with "\text{". Right after it the field would still go on with it. */
  let text: '' | 'open' | 'closed' = ''
  /** The cursor was led into its place, where signs are added: only what is being typed ends by itself. */
  let isLed = false
  /** Where the last space was typed, as long as only digits follow: "2 1/3" is a mixed number. */
  let gap = -1
  /** How deep the index lies that "x1" was given. */
  let givenIndex = 0

  const depth = () => field.getElementInfo(field.position)?.depth ?? 0
  const isChosen = () => isLed || depth() === opened.at(-1)
  function leave() {
    givenIndex = 0
    return divideFunction(placeOf(field)) || field.executeCommand('moveAfterParent')
  }
  const insert = (latex: string, selectionMode: 'after' | 'placeholder' = 'after') =>
    field.insert(latex, { format: 'latex', mode: 'math', insertionMode: 'replaceSelection', selectionMode })
  function replace(from: number, to: number, latex: string, selectionMode?: 'placeholder') {
    field.selection = { ranges: [[from, to]] }
    insert(latex, selectionMode)
  }

  /** The command that is being written, which the field's value doesn't have yet. */
  function command(): string {
    if (field.mode !== 'latex') return ''
    let start = field.position
    while (start > 0 && field.getElementInfo(start)!.latex === undefined) start--
    return field.getValue(start + 1, field.position)
  }

  function finishCommand() {
    const written = command()
    const root = /^\\sqrt(\d+)$/.exec(written)
    if (root) {
      field.executeCommand(['complete', 'reject'])
      insert(`\\sqrt{${root[1]}}`)
      return
    }
    field.executeCommand(['complete', written === '\\' ? 'reject' : isKnown(written) ? 'accept' : 'accept-all'])
    // An empty argument is to be filled; the field selects all of the root, and the next key would replace it.
    const [[from, to]] = field.selection.ranges as [[number, number]]
    if (to > from && !field.getValue(from, to).startsWith('\\placeholder')) field.position = from
  }

  const leaveGivenIndex = () => givenIndex > 0 && givenIndex === depth() && leave()

  /** Brackets that only told where a fraction's lower part, a root or an index ends aren't drawn. */
  function unwrap({ before, isLast, holder, start, isFirst }: Place) {
    const inner = inBrackets.exec(isLast && before.length === 1 ? before[0]! : '')?.[1]
    if (inner === undefined || (isIndex(holder) && /^\w?$/.test(inner))) return
    if (isIndex(holder) || isRoot(holder) || (isFraction(holder) && !isFirst)) replace(start, field.position, inner)
  }

  /** Leaves "sin x/x" and "ln a/ln b" as fractions of functions: nobody means the sine of x/x. */
  function divideFunction({ before, isLast, holder, isFirst, from, start, end }: Place): boolean {
    if (!isFraction(holder) || isFirst || !isLast || isChosen()) return false
    const name = placeOf(field, end).before.at(-2)
    if (!isFunction(name)) return false
    const upper = field.getValue(from + 1, start - 1)
    const lower = field.getValue(start, end - 1)
    if (!isFunction(before[0]) && !(variable(upper) && variable(upper) === variable(lower))) return false
    field.position = end
    replace(offsetBefore(2), end, `\\frac{${name} ${upper}}{${lower}}`)
    return true
  }

  /** What the cursor stands in, from the inside out. */
  function holders(): string[] {
    const found: string[] = []
    let offset = field.position
    for (let level = depth(); level > 0; level--) {
      while (field.getElementInfo(offset)!.depth! >= level) offset++
      found.push(field.getElementInfo(offset)!.latex ?? '')
    }
    return found
  }

  /** Whether the group around the cursor ends before this key, as nobody would go on with it there. */
  function endsBefore(key: string, { before, isLast, holder, base, isFirst, isUpper }: Place): boolean {
    if (isEmpty(before) || !isLast || !isArgument(holder)) return false
    const content = before.join('')
    const isRelation = /[=<>≤≥≠≈;]/.test(key)
    if (last === ')' && before.length === 1 && inBrackets.test(content) && !(isFraction(holder) && isFirst))
      return !isFraction(holder) || !/[\w(^!'\\]/.test(key)
    // "1/2+1/3" and "m/M*100%", but "1/x+1" goes on.
    if (isFraction(holder) && !isFirst && (/[*·×:]/.test(key) || (/^[\d{,}]+$/.test(content) && /[-+]/.test(key))))
      return true
    // "sqrt2/2", "d/dx(x^2)".
    if (isRoot(holder) && /^[\d{,}]+$/.test(content) && /[*/·×:]/.test(key)) return true
    if (isFraction(holder) && !isFirst && key === '(' && /^d[a-z]$/.test(content)) return true
    if (isFraction(holder) || isRoot(holder)) return isRelation
    if (isAccent(holder)) return !/[\wа-яё]/i.test(key)
    // "2^3^2" has a power in the power.
    if (!isIndex(holder) || key === (isUpper ? '^' : '_')) return false
    if (/^[-+]?[\d,]+$/.test(content)) {
      if (/\d/.test(key) || (key === ',' && content === '0')) return false
      // A charge: "Ca^2+". What comes next tells it from "A^2+B".
      return !(isUpper && /[-+]/.test(key) && /[A-Z][a-z]?$|^\\(?:left|mathrm)/.test(base.join('')))
    }
    if (/^\d*[-+]$/.test(content) && isUpper) return /[-+=,)]/.test(key)
    if (isRelation) return isUpper || !takesLimits(holder)
    if (/[*/·×]/.test(key)) return /^[a-zа-яё]+$/i.test(content)
    // "P(A^c|B)", but e^{-a|x|}.
    if (key === '|') return !isUpper || /^\w+$/.test(content)
    // "e^x(x+1)", but "e^f(x)".
    if (isUpper && key === '(') return /^(?:[^fgh]|\\infty|\\pi)$/.test(content)
    if (isUpper) return key === '_' && /^\\(?:\w*int|sum|prod)/.test(holder)
    return key === '^' || (key === '(' && !takesLimits(holder))
  }

  /** Leaves what the next sign can't belong to. */
  function leaveBefore(key: string) {
    for (let place = placeOf(field); !isChosen() && endsBefore(key, place); place = placeOf(field)) {
      if (last === ')') unwrap(place)
      leave()
    }
  }

  function space(place: Place) {
    // A word isn't to run into what follows.
    if (isRussian(place.before.at(-1))) insert('\\ ')
    // Nor does it end "1/cos x".
    else if (isArgument(place.holder) && !isEmpty(place.before) && !isFunction(place.before.at(-1))) {
      if (last === ')') unwrap(place)
      leave()
    }
  }

  /** "A^2-B" was no charge, "a_n+d" and "a_n->0" have the index "n": the sign goes where it belongs. */
  function moveSignOut({ before, isLast, holder, isUpper }: Place, key: string): boolean {
    const content = before.join('')
    const next = isUpper
      ? /^\d+[-+]$/.test(content) && /[\w(\\]/.test(key)
      : /^[a-z]+[-+]$/i.test(content) && /[a-z(\\]/i.test(key)
    const arrow = { '->': '\\to', '!=': '\\ne' }[content.slice(-1) + key]
    if (!(next || (arrow && content.length > 1)) || !isIndex(holder) || takesLimits(holder)) return false
    if (!isLast || isChosen()) return false
    field.executeCommand('deleteBackward')
    leave()
    insert(next ? content.slice(-1) : arrow!)
    return !next
  }

  /** The offset before the last signs of the group. */
  function offsetBefore(signs: number): number {
    let offset = field.position
    const level = depth()
    for (; signs; signs--) while (field.getElementInfo(--offset)!.depth! > level);
    return offset
  }

  /** "1/a+1/b" is a sum of fractions after all: what was added to the lower part goes behind it. */
  function moveTermOut({ before, isLast, holder, isFirst }: Place) {
    const sign = before.findIndex((sign, at) => at > 0 && /^(?:[-+]|\\pm|\\mp)$/.test(sign))
    if (sign < 0 || !isLast || isChosen() || !isFraction(holder) || isFirst) return
    const from = offsetBefore(before.length - sign)
    const term = field.getValue(from, field.position)
    field.selection = { ranges: [[from, field.position]] }
    field.executeCommand('deleteBackward')
    leave()
    insert(term)
  }

  function divide({ before }: Place): boolean {
    // Units: "м/с".
    if (isRussian(before.at(-1))) return insert('/')
    // Not so "10 000/5".
    if (gap >= 0 && /^\d\d?$/.test(field.getValue(gap, field.position)))
      field.selection = { ranges: [[gap, field.position]] }
    const inner = inBrackets.exec(before.at(-1) ?? '')?.[1]
    const line = before.slice(0, -1).join('')
    if (inner === undefined || (/[\w}]$/.test(line) && !beforeTerm.test(line)))
      return insert('\\frac{#@}{#?}', 'placeholder')
    replace(offsetBefore(1), field.position, `\\frac{${inner}}{#?}`, 'placeholder')
    return true
  }

  function bar({ before, holder, base }: Place): boolean {
    // "P(A|B)" has no absolute value.
    const condition =
      holder.startsWith('\\left(') && /^[A-Za-z]$/.test(base.at(-1) ?? '') && /[A-Za-z})]$/.test(before.at(-1) ?? '')
    return condition && insert('\\mid')
  }

  function digit(place: Place, key: string): boolean {
    const { before, holder, base } = place
    const line = before.join('')
    const list =
      holder.startsWith('\\left') && (!holder.startsWith('\\left(') || /[A-Za-zА-Яа-я]$/.test(base.at(-1) ?? ''))
    const index = before.at(-1) === ',' && last === ',' && /^_\{?([\d,]+)\}?$/.exec(before.at(-2) ?? '')
    if (index) {
      replace(offsetBefore(2), field.position, `_{${index[1]},#?}`, 'placeholder')
      return false
    }
    const numbers = last === ',' && /(?:^|[^\d,}])(\d+)(\{,\}\d+)?,$/.exec(line)
    if (numbers && !isIndex(holder) && !list) {
      const after = field.lastOffset - field.position
      // "1,2,3" is a list after all.
      const signs = numbers[2] ? numbers[2].length - 2 : 0
      replace(offsetBefore(signs + 1), offsetBefore(signs), signs ? ',' : '{,}')
      field.position = field.lastOffset - after
    } else if (last !== ' ' && !isIndex(holder) && !/(?:^|\D)0x$|\de$/.test(line)) {
      const name = before.at(-1) ?? ''
      const isName = /^(?:[A-Za-z]|\\log)$/.test(name) || greek.split(' ').includes(name.slice(1).toLowerCase())
      if (!isName && !atoms.test(inBrackets.exec(name)?.[1] ?? '')) return false
      field.executeCommand('moveToSubscript')
      givenIndex = depth()
      isLed = false
    }
    return false
  }

  function write(key: string): boolean {
    if (field.mode === 'text') {
      if (text === 'closed') field.mode = 'math'
      else if (key !== '}' || text !== 'open') return false
      else {
        text = 'closed'
        field.mode = 'math'
        return true
      }
    }
    if (text === 'closed') text = ''
    if (field.mode === 'latex') {
      const written = command()
      if (written === '\\' && /[\x20-\x7e]/.test(key)) return false
      if (/^\\[a-zA-Z]+$/.test(written) && /[a-zA-Z*]/.test(key)) return false
      if (/^\\(?:sqrt\d*|[dt]?frac\d?)$/.test(written) && /\d/.test(key)) return false
      if (/^\\[a-zA-Z]+\*?[[{]/.test(written)) return false
      if (key === '{' && /^\\(?:text|mbox|textrm)$/.test(written)) {
        field.executeCommand(['complete', 'reject'])
        if (field.getElementInfo(field.position + 1)?.latex === '\\placeholder{}') field.executeCommand('deleteForward')
        text = 'open'
        field.mode = 'text'
        return true
      }
      if ('{['.includes(key) && !withArguments.test(written) && !brackets.test(written)) return false
      if (brackets.test(written)) field.executeCommand(['complete', 'reject'])
      else if (key === '[' && written === '\\sqrt') {
        field.executeCommand(['complete', 'reject'])
        insert('\\sqrt[#?]{#?}', 'placeholder')
        opened.push(depth())
        return true
      } else finishCommand()
      if (key === ' ') return true
    }
    if (!field.selectionIsCollapsed && !field.getValue(field.selection).startsWith('\\placeholder')) {
      if (key === '/') return insert('\\frac{#@}{#?}', 'placeholder')
      if (key !== '\\') return false
      field.executeCommand('deleteBackward')
    }

    while (opened.length && opened.at(-1)! > depth()) opened.pop()
    let place = placeOf(field)
    if (key === '{' && isArgument(place.holder) && isEmpty(place.before)) {
      opened.push(depth())
      return true
    }
    if ('}]'.includes(key) && opened.length) {
      for (; depth() > opened.at(-1)! && isArgument(place.holder); place = placeOf(field)) leave()
      if (depth() === opened.at(-1)) {
        opened.pop()
        if (!fillNext(place.end)) leave()
        return true
      }
    }
    if (key === ' ') {
      if (leaveGivenIndex()) place = placeOf(field)
      space(place)
      return true
    }
    if (moveSignOut(place, key)) return true
    leaveBefore(key)
    if (key === '/') moveTermOut(placeOf(field))
    // The field closes brackets only from right within them.
    const opening = /^\\left(?:\(|\[|\\lbrack)/
    const fence = { ')': opening, ']': opening, '}': /^\\left(?:\\lbrace|\\{)/, '|': /^\\left\|/ }[key]
    if (fence && holders().some((holder) => fence.test(holder)))
      while (isArgument(placeOf(field).holder) && !isChosen()) leave()
    place = placeOf(field)
    if (/\d/.test(key)) return digit(place, key)
    if (/[а-яё]/i.test(key)) {
      if (last === ' ' && place.before.length && !place.before.at(-1)!.startsWith('\\ ')) insert('\\ ')
      return false
    }
    if (/[a-z]/i.test(key)) return false
    if (key === '|') return bar(place)
    if (key === '/') return divide(place)
    // An open interval: "]a;b[".
    if (key === '[' && place.before.includes(']')) return insert('[')
    if (key === '\\' && isEmpty(place.before)) field.position = place.start
    if (key === '\\') return field.executeCommand(['switchMode', 'latex', '', '\\'])
    if (key === '_' && place.holder === '\\frac{\\placeholder{}}{\\placeholder{}}') {
      replace(place.from, place.end, '\\angle')
      return true
    }
    return false
  }

  /** Selects the next empty place. */
  function fillNext(end: number): boolean {
    for (let offset = field.position + 1; offset <= end; offset++) {
      if (field.getElementInfo(offset)!.latex !== '\\placeholder{}') continue
      field.selection = { ranges: [[offset - 1, offset]] }
      return true
    }
    return false
  }

  /** How deep the cells of the innermost matrix or system around the cursor lie. */
  function cellDepth(): number {
    const around = holders()
    return around.length - (around.findIndex((holder) => holder.startsWith('\\begin')) + 1 || around.length + 1) + 1
  }

  /** Goes to the next cell or the next empty place, or leaves what is written. False at the formula's end. */
  function goOn(backwards: boolean): boolean {
    const cells = cellDepth()
    const sign = (offset: number) => field.getElementInfo(offset)!
    const begins = (offset: number) => cells > 0 && sign(offset).depth === cells && !sign(offset).latex
    let offset = field.position
    if (backwards) {
      while (offset > 0 && !begins(offset)) offset--
      if (!offset || sign(offset - 1).depth! < cells) return false
      field.position = offset - 1
      return true
    }
    while (++offset <= field.lastOffset) {
      if (sign(offset).latex === '\\placeholder{}') {
        field.selection = { ranges: [[offset - 1, offset]] }
        return true
      }
      if (cells && sign(offset).depth! < cells) {
        field.position = offset
        return true
      }
      if (!begins(offset)) continue
      while (sign(offset + 1).depth! >= cells && !begins(offset + 1)) offset++
      if (sign(offset).latex === '\\placeholder{}') field.selection = { ranges: [[offset - 1, offset]] }
      else field.position = offset
      return true
    }
    return depth() > 0 && leave()
  }

  /** Keys that go on: the arrow to the right, "Tab", "Enter". */
  function move(key: string, backwards: boolean): boolean {
    if (!['ArrowRight', 'Tab', 'Enter'].includes(key)) return false
    if (field.mode === 'latex') {
      finishCommand()
      return true
    }
    if (last === ')') unwrap(placeOf(field))
    leaveGivenIndex()
    return divideFunction(placeOf(field)) || (key === 'Tab' && goOn(backwards))
  }

  field.addEventListener('pointerdown', () => (isLed = true))

  // The field keeps the letters of a command to come back to, and there finishes it again: nobody gets behind it.
  let forgets = false
  field.addEventListener('beforeinput', (event) => forgets && event.preventDefault())
  field.addEventListener('undo-state-change', ({ detail }) => {
    if (detail.type !== 'snapshot' || field.mode !== 'latex') return
    forgets = true
    field.executeCommand('undo')
    forgets = false
  })

  return {
    /** Answers whether the key has done its work. */
    press({ key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>): boolean {
      // Between "5 " and "м/с" people press the keys that change the keyboard's language.
      if (!/^(?:.|Arrow.*|Home|End|Page.*|Backspace|Delete|Enter|Tab)$/.test(key)) return false
      // Else the field remembers the keys of a deleted "≥", and makes one of the next "="; or "erf" of "ker f".
      if (key === ' ' || (key === 'Backspace' && placeOf(field).before.at(-1)?.startsWith('\\')))
        field.executeCommand('plonk')
      if (!/^[\d/]$/.test(key)) gap = key === ' ' ? field.position : -1
      // To the right people leave what they have written.
      if (/^(?:Arrow(?!Right)|Home|End|Page)/.test(key)) isLed = true
      const done = key.length === 1 ? write(key) : move(key, shiftKey)
      if ('^_/(\\'.includes(key)) {
        isLed = false
        givenIndex = 0
      }
      last = key
      return done
    },
    /** Before the on-screen keyboard inserts something by itself. */
    prepare(latex: string) {
      if (latex.length === 1 && field.mode === 'math') leaveBefore(latex)
      if (latex.includes('#')) isLed = false
      last = latex
    },
    /** Puts in what is still being written. */
    finish() {
      if (field.mode === 'latex') finishCommand()
      if (last === ')') unwrap(placeOf(field))
      divideFunction(placeOf(field))
      last = ''
      opened = []
      givenIndex = 0
    },
    /** What the field's value lacks so far. */
    command,
  }
}
