import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin } from 'vite'

interface Notice {
  name: string
  version: string
  text?: string
}

const modules = join(import.meta.dirname, '../node_modules')
const read = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8').trim() : undefined)

/** The one file of each holds these, and has no map that tells of them. */
const unmarked: Record<string, string[]> = {
  '@upsetjs/venn.js': ['fmin'],
  cytoscape: ['gl-matrix', 'heap', 'lodash'],
  'd3-array': ['internmap'],
  roughjs: ['hachure-fill', 'path-data-parser', 'points-on-curve', 'points-on-path'],
}

/** The package that a path into node_modules leads to, such as "@scope/name". */
const packageOf = (path: string) => path.match(/.*node_modules\/((?:@[^/]+\/)?[^/]+)/)?.[1]

/** What a package's file was itself bundled from, as its map remembers: "…/.pnpm/name@1.2.3/node_modules/name/index.js". */
function bundledIn(file: string): Notice[] {
  const sources: string[] = JSON.parse(read(`${file}.map`) ?? '{"sources":[]}').sources
  return sources.flatMap((source) => {
    const name = packageOf(source)
    return name ? { name, version: source.match(/\.pnpm\/@?[^@/]+@([^_(/]+)/)?.[1] ?? '' } : []
  })
}

/** Notices that stand only in the code, where the minifier removes them. */
const written = (code: string) => [
  ...(code.match(/\/\*[\s\S]*?\*\//g) ?? []).filter((comment) => /copyright|\(c\) ?\d|licen[sc]e/i.test(comment)),
  ...(code.match(/^\/\/.*copyright.* \d{4}.*/gim) ?? []),
]

const licenceFile = (name: string) =>
  ['LICENSE', 'LICENSE.txt', 'LICENSE.md', 'License.txt']
    .map((file) => read(join(modules, name, file)))
    .find((text) => text)

/** For a package, or all of a scope, that comes without its licence, or whose fonts have one of their own. */
const keptHere = (name: string) => read(join(import.meta.dirname, `notices/${name.replace(/^@|\/.*/g, '')}.txt`))

/**
 * Completes `file`, Vite's own list of the bundled packages, with fonts, with what those packages carry inside, and with
 * what is written in their code. A package without a licence text ends the build.
 */
export const notices = (file: string): Plugin => ({
  name: 'notices',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const list = bundle[file]
      if (list?.type !== 'asset') return this.error(`${file} is missing`)
      const found = new Map<string, Notice>()
      const add = (notice: Notice) => {
        const key = `${notice.name} ${notice.version}`
        if (!found.has(key)) found.set(key, notice)
      }
      for (const notice of JSON.parse(String(list.source)) as Notice[]) add(notice)

      const comments = new Map<string, Set<string>>()
      for (const part of Object.values(bundle)) {
        for (const path of part.type === 'asset' ? part.originalFileNames : part.moduleIds) {
          const name = packageOf(path)
          if (!name) continue
          if (part.type === 'asset') {
            const { version } = JSON.parse(read(join(modules, name, 'package.json'))!)
            add({ name, version })
            continue
          }
          const source = path.replace(/\?.*/, '')
          bundledIn(source).forEach(add)
          const own = comments.get(name) ?? new Set()
          written(read(source) ?? '').forEach((comment) => own.add(comment))
          comments.set(name, own)
        }
      }
      for (const [name, parts] of Object.entries(unmarked))
        if (comments.has(name)) parts.forEach((part) => add({ name: part, version: '' }))

      const complete = [...found.values()].map(({ name, version, text }) => {
        const texts = [text ?? licenceFile(name), keptHere(name)].filter((each) => each)
        if (!texts.length) this.error(`${name} is bundled without a licence text: put it into config/notices/`)
        return { name, version, text: [...texts, ...(comments.get(name) ?? [])].join('\n\n') }
      })
      list.source = JSON.stringify(complete.sort((a, b) => a.name.localeCompare(b.name)))
    },
  },
})
