import vue from '@vitejs/plugin-vue'
import { defineConfig, type UserConfig } from 'vite'
import { alias } from './aliases.config.ts'

const shared = { resolve: { alias } }

/** In the folders where the host looks for them. */
const backend: UserConfig = {
  ...shared,
  publicDir: false,
  cacheDir: '.cache/vite',
  build: {
    ssr: true,
    target: 'node20',
    outDir: 'dist/canvas',
    emptyOutDir: false,
    sourcemap: true,
    rolldownOptions: {
      input: {
        'launcher/embedded-server.mjs': 'canvas/launcher/embedded-server.ts',
        'backend/server/index.js': 'canvas/backend/main.ts',
      },
      output: { entryFileNames: '[name]', chunkFileNames: 'backend/server/[name]-[hash].js' },
    },
  },
}

const page: UserConfig = {
  ...shared,
  root: 'canvas/page',
  cacheDir: '../../.cache/vite',
  plugins: [vue()],
  build: {
    outDir: '../../dist/canvas/frontend',
    emptyOutDir: true,
    target: 'es2022',
    reportCompressedSize: false,
  },
}

// The canvas component: `--mode backend` and `--mode page`.
export default defineConfig(({ mode }) => (mode === 'backend' ? backend : page))
