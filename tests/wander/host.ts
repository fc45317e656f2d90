// The real store of a page over the real services of the host, in one process.
import { AsyncLocalStorage } from 'node:async_hooks'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startArchives } from '@main/archives/start'
import { createMemoryChannels, type SentEvent } from '@main/channels/memory-channels'
import { createProjectFiles } from '@main/projects/service'
import { startReviewStore } from '@main/review/start'
import { withdrawReplacedText } from '@main/story-state/follow-chapters'
import { createWorkspaceStore } from '@main/workspace/store'
import { useChapterAi } from '@renderer/assistant/chapter/use-chapter-ai'
import { useStoreEditor } from '@renderer/chapter-studio/pane/use-store-editor'
import { useChapterReview } from '@renderer/review/use-chapter-review'
import { useAppStore } from '@renderer/store'
import { installReviewWorker } from '@renderer/testing/review-worker'
import { HOST_EVENTS, REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { effectScope, ref } from 'vue'
import { startStage } from './filming/stage'
import { startModel } from './model'

export type Host = ReturnType<typeof startHost>
export type Page = Awaited<ReturnType<Host['openPage']>>

type Listener = (payload: unknown) => void

/** What a window sees of the host. All windows are in one process, and each of their calls knows its own. */
const bridgeTo = new AsyncLocalStorage<object>()
Object.defineProperty(globalThis, 'plotVane', { get: () => bridgeTo.getStore() })
installReviewWorker()

/** In memory where that is to be had, since every step is saved. */
const FOLDER = existsSync('/dev/shm') ? '/dev/shm' : tmpdir()

export function startHost() {
  const userDataDir = mkdtempSync(join(FOLDER, 'plotvane-wander-'))
  const dataDirectory = join(userDataDir, 'data')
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

  function createBridge(windowId: string): object {
    const listeners = new Map(Object.keys(HOST_EVENTS).map((member) => [member, new Set<Listener>()]))
    windows.set(windowId, listeners)
    const events = [...listeners].map(([member, own]) => [
      member,
      (listener: Listener) => {
        const inside = AsyncLocalStorage.bind(listener)
        own.add(inside)
        return () => own.delete(inside)
      },
    ])
    const requests = Object.entries(REQUEST_CHANNELS).map(([member, { fallback }]) => [
      member,
      async (request: never) => {
        // The studio has a single window. Pages beside each other are tabs, which publish nothing.
        if (member === 'publishWorkspaceSync' && windows.size > 1) return { success: true }
        return channels.invoke(member as RequestMember, request, windowId).catch((error: Error) => {
          // What no author here does is not served.
          if (!error.message.startsWith('No handler')) throw error
          return { success: false, error: fallback }
        })
      },
    ])
    return Object.fromEntries([...requests, ...events])
  }

  /** A window with a store and an editor of its own. */
  async function openPage() {
    const windowId = `window-${++opened}`
    const bridge = createBridge(windowId)
    const pinia = createPinia()
    const editing = effectScope(true)
    const page = {
      ...bridgeTo.run(bridge, () => {
        setActivePinia(pinia)
        const store = useAppStore()
        const editor = editing.run(() =>
          useStoreEditor(ref(false), (news) => useChapterReview(pinia).applyEditorStatusUpdates(news)),
        )!
        editor.chapterEditor.editor.view.setProps({ handleScrollToSelection: () => true })
        return { store, editor }
      }),
      /** Its store, whichever window another one has called meanwhile. */
      assistant: () => useChapterAi(pinia),
      /** Whatever is done in this window goes out from it. */
      inside<T>(work: () => T): T {
        setActivePinia(pinia)
        return bridgeTo.run(bridge, work)
      },
      close() {
        editing.stop()
        windows.delete(windowId)
        disposePinia(pinia)
      },
    }
    await page.inside(() => page.store.initialize())
    return page
  }

  const model = startModel(channels, workspace)
  const stage = startStage(channels, workspace, model.converse)

  return {
    channels,
    workspace,
    stage,
    model,
    archive,
    userDataDir,
    openPage,
    async close() {
      stage.close()
      await workspace.close()
      rmSync(userDataDir, { recursive: true, force: true })
    },
  }
}
