import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import type { Plugin } from 'vite'
import { defineConfig } from 'vitest/config'
import { notices } from './config/notices.ts'

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))

/** Every engine the application runs in reads woff2: the two older forms of each formula font would only add weight. */
const formulaFonts: Plugin = {
  name: 'formula-fonts',
  enforce: 'pre',
  transform: (code, id) =>
    /katex\/dist\/katex(\.min)?\.css/.test(id)
      ? code.replace(/,\s*url\([^)]*\.(woff|ttf)\)\s*format\(["'](woff|truetype)["']\)/g, '')
      : undefined,
}

export default defineConfig({
  root: here('./interface'),
  // Served under their own names: "/svg/library.svg" and its neighbours.
  publicDir: here('./config/icons'),
  plugins: [formulaFonts, vue(), notices('notices.json')],
  resolve: { alias: { '@': here('./interface') } },
  build: {
    outDir: here('./dist'),
    emptyOutDir: true,
    target: 'safari17',
    // The content-security policy allows modules by their hash: none may be inlined into a page. A page names what its
    // first module imports, so that all of it is fetched at once.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_, modules, { hostType }) => (hostType === 'html' ? modules : []),
    },
    // The interface's fonts live in the style sheet. Those of formulas and of rare alphabets would be most of it.
    assetsInlineLimit: (path) => path.endsWith('.woff2') && !/\/katex\/|-ext-|greek|vietnamese/.test(path),
    cssCodeSplit: true,
    license: { fileName: 'notices.json' },
    chunkSizeWarningLimit: 4000,
    rollupOptions: {
      input: Object.fromEntries(
        ['index', 'thumbnail']
          .map((name) => [name, here(`./interface/${name}.html`)])
          .filter(([, file]) => existsSync(file)),
      ),
      // Incident reports accept module names of exactly this form.
      output: {
        entryFileNames: 'assets/[name]-[hash:10].js',
        chunkFileNames: 'assets/[name]-[hash:10].js',
        assetFileNames: 'assets/[name]-[hash:10][extname]',
      },
    },
  },
  test: {
    root: here('.'),
    testTimeout: 20_000,
    include: ['interface/**/*.test.ts', 'config/**/*.test.mjs', 'tests/{server,convergence}/**/*.test.{ts,mjs}'],
    environment: 'happy-dom',
    // Tests of foreign markup parse addresses that nothing may ask for.
    environmentOptions: {
      happyDOM: { settings: { disableCSSFileLoading: true, handleDisabledFileLoadingAsSuccess: true } },
    },
    setupFiles: ['interface/testDom.ts'],
  },
})
