// Three devices of one account, edited at random while everything goes wrong. Afterwards all must hold the same.
import type { SyncDetails } from '@/sync/issues'
import type { Server } from '../server/server.mjs'
import { devicesOf, unavailable, type LocalDevice, type Trouble } from './device'
import { Editing } from './edits'
import { Learner } from './learner'
import { Memory, type Entity } from './memory'
import { Chance } from './random'
import { Site } from './site'

export interface Options {
  seed: number
  steps: number
  /** Tells each step. */
  log?: (line: string) => void
}

/** What a server may lose. */
const forgetting = ['expireCursors', 'expireSnapshots', 'loseImages', 'newGeneration']

/** Refusals of an edit that a user may meet: what they looked at has changed meanwhile. */
const ordinary = new Set([
  'local_missing',
  'local_conflict',
  'local_forbidden',
  'local_validation',
  'killed',
  'local_no_space',
])

/** Answers what is wrong in the end; nothing, if all is well. */
export async function converge(server: Server, { seed, steps, log = () => {} }: Options): Promise<string[]> {
  const chance = new Chance(seed)
  const email = `seed${seed}@example.org`
  server.do.user(email, 'secret')
  server.do.set({ canonicalImages: seed % 2 === 0 })
  const devices = await devicesOf(server, email)
  const people = devices.map((device) => new Editing(chance, device))
  const learners = devices.map((device) => new Learner(chance, device))
  const memory = new Memory()
  // Learning needs the whole of each deck on the device, which takes most of the time.
  const learning = seed % 3 === 0
  // The lease keeps an account's time right whenever the device is online.
  for (const device of devices) device.witness = memory
  const setClock = (device: LocalDevice) =>
    void (device.clock = chance.pick(learning ? [0, -100, 100] : [0, -7200, 3600, 90_000, -5_000_000]))
  devices.forEach(setClock)

  async function edit(at = chance.below(devices.length)) {
    try {
      log(`${devices[at]!.name} ${await memory.during(devices[at]!, () => people[at]!.any())}`)
    } catch (error: any) {
      log(`${devices[at]!.name} ${error.code} ${error.message}`)
      if (!ordinary.has(error.code)) throw error
    }
  }

  // Each seed has its own weather: where nothing completes, little meets.
  const bad = chance.pick([0.1, 0.5, 1, 2])
  const site = new Site(chance, server, email)
  const entities = () => living(server, email)

  let lessons: string | undefined

  async function learn() {
    const at = chance.below(devices.length)
    try {
      log(`${devices[at]!.name} ${await learners[at]!.any(lessons)}`)
    } catch (error: any) {
      log(`${devices[at]!.name} learns nothing: ${error.code} ${error.message}`)
      if (error.code === 'local_storage' || error instanceof TypeError) throw error
    }
  }

  /** All get everything, so that there is something to learn on each device. */
  async function calm() {
    await freeDisks()
    lessons = await devices[0]!.undisturbed(() => people[0]!.deckToLearn(5))
    for (const device of devices) {
      const { trouble } = device
      Object.assign(device, { trouble: undefined, online: true })
      checkFailure((await device.synchronise(true)).error)
      device.trouble = trouble
    }
  }

  const trouble: Trouble = {
    async beforeRequest(device, type) {
      if (chance.happens(0.1)) await edit()
      if (chance.happens(0.01 * bad)) {
        log('the server forgets')
        server.do[chance.pick(forgetting)]!(email)
      }
      if (chance.happens(0.01 * bad)) stop(device, type)
      if (chance.happens(0.03 * bad)) lose(device, `before ${type}`)
    },
    async afterRequest(device, type) {
      if (chance.happens(0.01 * bad)) stop(device, type)
      if (chance.happens(0.03 * bad)) lose(device, `after ${type}`)
    },
    beforeCommand(device) {
      if (chance.happens(0.003 * bad)) stop(device, 'a command')
    },
    afterCommand(device) {
      if (chance.happens(0.003 * bad)) stop(device, 'the answer of a command')
    },
  }
  function lose(device: LocalDevice, when: string) {
    log(`${device.name} loses the connection ${when}`)
    throw unavailable
  }
  function stop(device: LocalDevice, when: string) {
    log(`${device.name} is killed at ${when}`)
    device.kill()
  }

  const freeDisks = () => Promise.all(devices.map((device) => device.undisturbed(() => device.disk('free'))))

  /** What befalls a whole device. */
  async function misfortune(at: number) {
    const device = devices[at]!
    const kind = chance.pick(['backup', 'restore', 'full', 'free', 'away', 'clock', 'without an account'])
    log(`${device.name}: ${kind}`)
    if (kind === 'backup') device.backUp()
    // Whatever waits for the server is lost with the profile, and nobody can help it.
    if (kind === 'restore' && !(await device.undisturbed(() => waiting(device))).length) device.restore()
    if (kind === 'full' || kind === 'free') await device.undisturbed(() => device.disk(kind))
    // Others may have changed everything by the time it is back.
    if (kind === 'away') device.online = !device.online
    if (kind === 'clock') setClock(device)
    if (kind === 'without an account') {
      device.signedOut = true
      for (let count = chance.below(12); count > 0; count--) await edit(at)
      await freeDisks()
      await device.undisturbed(() => device.signIn())
    }
  }

  for (const device of devices) device.trouble = trouble
  for (let step = 0; step < steps; step++) {
    const device = chance.pick(devices)
    const learns = learning && step > steps / 3
    if (learning && step === Math.ceil(steps / 3)) await calm()
    if (chance.happens(0.05)) {
      await misfortune(devices.indexOf(device))
    } else if (chance.happens(0.1)) {
      log(`the site: ${await memory.onServer(entities, () => site.any())}`)
    } else if (learns && chance.happens(0.6)) {
      await learn()
    } else if (chance.happens(0.7)) {
      await edit()
    } else if (chance.happens(0.1)) {
      await choose(device, chance, memory, log).catch((error) => checkFailure(error))
    } else if (device.online) {
      const { phase, error, stage } = await device.synchronise(learning)
      log(`${device.name} synchronised: ${phase} ${stage ?? ''} ${error ? `${error.code} ${error.message}` : ''}`)
      checkFailure(error)
    }
  }
  site.returnDecks()
  for (const device of devices) Object.assign(device, { trouble: undefined, online: true })
  await freeDisks()
  site.images(false)
  site.plan()
  const found = learning ? await lacksImage(site, people[0]!, devices) : []
  return [...found, ...(await settled(server, email, devices, learning, chance, memory, log))]
}

