import type { StoryboardEmotionAnalysis } from '@shared/storyboard/emotions/analysis'
import { request } from './define'

export interface StoryboardDocumentKey {
  projectId: string
  chapterId: string
  documentId: string
}

export const storyboardRequests = {
  /** By unit id, the one saved last. Its `unitHash` tells whether the unit has changed since. */
  listStoryboardEmotionProfiles: request<StoryboardDocumentKey, { result: Record<string, StoryboardEmotionAnalysis> }>(
    'plotvane:storyboard-emotion-list',
    '读取情绪分析缓存失败',
  ),
  /** Ends at the first analysis that is refused; those before it stay saved. */
  saveStoryboardEmotionProfiles: request<StoryboardDocumentKey & { analyses: StoryboardEmotionAnalysis[] }>(
    'plotvane:storyboard-emotion-save',
    '保存情绪分析缓存失败',
  ),
  invalidateStoryboardEmotionProfiles: request<StoryboardDocumentKey, { deletedCount: number }>(
    'plotvane:storyboard-emotion-invalidate',
    '清理情绪分析缓存失败',
  ),
  /** Removes the analyses that are "failed" or "manual". */
  retryStoryboardEmotionProfiles: request<StoryboardDocumentKey, { deletedCount: number }>(
    'plotvane:storyboard-emotion-retry',
    '准备重试情绪分析失败',
  ),
}
