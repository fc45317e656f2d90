// Checks the types of every world at once, or of those named: `npm run types -- host ui`.
// The fast compiler cannot read .vue files; `--vue` checks the interface with the slow one that can.
import { spawn } from 'node:child_process'

const args = process.argv.slice(2)
const named = args.filter((arg) => !arg.startsWith('--'))
const worlds = named.length ? named : ['shared', 'host', 'ui', 'tests', 'skills']

function check(world) {
  const withVue = world === 'ui' && args.includes('--vue')
  const compiler = withVue
    ? ['node_modules/vue-tsc/bin/vue-tsc.js', '--tsBuildInfoFile', '.cache/vue.tsbuildinfo']
    : ['node_modules/typescript-7/bin/tsc']
  const child = spawn(process.execPath, [...compiler, '-p', `tsconfig.${world}.json`], { stdio: 'inherit' })
  return new Promise((resolve) => child.on('exit', (code) => resolve(code === 0)))
}

const results = await Promise.all(worlds.map(check))
process.exit(results.every(Boolean) ? 0 : 1)
