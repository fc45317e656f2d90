// What a desktop application needs of the machine. `chromium/` provides it with real windows, `memory/` for tests.

export type Unsubscribe = () => void

export interface Subscribable<Events> {
  on<Name extends keyof Events>(name: Name, listener: (payload: Events[Name]) => void): Unsubscribe
}

/** What needs no window of the application's own, and so not its browser either. */
export interface DesktopServices {
  /**
   * Answers the same partition for the same name: letters, digits, `-` and `_`, with or without "persist:" in front.
   * Its browser starts when something needs it.
   */
  partition(name: string): Partition
  /**
   * The HTML of an outside page after its scripts ran. The page never shows, gets no popup, download or permission, and
   * nothing of its visit is kept. Rejects with "页面加载超时" after `timeoutMs`, which covers the whole call.
   */
  renderHtml(address: string, options: RenderOptions): Promise<string>
  readonly credentials: CredentialCipher
  /** Closes every window without asking and releases the browsers. */
  stop(): Promise<void>
}

export interface Desktop extends DesktopServices, Subscribable<DesktopEvents> {
  /** The open windows, oldest first. */
  windows(): AppWindow[]
  /** The window that had the focus last, else the oldest; nothing only when none is open. */
  activeWindow(): AppWindow | undefined
  /** Resolves when the page is ready to show. */
  openWindow(options: WindowOptions): Promise<AppWindow>
  /**
   * A main window on an outside site. Like those that its pages open, it counts for `activeWindow`, for dialogs and for
   * 'window-all-closed'. None of them is in `windows()`, so nothing that is meant for the application's own page gets there.
   */
  openWebWindow(partition: string, options: WebWindowOptions): Promise<SiteWindow>
  /** Those of `openWebWindow` and of their pages, oldest first. */
  webWindows(): SiteWindow[]
  /** Answers a request channel. Only the main frame of the application's own page is ever heard. */
  handle(channel: string, handler: RequestHandler): void
  /** What pages see as `prefers-color-scheme`, and what the layer's own boxes look like. */
  setTheme(theme: ThemeSource): void
  readonly dialogs: Dialogs
  readonly shell: SystemShell
  /** Only an application that was packaged with an installer has one. */
  readonly updater?: Updater
}

export interface DesktopEvents {
  'window-all-closed': undefined
  /** The browser ended without being told to. Its windows are gone and no new one can open. */
  'browser-exited': { code: number | null; signal: string | null }
}

export type ThemeSource = 'system' | 'light' | 'dark'

export type RequestHandler = (payload: unknown, sender: AppWindow) => unknown

export interface Rectangle {
  left: number
  top: number
  width: number
  height: number
}

export interface Placement {
  bounds: Rectangle
  minSize?: { width: number; height: number }
}

export interface WindowOptions {
  /** The page's path under the application's origin. The window never shows another. */
  path: string
  /** Shown until the page sets a title of its own. */
  title?: string
  /** The path of the icon under the application's origin. */
  icon?: string
  /** Size and position, given the part of the display that windows may use. */
  place?: (workArea: Rectangle) => Placement
  /** Stays minimised until `focus`. */
  hidden?: boolean
  /** `#rrggbb`, painted until the page paints. */
  background?: string
  /** Chords such as `C-Tab` or `C-S-p` that never reach the page and are reported as `key`. */
  chords?: string[]
  /** Runs before the page's own scripts, in its main frame only, with `desktopHost` (a `PageHost`) in scope. */
  bridgeScript?: string
}

export interface AppWindow extends Subscribable<WindowEvents> {
  readonly id: string
  isClosed(): boolean
  /** True from a crash of the page until `reload`. */
  isCrashed(): boolean
  /** Events arrive in order; a closed or crashed page is skipped. */
  send(channel: string, payload?: unknown): void
  /** Restores, shows and raises the window. */
  focus(): Promise<void>
  /** The part of the window's display that windows may use. */
  workArea(): Promise<Rectangle>
  setZoom(factor: number): Promise<void>
  /** Also brings a crashed page back. */
  reload(): Promise<void>
  openDevTools(): Promise<void>
  /** Puts a PNG on the system's clipboard. Only a window that has the focus can. */
  copyImage(png: Uint8Array): Promise<void>
  /** Closes without asking, a hung page too. */
  destroy(): Promise<void>
}

