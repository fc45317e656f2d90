// What the host has for a drama that is filmed: a model for its storyboards, its pictures, and the canvas with its boards.
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { applyImageListChange } from '@main/assets/rows'
import { createCanvasAssets } from '@main/canvas/assets/service'
import type { MemoryChannels } from '@main/channels/memory-channels'
import type { WorkspaceStore } from '@main/workspace/store'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import type { AiTaskPayload } from '@shared/ai/types'
import type { ImageOwner } from '@shared/images/types'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { BoardStore } from '../../../canvas/backend/library/boards'
import { keepLibraryOpen } from '../../../canvas/backend/library/database'
import type { Model } from '../model'
import { writeStoryboard } from './script-model'

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
export const STORYBOARD_MODEL = 'gpt-5.4'
const FOLDERS = { character: 'characters', scene_location: 'scenes' }

export type Stage = ReturnType<typeof startStage>

export function startStage(channels: MemoryChannels, workspace: WorkspaceStore, converse: Model['converse']) {
  /** What the model was paid for, as 第1集/repair 2. */
  const orders: string[] = []
  let pictures = 0

  function answer({ context }: AiTaskPayload, windowId: string) {
    const split = context as Partial<ScriptSplitTaskContext>
    const streamId = `stream-${orders.length}`
    const repaired = split.scriptSplitSegmentRepairTarget?.videoNumber
    orders.push(`${split.chapterTitle}/${repaired ? `repair ${repaired}` : 'split'}`)
    const content = writeStoryboard(split, String(split.chapterContentSnapshot ?? ''), orders.length)
    const meta = normalizeAiRun({ id: `run-${streamId}`, model: STORYBOARD_MODEL })
    setTimeout(() => channels.send(windowId, 'onAiStreamEvent', { streamId, type: 'done', content, meta }), 0)
    return { success: true as const, result: { streamId } }
  }
  for (const member of ['startAiAgentStream', 'startAiStream'] as const)
    channels.handle(member, async (request, { windowId }) =>
      request.task === 'chapter-assistant' ? converse(request, windowId) : answer(request, windowId),
    )
  channels.handle('stopAiStream', async () => ({ success: true, result: { settled: true } }))

  const library = keepLibraryOpen(join(workspace.dataDirectory, 'boards', 'workflows.db'), () => {})

  return {
    orders,
    assets: createCanvasAssets({
      workspace,
      cloudFetch: () => Promise.reject(new Error('no cloud')),
      readSignedUrl: async () => undefined,
    }),
    withBoards: <T>(work: (boards: BoardStore) => T): T => library.use((db) => work(new BoardStore(db, () => {}))),
    /** Answers the path of a new picture, which leads the list of its entity. */
    async draw(entity: ImageOwner & { entityType: keyof typeof FOLDERS }): Promise<string> {
      const { projectId, entityType, entityId } = entity
      const path = `assets/projects/${projectId}/${FOLDERS[entityType]}/${entityId}/${++pictures}.png`
      const file = join(workspace.dataDirectory, path)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, Buffer.concat([PIXEL, Buffer.from(path)]))
      await workspace.inTurn((db) =>
        applyImageListChange(db, { ...entity, operation: 'add', images: [path], removedImages: [] }),
      )
      return path
    },
    close: library.close,
  }
}
