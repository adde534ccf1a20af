import { execFileSync } from 'node:child_process'
import { mkdirSync, statSync } from 'node:fs'
import { median, type Figure } from './figures'
import { withWindows } from './window'

/** The AppImage's size, and the time from its start to the painted library against the build that it was made from. */
export default async (): Promise<Figure[]> => {
  const file = 'build/package/bench.AppImage'
  mkdirSync('build/package', { recursive: true })
  execFileSync('packages/appimage/pack', ['build/bench_page', file], { stdio: ['ignore', 'ignore', 'inherit'] })
  return withWindows(async (run) => {
    const times = { built: [] as number[], packed: [] as number[] }
    for (let round = 0; round < 8; ++round) {
      const built = await run('application')
      const packed = await run('application', '', file)
      if (round === 0) continue // fills the disk cache and makes the profile
      times.built.push(built.ms)
      times.packed.push(packed.ms)
    }
    const [built, packed] = [median(times.built), median(times.packed)]
    const note = `${packed.toFixed()} ms against ${built.toFixed()} ms`
    return [
      { name: 'package start', value: packed / built, aim: 1.4, note },
      { name: 'package size', value: statSync(file).size / 1e6, aim: 120, note: 'MB' },
    ]
  })
}
