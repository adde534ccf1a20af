import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))

export default defineConfig({
  root: here('./interface'),
  plugins: [vue()],
  resolve: { alias: { '@': here('./interface') } },
  build: {
    outDir: here('./dist'),
    emptyOutDir: true,
    target: 'safari17',
    // The content-security policy allows modules by their hash: none may be inlined into a page.
    modulePreload: { polyfill: false },
    rollupOptions: {
      input: { index: here('./interface/index.html'), thumbnail: here('./interface/thumbnail.html') },
      // Incident reports accept module names of exactly this form.
      output: {
        entryFileNames: 'assets/[name]-[hash:10].js',
        chunkFileNames: 'assets/[name]-[hash:10].js',
        assetFileNames: 'assets/[name]-[hash:10][extname]',
      },
    },
  },
  test: { root: here('.'), include: ['interface/**/*.test.ts'], environment: 'happy-dom' },
})
