import { normalizeDeck } from '@/material/serverRecords'
import type { CardView, DeckView, ProgramDeckSummary, ProgramView, Tag } from '@/material/types'
import { compareRussian, normalizeText } from '@/shared/text'

const withdrawn = 'Колода временно недоступна: её публикация снята с каталога.'
const removed = 'Эта колода удалена из вашей библиотеки.'

/** A deck of the program that isn't on this device, so only its name is known. */
function absentDeck(view: ProgramView, deck: ProgramDeckSummary, id: string): DeckView {
  const comesBack = view.onlineOnlyDeckIds.includes(id) || view.restoringDeckIds.includes(id)
  const isWithdrawn = deck.status === 'withdrawn' || deck.status === 'unavailable'
  const nothing = { study: false, test: false, review: false, print: false, delete: false, edit_metadata: false }
  const known = normalizeDeck({
    ...{ id, title: deck.title, program_participation_id: view.program.id },
    ...{ cover_thumbnail: deck.thumbnail, marketplace_unavailable: isWithdrawn && !comesBack },
    capabilities: { ...nothing, create_card: false, archive_export: false, marketplace: false, move_to_folder: false },
    description: comesBack ? 'Карточек нет на этом устройстве.' : isWithdrawn ? withdrawn : removed,
  })
  return { ...known, access: 'imported', isProgramNotes: id === view.program.templateDeckId }
}

/** All decks as the program orders them, the learner's notes first. */
export function programDecks(view: ProgramView): DeckView[] {
  const listed = view.program.decks.map((deck) => ({ deck, id: deck.workspaceDeckId ?? deck.id }))
  const order = listed.map(({ id }) => id)
  const place = (deck: DeckView) => (deck.isProgramNotes ? -1 : order.indexOf(deck.id))
  const here = new Set(view.decks.map(({ id }) => id))
  const absent = listed.filter(({ id }) => !here.has(id)).map(({ deck, id }) => absentDeck(view, deck, id))
  return [...view.decks, ...absent].sort((a, b) => place(a) - place(b))
}

/** The cards of these decks, each once. */
export function programCards(view: ProgramView, decks: DeckView[]): CardView[] {
  const cards = decks.flatMap((deck) => view.cardsByDeck[deck.id] ?? [])
  return [...new Map(cards.map((card) => [card.id, card])).values()]
}

export function programTags(view: ProgramView): Tag[] {
  const counts = new Map<string, number>()
  for (const { label, cardsCount } of view.decks.flatMap((deck) => deck.tags)) {
    counts.set(label, (counts.get(label) ?? 0) + (cardsCount ?? 0))
  }
  return [...counts]
    .map(([label, cardsCount]) => ({ id: normalizeText(label), label, cardsCount }))
    .sort((a, b) => compareRussian(a.label, b.label))
}
