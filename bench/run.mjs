// Runs every benchmark, or the one named. A benchmark is NAME.ts beside this file (see figures.ts), or NAME.cpp: a
// program that prints one line for each figure: name, value and aim, parted by tabs.
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { runnerImport } from 'vite'

const folder = import.meta.dirname
const wanted = process.argv[2]
const parts = new Set(['figures.ts', 'large-library.ts', 'window.ts', 'page.cpp'])
const names = readdirSync(folder).filter((name) => /\.(ts|cpp)$/.test(name) && !parts.has(name))

for (const file of names) {
  const name = basename(file).replace(/\.\w+$/, '')
  if (wanted && wanted !== name) continue
  let figures
  if (file.endsWith('.ts')) {
    const { module } = await runnerImport(join(folder, file), { configFile: false, logLevel: 'error' })
    figures = await module.default()
  } else {
    const program = join('build', `bench_${name}`)
    if (!existsSync(program)) throw new Error(`${program} is not built`)
    const lines = execFileSync(program, { encoding: 'utf8' }).trim().split('\n')
    figures = lines
      .map((line) => line.split('\t'))
      .map(([name, value, aim, note]) => ({ name, value: +value, aim: +aim, note }))
  }
  for (const { name, value, aim, note } of figures) {
    const verdict = value <= aim ? 'ok' : 'short'
    console.log(
      `${name.padEnd(24)} ${value.toFixed(2).padStart(8)}  aim ${String(aim).padEnd(6)} ${verdict.padEnd(6)} ${note ?? ''}`,
    )
  }
}
