// Makes a program out of its content: decks with cards, and the first cycle with everything prepared for work offline.
//
//   { title, description, number, modules: [{title, closed?, topics: [{key, title, cards: [card], note?}]}],
//     finalCheck?, onlineFinal?, mustReview? }
//
// A card: {title, text, fact?: [in large, below it], recall?: {prompt, answer}, quiz?: {prompt, answers, why?}}, the right
// answer first. `number` keeps the ids of programs apart.
//
// A note, which the learner goes on writing: {title, text, requirements?: [what the AI looks for], question?: {prompt,
// answer} to see whether the note answers it, check?}. `check` and `finalCheck` tell how the AI's check is offered, of one
// note and of all of them at the end: {included?, required?, units?: its price}. Without `finalCheck` there is none.
//
// `closed`: why a module can't be entered yet. `onlineFinal`: the final test isn't prepared for work offline. `mustReview`:
// reviews can't be put off.
import { box, card, colored, line, sections, text } from '../../../../config/onboarding/layout.mjs'
import { checksum } from '../canonical.mjs'
import { definitionsOf, questionOf } from '../learning/definitions.mjs'
import { recallRevision, unseen } from '../learning/reviews.mjs'

/** Ids that tell what they name: the letter of their kind, then a number. */
function idMaker(number) {
  const used = {}
  return (letter) => {
    used[letter] = (used[letter] ?? number - 1) + 1
    const name = `${letter}${used[letter]}`
    return `01JG${'0'.repeat(22 - name.length)}${name}`
  }
}

const colors = ['memory', 'sessions', 'library', 'blocks']

/** Text on the left; on the right a fact to remember, or room for the learner's own words. */
function page({ title, text: paragraphs, fact }, color) {
  const { panel, line: mark, ink } = sections[color]
  const body = [paragraphs].flat().map((paragraph) => `<p>${paragraph}</p>`)
  const aside = fact
    ? [
        text([40, 16, 23, 5], `<h1>${colored(ink, fact[0])}</h1>`, { align: 'center' }),
        text([40, 20, 23, 8], `<p>${fact[1]}</p>`, { align: 'center' }),
      ]
    : [text([40, 4, 23, 3], `<h3>${colored(ink, 'Мои заметки')}</h3>`)]
  // A title of more letters takes two lines.
  const top = title.length > 20 ? 12 : 9
  const blocks = [
    box([37, 0, 30, 45], panel),
    text([3, 4, 31, 7], `<h1>${title}</h1>`),
    line([3.5, top], [7.5, top], mark),
    text([3, top + 2, 31, 28], body.join('')),
    ...aside,
  ]
  return card({ key: title, title, description: '', section: color, blocks }).document
}

/** The right answer is written first and shown in another place each time. */
function answersOf(id, { answers, why = null }) {
  const ids = answers.map(() => id('A'))
  const shift = Math.floor(Number(ids[0].slice(-2)) / answers.length) % answers.length
  return ids.map((id, place) => {
    const answer = (place + answers.length - shift) % answers.length
    const isCorrect = answer === 0
    return { id, text: answers[answer], isCorrect, explanation: isCorrect ? why : null }
  })
}

function makeCard(id, deckId, content, color) {
  const { title, recall, quiz, requirements } = content
  const entity = { kind: 'card', id: id('C'), deckId }
  const context = { kind: 'card' }
  const recallItems = recall ? [{ id: id('Q'), ...recall, context }] : []
  const quizzes = quiz
    ? [
        {
          id: id('Q'),
          prompt: quiz.prompt,
          context,
          items: answersOf(id, quiz),
        },
      ]
    : []
  const meta = { source: 'api', tags: [] }
  const document = page(content, color)
  const aspects = requirements?.map((requirement, at) => ({ key: `aspect_${at + 1}`, requirement }))
  const assignment = aspects ? { version: 2, aspects, sources: [] } : null
  const parts = { description: '', document, meta, assignment, assets: [], recallItems, quizzes }
  const bundle = { id: entity.id, deckId, title, contentVersion: 1, ...parts }
  return { ...entity, data: { cardKey: entity.id, linksVersion: 1, bundle, assetRefs: [] } }
}

