import type { AiSettingsInput } from '../ai/types'
import type {
  ChapterStateWarningsReport,
  PostGenerationIssuesReport,
  ProjectStoryState,
  StateBackfillProgress,
  StateBackfillResult,
} from '../story-state/types'
import { hostEvent, request } from './define'

interface StateBackfillRequest {
  projectId: string
  settings: AiSettingsInput
  /** Also the chapters that the state knows as they stand. */
  isAnew?: boolean
}

export const storyStateRequests = {
  /** Takes the project's id. */
  readStoryState: request<string, { result: ProjectStoryState }>('plotvane:ai-read-story-state', '读取世界状态失败'),
  /** Another text has taken the place of the chapter's. */
  withdrawChapterState: request<{ projectId: string; chapterId: string }>(
    'plotvane:ai-withdraw-chapter-state',
    '故事状态没有更新',
  ),
  backfillProjectState: request<StateBackfillRequest, { result: StateBackfillResult }>(
    'plotvane:ai-backfill-state',
    '状态补录失败',
  ),
}

export const storyStateEvents = {
  onBackfillStateProgress: hostEvent<StateBackfillProgress>('plotvane:ai-backfill-state-progress'),
  onChapterStateWarnings: hostEvent<ChapterStateWarningsReport>('plotvane:chapter-state-warnings-event'),
  onChapterPostGenerationIssues: hostEvent<PostGenerationIssuesReport>('plotvane:chapter-post-generation-issues-event'),
}
