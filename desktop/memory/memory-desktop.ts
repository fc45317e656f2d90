/*
 * Plays the whole desktop in memory, so that host code can run and tests can look at what it did.
 * App windows answer requests through the handlers given to `handle`, while web windows are opened
 * by their partition and only tracked here. Both kinds report their closing to `noteClosed`, which
 * watches the two sets together. What would reach the system or the user is recorded in `state`
 * and `dialogs`, and tests fill `pages` and `answers` beforehand.
 */
import { randomBytes } from 'node:crypto'
import { createEmitter, type Emitter } from '../emitter'
import { partitionFolderName } from '../partition-name'
import { KEY_BYTES, seal, unseal } from '../system/cipher'
import { createSystemShell } from '../system/shell'
import type {
  CredentialCipher,
  Desktop,
  DesktopEvents,
  Dialogs,
  RequestHandler,
  ThemeSource,
  WebWindowOptions,
  WindowOptions,
} from '../types'
import { createMemoryPartition, type MemoryPartition, type MemorySiteWindow } from './memory-partition'
import { createMemoryUpdater, type MemoryUpdater } from './memory-updater'
import { createMemoryWindow, type MemoryWindow } from './memory-window'

export type { MemoryWindow }

interface MemoryDialogs extends Dialogs {
  /** What the user will answer, first to last. A dialog without an answer is canceled. */
  readonly answers: { openFiles: string[][]; saveFile: string[]; pickFolder: string[]; message: number[] }
  /**
   * Each dialog that was asked for, in order, whether or not an answer was queued for it.
   */
  readonly shown: { kind: keyof Dialogs; title: string }[]
}

export interface MemoryDesktop extends Desktop {
  windows(): MemoryWindow[]
  openWindow(options: WindowOptions): Promise<MemoryWindow>
  openWebWindow(partition: string, options: WebWindowOptions): Promise<MemorySiteWindow>
  webWindows(): MemorySiteWindow[]
  readonly dialogs: MemoryDialogs
  readonly updater: MemoryUpdater
  partition(name: string): MemoryPartition
  readonly state: {
    theme: ThemeSource
    /** The addresses and folders handed to the system. */
    opened: string[]
    /** The files shown in the file manager. */
    revealed: string[]
    /** The outside pages that `renderHtml` finds, by address. */
    pages: Map<string, string>
  }
  emit: Emitter<DesktopEvents>['emit']
}

/** A desktop without a browser, for tests of the host. */
export function createMemoryDesktop(): MemoryDesktop {
  const { on, emit } = createEmitter<DesktopEvents>()
  const handlers = new Map<string, RequestHandler>()
  const windows = new Set<MemoryWindow>()
  const webWindows = new Set<MemorySiteWindow>()
  const partitions = new Map<string, MemoryPartition>()
  const state: MemoryDesktop['state'] = { theme: 'system', opened: [], revealed: [], pages: new Map() }
  // Counts up and is never lowered when a window closes, so an id is not used twice within one
  // desktop.
  let opened = 0

  // Partitions are keyed by folder name, not by the name given, so two names that lead to the same
  // folder share one partition with its cookies and windows. The first request creates it and
  // later ones get the same object.
  function partition(name: string): MemoryPartition {
    const folder = partitionFolderName(name)
    const known = partitions.get(folder) ?? createMemoryPartition(folder)
    partitions.set(folder, known)
    return known
  }
  // Callers must take the window out of its set first. With one app window and one web window
  // open, closing the first emits nothing and closing the second emits the event.
  function noteClosed() {
    if (!windows.size && !webWindows.size) emit('window-all-closed', undefined)
  }

  return {
    on,
    emit,
    state,
    dialogs: createMemoryDialogs(),
    shell: createSystemShell({
      // The target is only noted; nothing is opened on the machine that runs the tests.
      open: async (target) => void state.opened.push(target),
      reveal: async (path) => void state.revealed.push(path),
    }),
    credentials: createMemoryCredentials(),
    updater: createMemoryUpdater(),
    windows: () => [...windows],
    // Focus plays no part: this is the app window that has been open longest, or failing that the
    // oldest web window, or undefined when there is none.
    activeWindow: () => [...windows, ...webWindows][0],
    async openWindow(options) {
      const answer = (channel: string, payload: unknown) => {
        // Looked up at each request, so a handler registered after the window was opened still
        // gets its calls. The throw below reaches the page as a rejected `invoke`.
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler for ${channel}`)
        return handler(payload, window)
      }
      const onClosed = () => {
        windows.delete(window)
        noteClosed()
      }
      // The closures above refer to `window` before it is assigned, which works because they run
      // only on a later request or close. The spread makes a new object, yet `isClosed` and
      // `isCrashed` stay right, since they read variables of the closure rather than copied
      // fields.
      const window: MemoryWindow = { ...createMemoryWindow(`window-${++opened}`, answer, onClosed), options }
      windows.add(window)
      return window
    },
    async openWebWindow(name, { popupPaths, onOpened, ...site }) {
      const window = await partition(name).openWindow({ ...site, popups: { paths: popupPaths, onOpened } })
      webWindows.add(window)
      // The partition has already dropped the window from its own set when this event comes, so
      // here only the desktop's set is left to update.
      window.on('closed', () => {
        webWindows.delete(window)
        noteClosed()
      })
      onOpened(window)
      return window
    },
    webWindows: () => [...webWindows],
    partition,
    async renderHtml(address) {
      const html = state.pages.get(address)
      // Compared with undefined, so that an empty string counts as a page that was found.
      if (html === undefined) throw new Error('ERR_NAME_NOT_RESOLVED')
      return html
    },
    handle: (channel, handler) => void handlers.set(channel, handler),
    setTheme(theme) {
      state.theme = theme
    },
    stop: async () => windows.clear(),
  }
}

export function createMemoryCredentials(): CredentialCipher {
  // Made anew for each cipher and held only in this closure, so what is encrypted here can be
  // decrypted only through the same object.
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
  // Records the dialog before it takes an answer, so one that nobody prepared for shows up in
  // `shown` too. An empty queue gives undefined, which each dialog below turns into its own kind
  // of cancel.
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
    // Without a queued answer it is the cancel button, or else the last one: for two buttons and
    // no `cancelId` that is 1. A queued 0 is kept, since `??` passes over only null and undefined.
    message: async ({ title, buttons, cancelId }) =>
      show('message', title, answers.message) ?? cancelId ?? buttons.length - 1,
  }
}
