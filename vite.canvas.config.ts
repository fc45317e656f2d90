import { cp } from 'node:fs/promises'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin, type UserConfig } from 'vite'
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

/** The studio shows the pictures of the styles from the component. */
const stylePreviews: Plugin = {
  name: 'style-previews',
  writeBundle: () =>
    cp('renderer/public/creative-presets', 'dist/canvas/frontend/creative-presets', {
      recursive: true,
      filter: (path) => !path.endsWith('.svg'),
    }),
}

const page: UserConfig = {
  ...shared,
  root: 'canvas/page',
  cacheDir: '../../.cache/vite',
  plugins: [vue(), stylePreviews],
  build: {
    outDir: '../../dist/canvas/frontend',
    emptyOutDir: true,
    target: 'es2022',
    reportCompressedSize: false,
  },
}

// The canvas component: `--mode backend` and `--mode page`.
export default defineConfig(({ mode }) => (mode === 'backend' ? backend : page))
