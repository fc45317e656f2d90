import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createCredentialCipher } from '@desktop/system/credentials'
import { type LocalCloud, type LocalCloudOptions, startLocalCloud } from '@local-cloud/start'
import { createCloudClient } from '@main/cloud/client'
import { APP_VERSION, builtPath } from '@main/support/installation'
import { openDatabase } from '@main/support/sqlite'
import type { AnswerOf, RequestMember, RequestOf } from '@shared/channels'
import type { WorkspacePayload } from '@shared/workspace/types'
import type { Page } from 'playwright-core'
import { ensureBrowser } from '../../scripts/browser.mjs'
import { canvasComponentSettings } from '../../scripts/canvas-component.mjs'
import { ensureBuild } from '../../scripts/ensure-build.mjs'
import { noteRunning } from '../../scripts/running.mjs'
import { type Display, startDisplay } from './display'
import { attachDriver, chooseFiles, DRIVER_ARG, type Driver, desktopBox } from './driver'
import { type HostProcess, killIfRunning, spawnHost, waitUntilGone } from './host-process'
import { type Look, setLook, waitForInterface } from './interface'

// The last one saves a process, and with it a fifth of the browser's start.
const BROWSER_ARGS = `${DRIVER_ARG} --disable-dev-shm-usage --enable-features=NetworkServiceInProcess2`
const WITHOUT_MOTION = `${BROWSER_ARGS} --force-prefers-reduced-motion`

export const TEST_ACCOUNT = { username: '测试作者', password: 'scenario-password' }

export interface StudioOptions {
  /** False leaves the studio at its login gate. Needed when its own start brings the cloud. */
  signIn?: boolean
  /** What the studio finds at its first start; see `@shared/testing/builders`. */
  workspace?: Partial<WorkspacePayload>
  /** Puts files in place before the first start. */
  prepare?: (userDataDir: string) => unknown
  /** What its own cloud is started with, or the one that it shares with others, which outlives it. */
  cloud?: LocalCloudOptions | SharedCloud
  account?: typeof TEST_ACCOUNT
  env?: NodeJS.ProcessEnv | ((userDataDir: string) => NodeJS.ProcessEnv)
  /** What the first start runs in place of the built host. */
  script?: string
  display?: 'headless' | 'xvfb'
  /** Dialogs glide and lists scroll, as for most authors. Every test would wait for that, so only some have it. */
  hasMotion?: boolean
}

export interface SharedCloud {
  shared: true
  url: string
}

/** The real program on a data folder, a cloud and a display of its own. */
export class Studio {
  readonly userDataDir: string
  /** An empty folder for files to import and export. */
  readonly filesDir: string
  /** Uncaught errors and `console.error` lines of the page, over all starts. */
  readonly pageErrors: string[] = []
  /** What the host printed, over all starts. */
  output = ''
  #host: HostProcess | undefined
  #driver: Driver | undefined

  private constructor(
    private readonly folder: string,
    private readonly ownCloud: LocalCloud | undefined,
    private readonly cloudUrl: string,
    private readonly display: Display,
    private readonly env: NodeJS.ProcessEnv,
  ) {
    this.userDataDir = join(folder, 'user-data')
    this.filesDir = join(folder, 'files')
  }

  /** Signs in and starts the studio as it was built. Whoever calls this calls `dispose`. */
  static async open(options: StudioOptions = {}): Promise<Studio> {
    const browser = await ensureBrowser()
    const folder = await realpath(await mkdtemp(join(tmpdir(), 'plotvane-studio-')))
    const { cloud } = options
    const [ownCloud, display] = await Promise.all([
      cloud && 'shared' in cloud ? undefined : startLocalCloud(cloud),
      startDisplay(options.display ?? 'headless'),
    ])
    const cloudUrl = ownCloud?.url ?? (cloud && 'shared' in cloud ? cloud.url : '')
    const studio = new Studio(folder, ownCloud, cloudUrl, display, {
      PLOTVANE_BROWSER: browser,
      PLOTVANE_BROWSER_ARGS: options.hasMotion ? BROWSER_ARGS : WITHOUT_MOTION,
    })
    Object.assign(studio.env, typeof options.env === 'function' ? options.env(studio.userDataDir) : options.env)
    try {
      await studio.#prepareFolders(options)
      if (options.signIn !== false) await studio.#signInBeforehand(options.account)
      await studio.start(options.script)
      return studio
    } catch (error) {
      await studio.dispose()
      throw error
    }
  }

