import type { Desktop } from '@desktop/types'
import { logError } from '@main/support/log-error'
import type { RecordCrashEvent } from './crash-log'
import type { LifecycleRunner } from './lifecycle'

interface ApplicationParts {
  desktop: Desktop
  lifecycle: LifecycleRunner
  windows: { createMainWindow(): Promise<unknown>; flushAllPages(): Promise<boolean> }
  recordAppCrashEvent: RecordCrashEvent
  platform: NodeJS.Platform
  exit(code: number): unknown
}

export interface Application {
  start(): Promise<void>
  /** Brings the main window forward, or opens it again. */
  wake(): Promise<void>
  isQuitting(): boolean
  /** Resolves when the process is ending, or the quit has been cancelled. */
  quit(): Promise<void>
}

/** The order in which the studio comes up and goes down. */
export function createApplication(parts: ApplicationParts): Application {
  const { desktop, lifecycle, windows, recordAppCrashEvent } = parts
  let prepared: Promise<void> | undefined
  let isReady = false
  let browserIsGone = false
  let quitting: Promise<void> | undefined

  async function showMainWindow() {
    await windows.createMainWindow().catch((error) => logError('[app] the main window did not open:', error))
  }

  /** False when the studio has to stay open. */
  async function cleanUp(): Promise<boolean> {
    await prepared
    if (!(await windows.flushAllPages())) return false
    try {
      if ((await lifecycle.cleanUp()) === 'timed-out') recordAppCrashEvent({ event: 'quit-cleanup-timeout' })
      return true
    } catch (error) {
      logError('[tidewren-canvas] before-quit save failed; quit cancelled:', error)
      if (!browserIsGone) await showMainWindow()
      return false
    }
  }

  async function runQuit() {
    if (!(await cleanUp())) {
      quitting = undefined
      if (desktop.activeWindow()) return
      // There is no window to go back to.
      quitting = Promise.resolve()
      await lifecycle.abortAndSave()
    }
    await desktop.stop()
    await lifecycle.stop()
    await parts.exit(0)
  }
  const quit = () => (quitting ??= runQuit())

  desktop.on('window-all-closed', () => {
    if (parts.platform !== 'darwin') void quit()
  })
  desktop.on('browser-exited', ({ code, signal }) => {
    browserIsGone = true
    if (code !== 0) recordAppCrashEvent({ event: 'browser-process-gone', reason: signal, exitCode: code })
    void quit()
  })

  return {
    async start() {
      prepared = lifecycle.prepare()
      await prepared
      if (quitting) return
      isReady = true
      await windows.createMainWindow()
      lifecycle.start()
    },
    async wake() {
      if (isReady && !quitting) await showMainWindow()
    },
    isQuitting: () => quitting !== undefined,
    quit,
  }
}
