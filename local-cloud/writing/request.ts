import { RANGE_SPECIALTIES } from '@shared/review/checks'
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'

export function isResponsesForm(request: UnknownRecord): boolean {
  return 'input' in request
}

/** The request inside a body: the studio wraps it, the coding agent sends it bare. */
export function modelRequestOf(body: UnknownRecord): UnknownRecord {
  return isResponsesForm(body) ? body : asRecord(body.requestBody)
}

/** The text of a message's content, which is a text or a list of parts. */
export function contentText(content: unknown): string {
  return (
    asText(content) ||
    recordList(content)
      .map((part) => asText(part.text))
      .join('')
  )
}

export function messagesOf(request: UnknownRecord): UnknownRecord[] {
  const { instructions, input, messages } = request
  return [
    ...(instructions ? [{ role: 'system', content: instructions }] : []),
    ...(typeof input === 'string' ? [{ role: 'user', content: input }] : recordList(input ?? messages)),
  ]
}

export function promptOf(request: UnknownRecord): string {
  return messagesOf(request)
    .map((message) => contentText(message.content ?? message.output))
    .filter(Boolean)
    .join('\n\n')
}

/** Of a tool or of a call, in either form of request. */
export const toolName = (entry: UnknownRecord) => asText(entry.name ?? asRecord(entry.function).name)

/** The kinds whose prompts do not name them, each by words that only its prompt has. */
const UNNAMED_KINDS = [
  ...RANGE_SPECIALTIES.map(({ task, label }) => ({ task, words: `【本次真实独立专项：${label}】` })),
  { task: 'short-drama-review-cache-warmup', words: '【缓存预热，不执行审阅】' },
  { task: 'short-drama-script-split', words: '你是短剧剧组请来的独立复核导演' },
  { task: 'short-drama-review-card-inspiration', words: '你是中文短剧的快速改写搭档。' },
  { task: 'canvas-storyboard-brainstorm', words: '你是专业的视觉故事策划师。' },
  { task: 'canvas-storyboard-optimize', words: '你是专业的分镜编剧。' },
  { task: 'canvas-storyboard-scenes', words: '你是专业的电影分镜师与摄影指导。' },
  { task: 'canvas-prompt', words: '你是短剧和漫剧剧组的提示词师。' },
]

/** A request that names no task type goes by its first tool. */
export function taskTypeOf(prompt: string, request: UnknownRecord = {}): string {
  const unnamed = UNNAMED_KINDS.find(({ words }) => prompt.includes(words))
  return (
    unnamed?.task ??
    /本次任务类型：([^。\n]+)/.exec(prompt)?.[1]?.trim() ??
    toolName(recordList(request.tools)[0] ?? {})
  )
}