  /** The main window's page; another object after every start. Its clicks miss while the window is zoomed. */
  get page(): Page {
    return this.#attached().page
  }

  get cloud(): LocalCloud {
    if (!this.ownCloud) throw new Error('This studio shares a cloud, which whoever started it holds')
    return this.ownCloud
  }

  get hostPid(): number | undefined {
    return this.#host?.child.pid
  }

  /** Calls a channel as the page would. */
  call<M extends RequestMember>(member: M, request: RequestOf<M>): Promise<AnswerOf<M>> {
    return this.page.evaluate<AnswerOf<M>>(
      `plotVane.${member}(JSON.parse(${JSON.stringify(JSON.stringify({ request }))}).request)`,
    )
  }

  async signIn(account = TEST_ACCOUNT): Promise<void> {
    const answer = await this.call('loginDuskmere', account)
    if (!answer.success) throw new Error(`Signing in failed: ${answer.error}`)
    await this.reload()
  }

  async reload(): Promise<void> {
    await this.page.reload()
    await waitForInterface(this.page)
  }

  /** Reads `workspace.db`, whether the studio runs or not. */
  query<Row = Record<string, unknown>>(sql: string, ...parameters: unknown[]): Row[] {
    const db = openDatabase(join(this.userDataDir, 'data', 'workspace.db'), { readonly: true })
    try {
      return db.prepare<unknown[], Row>(sql).all(...parameters)
    } finally {
      db.close()
    }
  }

  /** Changes `workspace.db` beside the studio, such as for a disk that takes nothing. */
  alter(sql: string): void {
    const db = openDatabase(join(this.userDataDir, 'data', 'workspace.db'))
    db.exec(sql)
    db.close()
  }

  /** Size and theme stay as given. */
  async screenshot(path: string, look: Look = {}): Promise<void> {
    await setLook(this.page, look)
    await this.page.screenshot({ path, animations: 'disabled' })
  }

  /** Runs `action` and answers the open-file dialog that it brings up. No paths cancel the dialog. */
  chooseFiles<T>(paths: string[], action: () => Promise<T>): Promise<T> {
    return chooseFiles(this.page, paths, action)
  }

  /** Waits for a save or folder dialog and answers it, or cancels it with null. Answers the path that it suggested. */
  async choosePath(path: string | null): Promise<string> {
    const field = desktopBox(this.page).getByRole('textbox')
    const suggested = await field.inputValue()
    if (path !== null) await field.fill(path)
    await field.press(path === null ? 'Escape' : 'Enter')
    return suggested
  }

  /** Waits for a message box of the host and presses one of its buttons. */
  async pressInBox(name: string): Promise<void> {
    const { page } = this
    const button = desktopBox(page).getByRole('button', { name, exact: true })
    await button.waitFor()
    await button.click().catch((error) => {
      if (!page.isClosed()) throw error
    })
  }