/** Only the connection, a killed process and a full disk may end a synchronisation. */
function checkFailure(error: any) {
  if (error && !['unavailable', 'killed', 'local_no_space'].includes(error.code)) throw error
}

/** Without a lost image its deck is there to learn from, and tells that it lacks one. */
async function lacksImage(site: Site, author: Editing, [first, second]: LocalDevice[]) {
  const deck = await author.illustratedDeck()
  checkFailure((await first!.synchronise(false)).error)
  site.images(true)
  const { phase, error } = await second!.synchronise(true)
  const { items } = await second!.command({ type: 'downloads', request: { type: 'list' } })
  site.images(false)
  const { state, undeliverable } = items.find(({ id }: any) => id === deck) ?? {}
  if (phase === 'settled' && state === 'ready' && undeliverable === 1) return []
  return [`a deck without its image: ${phase} ${error?.message ?? ''} ${state}, tells of ${undeliverable}`]
}

async function settled(
  server: Server,
  email: string,
  devices: LocalDevice[],
  learning: boolean,
  chance: Chance,
  memory: Memory,
  log: Options['log'],
) {
  for (let round = 1, quiet = 0; quiet < 2; round++) {
    if (round > 12) return ['it never comes to rest', ...(await Promise.all(devices.map(waiting))).flat()]
    const before = server.do.state(email).sequence
    for (const device of devices) {
      const { error } = await device.synchronise(learning)
      if (error) throw error
      await choose(device, chance, memory, log)
    }
    const unsent = (await Promise.all(devices.map(waiting))).flat()
    quiet = server.do.state(email).sequence === before && !unsent.length ? quiet + 1 : 0
  }
  const expected = onServer(server, email)
  const found = (await Promise.all(devices.map((device) => faults(device, expected)))).flat()
  found.push(...memory.missing(server.do.state(email).entities, learning ? server.do.learned!(email) : undefined))
  const [first, ...others] = await Promise.all(devices.map(learned))
  for (const other of learning ? others : []) {
    const parted = [...new Set([...first!.keys(), ...other.keys()])].find((key) => first!.get(key) !== other.get(key))
    if (parted) found.push(`learned ${parted} ${difference(first!.get(parted) ?? '', other.get(parted) ?? '')}`)
  }
  return found
}

