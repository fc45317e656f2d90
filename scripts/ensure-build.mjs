// Builds the parts of the program whose sources have changed since they were last built.
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { ROOT, readText, run } from './project.mjs'
import { isNotedRunning } from './running.mjs'

const COMMON_SOURCES = ['shared', 'package.json', 'package-lock.json', 'aliases.config.ts', 'tsconfig.json']
const VITE = join(ROOT, 'node_modules/vite/bin/vite.js')
const LOCK = join(ROOT, '.cache', 'build.lock')
const LONGEST_BUILD_MS = 10 * 60_000

/** Each is built into `dist/<name>` by the runs of the bundler listed. `settings` are variables that the build puts in. */
const PARTS = [
  {
    name: 'ui',
    config: 'vite.config.ts',
    sources: ['renderer', 'web'],
    settings: ['PLOTVANE_OFFICIAL_WEB_ORIGIN'],
    modes: ['production'],
  },
  {
    name: 'host',
    config: 'vite.host.config.ts',
    sources: ['main', 'desktop', 'local-cloud', 'web/members.ts'],
    modes: ['host', 'cloud', 'helpers'],
  },
  {
    name: 'page',
    config: 'vite.page.config.ts',
    sources: ['desktop', 'bridge'],
    modes: ['desktop', 'bridge', 'tidewren-canvas', 'vq-desktop-bridge'],
  },
  {
    name: 'canvas',
    config: 'vite.canvas.config.ts',
    sources: ['canvas', 'renderer/public'],
    modes: ['backend', 'page'],
  },
]

function describeFiles(path) {
  const stats = path.endsWith('.test.ts') ? undefined : statSync(join(ROOT, path), { throwIfNoEntry: false })
  if (!stats) return []
  if (stats.isFile()) return [`${path} ${stats.size} ${stats.mtimeMs}`]
  return readdirSync(join(ROOT, path)).flatMap((name) => describeFiles(join(path, name)))
}

function fingerprint({ config, sources, settings = [] }, describe = describeFiles) {
  const files = [config, ...COMMON_SOURCES, ...sources].flatMap((path) => describe(path))
  const given = settings.flatMap((name) => (process.env[name] ? `${name}=${process.env[name]}` : []))
  return createHash('sha256')
    .update([...files, ...given].join('\n'))
    .digest('hex')
}

const stampOf = ({ name }) => join(ROOT, 'dist', name, '.built-from')

/** Every start waits for this, so that what several parts are built from is looked at once. */
function staleParts() {
  const described = new Map()
  function describe(path) {
    if (!described.has(path)) described.set(path, describeFiles(path))
    return described.get(path)
  }
  return PARTS.filter((part) => readText(stampOf(part)) !== fingerprint(part, describe))
}

async function build(part) {
  const builtFrom = fingerprint(part)
  rmSync(stampOf(part), { force: true })
  // The test runner sets NODE_ENV, which would get it another program than the user's.
  const env = { ...process.env, NODE_ENV: 'production' }
  for (const mode of part.modes) {
    const args = [VITE, 'build', '--config', part.config, '--mode', mode, '--logLevel', 'error']
    if (!(await run(process.execPath, args, { env }))) throw new Error(`构建失败：${part.name}`)
  }
  writeFileSync(stampOf(part), builtFrom)
}

function isRunning(pid) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** After a restart of the machine, the process id in a lock may belong to anything. */
function isAbandoned(holder) {
  const age = Date.now() - (statSync(LOCK, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
  return age > LONGEST_BUILD_MS || !(holder && isRunning(Number(holder)))
}

async function takeLock() {
  mkdirSync(join(ROOT, '.cache'), { recursive: true })
  for (;;) {
    try {
      return writeFileSync(LOCK, String(process.pid), { flag: 'wx' })
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
    const holder = readText(LOCK)
    await delay(200)
    if (holder === readText(LOCK) && isAbandoned(holder)) rmSync(LOCK, { force: true })
  }
}

export const isBuildStale = () => staleParts().length > 0

export async function ensureBuild() {
  if (!existsSync(LOCK) && !isBuildStale()) return
  await takeLock()
  try {
    const stale = staleParts()
    if (stale.length && (await isNotedRunning()))
      throw new Error('程序有更新，但旧版本还在运行，还要读取它的文件。请等它结束后再试。')
    if (stale.length) console.log(`正在构建 ${stale.map(({ name }) => name).join('、')}……`)
    const failure = (await Promise.allSettled(stale.map(build))).find(({ status }) => status === 'rejected')
    if (failure) throw failure.reason
  } finally {
    rmSync(LOCK, { force: true })
  }
}
