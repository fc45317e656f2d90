import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import type { DesktopEvents } from '../types'
import { parcelFolderOf } from './parcels'
import { endsWithin, ignoreGone } from './patience'
import { type Connection, connect } from './protocol'

export interface BrowserOptions {
  executable: string
  /** The application's own profile, never the user's. The caller holds its single-instance lock. */
  profileDir: string
  headless?: boolean
  extraArgs?: string[]
  /** Cookies without an expiry stay when the last window closes, and also when the browser ends. */
  keepsPassingCookies?: boolean
  startLimitMs?: number
}

export interface Browser {
  readonly connection: Connection
  readonly exited: Promise<DesktopEvents['browser-exited']>
  launchWindow(url: string): Promise<void>
  stop(): Promise<void>
}

const OLDEST_VERSION = 137
const START_LIMIT_MS = 60_000

const DISABLED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AvoidCorsURLLoaderRestartOnRedirect',
  // Pages of the browser's own toolbar, which no window here has. Loading them is a third of the start's work.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'PreloadTopChromeWebUI',
  'InitialWebUI',
  'WebUIReloadButton',
  'SpareRendererForSitePerProcess',
]

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-search-engine-choice-screen',
  '--hide-crash-restore-bubble',
  // Timers that save work must go on while the window is covered.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // The engine takes typing for idleness, and would stop the page for a tenth of a second to shrink its heap.
  '--js-flags=--no-memory-reducer',
  '--password-store=basic',
  '--use-mock-keychain',
  `--disable-features=${DISABLED_FEATURES.join(',')}`,
  // A relaunch would lose the pipe.
  ...(process.platform === 'win32' ? ['--edge-skip-compat-layer-relaunch', '--do-not-de-elevate'] : []),
]
const HEADLESS_FLAGS = ['--headless=new', '--screen-info={1920x1080}']
// The sandbox refuses to run as root; the second flag hides the warning bar about the first.
const ROOT_FLAGS = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []

// The browser must not offer to keep the application's passwords, fill its forms or translate it.
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { enable_spellchecking: false },
}

/** One browser process without a window. It ends when told to, or when the host dies and the pipe closes. */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const { executable, profileDir, headless, extraArgs = [] } = options
  prepareProfile(options)
  const commonArgs = [`--user-data-dir=${profileDir}`, ...ROOT_FLAGS]
  const child = spawn(executable, [...commonArgs, ...FLAGS, ...(headless ? HEADLESS_FLAGS : []), ...extraArgs], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in a terminal must reach the host alone, which lets the pages save first.
    detached: process.platform !== 'win32',
  })
  const exited: Browser['exited'] = new Promise((resolve) => {
    child.once('exit', (code, signal) => resolve({ code, signal }))
  })
  await once(child, 'spawn')
  const connection = connect(child.stdio[3] as Duplex, child.stdio[4] as Duplex)

  async function endProcess(graceMs: number) {
    if (await endsWithin(graceMs, exited)) return
    child.kill('SIGTERM')
    if (!(await endsWithin(2000, exited))) child.kill('SIGKILL')
    await exited
  }
  // The pipe can break while the process lives on, and a child of the browser can hold it open afterwards.
  void exited.then(() => child.stdio[4]?.destroy())
  void connection.closed.then(() => endProcess(3000))
  await checkVersion(connection, options.startLimitMs).catch(async (error) => {
    await endProcess(0)
    throw error
  })

  return {
    connection,
    exited,
    async launchWindow(url) {
      if (headless) return void (await connection.send('Target.createTarget', { url, newWindow: true }))
      // Were our browser gone, the command line below would start one that nobody controls.
      await connection.send('Browser.getVersion')
      // A window without tabs and address bar comes only from a command line, which the running process takes over.
      const [code] = await once(spawn(executable, [...commonArgs, `--app=${url}`], { stdio: 'ignore' }), 'exit')
      if (code) throw new Error(`浏览器拒绝打开窗口（退出码 ${code}）`)
    },
    async stop() {
      connection.send('Browser.close').catch(ignoreGone)
      await endProcess(3000)
    },
  }
}

/** Waits for nothing, or the browser would start only once the host has loaded its modules. */
function prepareProfile({ profileDir, keepsPassingCookies }: BrowserOptions) {
  mkdirSync(join(profileDir, 'Default'), { recursive: true, mode: 0o700 })
  const preferences = join(profileDir, 'Default', 'Preferences')
  // "Continue where you left off", which brings back no window, since none is opened at the start.
  const session = keepsPassingCookies ? { restore_on_startup: 1 } : undefined
  if (!existsSync(preferences)) writeFileSync(preferences, JSON.stringify({ ...FIRST_PREFERENCES, session }))
  rmSync(parcelFolderOf(profileDir), { recursive: true, force: true })
  // We hold the instance lock, so any lock of the browser's is stale; one with another host name blocks the start.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profileDir, name), { force: true })
  }
}

async function checkVersion(connection: Connection, limitMs = START_LIMIT_MS) {
  const asked = connection.send('Browser.getVersion').catch(() => undefined)
  const version = (await endsWithin(limitMs, asked)) ? await asked : undefined
  if (!version) throw new Error('浏览器没有启动：它可能无法连接显示器，或被系统策略禁止远程调试')
  if (Number(/\/(\d+)/.exec(version.product)?.[1]) < OLDEST_VERSION) {
    throw new Error(`浏览器版本过旧（${version.product}），需要 ${OLDEST_VERSION} 或更新的版本`)
  }
}