/** The first choice that a screen offers: the dialog of the synchronisation, or the window of a card that it lists. */
async function offered(device: LocalDevice) {
  const { cards, versions } = await device.sync<SyncDetails>({ type: 'sync_details' })
  if (versions[0]) return { ...versions[0], choices: ['local', 'server'] }
  for (const { id } of cards) {
    const conflict = await device.sync<any>({ type: 'card_conflict', card: id })
    const choices = [...(conflict.canKeepLocal ? ['local'] : []), ...(conflict.canKeepServer ? ['server'] : [])]
    if (choices.length) return { ...conflict, choices }
  }
}

/** The user goes through the conflicts and chooses. Whatever else was refused has to settle by itself. */
async function choose(device: LocalDevice, chance: Chance, memory: Memory, log: Options['log']) {
  for (let next; (next = await offered(device));) {
    const { operationId: operation, serverRevision, localSequence, choices } = next
    const items = await device.sync<any[]>({ type: 'conflicts' })
    const { kind, id, reason, server } = items.find(({ operationId }) => operationId === operation)
    const choice = chance.pick<string>(choices)
    log!(`${device.name} chooses ${choice} for ${kind} ${id} (${reason})`)
    const resolve = (choice: string) =>
      device.sync({
        ...{ type: 'resolve', operation, choice },
        ...{ expected_revision: serverRevision, expected_local_sequence: localSequence },
      })
    const decide = () =>
      resolve(choice).catch((error) => {
        // Nothing of a withdrawn deck can be sent, so only the server's version is left.
        if (error.code !== 'local_forbidden' || !choices.includes('server')) throw error
        return resolve('server')
      })
    await memory.during(device, decide, [server])
  }
}

/** What the server hasn't taken. */
const waiting = (device: LocalDevice): Promise<string[]> =>
  device.rows(
    `SELECT json_quote('${device.name} still has '||sequence||' '||action||' '||entity_kind||' '||entity_id||' '||
     coalesce(sync_receipt->>'$.status','unsent')||' '||coalesce(sync_receipt->>'$.code',last_sync_problem,'')||
     coalesce((SELECT ' after '||group_concat(coalesce(r.replacement_sequence,d.depends_on))
     FROM local_outbox_dependencies d
     LEFT JOIN local_sync_replacements r ON r.retired_sequence=d.depends_on WHERE d.sequence=o.sequence),''))
     FROM local_outbox o WHERE sync_retired=0 AND coalesce(sync_receipt->>'$.status','')!='applied'`,
  )

const living = (server: Server, email: string): Entity[] =>
  server.do.state(email).entities.filter(({ action }: any) => action === 'upsert')

type Holdings = Map<string, string>

const sorted = (value: any): any =>
  Array.isArray(value)
    ? value.map(sorted)
    : value && typeof value === 'object'
      ? Object.fromEntries(
          Object.keys(value)
            .sort()
            .map((key) => [key, sorted(value[key])]),
        )
      : value
const text = (value: unknown) => JSON.stringify(sorted(value))

function onServer(server: Server, email: string): Holdings {
  const { entities } = server.do.state(email) as { entities: any[] }
  const parts: Record<string, (entity: any) => unknown> = {
    folder: ({ data }) => [data.title, data.parentId],
    deck: ({ data }) => [data.title, data.description, data.folderId, data.coverCardId, data.kind, data.cardIds ?? []],
    card: ({ deckId, data }) => [
      deckId,
      data.cardKey,
      data.bundle,
      data.assetRefs.map((image: any) => image.assetId).sort(),
    ],
    route: ({ deckId, data }) => [deckId, data],
  }
  return new Map(
    entities
      .filter(({ action }) => action === 'upsert')
      .map((entity) => [`${entity.kind} ${entity.id}`, text(parts[entity.kind]!(entity))]),
  )
}