  /** Starts the studio again, after it has quit or been killed. */
  async start(script?: string): Promise<void> {
    this.#host = this.spawnAnother(script)
    await this.#host.started().catch(async (error) => {
      // The terminal gets one sentence; the stack stands in the start-up log, which goes with the test's folder.
      const log = await readFile(join(this.folder, 'plotvane-startup.log'), 'utf8').catch(() => '')
      throw new Error(`${error.message}\n${log.slice(-2000)}`, { cause: error })
    })
    // With a web origin the main window shows the web edition, from a browser of its own.
    const { PLOTVANE_WEB_ORIGIN: webOrigin } = this.env
    this.#driver = webOrigin
      ? await attachDriver(join(this.userDataDir, 'Partitions', 'web-origin'), webOrigin)
      : await attachDriver(join(this.userDataDir, 'browser-profile'))
    this.page.on('pageerror', (error) => this.pageErrors.push(error.stack ?? error.message))
    this.page.on('console', (line) => line.type() === 'error' && this.pageErrors.push(line.text()))
    // The web edition may ask who is there first.
    if (!webOrigin) await waitForInterface(this.page)
  }

  /** One more process on the same data folder. */
  spawnAnother(script = builtPath('host', 'main.js')): HostProcess {
    const env = {
      ...process.env,
      ...canvasComponentSettings(process.env),
      NODE_ENV: undefined,
      ...this.display.env,
      PLOTVANE_USER_DATA_DIR: this.userDataDir,
      PLOTVANE_CLOUD_URL: this.cloudUrl,
      PLOTVANE_SYSTEM_SERVICES: '0',
      PLOTVANE_FREEZE_RECORDS: process.env.PLOTVANE_FREEZE_RECORDS ?? '1',
      ...this.env,
    }
    return spawnHost(script, env, (text) => (this.output += text))
  }

  /** Presses the window's close button. The studio may hold the close back; `ended` waits for the rest. */
  closeWindow(): Promise<void> {
    return this.page.close({ runBeforeUnload: true })
  }

  /** Quits in order, as Ctrl+C in the terminal does. */
  async quit(): Promise<void> {
    this.#host?.child.disconnect()
    await this.ended()
  }

  async restart(): Promise<void> {
    await this.quit()
    await this.start()
  }

  async killHost(): Promise<void> {
    this.#host?.child.kill('SIGKILL')
    await this.ended()
  }

  killBrowser(): void {
    process.kill(this.#attached().browserPid, 'SIGKILL')
  }

  /** Waits until host and browser are gone, and answers the host's exit code. */
  async ended(): Promise<number | null> {
    const code = (await this.#host?.exited()) ?? null
    if (this.#driver) await waitUntilGone(this.#driver.browserPid)
    this.#host = undefined
    this.#driver = undefined
    return code
  }

  async dispose(): Promise<void> {
    this.#host?.child.kill('SIGKILL')
    // By itself it would end in order, which takes longer and serves nobody.
    if (this.#driver) killIfRunning(this.#driver.browserPid)
    await this.ended()
    this.display.stop()
    await this.ownCloud?.stop()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }

  #attached(): Driver {
    if (!this.#driver) throw new Error('The studio is not running')
    return this.#driver
  }

  /** Leaves what an earlier sign-in leaves, so that the page loads once only. */
  async #signInBeforehand(account = TEST_ACCOUNT) {
    const client = createCloudClient({
      directory: join(this.userDataDir, 'auth'),
      credentials: createCredentialCipher(join(this.userDataDir, 'credential.key')),
      defaultBaseUrl: this.env.PLOTVANE_CLOUD_URL ?? this.cloudUrl,
      appVersion: APP_VERSION,
      projectTitle: () => undefined,
    })
    await client.loginDuskmere(account).finally(client.stop)
  }

  async #prepareFolders({ workspace, prepare }: StudioOptions) {
    // A first start takes this file over into the database.
    const seedFile = join(this.userDataDir, 'data', 'workspace.json')
    await Promise.all([mkdir(this.filesDir), mkdir(dirname(seedFile), { recursive: true })])
    if (workspace) await writeFile(seedFile, JSON.stringify(workspace))
    await prepare?.(this.userDataDir)
  }
}

let built: Promise<void> | undefined

/**
 * Builds what is stale first. For a throw-away script (`npx tsx /tmp/look.mts`, run in the project's root):
 *
 *     import { withStudio } from '@tests/harness/studio'
 *     await withStudio({}, (studio) => studio.screenshot('/tmp/home.png', { size: 'narrow', theme: 'dark' }))
 */
export async function withStudio<T>(options: StudioOptions, work: (studio: Studio) => Promise<T>): Promise<T> {
  built ??= ensureBuild().then(noteRunning)
  await built
  const studio = await Studio.open(options)
  try {
    return await work(studio)
  } catch (error) {
    await reportFailure(studio)
    throw error
  } finally {
    await studio.dispose()
  }
}

/** Shows what the studio looked like and what it said. */
export async function reportFailure(studio: Studio): Promise<void> {
  const picture = join(tmpdir(), `plotvane-failure-${process.pid}-${Date.now()}.png`)
  const takePicture = async () => studio.page.screenshot({ path: picture, timeout: 5000 })
  const window = await takePicture().then(
    () => picture,
    () => 'gone',
  )
  console.error(`Window: ${window}\nHost output:\n${studio.output}\nPage errors:\n${studio.pageErrors.join('\n')}`)
}
