const meaning =
  /[\d{\\]|(?<!\p{L})(?:не|нет|нельзя|без|если|только|пока|когда|может|могут|должн?[аеы]?н?|всегда|никогда|иногда|обязательно|при)(?!\p{L})/iu

/** Leaves out whole sentences that a text can do without, until it is as short as it has to be. */
function shorter({ content, target, measurements }) {
  let surplus = content.length * (1 - (0.95 * target.maxHeight) / measurements.requiredHeight)
  return content.replace(/(?<=[.!?]) [^<>.!?]+[.!?]/g, (sentence) => {
    if (surplus <= 0 || meaning.test(sentence)) return sentence
    surplus -= sentence.length
    return ''
  })
}

export const compacted = (request) =>
  (request?.blocks ?? []).map((block) => ({
    id: block.id,
    type: block.type,
    content: block.type === 'text' ? shorter(block) : block.content,
  }))