function makeDeck(id, title, makeCards) {
  const deckId = id('D')
  const cards = makeCards(deckId).map((card, sortOrder) => ({ ...card, data: { ...card.data, sortOrder } }))
  const about = {
    lineId: deckId,
    title,
    description: null,
    kind: 'deck',
    folderId: null,
    coverCardId: cards[0]?.id ?? null,
  }
  const structure = {
    title: 'Все карточки',
    description: null,
    archiveKey: 'default',
    isDefault: true,
    quizPolicy: 'optional',
    sections: [],
    unsectionedItems: cards.map((card) => ({ id: id('N'), cardId: card.id })),
  }
  const route = { kind: 'route', id: id('R'), deckId, data: structure }
  return { deck: { kind: 'deck', id: deckId, deckId, data: { ...about, editable: false } }, cards, route }
}

const isTested = (card) => card.data.bundle.quizzes.length > 0
const quoteOf = ({ units }) => (units ? { version: '1', units } : null)

const blankItem = (id, card, more) => ({
  id,
  card_id: card.id,
  title: card.data.bundle.title,
  status: 'pending',
  completed_at: null,
  quiz: null,
  quiz_confirmed_at: null,
  answers: [],
  recall: null,
  recall_seen_at: null,
  ...more,
})

function quizItem(id, card) {
  const [quiz] = card.data.bundle.quizzes
  return blankItem(id, card, {
    quiz: { id: quiz.id, prompt: quiz.prompt, items: quiz.items.map(({ id, text }) => ({ id, text })) },
    answers: quiz.items.map(({ id, isCorrect, explanation }) => ({ id, is_correct: isCorrect, explanation })),
  })
}

/** A test of the given topics, ready to be started. */
function makeTest(testId, attemptId, { kind, route, topics }) {
  const questions = topics.flatMap(({ key, title, cards }) =>
    cards.flatMap((card) =>
      card.data.bundle.quizzes.map((quiz) => ({
        definition: questionOf(quiz, card),
        sectionId: key,
        sectionTitle: title,
      })),
    ),
  )
  const sections = topics.map(({ key, title, cards }) => {
    const ids = cards.map((card) => card.id)
    return { id: key, title, card_ids: ids, cardIds: ids }
  })
  const digest = checksum([sections, questions])
  const attempts = questions.map(({ definition, ...section }, at) => ({
    id: attemptId(),
    position: at + 1,
    startedAt: null,
    skippedAt: null,
    contextUsed: false,
    confirmation: null,
    definition,
    definitionChecksum: checksum(definition),
    ...section,
  }))
  const snapshot = {
    definitionRevisionId: digest,
    canSkip: false,
    selectionSeed: null,
    currentPosition: 1,
    lastOpenedAt: null,
    resultRouteId: null,
    sections,
    attempts,
  }
  const times = { startedAt: null, completedAt: null, interruptedReason: null }
  const data = { routeId: route.id, routeTitle: route.title, kind, status: 'active', ...times, snapshot }
  return { id: testId, revision: 1, checksum: digest, data }
}

function makeStudy(id, module, topics) {
  const ai = {}
  const section = (kind, name, topic, items) => ({
    id: id('G'),
    section_key: topic.key,
    kind,
    status: 'pending',
    title: `${topic.title} · ${name}`,
    section_title: topic.title,
    items,
  })
  const sections = topics.flatMap((topic) => {
    const plain = (card) => blankItem(id('H'), card)
    const taught = [section('learning', 'Изучение', topic, topic.cards.map(plain))]
    const questions = topic.cards.filter(isTested).map((card) => quizItem(id('H'), card))
    if (questions.length > 0) taught.push(section('test', 'Тест', topic, questions))
    if (!topic.note) return taught
    const { question, check = { included: true } } = topic.noteContent
    const notes = [section('notes', 'Карточки конспекта', topic, [plain(topic.note)])]
    if (question) {
      const item = blankItem(id('H'), topic.note, { recall: { id: id('Q'), ...question } })
      notes.push(section('notes_check', 'Проверка конспекта', topic, [item]))
    }
    const reading = section('notes_ai', 'Проверка конспекта', topic, [plain(topic.note)])
    ai[reading.items[0].id] = {
      required: check.required ?? false,
      included: check.included ?? false,
      quote: quoteOf(check),
      ...{ completed: false, status: null, operation_id: null, result_operation_id: null },
    }
    return [...taught, ...notes, reading]
  })
  return { id: id('X'), moduleId: module.id, moduleVersion: 1, skipped: [], ai, sections }
}

