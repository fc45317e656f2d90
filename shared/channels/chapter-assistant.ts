import type { ProposedEdit } from '@shared/ai/edits'
import type {
  AssistantSessionRecord,
  AssistantSessionRow,
  AssistantSessionSave,
} from '@shared/assistant/chapter-sessions'
import { HUMANIZE_FAILED, type HumanizeRequest, type HumanizeResult } from '@shared/humanize/request'
import { request } from './define'

type EditCommit = Pick<ProposedEdit, 'chapterId' | 'oldContent' | 'newContent'> & { projectId: string }

export const chapterAssistantRequests = {
  /** Refused once the stored body is no longer `oldContent`. The version keeps that body. */
  commitChapterEdit: request<EditCommit, { result: { versionId: string } }>('plotvane:commit-chapter-edit', '写回失败'),
  /** Takes the project's id; the one saved last comes first. */
  listSessions: request<string, { result: AssistantSessionRow[] }>('plotvane:session-list', '获取会话列表失败'),
  loadSession: request<string, { result: AssistantSessionRecord }>('plotvane:session-load', '加载会话失败'),
  saveSession: request<AssistantSessionSave, { result: Pick<AssistantSessionRow, 'updated_at'> }>(
    'plotvane:session-save',
    '保存会话失败',
  ),
  deleteSession: request<string>('plotvane:session-delete', '删除会话失败'),
  /** `status` is 0 when no answer of the cloud is to blame. */
  humanizeTextCloud: request<HumanizeRequest, { result: HumanizeResult }, { status: number }>(
    'plotvane:humanize-text-cloud',
    HUMANIZE_FAILED,
  ),
}
