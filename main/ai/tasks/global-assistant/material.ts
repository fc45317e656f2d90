import { textRoomIn } from '@shared/ai/context-budget'
import { lines, optionalBlock, textOf } from '@shared/ai/prompt-layout'
import { CUT_MARK } from '@shared/assistant/cut-mark'
import { cutText, recordList, type UnknownRecord } from '@shared/values'
import { formatRecentMessages } from '../prompt/story'

/** Copies of the first records, with the named texts cut. Unmarked, a model would propose them back without their ends. */
export function takeRecords(list: unknown, count: number, limits: Record<string, number>): UnknownRecord[] {
  return recordList(list)
    .slice(0, count)
    .map((record) => {
      const copy = { ...record }
      for (const [name, max] of Object.entries(limits)) {
        if (name in copy) copy[name] = cutText(textOf(copy[name]), max, CUT_MARK)
      }
      return copy
    })
}

/** What the author has pasted may be taken in by parts: “继续”. */
const LONGEST_OWN_MESSAGE = 16_000
const TALK_LENGTH = 8000
const LEAST_MESSAGE_LENGTH = 600

/** The newest messages whole: the second proposal may be chosen after a question about it. Older ones give the drift. */
export function formatTalk(messages: unknown): string {
  let room = TALK_LENGTH
  const newestFirst = recordList(messages)
    .reverse()
    .flatMap((message) => {
      const isPasted = message.role === 'user' && room >= 0
      const content = isPasted ? LONGEST_OWN_MESSAGE : Math.max(LEAST_MESSAGE_LENGTH, room)
      const told = takeRecords([message], 1, { content })
      room -= Math.min(content, textOf(message.content).length)
      return told
    })
  return formatRecentMessages(newestFirst.reverse())
}

/** On a small line it takes no more than half of what the fixed parts leave. */
const WAITING_LENGTH = 24_000
const WAITING_HINT = '这些还不在项目里，工具读不到。要改其中一条，就像修改已有条目那样提出，只传要改的字段。'
/** What of a proposal its author doesn't read. */
const INNER_FIELDS = new Set(['requestId', 'known', 'isPasted'])

/** Without it, a model that is asked to correct an item would make it up anew. */
export function formatWaitingProposal(proposal: unknown, contextWindow?: number): string {
  const told = JSON.stringify(proposal, (name, value) =>
    INNER_FIELDS.has(name) || value === '' || (Array.isArray(value) && value.length === 0) ? undefined : value,
  )
  const text = told && lines(WAITING_HINT, cutText(told, textRoomIn(contextWindow, 2 * WAITING_LENGTH) / 2, CUT_MARK))
  return optionalBlock('已经提出、还在等作者确认的提案', text)
}

export function formatKnowledgeDocuments(documents: unknown): string {
  const entries = recordList(documents)
    .slice(0, 12)
    .map((document, index) => {
      const content = textOf(document.content)
      const title = (textOf(document.title) || `知识条目${index + 1}`).slice(0, 40)
      const source = textOf(document.sourceLabel).slice(0, 36)
      const body = lines(textOf(document.summary) || content.slice(0, 300), content.slice(0, 700))
      return `${title}${source && ` / ${source}`}：${body.slice(0, 900)}`
    })
  return entries.join('\n')
}