function makeStep(id, { module, title, topics, content }, order, isFirst) {
  const availability = content.closed ? 'unavailable' : 'available'
  const locked = { status: 'locked', availability: 'available', recovery_action: null }
  return {
    id: module,
    kind: 'module',
    order,
    title,
    status: isFirst ? 'diagnostic_due' : 'locked',
    module_version: 1,
    availability,
    learning_route_availability: availability,
    unavailable_reason: content.closed ?? null,
    update_pending: false,
    updated_deck_id: null,
    program_module_id: module,
    diagnostic_session_id: null,
    program_study_run_id: null,
    steps: [
      { id: id('S'), kind: 'module_diagnostic', status: isFirst ? 'available' : 'locked', availability: 'available' },
      ...topics.flatMap((topic) => [
        { id: id('S'), kind: 'learning', title: `${topic.title} · Изучение`, section_key: topic.key, ...locked },
        ...(topic.cards.some(isTested)
          ? [{ id: id('S'), kind: 'test', title: `${topic.title} · Тест`, section_key: topic.key, ...locked }]
          : []),
      ]),
    ],
  }
}

/** A recall item as the review of a program offers it. */
const candidate = (deck, card, item) => ({
  id: item.id,
  deckId: deck.id,
  sourceDeckId: deck.id,
  cardId: card.id,
  cardTitle: card.data.bundle.title,
  deckTitle: deck.data.title,
  prompt: item.prompt,
  answer: item.answer,
  context: item.context,
  recallRevision: recallRevision(item),
  state: unseen,
  history: [],
})

