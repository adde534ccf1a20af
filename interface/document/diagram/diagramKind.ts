/** The first word of a source in small letters: "flowchart", "statediagram", and "c4" for all of that kind. */
export function diagramKind(source: string): string {
  const first = source.split('\n').find((line) => /^\s*(?!%%)\S/.test(line)) ?? ''
  return /^\s*(c4|[a-z]+)/i.exec(first)?.[1]!.toLowerCase() ?? ''
}

/** These three are read and drawn alike. */
export const isFlowchart = (source: string) => /^(?:flowchart|graph|swimlane)$/.test(diagramKind(source))

export const isC4Diagram = (source: string) => diagramKind(source) === 'c4'
