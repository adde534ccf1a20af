// The rules of study, tests, reviews and programs are the interface's own: what a device worked out offline and what the server
// makes of the same steps must be the same to the last digit.
import { fileURLToPath } from 'node:url'

const modules = [
  ...['quizAttempt', 'studyEngine', 'testEngine', 'testsAdapter', 'reviewScheduler'].map((name) => `learning/${name}`),
  ...['checkpoints', 'finalAssessment', 'programRoute', 'programRun', 'programStudy'].map((name) => `program/${name}`),
]
const folder = fileURLToPath(new URL('../../../interface', import.meta.url))
const source = modules.map((name) => `export * from ${JSON.stringify(`${folder}/${name}.ts`)}`).join('\n')

async function bundle() {
  const { build } = await import('vite')
  const entry = '\0engines'
  const { output } = await build({
    configFile: false,
    logLevel: 'silent',
    resolve: { alias: { '@': folder } },
    plugins: [
      {
        name: 'engines',
        resolveId: (id) => (id === entry ? id : undefined),
        load: (id) => (id === entry ? source : undefined),
      },
    ],
    build: {
      write: false,
      minify: false,
      target: 'node20',
      rollupOptions: { input: entry, preserveEntrySignatures: 'strict', output: { format: 'es' } },
    },
  })
  return import(`data:text/javascript;base64,${Buffer.from(output[0].code).toString('base64')}`)
}

let loaded
/** @returns {Promise<any>} the modules' exports; bundled at the first use, which takes a moment */
export const engines = () => (loaded ??= bundle())
