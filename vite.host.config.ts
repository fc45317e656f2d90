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

export default defineConfig({
  publicDir: false,
  cacheDir: '.cache/vite',
  resolve: { alias },
  build: {
    ssr: true,
    target: 'node20',
    outDir: 'dist/host',
    sourcemap: true,
    rolldownOptions: {
      input: {
        main: 'main/main.ts',
        'local-cloud': 'local-cloud/main.ts',
        // `npm start` brings its local cloud in between.
        'run-host': 'main/run-host.ts',
        'ip-monitor-collect': 'main/ip-monitor/collector/main.ts',
        ...workerEntries(),
      },
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
})
