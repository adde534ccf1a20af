// Builds the card editor as a page of its own, over the real library: for its tests and its benchmark.
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import application from '../../vite.config'

const here = fileURLToPath(new URL('.', import.meta.url))

export default defineConfig({
  ...application,
  root: here,
  build: {
    ...application.build,
    outDir: fileURLToPath(new URL('../../build/editor', import.meta.url)),
    rollupOptions: { ...application.build?.rollupOptions, input: `${here}/index.html` },
  },
})
