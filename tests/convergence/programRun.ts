// Two devices of one learner go through a program at random, with the server and without, while connections break and
// processes are killed. What a device foresees has to come true, unless somebody else was there; then it says so.
import { testFromEntry } from '@/learning/testsAdapter'
import { errorCode } from '@/shared/errors'
import { waitMessage } from '@/program/programRun'
import type { Server } from '../server/server.mjs'
import { devicesOf, unavailable, type LocalDevice, type Trouble } from './device'
import { Chance } from './random'
import { actionsGivenUp, Student } from './student'

export interface Options {
  seed: number
  steps: number
  /** Tells each step. */
  log?: (line: string) => void
}

const samples = ['biology', 'memory', 'planets', 'moon', 'calendar']
const changes = ['updateModule', 'renewProgram', 'openModule']
/** The connection or the process ended: nothing is wrong with the program. */
const passing = ['unavailable', 'killed', 'program_refreshing']

/** Answers what is wrong; nothing, if all is well. */
export async function learnProgram(server: Server, { seed, steps, log = () => {} }: Options) {
  const chance = new Chance(seed)
  const email = `student${seed}@example.org`
  server.do.user!(email, 'secret')
  const program: string = server.do.program!(samples[seed % samples.length], undefined, email)
  const devices = (await devicesOf(server, email)).slice(0, 2)
  const knows = chance.pick([0, 0.5, 0.9])
  const rated = new Set<string>()
  const students = devices.map((device) => new Student(chance, device, program, knows, rated))
  const found: string[] = []
  /** Those who don't know yet of something that reached the server. */
  const behind = new Set<Student>()
  let acting = false
  /** The learner may not use the program for now. */
  let suspended = false
  /** What they saw before the suspension: so it has to be again after it. */
  const interrupted = new Map<Student, Awaited<ReturnType<typeof look>>>()
  let actions = 0

  async function report(device: LocalDevice, faults: string[]) {
    if (faults.length) found.push(...faults.map((fault) => `${device.name} ${fault}`), ...(await unsettled(device)))
  }
  const passNews = (from?: Student) => students.forEach((other) => other !== from && behind.add(other))

  async function act(student: Student) {
    const { device } = student
    if (await isClosed(device, program)) return log(`${device.name} may not use the program`)
    interrupted.delete(student)
    actions++
    acting = true
    try {
      const done = await student.any()
      log(`${device.name} ${done}`)
      // Its module is still closed.
      if (done.startsWith("can't do") && chance.happens(0.2)) await publish('openModule')
    } catch (error: any) {
      log(`${device.name} fails: ${error.code ?? ''} ${error.stack ?? error.message}`)
      student.leave()
      const isPlain = String(error.code ?? 'program_').startsWith('program_') && error.constructor === Error
      if (error.message === waitMessage) student.leftToServer = true
      else if (
        !passing.includes(errorCode(error) ?? '') &&
        !((suspended || behind.has(student) || student.wasRefused) && isPlain)
      ) {
        await report(device, [`fails: ${error.message}`])
      }
    }
    acting = false
    if (device.online) passNews(student)
  }

  async function synchronise(student: Student) {
    const { device } = student
    const before = interrupted.get(student) ?? (await look(device, program))
    const actionsBefore = actions
    const { phase, error } = await device.synchronise(true)
    log(`${device.name} synchronised: ${phase} ${error?.message ?? ''}`)
    if (error && !passing.includes(error.code)) throw error
    passNews(student)
    if (await isClosed(device, program)) {
      if (await gaveUpForAccess(device)) await report(device, ['gives up actions while the program is suspended'])
      const isLast = actions === actionsBefore
      return void interrupted.set(student, isLast ? before : { ...before, state: undefined })
    }
    if (phase !== 'settled' || actions !== actionsBefore) return
    interrupted.delete(student)
    const after = await look(device, program)
    if (!behind.has(student) && !student.leftToServer && !isUndecided(before.state)) {
      const changed = differences(shown(before.state), shown(after.state))
      await report(
        device,
        changed.slice(0, 12).map((each) => `foresaw ${each}`),
      )
    }
    const refusal = after.state && (after.state.refused ?? after.state.problem)
    if (refusal && !student.wasRefused && !behind.has(student)) await report(device, [`is refused: ${refusal}`])
    student.wasRefused = Boolean(refusal)
    if (after.givenUp > before.givenUp && !after.state.refused)
      await report(device, ['gives up actions and tells nobody'])
    // The open screen may show what is over by now.
    if (behind.delete(student) || student.leftToServer) student.leave()
    student.shouldSynchronise = student.leftToServer = false
  }

  const trouble: Trouble = {
    async beforeRequest(device, type) {
      if (chance.happens(0.01)) lose(device, `before ${type}`)
      if (!acting && chance.happens(0.03)) await act(students[devices.indexOf(device)]!)
    },
    async afterRequest(device, type) {
      if (chance.happens(0.01)) lose(device, `after ${type}`)
    },
    beforeCommand(device) {
      if (!chance.happens(0.002)) return
      log(`${device.name} is killed`)
      device.kill()
    },
  }
  function lose(device: LocalDevice, when: string) {
    log(`${device.name} loses the connection ${when}`)
    throw unavailable
  }

  /** The program's authors publish a change. */
  async function publish(change = chance.pick(changes)) {
    const done = await server.do[change]!(program, email).then(
      () => true,
      () => false, // not at this point
    )
    if (done) passNews()
    log(`${change}: ${done}`)
  }

  async function suspend(now: boolean) {
    suspended = now
    await server.do.suspendProgram!(program, !now, email)
    log(now ? 'the program is suspended' : 'the program may be used again')
    for (const student of students) student.shouldSynchronise = true
  }

  for (const student of students) await synchronise(student)
  for (const device of devices) device.trouble = trouble
  let student = chance.pick(students)
  for (let step = 0; step < steps && !found.length; step++) {
    if (chance.happens(0.05)) student = chance.pick(students)
    if (chance.happens(0.01)) await publish()
    const { device } = student
    if (chance.happens(suspended ? 0.15 : device.online ? 0.01 : 0.1)) await suspend(!suspended)
    if (chance.happens(0.1)) {
      device.online = !device.online
      log(`${device.name} is ${device.online ? 'online' : 'offline'}`)
      if (device.online) student.shouldSynchronise = true
    }
    if (student.shouldSynchronise && device.online) await synchronise(student)
    await act(student)
  }
  if (!found.length) await settle()
  return found

  /** In the end all devices show the program alike, and the server has heard of everything. */
  async function settle() {
    if (suspended) await suspend(false)
    for (const device of devices) Object.assign(device, { online: true, trouble: undefined })
    for (let round = 0; round < 3; round++) for (const student of students) await synchronise(student)
    const [first, second] = await Promise.all(devices.map((device) => look(device, program)))
    // What was rated outside an open review leaves it on the server, and so on the other device, with the next action.
    const ratedOutside = [first!, second!].some(({ state }) => state.externalReviewAnswers)
    const parted = ratedOutside ? [] : differences(shown(first!.state), shown(second!.state))
    await report(
      devices[0]!,
      parted.map((each) => `differs: ${each}`),
    )
    for (const { state } of [first!, second!]) {
      if (state.pending || state.problem) found.push(`it never comes to rest: ${state.pending} ${state.problem}`)
    }
  }
}

