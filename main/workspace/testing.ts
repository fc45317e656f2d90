import { randomUUID } from 'node:crypto'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { temporaryDirectory } from '@main/support/testing'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ChapterMutation, ChapterMutationPayload } from '@shared/mutations/types'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onTestFinished } from 'vitest'
import type { WorkspaceStoreOptions } from './core'
import { createWorkspaceStore } from './store'

export function aMutation(entityId: string, payload: ChapterMutationPayload, projectId = 'p1'): ChapterMutation {
  const createdAt = '2025-03-01T08:00:00.000Z'
  return {
    schemaVersion: 1,
    mutationId: randomUUID(),
    projectId,
    entityType: 'chapter',
    entityId,
    op: 'upsert',
    payload,
    createdAt,
  }
}

/** Changes a chapter in a page's copy; one that gets a body is no longer cold. */
export function editChapter(
  page: WorkspacePayload,
  id: string,
  fields: Partial<ChapterRecord>,
  projectId = 'p1',
): void {
  Object.assign(page.workspaces[projectId]!.chapters.find((chapter) => chapter.id === id)!, fields)
  if (fields.content !== undefined)
    page.__coldChapterIds = page.__coldChapterIds?.filter((key) => key !== chapterKey(projectId, id))
}

/** The answer of a request that must succeed. */
export function accepted<T extends { success: boolean }>(answer: T): Extract<T, { success: true }> {
  if (!answer.success) throw new Error(JSON.stringify(answer))
  return answer as Extract<T, { success: true }>
}

/** A real store behind channels in memory, closed when the test ends. A second one on its folder is a restart. */
export function openTestWorkspace(options: Partial<WorkspaceStoreOptions> = {}) {
  const { dataDirectory = temporaryDirectory() } = options
  const channels = createMemoryChannels()
  const store = createWorkspaceStore({
    setDarkMode() {},
    env: {},
    ...options,
    dataDirectory,
    channels,
  })
  onTestFinished(store.close)
  return {
    store,
    channels,
    dataDirectory,
    /** The workspace as a page holds it after a load: normalized, and its own to change. */
    async load(windowId?: string): Promise<WorkspacePayload> {
      const answer = accepted(await channels.invoke('loadWorkspace', undefined, windowId))
      return {
        ...structuredClone(normalizeWorkspacePayload(answer.payload)),
        __cloudSyncGeneration: answer.cloudSyncGeneration,
        __patchSerial: answer.patchSerial,
      }
    },
    save: async (payload: WorkspacePayload, windowId?: string) =>
      accepted(await channels.invoke('saveWorkspace', payload, windowId)),
    /** What a restart after a hard end would find, bodies included. */
    async stored(): Promise<WorkspacePayload> {
      const next = openTestWorkspace({ dataDirectory })
      return accepted(await next.channels.invoke('loadWorkspaceWithBodies', undefined)).payload
    },
  }
}

export async function openSeededWorkspace(payload: WorkspacePayload, options?: Partial<WorkspaceStoreOptions>) {
  const workspace = openTestWorkspace(options)
  await workspace.save(payload, 'seeding')
  return workspace
}
