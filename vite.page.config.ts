import { defineConfig } from 'vite'
import { alias } from './aliases.config.ts'

const ENTRIES: Record<string, string> = {
  desktop: 'desktop/page/index.ts',
  bridge: 'bridge/main.ts',
  'tidewren-canvas': 'bridge/tidewren-canvas/main.ts',
  'vq-desktop-bridge': 'bridge/vq-desktop-bridge/main.ts',
}

// The scripts that the host injects into its windows, each in one file and built by `--mode` and its name.
export default defineConfig(({ mode }) => ({
  publicDir: false,
  cacheDir: '.cache/vite',
  resolve: { alias },
  build: {
    target: 'es2022',
    outDir: 'dist/page',
    emptyOutDir: false,
    lib: {
      entry: ENTRIES[mode] ?? '',
      name: `${mode.replace(/\W/g, '')}Page`,
      formats: ['iife'],
      fileName: () => `${mode}.js`,
    },
  },
}))
