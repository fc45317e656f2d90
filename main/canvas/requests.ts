import type { WorkspaceStore } from '@main/workspace/store'
import { vqCanvasStoryboardImportSchema } from '@shared/canvas/requests'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { ZodError } from 'zod'
import { buildCanvasOpenRequest } from './open-request'
import type { CanvasAssets } from './session/assets'
import type { VqCanvasWindowHost } from './window/host'

export interface CanvasRequestOptions {
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'getLatestWorkspaceSnapshot'>
  assets: Pick<CanvasAssets, 'getManagedAssets'>
}

/** The message of a schema is a list for developers. */
async function inWords<T>(ask: () => T | Promise<T>): Promise<T> {
  try {
    return await ask()
  } catch (error) {
    if (!(error instanceof ZodError)) throw error
    const [issue] = error.issues
    throw new Error(`砚舟画布 请求无效：${[issue?.path.join('.'), issue?.message].filter(Boolean).join(' ')}`)
  }
}

/** What pages ask of the canvas, checked and completed with what the host knows of the chapter. */
export function createCanvasRequests(canvas: VqCanvasWindowHost, { workspace, assets }: CanvasRequestOptions) {
  function isAutomaticStoryboard(projectId: string, chapterId: string, documentId: string): boolean {
    const documents = workspace.getLatestWorkspaceSnapshot()?.workspaces[projectId]?.chapterParallelDocuments ?? []
    return documents.some(
      (document) =>
        document.id === documentId &&
        document.chapterId === chapterId &&
        isAutomaticStoryboardSkillId(document.skillId),
    )
  }

  return {
    async open(opening: unknown) {
      const db = await workspace.ensureWorkspaceDb()
      const snapshot = workspace.getLatestWorkspaceSnapshot()
      const request = buildCanvasOpenRequest(opening, { ...assets, db, snapshot })
      return inWords(() => canvas.open(request))
    },
    async injectStoryboard(request: unknown) {
      const parsed = await inWords(() => vqCanvasStoryboardImportSchema.parse(request))
      const { projectId, chapterId, documentId, text } = parsed
      if (!isAutomaticStoryboard(projectId, chapterId, documentId)) throw new Error('当前分集没有可注入的自动分镜稿')
      return canvas.injectStoryboard({ projectId, chapterId }, documentId, text)
    },
    bootstrap: (request: unknown) => inWords(() => canvas.bootstrap(request)),
    submitTask: (request: unknown) => inWords(() => canvas.submitTask(request)),
  }
}
