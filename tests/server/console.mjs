// What a person who started the server by hand can make happen, by a word in its terminal.
import { createInterface } from 'node:readline'

/** Name → what it does; programs are the user's, the one last worked in first. */
const commands = {
  update: ['the module you are in gets a newer version', ({ server, program }) => server.do.updateModule(program.id)],
  renew: [
    'questions and lessons not begun yet are replaced: what was begun offline is refused',
    ({ server, program }) => server.do.renewProgram(program.id),
  ],
  open: [
    'the closed module of «Откуда взялся календарь» opens',
    ({ server, programs }) => server.do.openModule(programs.find(({ title }) => title.includes('календарь')).id),
  ],
  fail: ['the next check by the AI fails', ({ server }) => server.do.failAi()],
  deny: ['you lose access to the program', ({ server, user, program }) => server.do.denyProgram(user, program.id)],
  suspend: ['the program may not be used for now', ({ server, program }) => server.do.suspendProgram(program.id)],
  allow: [
    'you get it back',
    async ({ server, user, programs }) => {
      for (const { id } of programs) {
        server.do.denyProgram(user, id, false)
        await server.do.suspendProgram(id, true)
      }
    },
  ],
  offline: [
    'the server can’t be reached',
    ({ server }) => server.faults.push({ match: '*', times: 0, drop: 'before' }),
  ],
  online: [
    'it can again',
    ({ server }) => {
      server.faults.length = 0
    },
  ],
}

export const help = Object.entries(commands)
  .map(([name, [text]]) => `  ${name.padEnd(8)} ${text}`)
  .join('\n')

export function listen(server, user) {
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const command = commands[line.trim()]
    if (!command) return console.log(help)
    const programs = server.do.programs(user)
    try {
      await command[1]({ server, user, programs, program: programs[0] })
      console.log(`Done: ${command[0]}.`)
    } catch (error) {
      console.log(`Not now: ${error.message}`)
    }
  })
}
