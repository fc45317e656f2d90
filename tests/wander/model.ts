// The model that the assistant and the plan of a book ask. It answers what their author has in mind.
import { startChapterAssistant } from '@main/assistant/chapter/start'
import type { MemoryChannels } from '@main/channels/memory-channels'
import type { WorkspaceStore } from '@main/workspace/store'
import type { ProposedEdit } from '@shared/ai/edits'
import type { AiStreamEventBody, AiTaskPayload, AiTaskResult } from '@shared/ai/types'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { asText, type UnknownRecord, uniqueId } from '@shared/values'

export type Model = ReturnType<typeof startModel>

export function startModel(channels: MemoryChannels, workspace: WorkspaceStore) {
  const groups = startChapterAssistant({ channels, workspace, assertTeamTextWritable: async () => {} })
  const meta = normalizeAiRun({ id: 'run' })
  /** The edit of the assistant's next reply, and the next answer to anybody else. */
  const next = { edit: {} as UnknownRecord, result: {} as AiTaskResult }
  channels.handle('generateAi', async () => ({ success: true, result: next.result, meta }))

  async function converse(request: AiTaskPayload, windowId: string) {
    const streamId = uniqueId('reply')
    const send = (event: AiStreamEventBody) => channels.send(windowId, 'onAiStreamEvent', { streamId, ...event })
    const projectId = asText(request.context.projectId)
    const scope = {
      ...{ request, projectId, chapterId: asText(request.context.chapterId) },
      ...{ projectKind: request.context.projectKind as 'novel', defaultSourceLabel: '', settingProposal: {} },
      collectDocument() {},
      onEditProposed: (edit: ProposedEdit) => send({ type: 'edit_proposed', ...edit }),
    }
    const tools = groups.flatMap((group) => group.createTools(scope))
    const edit = tools.find(({ definition }) => definition.name === 'edit_chapter')!
    const { content } = await edit.handler(next.edit, { projectId })
    setTimeout(() => send({ type: 'done', content, meta }), 0)
    return { success: true as const, result: { streamId } }
  }

  return { next, converse }
}
