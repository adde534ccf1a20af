const quoted = /"[^"]*"|'[^']*'|`[^`]*`/y

/** Statements end at line ends and semicolons outside quotes and brackets; comments are dropped. */
function diagramStatements(source: string): string[] {
  const statements: string[] = []
  let statement = ''
  let depth = 0
  const finish = () => {
    if (statement.trim()) statements.push(statement.trimEnd())
    statement = ''
  }
  for (let at = 0; at < source.length; at++) {
    const sign = source[at]!
    quoted.lastIndex = at
    const text = quoted.exec(source)?.[0]
    if (text) {
      statement += text
      at += text.length - 1
    } else if (source.startsWith('%%', at)) {
      const end = source.indexOf('\n', at)
      at = (end < 0 ? source.length : end) - 1
    } else if (sign === '\n' || (sign === ';' && depth === 0)) {
      // A bracket left open ends with its line, or one slip would swallow the rest.
      depth = 0
      finish()
    } else {
      if ('[({'.includes(sign)) depth++
      if ('])}'.includes(sign)) depth = Math.max(0, depth - 1)
      statement += sign
    }
  }
  finish()
  return statements
}

const isStyle = (statement: string) => /^\s*(classDef|class|style|linkStyle)\s/.test(statement)
const isFlowchart = (statements: string[]) => /^\s*(flowchart|graph)\b/.test(statements[0] ?? '')

function structure(statements: string[]): string {
  return statements
    .join('\n')
    .replace(/"[^"]*"|'[^']*'|`[^`]*`/g, '')
    .replace(/\[[^\]]*\]|\([^)]*\)|\{[^}]*\}|\|[^|]*\|/g, '')
    .replace(/\s+/g, '')
}

/** A rewritten flowchart keeps the look its author gave to the parts that are still there. */
export function mergeDiagramStyles(previous: string, next: string): string {
  const before = diagramStatements(previous)
  const after = diagramStatements(next)
  if (!isFlowchart(before) || !isFlowchart(after)) return next
  const oldStyles = before.filter(isStyle)
  const newStyles = new Set(after.filter(isStyle).map((statement) => statement.trim()))
  if (oldStyles.length === newStyles.size && oldStyles.every((statement) => newStyles.has(statement.trim())))
    return next
  if (!oldStyles.length) return next

  const rest = after.filter((statement) => !isStyle(statement))
  const ids = new Set(
    rest
      .join('\n')
      .replace(/"[^"]*"|'[^']*'|`[^`]*`/g, '')
      .match(/[\p{L}\p{N}_]+/gu),
  )
  const sameStructure = structure(before.filter((statement) => !isStyle(statement))) === structure(rest)
  const kept = oldStyles.flatMap((statement) => {
    const [, indent, kind, names, look] = /^(\s*)(\w+)\s+(\S+)\s*(.*)$/s.exec(statement) ?? []
    if (kind === 'classDef') return [statement]
    if (kind === 'linkStyle') return sameStructure ? [statement] : []
    const present = (names ?? '').split(',').filter((name) => ids.has(name))
    return present.length ? [`${indent}${kind} ${present.join(',')} ${look}`] : []
  })
  return [...rest, ...kept].join('\n')
}
