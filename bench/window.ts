import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Desk } from '../tests/app/desk'

export type Run = (
  kind: 'bare' | 'application',
  script?: string,
  program?: string,
  minutes?: number,
) => Promise<{ ms: number; answer: string }>

/** Runs `work` with a function that shows a window on a display of its own and tells how long that took. */
export async function withWindows<T>(work: (run: Run, data: string) => Promise<T>) {
  const desk = await Desk.open()
  const data = mkdtempSync(join(tmpdir(), 'sorvela-bench-'))
  try {
    return await work(async (kind, script = '', program = 'build/bench_page', minutes = 1) => {
      const env = { ...process.env, ...desk.env, XDG_DATA_HOME: data, BENCH_SCRIPT: script }
      const begun = performance.now()
      const { stdout } = await promisify(execFile)(program, [kind], { env, timeout: minutes * 60_000 })
      return { ms: performance.now() - begun, answer: stdout.trim() }
    }, data)
  } finally {
    desk.close()
    rmSync(data, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}
