// `npm test`: the set-up, then types, lint and unit tests, then scenarios. It stops at the first stage that fails.
import { mkdtempSync, rmSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureBrowser, ensureChineseFont, findOnPath } from './browser.mjs'
import { ensureFfmpeg } from './ffmpeg.mjs'
import { ensurePackages } from './packages.mjs'
import { readText, run } from './project.mjs'
import { installOnDebian } from './system-packages.mjs'

const totals = { passed: 0, failed: 0 }
const node = (...args) => run(process.execPath, args)

async function vitest(...args) {
  const folder = mkdtempSync(join(tmpdir(), 'plotvane-report-'))
  const file = join(folder, 'report.json')
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${file}`]
  const succeeded = await node('node_modules/vitest/vitest.mjs', 'run', ...args, ...reporters)
  const { numPassedTests = 0, numFailedTests = 0 } = JSON.parse(readText(file) ?? '{}')
  rmSync(folder, { recursive: true })
  totals.passed += numPassedTests
  totals.failed += numFailedTests
  return succeeded
}

/** Some scenarios open a real window on it, as users do. */
async function ensureVirtualDisplay() {
  if (process.platform !== 'linux' || findOnPath('Xvfb')) return
  await installOnDebian(['xvfb'])
  if (!findOnPath('Xvfb')) console.warn('没有找到 Xvfb，所有场景测试都将以无界面方式运行。')
}

async function setUp() {
  await ensurePackages()
  process.env.PLOTVANE_BROWSER = await ensureBrowser()
  await ensureChineseFont()
  await ensureFfmpeg()
  await ensureVirtualDisplay()
  return true
}

// Every scenario runs a host and a browser of several processes. With more of them at once, each takes longer.
const scenariosAtOnce = Math.min(4, Math.ceil(availableParallelism() / 2))

// The types take one core for as long as the unit tests take the others, so they are checked beside them.
const STAGES = [
  { 'set-up': setUp },
  {
    types: () => node('scripts/types.mjs', '--vue'),
    lint: () => node('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'),
    floors: () => node('scripts/floors.mjs'),
    'unit tests': () => vitest('--project=!scenarios'),
  },
  { scenarios: () => vitest('--project=scenarios', `--maxWorkers=${scenariosAtOnce}`) },
]

for (const stage of STAGES) {
  const failed = []
  const checks = Object.entries(stage).map(async ([name, check]) => {
    console.log(`\n== ${name}`)
    if (!(await check().catch((error) => console.error(error.message)))) failed.push(name)
  })
  await Promise.all(checks)
  if (!failed.length) continue
  console.log(`\n== failed: ${failed.join(', ')}`)
  // A stage can fail without a failed test, and must not read as "0 failed".
  totals.failed ||= 1
  process.exitCode = 1
  break
}
console.log(`${totals.passed} passed, ${totals.failed} failed`)
