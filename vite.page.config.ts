import { defineConfig } from 'vite'
import { alias } from './aliases.config.ts'

// The two scripts that the host injects into its windows, each in one file: `--mode desktop` and `--mode bridge`.
export default defineConfig(({ mode }) => ({
  publicDir: false,
  cacheDir: '.cache/vite',
  resolve: { alias },
  build: {
    target: 'es2022',
    outDir: 'dist/page',
    emptyOutDir: false,
    lib: {
      entry: mode === 'bridge' ? 'bridge/main.ts' : 'desktop/page/index.ts',
      name: `${mode}Page`,
      formats: ['iife'],
      fileName: () => `${mode}.js`,
    },
  },
}))