/** The program as a device shows it, and how many actions it has given up. */
async function look(device: LocalDevice, id: string): Promise<{ state: any; givenUp: number }> {
  const closed = await isClosed(device, id)
  return device.undisturbed(async () => {
    if (closed) return { state: undefined, givenUp: await actionsGivenUp(device) }
    const state = await device.program<any>({ type: 'read', id }).catch((error) => {
      if (!['local_missing', 'program_refreshing'].includes(error.code)) throw error
    })
    return { state, givenUp: await actionsGivenUp(device) }
  })
}

/** Only the server knows how it goes on: the AI grades the notes, or nothing was prepared for what follows a test. */
const isUndecided = (state: any) =>
  !state ||
  state.route?.final_assessment?.state === 'awaiting_decision' ||
  // The learner didn't wait for the grade of the notes, and yet it may come first.
  (state.pending && state.route?.final_result && state.route.final_assessment?.ai.items.length) ||
  state.localTests?.[state.route?.primary_action?.target.test_session_id]?.status === 'completed'

/** Whether the device knows that the program is suspended: then its screens offer nothing. */
const isClosed = async (device: LocalDevice, id: string): Promise<boolean> =>
  device.undisturbed(async () => {
    const [allowed] = await device.rows(
      `SELECT json(summary->'$.access.allowed') FROM local_program_catalog WHERE participation_id='${id}'`,
    )
    return allowed === false
  })

const gaveUpForAccess = async (device: LocalDevice): Promise<boolean> =>
  device.undisturbed(async () => {
    const given = await device.rows(`SELECT json(1) FROM local_outbox WHERE sync_retired=1 AND sequence>0
      AND sync_receipt->>'$.code'='program_access_changed'`)
    return given.length > 0
  })

/** What the screens of a program show of it. */
function shown(state: any) {
  if (!state) return null
  const { route, study, review, notesStudy, tests, localTests = {} } = state
  // How often reviews were put off is the server's to count, and who may use the program is its to say.
  const counted = ['can_defer', 'consecutive_deferrals', 'access']
  // Screens open a run at the learner's place, and ask about its pause only while it runs.
  const places = ['current_item_id', 'current_section_id', 'current_ai', 'aiSteps']
  return {
    route: without(route, [...counted, 'item_id', 'section_id', 'ai']),
    study: without(study, [...counted, ...places, ...(study?.status === 'completed' ? ['transition'] : [])]),
    review: without(review, [...counted, ...(review?.current_item ? [] : ['transition'])]),
    notes: notesStudy?.state ?? null,
    tests: (tests ?? []).map((test: any) => without(localTests[test.id] ?? testFromEntry(test), ['snapshot'])),
  }
}

const without = (value: unknown, names: string[]) =>
  JSON.parse(
    JSON.stringify(value ?? null, (name, each) => {
      if (names.includes(name)) return undefined
      // The server names in a target only what opens it.
      return name === 'target' && each?.test_session_id ? each.test_session_id : each
    }),
  )

/** Where two values differ. */
function differences(before: any, after: any, path = ''): string[] {
  if ((before ?? null) === (after ?? null)) return []
  const isInner = [before, after].every((value) => value && typeof value === 'object')
  const text = (value: unknown) => JSON.stringify(value ?? null).slice(0, 200)
  if (!isInner) return [`${path} ${text(before)}, then ${text(after)}`]
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].flatMap((key) =>
    differences(before[key], after[key], `${path}.${key}`),
  )
}

/** What the server hasn't taken. */
const unsettled = (device: LocalDevice): Promise<string[]> =>
  device.undisturbed(() =>
    device.rows(
      `SELECT json_quote(sequence||' '||action||' '||coalesce(sync_receipt->>'$.code','waits')) FROM local_outbox
     WHERE sync_retired=0 AND entity_kind='program_learning' AND coalesce(sync_receipt->>'$.status','')!='applied'`,
    ),
  )
