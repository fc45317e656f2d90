import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { alias } from './aliases.config.ts'
import manifest from './package.json' with { type: 'json' }

/** The kit names the close button of every dialog, drawer and tag in English, and has no setting for it. */
const chineseCloseButton: Plugin = {
  name: 'chinese-close-button',
  transform: {
    filter: { id: /naive-ui\/es\/_internal\/close\/src\/Close\.mjs/ },
    handler: (code) => code.replace('"aria-label": "close"', '"aria-label": "关闭"'),
  },
}

/** The kit has no setting for this either, and its merging was a fifth of the work of drawing the shelf. */
const sharedKitThemes: Plugin = {
  name: 'shared-kit-themes',
  transform: {
    filter: { id: /naive-ui\/es\/_mixins\/use-theme\.mjs/ },
    handler: (code) => `import { shareKitTheme } from '@renderer/design/theme/shared-kit-theme'
${code.replace('return computed(() => {', 'return shareKitTheme(resolveId, defaultTheme, props, NConfigProvider, () => {')}`,
  },
}

/** Three files, which Chromium compiles side by side. The start would wait longer for a single one. */
const startFileOf = (id: string) => /\/(node_modules|shared)\/.*[jt]s$/.exec(id)?.[1] ?? 'start'

export default defineConfig({
  root: 'renderer',
  cacheDir: '../.cache/vite',
  plugins: [vue(), chineseCloseButton, sharedKitThemes],
  resolve: { alias },
  define: {
    'import.meta.env.VITE_APP_VERSION': JSON.stringify(manifest.version),
    'import.meta.env.VITE_OFFICIAL_WEB_ORIGIN': JSON.stringify(process.env.PLOTVANE_OFFICIAL_WEB_ORIGIN ?? ''),
  },
  build: {
    outDir: '../dist/ui',
    emptyOutDir: true,
    target: 'es2022',
    reportCompressedSize: false,
    // The content policy allows no inlined fonts.
    assetsInlineLimit: 0,
    rolldownOptions: {
      output: {
        // Asks Chromium to compile the editor while it loads, and not in the frame of the author's first key.
        postBanner: ({ name }) => (name === 'ChapterStudioPage' ? '//# allFunctionsCalledOnLoad' : ''),
        codeSplitting: { groups: [{ name: startFileOf, tags: ['$initial'] }] },
      },
    },
  },
  worker: { format: 'es' },
})
