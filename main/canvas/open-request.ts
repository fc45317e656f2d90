import { readWorkspaceCloudProjectBinding } from '@main/cloud-sync/state/binding'
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readNewestText, readStoredChapter } from '@main/workspace/chapters'
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { CANVAS_PERMISSIONS, type CanvasOpenRequest } from '@shared/canvas/requests'
import { asRecord, trimmedText } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'

interface Library {
  db: SqliteDatabase
  /** It has titles, but no chapter bodies. */
  snapshot: WorkspacePayload | undefined
  getManagedAssets(projectId: string): CanvasAssetReference[]
  /** What the open canvas calls the chapter. Its board outlives a deleted one. */
  toldTitle?: string
}

const DELETED = '（已删除）'

/** All that the canvas is told of the chapter which the page names. */
export function buildCanvasOpenRequest(opening: unknown, { db, snapshot, getManagedAssets, toldTitle }: Library) {
  const given = asRecord(opening)
  const [projectId, chapterId] = [trimmedText(given.projectId), trimmedText(given.chapterId)]
  if (!projectId || !chapterId) throw new Error('砚舟画布 需要项目和章节')
  const chapter = readStoredChapter(db, projectId, chapterId)
  const text = readNewestText(db, projectId, chapterId)
  const lastTitle = toldTitle && toldTitle.replace(DELETED, '') + DELETED
  return {
    scope: { projectId, chapterId },
    projectTitle: snapshot?.projects.find(({ id }) => id === projectId)?.title || projectId,
    isTeamProject: readWorkspaceCloudProjectBinding(db, projectId)?.ownerType === 'team',
    chapterTitle: (chapter ? chapter.title : lastTitle) || chapterId,
    scriptSnapshot: text ? { text, sha256: sha256Of(text) } : undefined,
    mode: given.mode || 'editable',
    permissions: given.mode === 'readonly' ? ['read'] : [...CANVAS_PERMISSIONS],
    managedAssets: getManagedAssets(projectId),
  } satisfies Record<keyof Omit<CanvasOpenRequest, 'initialWorkflow'>, unknown>
}
