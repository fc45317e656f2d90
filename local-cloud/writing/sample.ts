// What the local cloud answers without a model. Every text says 示例, so that nobody takes it for a model's work.
import { isRecord, type UnknownRecord } from '@shared/values'
import { findTemplate } from './template'

const SAMPLE_PROSE = [
  '【示例】以下是本地云给出的示例文字，不是模型的创作，只用来试用流程。',
  '雨停的时候，渡口只剩下最后一条船。林晚把那封没有署名的信按在胸口，踏上了湿滑的跳板。',
  '“这么晚过江，是去找人，还是躲人？”船夫没有抬头。',
  '她正要回答，对岸那座空了三年的宅子里，忽然亮起了一盏灯。',
  '（示例到此结束。连接写作模型后，这里就是真正生成的内容。）',
].join('\n\n')

const SAMPLE_SENTENCE = '示例内容：由本地云填写，不是模型的创作，连接模型后即可得到真正的结果。'

/** By the ending of the member's name. An invented id or quotation would point at nothing, so these stay empty. */
const TEXT_BY_MEMBER: Array<[RegExp, string]> = [
  [/(^|_)id$|Ids?$|(quote|excerpt)s?$/, ''],
  [/wordTarget$/i, '3000'],
  [/^severity$/, 'hint'],
  [/title$/i, '示例标题'],
  [/name$/i, '示例名称'],
  [/_date$/, '示例日期'],
  [/(type|kind|category|role|genre|tags?|keywords?|label)$/i, '示例'],
]

/** Whatever stands there enters the memory of the story, and would come back in the prompts of real models. */
const STORY_FACTS = /^(participants|planted)$/

const CHOICES = /^([^\s|]+)(?: ?\| ?[^\s|]+)+$|^([\w-]+)(?: ?\/ ?[\w-]+)+$/

function fillText(hint: string, member: string): string {
  if (!hint || hint === 'string' || /^(\.{3}|…+)$/.test(hint)) {
    return TEXT_BY_MEMBER.find(([pattern]) => pattern.test(member))?.[1] ?? SAMPLE_SENTENCE
  }
  const choices = CHOICES.exec(hint)
  if (choices) return choices[1] ?? choices[2] ?? hint
  // A bare word is a fixed value that the reader expects back.
  return /^[\w.-]+$/.test(hint) ? hint : `示例：${hint}`
}

function fill(template: unknown, member = ''): unknown {
  if (typeof template === 'string') return fillText(template, member)
  if (STORY_FACTS.test(member)) return []
  if (Array.isArray(template)) return template.map((entry) => fill(entry, member)).filter((entry) => entry !== '')
  if (isRecord(template))
    return Object.fromEntries(Object.entries(template).map(([key, value]) => [key, fill(value, key)]))
  return template
}

export function sampleAnswer(request: UnknownRecord): string {
  const template = findTemplate(request)
  return template === undefined ? SAMPLE_PROSE : JSON.stringify(fill(template))
}
