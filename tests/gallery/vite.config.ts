// Builds the sample cards as a page of their own; CONTRIBUTING.md says how to open it.
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import application from '../../vite.config'

const here = fileURLToPath(new URL('.', import.meta.url))

export default defineConfig({
  ...application,
  root: here,
  build: {
    ...application.build,
    outDir: fileURLToPath(new URL('../../build/gallery', import.meta.url)),
    rollupOptions: { ...application.build?.rollupOptions, input: `${here}/index.html` },
  },
})