/** @returns {{id: string, entities: any[], prepared: any, data: any, rules: any}} what `install` in programs.mjs takes */
export function makeProgram(content) {
  const { title, description, number, modules, finalCheck, onlineFinal = false, mustReview = false } = content
  const id = idMaker(number)
  const participation = id('P')
  const cycle = id('Y')
  const publication = id('V')
  const parts = modules.map((content, at) => {
    const module = id('M')
    const groups = []
    const made = makeDeck(id, content.title, (deckId) =>
      content.topics.flatMap((topic) => {
        groups.push(topic.cards.map((each) => makeCard(id, deckId, each, colors[at % colors.length])))
        return groups.at(-1)
      }),
    )
    return { ...made, module, title: content.title, groups, content }
  })
  const notes = makeDeck(id, 'Мой конспект', (deckId) =>
    parts.flatMap(({ content }, at) =>
      content.topics.flatMap((topic) => {
        if (!topic.note) return []
        const note = makeCard(id, deckId, topic.note, colors[at % colors.length])
        note.data.programNote = { protectedCard: true, protectedRecallIds: [], protectedQuizIds: [] }
        return [note]
      }),
    ),
  )
  const unusedNotes = [...notes.cards]
  for (const part of parts) {
    part.topics = part.content.topics.map(({ key, title, note }, at) => ({
      ...{ key, title, cards: part.groups[at], note: note ? unusedNotes.shift() : null, noteContent: note },
    }))
  }

  const hasNotes = notes.cards.length > 0
  const decks = hasNotes ? [...parts, notes] : parts
  const notesDeckId = hasNotes ? notes.deck.id : null
  const entities = ['deck', 'cards', 'route'].flatMap((kind) => decks.flatMap((made) => made[kind]))
  const cardOf = (card) => entities.find((entity) => entity.id === card)
  // The summary shows a later module's order as the number of its step.
  const first = parts.length > 1 ? 1 : 0
  const steps = [
    ...parts.map((part, at) => makeStep(id, part, first + at, at === 0)),
    ...(hasNotes ? [{ kind: 'final_notes', title: 'Работа с конспектом', route_id: notes.route.id }] : []),
    { kind: 'final_assessment', title: 'Итоговая проверка', session_id: null },
  ].map((step, at) => ({ id: step.id ?? id('S'), order: first + at, status: 'locked', ...step }))
  const begun = { id: cycle, status: 'active', started_at: null, completed_at: null }
  const route = {
    program: { id: participation, title, template_deck_id: notesDeckId, access: { allowed: true } },
    cycle: { ...begun, current_module_order: first, notes_phase: 'locked' },
    cycles: [{ ...begun, final_result: null }],
    steps,
    summary: { completed_modules: 0, total_modules: parts.length, current_step: 1, total_steps: steps.length },
    primary_action: {
      kind: 'start_module_diagnostic',
      label: 'Начать диагностику модуля',
      available: true,
      target: { cycle_id: cycle, module_id: parts[0].module },
    },
    resume_destination: null,
    transition: null,
    final_assessment: {
      state: 'locked',
      test_status: null,
      test_result: null,
      can_finish_now: false,
      ai_complete: false,
      ai: {
        included: finalCheck?.included ?? false,
        quote: finalCheck ? quoteOf(finalCheck) : null,
        ...{ items: [], completed: 0 },
        card_versions: Object.fromEntries(finalCheck ? notes.cards.map((card) => [card.id, 1]) : []),
      },
    },
    final_result: null,
  }
  const notesStudy = {
    routeId: notes.route.id,
    deckId: notes.deck.id,
    definition: definitionsOf(notes.route, cardOf).study,
    state: null,
    entry: null,
    progress: { activeRunId: null },
    interrupted: false,
    problem: null,
    serverRevision: null,
  }
  const prepared = {
    ...{ version: 1, previous: null, route, restorations: {} },
    diagnostics: parts.map((part) => ({
      moduleId: part.module,
      moduleVersion: 1,
      test: makeTest(id('T'), () => id('B'), {
        kind: 'diagnostic',
        route: { id: part.route.id, title: part.title },
        topics: part.topics,
      }),
    })),
    studies: parts.map((part) => makeStudy(id, { id: part.module }, part.topics)),
    notes: hasNotes ? notesStudy : null,
    final: makeTest(id('T'), () => id('B'), {
      kind: 'program_final',
      route: { id: parts[0].route.id, title },
      topics: parts.flatMap((part) => part.topics),
    }),
  }
  return {
    id: participation,
    entities,
    prepared,
    rules: { checksNotes: Boolean(finalCheck), onlineFinal, mustReview },
    data: {
      summary: {
        id: participation,
        title,
        program_publication_id: publication,
        program_line_id: id('V'),
        version: 1,
        slug: `program-${number}`,
        description,
        status: 'active',
        route_status: 'not_started',
        template_deck_id: notesDeckId,
        folder_id: null,
        access: { allowed: true, basis: 'owner', reason: null },
        decks_count: decks.length,
      },
      bindings: {
        publicationId: publication,
        notesDeckId,
        modules: parts.map((part) => ({ id: part.module, deckId: part.deck.id })),
      },
      coverCardId: parts[0].cards[0].id,
      route: null,
      study: null,
      tests: [],
      review: null,
      reviewQueue: { entries: [], versions: { algorithm: 1, parameters: 1 } },
      notesStudy: null,
      preparedLearning: { diagnostics: [], studies: [], notes: null, final: null, restorations: {} },
      reviewCandidates: parts.flatMap(({ deck, cards }) =>
        cards.flatMap((card) => card.data.bundle.recallItems.map((item) => candidate(deck, card, item))),
      ),
    },
  }
}
