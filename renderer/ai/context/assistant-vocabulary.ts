// The names under which the chapter assistant keeps its conversations, and the messages that are no chat turns.
import type { SessionScopeMetadata } from '@shared/assistant/chapter-sessions'
import { uniqueId } from '@shared/values'

export const CHAPTER_CHAT_TASK_KEY = 'chapter-workspace-chat'

/** Quick action ids by lower-cased command. */
export const NOVEL_SLASH_COMMAND_ALIASES: ReadonlyMap<string, string> = new Map(
  ['/去ai味', '/降低ai感', '/降ai', '/去味', '/humanize-ai'].map((command) => [command, 'humanize-ai']),
)

/** In place of a quick action's id: the message quotes a selection, whose words must not be taken for a command. */
export const SELECTION_ACTION_ID = 'selection'

const REDUCE = '(?:去|降低?|减少|消除)'
const AI = '(?:ai|人工智能)'
export const SHORT_DRAMA_HUMANIZE_INTENT_RE = new RegExp(
  `${REDUCE}.{0,6}${AI}|${AI}(?:味|感|痕迹).{0,6}${REDUCE}|人化改写|humanize`,
  'i',
)

const CONTINUE = '(?:继续|接着|恢复|续接|补齐|补完|生成剩余|往下)'
const STORYBOARD = String.raw`(?:精细分镜|分镜|B\s*0*\d{1,4}|B\s*段)`
export const FINE_STORYBOARD_CONTINUATION_INTENT_RE = new RegExp(
  `${CONTINUE}.{0,12}${STORYBOARD}|${STORYBOARD}.{0,12}${CONTINUE}`,
  'i',
)

/** The main texts of a project share one conversation; each document beside a chapter has its own. */
export interface SessionScope extends SessionScopeMetadata {
  key: string
  projectId: string
  title: string
  /** The fixed id of a document's session. */
  sessionId?: string
}

export function resolveChapterAssistantSessionScope(
  projectId: string,
  chapterId: string,
  document?: { id: string; title: string },
): SessionScope {
  if (!document) return { kind: 'chapter', key: `chapter:${projectId}`, projectId, chapterId, title: '正文' }
  const key = `parallel:${projectId}:${document.id}`
  const title = document.title.trim() || '拆分稿'
  return {
    kind: 'parallel',
    key,
    projectId,
    chapterId,
    title,
    documentId: document.id,
    sessionId: `chapter-assistant:${key}`,
  }
}

export function toChapterAssistantSessionScopeMetadata(scope: SessionScopeMetadata): SessionScopeMetadata {
  const { kind, chapterId, documentId } = scope
  return kind === 'parallel' && documentId ? { kind, chapterId, documentId } : { kind, chapterId }
}

type StoredScope = Partial<Record<keyof SessionScopeMetadata, unknown>>

export function matchesChapterAssistantSessionScope(
  scope: StoredScope | null | undefined,
  target: SessionScopeMetadata,
): boolean {
  if (scope?.kind !== target.kind || scope.chapterId !== target.chapterId) return false
  return target.kind === 'chapter' || scope.documentId === target.documentId
}

/** Beside a main text, the conversations about every main text are listed. */
export function isListedInScope(scope: StoredScope | undefined, target: SessionScopeMetadata): boolean {
  return target.kind === 'chapter'
    ? !scope || scope.kind === 'chapter'
    : matchesChapterAssistantSessionScope(scope, target)
}

export function nextMessageId(): string {
  return uniqueId('cwm')
}