export interface WindowEvents {
  /** The user wants to close. While somebody listens, the window stays until `destroy`. */
  'close-requested': undefined
  closed: undefined
  crashed: { reason: string; exitCode?: number }
  unresponsive: undefined
  responsive: undefined
  /** A popup or a navigation away from the page was refused; this was its address. */
  'navigation-refused': string
  key: string
}

export interface RenderOptions {
  /** The browser's own when absent. */
  userAgent?: string
  /** How long the page's scripts may go on after it has loaded. */
  settleMs: number
  timeoutMs: number
  signal?: AbortSignal
}

/** A browser profile apart from the application's, for outside sites. What they store stays on this machine. */
export interface Partition {
  readonly name: string
  /** A window is open or about to be. */
  isOpen(): boolean
  openWindow(options: SiteWindowOptions): Promise<SiteWindow>
  /**
   * Keeps the browser alive without a window, and with it the cookies that have no expiry. The function answered lets
   * go, and resolves when an unused browser has ended and written everything to disk.
   */
  hold(): Promise<() => Promise<void>>
  userAgent(): Promise<string>
  /** For the windows that open from now on, until the application ends. */
  setUserAgent(userAgent: string): void
  /** HttpOnly ones included; with an address, only those that a request to it would carry. */
  cookies(address?: string): Promise<SiteCookie[]>
  /** Adds or replaces; a date that has passed removes. One without an expiry needs a `hold` or a window to last. */
  setCookies(cookies: SiteCookie[]): Promise<void>
  /** Sends the headers with every request of its pages to the origins, until the function answered is called. */
  addHeaders(origins: string[], headers: Record<string, string>): Unsubscribe
  /** Lets no request of its pages reach the origins, until the function answered is called. */
  refuse(origins: string[]): Unsubscribe
  /** In bytes. */
  getCacheSize(): Promise<number>
  clearCache(): Promise<void>
}

export interface SiteCookie {
  name: string
  value: string
  domain: string
  path: string
  secure: boolean
  httpOnly: boolean
  sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict'
  /** Seconds since 1970; absent for a cookie that ends with the browser. */
  expirationDate?: number
  /** Not for subdomains. */
  hostOnly?: boolean
}

export interface SiteWindowOptions extends Pick<WindowOptions, 'place' | 'hidden' | 'background' | 'chords'> {
  address: string
  /** Stays, whatever title the page sets. Without one the page's own shows. */
  title?: string
  /** Whether the window may show an address. Asked for every navigation and redirect. */
  mayNavigate(address: URL): boolean
  /** Without one the page has no way to the host. */
  bridge?: SiteBridge
  /** What its pages may open in further windows. Without it every popup is refused. */
  popups?: SitePopups
}

/** Windows in the same browser process and with the same options. The opener's page holds their handles. */
export interface SitePopups {
  /** Of the bridged origin. */
  paths: string[]
  /** Told before the page runs. */
  onOpened(window: SiteWindow): void
}

export interface WebWindowOptions extends Omit<SiteWindowOptions, 'popups'> {
  bridge: SiteBridge
  popupPaths: string[]
  /** Told of this window, and of each that a page opens. */
  onOpened(window: SiteWindow): void
}

/** The way to the host for the main frame of one origin. */
interface SiteBridge {
  origin: string
  /** As `bridgeScript` of `WindowOptions`. */
  script: string
  answer(channel: string, payload: unknown, sender: SiteWindow): unknown
}

/**
 * A window on an outside site. It is none of the application's `windows()`. Only with a bridge does it have `chords`,
 * hold a close back for `close-requested` and tell of `focused`, `blurred`, `minimized` and `restored`.
 */
export interface SiteWindow extends AppWindow {
  readonly on: Subscribable<SiteWindowEvents>['on']
  /** What the window shows now; empty before its first page. */
  address(): string
  /** `loaded` or `load-failed` tells how it went. */
  navigate(address: string): void
  setTitle(title: string): Promise<void>
  /**
   * Calls a function of the page, given as its source text, and awaits its answer. Arguments and answer travel as JSON.
   * Rejects with the message that the function throws, or when the page goes away.
   */
  callFunction(source: string, ...args: unknown[]): Promise<unknown>
}

