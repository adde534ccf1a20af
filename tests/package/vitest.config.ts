import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

// These run the packages that tests/package/prepare has built.
export default defineConfig({
  root: fileURLToPath(new URL('../..', import.meta.url)),
  test: {
    include: ['tests/package/*.test.ts'],
    testTimeout: 120_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } }, // the packages were written just before, and the disk may still be busy
  },
})
