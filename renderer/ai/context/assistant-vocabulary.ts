// The names under which the chapter assistant keeps its conversations, and the messages that are no chat turns.
import type { SessionScopeMetadata } from '@shared/assistant/chapter-sessions'
import { uniqueId } from '@shared/values'

export const CHAPTER_CHAT_TASK_KEY = 'chapter-workspace-chat'

/** Quick action ids by lower-cased command. */
export const NOVEL_SLASH_COMMAND_ALIASES: ReadonlyMap<string, string> = new Map(
  ['/去ai味', '/降低ai感', '/降ai', '/去味', '/humanize-ai'].map((command) => [command, 'humanize-ai']),
)

/**
 * In place of a quick action's id: the words must not be taken for a command, as they quote a selection, or their author has
 * said so.
 */
export const NO_COMMAND_ID = 'selection'

// Both intents start other paid work, so a message must plainly ask for it: between its words stand only such as belong to
// a request. 让林舟说他要去AI公司 and 继续写他们在B2车库的对峙 have people and places there, and ask for a scene.
const REQUEST_WORDS =
  '请麻烦你您帮我把将给想要能再还都这那本当前上次刚才只选中全部所有剩余下后面第一二三四五六七八九十集场段份个的文本内容没未写完成停在中断了从自到至往以处面开始继续接着补齐生成输出拆做去掉降低减少消除出来吧'
const ASKING = String.raw`(?:[^a-z\u4e00-\u9fff]|[${REQUEST_WORDS}]|b(?=\s*\d))*`
const REDUCE = '(?:去|降低?|减少|消除)'
const AI = '(?:ai|人工智能)'
const AI_TASTE = String.raw`${AI}\s*(?:写作|创作|生成|检测)?(?:味|化(?=处理|$|[，。！])|感(?![知应染情受官])|痕迹|率(?!先))`
export const SHORT_DRAMA_HUMANIZE_INTENT_RE = new RegExp(
  `${REDUCE}.{0,6}${AI_TASTE}|${AI_TASTE}.{0,6}${REDUCE}|^${ASKING}${REDUCE}${ASKING}${AI}${ASKING}$|人化改写|humanize`,
  'i',
)

const CONTINUE = '(?:继续|接着|恢复|续接|补齐|补完|生成剩余|往下)'
const SEGMENT = String.raw`B\s*0*\d{1,4}(?!\d|\s*(?![段及和到至之以后开起往继接续补写生了])[a-z\u4e00-\u9fff])`
const STORYBOARD = String.raw`(?:精细分镜|分镜(?![师头图])|${SEGMENT}|B\s*段)`
export const FINE_STORYBOARD_CONTINUATION_INTENT_RE = new RegExp(
  `(?:^|[，。！？；,;!?\\n])${ASKING}(?:${CONTINUE}${ASKING}${STORYBOARD}|${STORYBOARD}${ASKING}${CONTINUE})`,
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

function matchesChapterAssistantSessionScope(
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