export interface SiteWindowEvents extends WindowEvents {
  /** The page and what belongs to it have loaded. */
  loaded: undefined
  /** The address changed without a new page. */
  'navigated-in-page': string
  /** With the browser's name of the fault, such as "ERR_CONNECTION_REFUSED". A refused or stopped load is no failure. */
  'load-failed': { address: string; code: string }
  focused: undefined
  blurred: undefined
  minimized: undefined
  restored: undefined
}

export interface FileFilter {
  name: string
  /** Without the dot; `*` stands for any file. */
  extensions: string[]
}

interface DialogOptions {
  /** The window that carries the dialog; the active one when absent. */
  window?: AppWindow
}

export interface OpenFilesOptions extends DialogOptions {
  title: string
  filters?: FileFilter[]
  multiple?: boolean
}

export interface SaveFileOptions extends DialogOptions {
  title: string
  /** A file name, or a whole path, to suggest. */
  defaultPath: string
  filters?: FileFilter[]
}

interface PickFolderOptions extends DialogOptions {
  title: string
  defaultPath?: string
}

export interface MessageOptions extends DialogOptions {
  type?: 'info' | 'warning' | 'error'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses; the first when absent. */
  defaultId?: number
  /** The button that Escape presses; the last when absent. */
  cancelId?: number
}

/** Without a window to carry it a dialog counts as canceled. */
export interface Dialogs {
  /** Absolute paths; none when canceled. */
  openFiles(options: OpenFilesOptions): Promise<string[]>
  /** The user has agreed to replace an existing file. Nothing when canceled. */
  saveFile(options: SaveFileOptions): Promise<string | undefined>
  pickFolder(options: PickFolderOptions): Promise<string | undefined>
  /** The index of the button pressed. */
  message(options: MessageOptions): Promise<number>
}

export interface SystemShell {
  /** Hands an `http:`, `https:` or `mailto:` address to the system, and throws for any other. */
  openExternal(address: string): Promise<void>
  /** Shows a folder in the file manager. Throws for anything that is no folder, so nothing is ever run. */
  openFolder(path: string): Promise<void>
  /** Shows where a file or folder lies, and never opens or runs it. Throws when there is none. */
  revealFile(path: string): Promise<void>
}

export interface CredentialCipher {
  /** Where the key lies: in the system's credential store, or in a file that only its owner can read. Throws without a key. */
  keyStorage(): Promise<'system-store' | 'key-file'>
  /** Answers base64 text. */
  encrypt(plain: string): Promise<string>
  /** Throws when the text was changed or its key is gone. */
  decrypt(encrypted: string): Promise<string>
}

export interface UpdateInfo {
  version: string
  releaseName?: string | null
  releaseNotes?: string | (string | { version?: string; note?: string | null })[] | null
  releaseDate?: string
}

export interface UpdaterEvents {
  'checking-for-update': undefined
  'update-available': UpdateInfo
  'update-not-available': UpdateInfo
  'download-progress': { percent: number; transferred: number; total: number; bytesPerSecond: number }
  'update-downloaded': UpdateInfo
  error: unknown
}

export interface UpdaterSettings {
  autoDownload: boolean
  installOnQuit: boolean
  /** A generic https feed. */
  feedUrl?: string
}

/** It tests checksum and signature of what it downloads; no setting turns that off. */
export interface Updater extends Subscribable<UpdaterEvents> {
  configure(settings: UpdaterSettings): void
  /** What the feed offers. A download goes on after this has resolved. */
  checkForUpdates(): Promise<UpdateInfo | undefined>
  quitAndInstall(options: { silent: boolean; restart: boolean }): void
}

export interface PageRequest {
  url: URL
  method: string
  /** Names in lower case. */
  headers: Record<string, string>
  body?: Buffer
}

export interface PageResponse {
  status?: number
  headers?: Record<string, string>
  /** At most some tens of megabytes: answer large media in ranges, as `serveFile` does. */
  body?: Uint8Array | string
}

/** Answers a request under the application's origin or schemes; nothing means 404. */
export type PageServer = (request: PageRequest) => Promise<PageResponse | undefined>
