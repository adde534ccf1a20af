import { hyphenateSync } from 'hyphen/ru'

const hyphenated = new Map<string, string>()

/** Puts soft hyphens where Russian words may break. */
function hyphenate(text: string): string {
  return text.replace(/[а-яё]{5,}/gi, (word) => {
    let parts = hyphenated.get(word)
    if (parts === undefined) {
      parts = hyphenateSync(word)
      if (hyphenated.size >= 5000) hyphenated.clear()
      hyphenated.set(word, parts)
    }
    return parts
  })
}

/** Code and rendered formulas break by rules of their own. */
export function hyphenateWithin(root: Node): void {
  for (const text of textNodes(root)) {
    if (!text.parentElement?.closest('code, pre, .card-inline-formula')) text.nodeValue = hyphenate(text.nodeValue!)
  }
}

export function textNodes(root: Node): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}
