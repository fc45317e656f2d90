import { z } from 'zod'
import { isProjectId } from '../projects/id'
import type { CanvasChapterScope } from './scope-storage'

// Both ids name folders of the canvas, and they can come from an imported file.
const folderId = z.string().refine(isProjectId, '砚舟画布 的项目或章节标识无效')

/** The chapter that a canvas serves. */
export const vqCanvasScopeSchema: z.ZodType<CanvasChapterScope> = z.strictObject({
  projectId: folderId,
  chapterId: folderId,
})

/** The text by which host and backend compare scopes. */
export const canvasScopeKey = ({ projectId, chapterId }: CanvasChapterScope) => `${projectId}:${chapterId}`

export function assertVqCanvasScope(scope: CanvasChapterScope, expected: CanvasChapterScope, label: string): void {
  if (canvasScopeKey(scope) !== canvasScopeKey(expected)) throw new Error(`砚舟画布 ${label} 与当前会话不一致`)
}
