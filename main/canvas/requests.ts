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

  async function describe(opening: unknown, toldTitle?: string) {
    const db = await workspace.ensureWorkspaceDb()
    const snapshot = workspace.getLatestWorkspaceSnapshot()
    return buildCanvasOpenRequest(opening, { ...assets, db, snapshot, toldTitle })
  }
  type Description = Awaited<ReturnType<typeof describe>>
  let told: Description | undefined

  async function tellChanges(): Promise<void> {
    const session = canvas.getSession()
    if (!session) return
    const toldTitle = told?.scope.chapterId === session.scope.chapterId ? told.chapterTitle : undefined
    const now = await describe({ ...session.scope, mode: session.mode }, toldTitle)
    // The list of assets is the same one until an asset changes.
    const isKnown =
      told?.managedAssets === now.managedAssets &&
      JSON.stringify({ ...told, managedAssets: [] }) === JSON.stringify({ ...now, managedAssets: [] })
    if (isKnown) return
    await canvas.bootstrap(now)
    told = now
  }
  let telling: Promise<void> | undefined
  let isOutdated = false

  return {
    async open(opening: unknown) {
      const request = await describe(opening)
      const session = await inWords(() => canvas.open(request))
      told = request
      return session
    },
    /** The open canvas works on with what has become of its chapter and of the project's assets. */
    async refresh(): Promise<void> {
      isOutdated = true
      telling ??= (async () => {
        while (isOutdated) {
          isOutdated = false
          await tellChanges()
        }
      })().finally(() => (telling = undefined))
      await telling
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
