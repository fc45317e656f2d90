import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { alias } from './aliases.config.ts'

// Generous limits: they only end a hung test, and a busy machine must not fail a sound one.
const patience = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 45_000 } } }

// The tests' locks and local cloud key stay out of the developer's own.
process.env.PLOTVANE_PRIVATE_DIR = join(tmpdir(), `plotvane-tests-${userInfo().uid}`)

export default defineConfig({
  cacheDir: '.cache/vitest',
  test: {
    silent: 'passed-only',
    projects: [
      {
        resolve: { alias },
        test: {
          ...patience,
          name: 'host',
          setupFiles: ['shared/testing/freeze-records.ts'],
          include: ['{shared,desktop,main,local-cloud,canvas/backend,canvas/board}/**/*.test.ts'],
        },
      },
      {
        plugins: [vue()],
        resolve: { alias },
        test: {
          ...patience,
          name: 'ui',
          environment: 'jsdom',
          setupFiles: ['shared/testing/freeze-records.ts', 'renderer/testing/dom-setup.ts'],
          include: ['{renderer,web,bridge,canvas/page}/**/*.test.ts'],
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'scenarios',
          include: ['tests/**/*.scenario.ts'],
          globalSetup: ['tests/harness/global-setup.ts'],
          testTimeout: 420_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
})
