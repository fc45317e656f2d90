import type { AgentToolGroup } from '@main/ai/agent/tool-groups'
import type { HostChannels } from '@main/channels/types'
import { withDbOf } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import { SESSION_NOT_FOUND } from '@shared/assistant/chapter-sessions'
import { asRecord, asText } from '@shared/values'
import { createProjectMaterialReader, readTicked } from '../project-data/material'
import { createProjectDataTools } from '../project-data/read'
import { type ChapterBodyOptions, createChapterBodies } from './bodies'
import { deleteSession, listSessions, loadSession, saveSession } from './sessions'
import { createChapterTools } from './tools'

interface ChapterAssistantOptions extends ChapterBodyOptions {
  channels: HostChannels
  workspace: WorkspaceStore
}

/** Serves the chapter assistant's requests, and answers the tools with which any agent reads and edits a project. */
export function startChapterAssistant(options: ChapterAssistantOptions): AgentToolGroup[] {
  const { channels, workspace } = options
  const bodies = createChapterBodies(options)
  const readMaterial = createProjectMaterialReader(workspace)
  const withDb = withDbOf(workspace.ensureWorkspaceDb)

  channels.handle('commitChapterEdit', async (request) => {
    const { projectId, chapterId, oldContent, newContent } = asRecord(request)
    const versionId = await bodies.commitChapterEdit(
      asText(projectId),
      asText(chapterId),
      asText(oldContent),
      asText(newContent),
    )
    return { success: true, result: { versionId } }
  })
  channels.handle('listSessions', async (projectId) => ({
    success: true,
    result: await withDb((db) => listSessions(db, asText(projectId))),
  }))
  channels.handle('loadSession', async (id) => {
    const result = await withDb((db) => loadSession(db, asText(id)))
    return result ? { success: true, result } : { success: false, error: '会话不存在', code: SESSION_NOT_FOUND }
  })
  channels.handle('saveSession', async (session) => {
    const updated_at = await withDb((db) => saveSession(db, asRecord(session)))
    return { success: true, result: { updated_at } }
  })
  channels.handle('deleteSession', async (id) => {
    await withDb((db) => deleteSession(db, asText(id)))
    return { success: true }
  })

  return [
    { id: 'chapter', createTools: (scope) => createChapterTools(bodies, readTicked(readMaterial, scope), scope) },
    {
      id: 'project-data',
      createTools: (scope) => createProjectDataTools(readTicked(readMaterial, scope), scope.chapterId),
    },
  ]
}
