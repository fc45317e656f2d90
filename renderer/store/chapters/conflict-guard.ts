import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import type { StoreCore } from '../core'

export function createChapterConflictGuard({ state }: StoreCore) {
  return {
    /** Before work that builds on a chapter's text. Only a conflict that is known for certain stops it. */
    async assertNoCanonicalChapterConflict(chapterId: string, projectId = state.selectedProjectId.value) {
      if (!projectId || !chapterId) return
      const request = getPlatformBridgeOrNull()?.getCanonicalChapterSyncStatus?.({ projectId, chapterId })
      const answer = await request?.catch(() => undefined)
      if (!answer?.success || answer.result.state !== 'conflict') return
      throw new Error('团队正式正文存在版本冲突，请先处理冲突后再继续')
    },
  }
}
