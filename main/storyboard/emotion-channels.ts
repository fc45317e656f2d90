import type { HostChannels } from '@main/channels/types'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { StoryboardDocumentKey } from '@shared/channels/storyboard'
import { asList, asRecord, idText } from '@shared/values'

export function registerStoryboardEmotionChannels(
  channels: HostChannels,
  ensureWorkspaceDb: () => Promise<SqliteDatabase>,
): void {
  const loadCache = () => import('./emotion-cache')

  function forDocument<T>(request: unknown, work: (db: SqliteDatabase, key: StoryboardDocumentKey) => T): Promise<T> {
    const { projectId, chapterId, documentId } = asRecord(request)
    const key = { projectId: idText(projectId), chapterId: idText(chapterId), documentId: idText(documentId) }
    return runWithSqliteBusyRetry(async () => work(await ensureWorkspaceDb(), key))
  }

  channels.handle('listStoryboardEmotionProfiles', async (request) => ({
    success: true,
    result: await forDocument(request, (await loadCache()).listStoryboardEmotionProfiles),
  }))
  channels.handle('saveStoryboardEmotionProfiles', async (request) => {
    const { saveStoryboardEmotionProfiles } = await loadCache()
    await forDocument(request, (db, key) => saveStoryboardEmotionProfiles(db, key, asList(asRecord(request).analyses)))
    return { success: true }
  })
  channels.handle('invalidateStoryboardEmotionProfiles', async (request) => ({
    success: true,
    deletedCount: await forDocument(request, (await loadCache()).invalidateStoryboardEmotionProfiles),
  }))
  channels.handle('retryStoryboardEmotionProfiles', async (request) => ({
    success: true,
    deletedCount: await forDocument(request, (await loadCache()).retryStoryboardEmotionProfiles),
  }))
}
