// The real store of a page over the real services of the host, in one process.
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startArchives } from '@main/archives/start'
import { createMemoryChannels, type SentEvent } from '@main/channels/memory-channels'
import { createProjectFiles } from '@main/projects/service'
import { startReviewStore } from '@main/review/start'
import { withdrawReplacedText } from '@main/story-state/follow-chapters'
import { createWorkspaceStore } from '@main/workspace/store'
import { useAppStore } from '@renderer/store'
import { installReviewWorker } from '@renderer/testing/review-worker'
import { HOST_EVENTS, REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'

export type Host = ReturnType<typeof startHost>
export type Page = Awaited<ReturnType<Host['openPage']>>

type Listener = (payload: unknown) => void

/** In memory where that is to be had, since every step is saved. */
const FOLDER = existsSync('/dev/shm') ? '/dev/shm' : tmpdir()

export function startHost() {
  const dataDirectory = mkdtempSync(join(FOLDER, 'plotvane-wander-'))
  const archive = join(dataDirectory, 'book.pvan')
  const windows = new Map<string, Map<string, Set<Listener>>>()
  let opened = 0

  function deliver({ member, payload, windowId, exceptWindowId }: SentEvent): void {
    const sent = JSON.stringify({ payload })
    for (const [id, listeners] of windows) {
      if ((windowId && windowId !== id) || exceptWindowId === id) continue
      queueMicrotask(() => {
        for (const listener of listeners.get(member) ?? []) listener(JSON.parse(sent).payload)
      })
    }
  }

  const channels = createMemoryChannels(deliver)
  const workspace = createWorkspaceStore({ setDarkMode() {}, env: {}, dataDirectory, channels })
  startArchives({
    channels,
    workspace,
    dialogs: { openFiles: async () => [archive], saveFile: async () => archive, message: async () => 1 },
    backups: { createWorkspaceDatabaseSafetyBackup: async () => '' },
  })
  createProjectFiles({
    channels,
    workspace,
    withSpareRoom: (work) => work(),
    cleanDeletedProjectBackups: async () => ({ warnings: [] }),
  })
  startReviewStore(channels, workspace.ensureWorkspaceDb)
  channels.handle('recoverWorkspaceImageTasks', async () => ({
    success: true,
    scanned: 0,
    recovered: 0,
    skipped: 0,
    failed: 0,
  }))
  channels.handle('withdrawChapterState', async ({ projectId, chapterId }) => {
    await workspace.inTurn((db) => withdrawReplacedText(db, projectId, chapterId))
    return { success: true }
  })

  async function openPage() {
    const windowId = `window-${++opened}`
    const listeners = new Map(Object.keys(HOST_EVENTS).map((member) => [member, new Set<Listener>()]))
    windows.set(windowId, listeners)
    const events = [...listeners].map(([member, own]) => [
      member,
      (listener: Listener) => {
        own.add(listener)
        return () => own.delete(listener)
      },
    ])
    const requests = Object.entries(REQUEST_CHANNELS).map(([member, { fallback }]) => [
      member,
      (request: never) =>
        channels.invoke(member as RequestMember, request, windowId).catch((error: Error) => {
          // What no author here does is not served.
          if (!error.message.startsWith('No handler')) throw error
          return { success: false, error: fallback }
        }),
    ])
    vi.stubGlobal('plotVane', Object.fromEntries([...requests, ...events]))
    installReviewWorker()
    const pinia = createPinia()
    setActivePinia(pinia)
    const store = useAppStore()
    await store.initialize()
    return {
      store,
      close() {
        windows.delete(windowId)
        disposePinia(pinia)
      },
    }
  }

  return {
    channels,
    workspace,
    archive,
    openPage,
    async close() {
      await workspace.close()
      rmSync(dataDirectory, { recursive: true, force: true })
    },
  }
}
