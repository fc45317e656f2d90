import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { defineConfig } from 'vite'
import { alias } from './aliases.config.ts'

// Every script of a worker or a utility process is an entry of its own, found by its name beside the running file.
function workerEntries(): Record<string, string> {
  const entries: Record<string, string> = {}
  for (const file of readdirSync('main', { recursive: true, encoding: 'utf8' })) {
    if (!/-(?:worker|utility)\.ts$/.test(file)) continue
    const name = basename(file, '.ts')
    if (entries[name]) throw new Error(`Two worker scripts are named ${name}`)
    entries[name] = join('main', file)
  }
  return entries
}

// The start and its subjects in one file each: hundreds of small ones take longer to load than to run.
const host = {
  input: {
    main: 'main/main.ts',
    // `npm start` brings its local cloud in between.
    'run-host': 'main/run-host.ts',
  },
  groups: [
    { name: 'start', test: /\/main\/run-host\.ts$/, priority: 2 },
    { name: 'services', test: /\/main\/services\.ts$/, priority: 1 },
  ],
}

/** Every start waits for it, so it shares nothing, and comes in one file as well. */
const cloud = { input: { 'local-cloud': 'local-cloud/main.ts' }, groups: [] }

/** What runs beside the host. Built with it, each would load the host's files. */
const helpers = {
  input: {
    'ip-monitor-collect': 'main/ip-monitor/collector/main.ts',
    ...workerEntries(),
  },
  groups: [],
}

// `--mode host` empties the folder, and the others add to it.
export default defineConfig(({ mode }) => {
  const { input, groups } = mode === 'host' ? host : mode === 'cloud' ? cloud : helpers
  return {
    publicDir: false,
    cacheDir: '.cache/vite',
    resolve: { alias },
    // Every start needs one function of it, and would load all the others.
    ssr: { noExternal: ['diff'] },
    build: {
      ssr: true,
      target: 'node20',
      outDir: 'dist/host',
      emptyOutDir: mode === 'host',
      sourcemap: true,
      rolldownOptions: {
        input,
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js', codeSplitting: { groups } },
      },
    },
  }
})
