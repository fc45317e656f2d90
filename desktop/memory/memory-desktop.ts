import { randomBytes } from 'node:crypto'
import { createEmitter, type Emitter } from '../emitter'
import { KEY_BYTES, seal, unseal } from '../system/cipher'
import { createSystemShell } from '../system/shell'
import type {
  AppWindow,
  CredentialCipher,
  Desktop,
  DesktopEvents,
  Dialogs,
  RequestHandler,
  ThemeSource,
  WindowEvents,
  WindowOptions,
} from '../types'
import { createMemoryUpdater, type MemoryUpdater } from './memory-updater'

export interface MemoryWindow extends AppWindow {
  readonly options: WindowOptions
  /** What the host sent to the page, in order. */
  readonly received: { channel: string; payload: unknown }[]
  readonly state: { zoom: number; focusCount: number; reloadCount: number; clipboard?: Uint8Array }
  /** Plays the page: calls a request channel, through JSON like the real bridge. */
  invoke(channel: string, payload?: unknown): Promise<unknown>
  /** Plays the user at the close button. */
  requestClose(): void
  emit: Emitter<WindowEvents>['emit']
}

export interface MemoryDialogs extends Dialogs {
  /** What the user will answer, first to last. A dialog without an answer is canceled. */
  readonly answers: { openFiles: string[][]; saveFile: string[]; pickFolder: string[]; message: number[] }
  readonly shown: { kind: keyof Dialogs; title: string }[]
}

export interface MemoryDesktop extends Desktop {
  windows(): MemoryWindow[]
  openWindow(options: WindowOptions): Promise<MemoryWindow>
  readonly dialogs: MemoryDialogs
  readonly updater: MemoryUpdater
  /** `opened` holds the addresses and folders handed to the system. */
  readonly state: { theme: ThemeSource; opened: string[] }
  emit: Emitter<DesktopEvents>['emit']
}

const throughJson = (value: unknown): unknown => JSON.parse(JSON.stringify({ value })).value

/** A desktop without a browser, for tests of the host. */
export function createMemoryDesktop(): MemoryDesktop {
  const { on, emit } = createEmitter<DesktopEvents>()
  const handlers = new Map<string, RequestHandler>()
  const windows = new Set<MemoryWindow>()
  const state: MemoryDesktop['state'] = { theme: 'system', opened: [] }
  let opened = 0

  return {
    on,
    emit,
    state,
    dialogs: createMemoryDialogs(),
    shell: createSystemShell(async (target) => void state.opened.push(target)),
    credentials: createMemoryCredentials(),
    updater: createMemoryUpdater(),
    windows: () => [...windows],
    activeWindow: () => [...windows][0],
    async openWindow(options) {
      const window = createMemoryWindow(`window-${++opened}`, options, handlers, () => {
        windows.delete(window)
        window.emit('closed', undefined)
        if (!windows.size) emit('window-all-closed', undefined)
      })
      windows.add(window)
      return window
    },
    handle: (channel, handler) => void handlers.set(channel, handler),
    setTheme(theme) {
      state.theme = theme
    },
    stop: async () => windows.clear(),
  }
}

export function createMemoryCredentials(): CredentialCipher {
  const key = randomBytes(KEY_BYTES)
  return {
    keyStorage: async () => 'system-store',
    encrypt: async (plain) => seal(key, plain),
    decrypt: async (encrypted) => unseal(key, encrypted),
  }
}

export function createMemoryDialogs(): MemoryDialogs {
  const answers: MemoryDialogs['answers'] = { openFiles: [], saveFile: [], pickFolder: [], message: [] }
  const shown: MemoryDialogs['shown'] = []
  function show<Answer>(kind: keyof Dialogs, title: string, queue: Answer[]) {
    shown.push({ kind, title })
    return queue.shift()
  }
  return {
    answers,
    shown,
    openFiles: async ({ title }) => show('openFiles', title, answers.openFiles) ?? [],
    saveFile: async ({ title }) => show('saveFile', title, answers.saveFile),
    pickFolder: async ({ title }) => show('pickFolder', title, answers.pickFolder),
    message: async ({ title, buttons, cancelId }) =>
      show('message', title, answers.message) ?? cancelId ?? buttons.length - 1,
  }
}

function createMemoryWindow(
  id: string,
  options: WindowOptions,
  handlers: ReadonlyMap<string, RequestHandler>,
  onClosed: () => void,
): MemoryWindow {
  const { on, emit, hasListeners } = createEmitter<WindowEvents>()
  const state: MemoryWindow['state'] = { zoom: 1, focusCount: 0, reloadCount: 0 }
  let closed = false
  let crashed = false
  on('crashed', () => {
    crashed = true
  })
  const window: MemoryWindow = {
    id,
    options,
    state,
    on,
    emit,
    received: [],
    isClosed: () => closed,
    isCrashed: () => crashed,
    send(channel, payload) {
      if (!closed) window.received.push({ channel, payload: throughJson(payload) })
    },
    focus: async () => void state.focusCount++,
    async reload() {
      crashed = false
      state.reloadCount++
    },
    openDevTools: async () => {},
    async copyImage(png) {
      state.clipboard = png
    },
    async setZoom(factor) {
      state.zoom = factor
    },
    async destroy() {
      if (closed) return
      closed = true
      onClosed()
    },
    async invoke(channel, payload) {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      return throughJson(await handler(throughJson(payload), window))
    },
    requestClose() {
      if (hasListeners('close-requested')) emit('close-requested', undefined)
      else void window.destroy()
    },
  }
  return window
}
