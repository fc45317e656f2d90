import type { StoryboardEmotionAnalysis } from '@shared/storyboard/emotions/analysis'
import type { SplitSkill } from '@shared/storyboard/split-target'
import type { StoryboardTaskOptions } from '@shared/storyboard-tasks/options'
import { hostEvent, request } from './define'

export interface StoryboardDocumentKey {
  projectId: string
  chapterId: string
  documentId: string
}

export interface EpisodeStoryboardRequest {
  /** By which it can be canceled, as any task of the AI. */
  taskId: string
  projectId: string
  chapterId: string
  model: string
  skill: SplitSkill
  options: StoryboardTaskOptions
}

export interface EpisodeStoryboard {
  documentId: string
  /** Markdown. */
  content: string
  /** The author has changed the episode meanwhile. */
  isOutdated: boolean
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
  /** Answers once the storyboard is among the documents of its episode. */
  makeEpisodeStoryboard: request<EpisodeStoryboardRequest, { result: EpisodeStoryboard }>(
    'plotvane:episode-storyboard',
    '自动分镜生成失败',
  ),
}

export const storyboardEvents = {
  /** Goes to the window that has asked for the storyboard. */
  onEpisodeStoryboardProgress: hostEvent<{ taskId: string /** Whole segments. */; completed: number }>(
    'plotvane:episode-storyboard-progress',
  ),
}