/** What the user sees. A deck deleted elsewhere may stay hidden when something in it was being edited here. */
async function onDevice(device: LocalDevice): Promise<Holdings> {
  const shown = (deck: string) => `WHERE ${deck} NOT IN (SELECT deck_id FROM local_material_access)`
  const rows = await device.rows(`
    SELECT json_array('folder '||id, json_array(title,parent_id)) FROM local_folders
    UNION ALL SELECT json_array('deck '||id, json_array(title,description,folder_id,cover_card_id,kind,
      json((SELECT json_group_array(card_id) FROM (SELECT card_id FROM local_card_refs r
        WHERE r.scope=d.scope AND r.deck_id=d.id ORDER BY position))))) FROM local_decks d ${shown('id')}
    UNION ALL SELECT json_array('card '||id, json_array(deck_id,card_key,json(bundle),
      json((SELECT json_group_array(asset_id) FROM (SELECT asset_id FROM local_card_assets r
        WHERE r.scope=c.scope AND r.card_id=c.id ORDER BY asset_id))))) FROM local_cards c ${shown('deck_id')}
    UNION ALL SELECT json_array('route '||id, json_array(deck_id,json(structure))) FROM local_routes ${shown('deck_id')}`)
  return new Map(rows.map(([key, value]: [string, unknown]) => [key, text(value)]))
}

/** What was learned on all devices, as this one knows it. */
async function learned(device: LocalDevice): Promise<Holdings> {
  const rows = await device.rows(
    // Definitions name the cards by their titles, tests their deck, and a mere title is no reason to read them anew.
    `SELECT json_array(deck_id||' '||kind||' '||id,json_remove(entry,'$.data.deckTitle')) FROM local_learning_server_records
     WHERE kind!='assessment_definition'`,
  )
  return new Map(rows.map(([key, value]: [string, unknown]) => [key, text(value)]))
}

/** Where two texts part. */
function difference(theirs: string, ours: string) {
  let at = 0
  while (theirs[at] === ours[at]) at++
  const from = Math.max(0, at - 80)
  return `\n  server: …${theirs.slice(from, at + 80)}…\n  device: …${ours.slice(from, at + 80)}…`
}

const indexed = `SELECT json_array(c.id,s.title,s.body,s.assessment) FROM local_cards c
  LEFT JOIN local_card_search s ON s.rowid=c.rowid ORDER BY c.id`

async function faults(device: LocalDevice, expected: Holdings): Promise<string[]> {
  const found: string[] = []
  const held = await onDevice(device)
  for (const key of new Set([...expected.keys(), ...held.keys()])) {
    const [theirs, ours] = [expected.get(key), held.get(key)]
    if (theirs !== ours) found.push(`${key} ${difference(theirs ?? '', ours ?? '')}`)
  }
  found.push(...(await device.rows('SELECT json_quote("table") FROM pragma_foreign_key_check')))
  found.push(
    // An edit that the device accepted ends with the server, or gives way to a newer one behind a conflict or a lost
    // image. Steps of learning may also go as a whole and under another name; the memory looks for them.
    ...(await device.rows(`SELECT json_quote('lost '||sequence||' '||action||' '||entity_kind||' '||entity_id)
      FROM local_outbox o WHERE sync_retired=1 AND entity_kind NOT IN ('folded','study_run','test_session')
      AND NOT EXISTS(SELECT 1 FROM local_outbox p WHERE p.scope=o.scope
      AND p.entity_kind=o.entity_kind AND p.entity_id=o.entity_id AND p.sequence<=o.sequence
      AND (p.sync_receipt->>'$.status' IN ('conflict','rejected') OR p.last_sync_problem='assets_required'))
      AND NOT EXISTS(SELECT 1 FROM local_outbox whole WHERE whole.entity_id=o.entity_id AND whole.action='import')
      AND entity_id NOT IN (SELECT payload->>'$.resultRoute.id' FROM local_outbox WHERE action='result_route')`)),
  )
  const before = text(await device.rows(indexed))
  await device.command({ type: 'rebuild_search' })
  if (text(await device.rows(indexed)) !== before) found.push('the search index is out of date')
  const missing = await device.sync<unknown[]>({ type: 'pending_assets' })
  const undelivered = `SELECT reference FROM local_download_assets WHERE reference->>'$.undeliverable'=1`
  missing.push(...(await device.rows(undelivered)))
  if (missing.length) found.push(`images to fetch: ${text(missing)}`)
  return found.map((fault) => `${device.name}: ${fault}`)
}
