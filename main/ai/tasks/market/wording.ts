import { extractJsonObject } from '@shared/ai/extract-json'
import { block, field, lines, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { MARKET_PLATFORM_NAMES } from '@shared/market/types'
import { isRecord, scalarTextList, type UnknownRecord } from '@shared/values'

type Context = AiTaskContext<'market-chapter-deconstruct' | 'market-novel-deconstruct'>

export function bookLines({ platform, novelTitle, novelAuthor, novelTags }: Context): string {
  const site = textOf(platform)
  return lines(
    field('平台', Object.entries(MARKET_PLATFORM_NAMES).find(([id]) => id === site)?.[1] ?? site),
    field('作品', novelTitle),
    field('作者', novelAuthor),
    field('标签', scalarTextList(novelTags).join('、'), '暂无'),
  )
}

/** Some models put a record around what they were asked for. */
export function readAnswer(reply: string): UnknownRecord {
  const answer = extractJsonObject(reply)
  const wrapped = [answer.result, answer.data, answer.output].find(isRecord)
  return wrapped ?? answer
}

export const formBlock = (form: object) => block('返回 JSON 格式', JSON.stringify(form, null, 2))

/** A text of the reply. What is asked for chapter by chapter often comes as a list, or with a key for each chapter. */
export function replyText(value: unknown): string {
  if (Array.isArray(value)) return lines(...value.map(replyText))
  if (!isRecord(value)) return textOf(value)
  const entries = Object.entries(value).map(([key, entry]) => [key, replyText(entry)] as const)
  // A name of the model's own invention says nothing to an author.
  return lines(...entries.map(([key, text]) => (text && !/^\w+$/.test(key) ? `${key}：${text}` : text)))
}

/** A list of the reply, also when it came as one text. */
export const replyTexts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).map(replyText).filter(Boolean)
