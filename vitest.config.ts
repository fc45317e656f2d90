import { availableParallelism, tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { alias } from './aliases.config.ts'
import { PATIENCE_MS } from './tests/patience.ts'

const patienceFor = (waits: number) => ({
  testTimeout: waits * PATIENCE_MS,
  hookTimeout: waits * PATIENCE_MS,
  expect: { poll: { timeout: PATIENCE_MS } },
})

// The tests' locks and local cloud key stay out of the developer's own.
process.env.PLOTVANE_PRIVATE_DIR = join(tmpdir(), `plotvane-tests-${userInfo().uid}`)

/** In a fresh clone the runner begins with the largest files. These small ones run longest, and would end alone. */
class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes('/tests/orders-')
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
  }
}

export default defineConfig({
  cacheDir: '.cache/vitest',
  test: {
    sequence: { sequencer: LongFilesFirst },
    silent: 'passed-only',
    // Compiling takes longer than testing; a second run takes what has not changed from here.
    experimental: { fsModuleCache: true, fsModuleCachePath: '.cache/vitest-modules' },
    // A single one would run the files of the interface in one window, where each sees the mocks of the last.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    projects: [
      {
        resolve: { alias },
        test: {
          ...patienceFor(2),
          name: 'shared',
          setupFiles: ['shared/testing/freeze-records.ts'],
          include: ['shared/**/*.test.ts'],
          // Rules without state of their own: loading them anew for every file takes longer than all tests.
          isolate: false,
        },
      },
      {
        resolve: { alias },
        test: {
          ...patienceFor(2),
          name: 'host',
          setupFiles: ['shared/testing/freeze-records.ts'],
          include: ['{desktop,main,local-cloud,canvas/backend,canvas/board}/**/*.test.ts'],
        },
      },
      {
        plugins: [vue()],
        resolve: { alias },
        test: {
          ...patienceFor(2),
          name: 'ui',
          environment: 'jsdom',
          // Every file has a window and modules of its own, but shares its process, which takes longest to get ready.
          pool: 'vmForks',
          // Node never takes all of a finished file's memory back.
          vmMemoryLimit: '1GB',
          setupFiles: ['shared/testing/freeze-records.ts', 'renderer/testing/dom-setup.ts'],
          include: ['{renderer,bridge,canvas/page}/**/*.test.ts'],
        },
      },
      {
        plugins: [vue()],
        resolve: { alias },
        test: {
          ...patienceFor(2),
          // Its streams and its `location` work in a process per file only.
          name: 'web',
          environment: 'jsdom',
          setupFiles: ['shared/testing/freeze-records.ts', 'renderer/testing/dom-setup.ts'],
          include: ['{web,tests}/**/*.test.ts'],
        },
      },
      {
        resolve: { alias },
        test: {
          ...patienceFor(4),
          name: 'scenarios',
          include: ['tests/**/*.scenario.ts'],
          globalSetup: ['tests/harness/global-setup.ts'],
          // Everything under test runs in processes of its own; what drives it is loaded once for all files.
          isolate: false,
          unstubEnvs: true,
        },
      },
    ],
  },
})
