// Answers as good and as hurried models write them, a file per kind of task. All of each must arrive, at one request.
// Where the answer `isManuscript`, what a model says around a text must not.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import { findJsonObject } from '@shared/ai/extract-json'
import {
  AI_TASK_KINDS,
  type AiTaskKind,
  CONVERSATION_TASKS,
  ONE_SHOT_AGENT_TASKS,
  SCRIPT_SPLIT_TASKS,
} from '@shared/ai/task-kinds'
import { asRecord, isRecord, parseJson, scalarTextList } from '@shared/values'
import { expect, test } from 'vitest'
import { getTaskHandler } from './registry'

const FOLDER = join(import.meta.dirname, 'answers')
const DIVIDER = '\n=====\n'

/** Their results are documents, which the agent saves with a tool or the page reads as they stand. */
const DOCUMENTS: readonly AiTaskKind[] = [...ONE_SHOT_AGENT_TASKS, ...SCRIPT_SPLIT_TASKS]
/** There a refusal is an answer, changes nothing, or comes with documents that are read by themselves. */
const TAKES_REFUSALS: readonly AiTaskKind[] = [
  ...CONVERSATION_TASKS,
  ...ONE_SHOT_AGENT_TASKS,
  'chapter-repair',
  'short-drama-repair',
  'short-drama-review-cache-warmup',
]
const STARTED_BY_NO_PAGE: readonly AiTaskKind[] = [
  'assistant-action-proposal',
  'assistant-intent',
  'chapter-analysis',
  'chapter-scene-plan',
  'chapter-session-note',
  'project-bootstrap',
  'reference-style-analysis',
  'reference-style-chunk',
  'workflow-documents',
]

const textsIn = (value: unknown): string[] =>
  isRecord(value) || Array.isArray(value) ? Object.values(value).flatMap(textsIn) : [String(value)]

test('every kind of task has answers', () => {
  const kinds = readdirSync(FOLDER).map((name) => name.replace('.txt', ''))
  const exempt = [...DOCUMENTS, ...STARTED_BY_NO_PAGE]
  const missing = AI_TASK_KINDS.filter((kind) => !kinds.includes(kind) && !exempt.includes(kind))
  expect(missing.join()).toBe('')
})

/** The same answer from a model that minds the form less. */
function respelled(value: unknown): unknown {
  if (Array.isArray(value)) return value.length === 1 ? respelled(value[0]) : value.map(respelled)
  if (!isRecord(value)) return value
  const snake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [snake(name), respelled(part)]))
}

/** The same answer, each member by itself. */
const inParts = (record: object) =>
  Object.entries(record)
    .map(([name, part]) => JSON.stringify({ [name]: part }))
    .join('\n')

/** The same answer as a program would have it, with remarks. */
const remarked = (record: object) =>
  JSON.stringify(record, null, 2)
    .replace('{', '{ // 按"要求"整理')
    .replace(/,$/gm, ', // 略')
    .replace(/^( *)"(\w+)":/gm, '$1$2:')

/** A manuscript from a model that tells what it has done. */
const withTalk = (text: string) => ({
  'a title and notes': `**改写后：**\n\n${text}\n\n**改写说明：**\n- 短句更多。\n- 删去“仿佛”。`,
  'changes and a question': `改写版本：\n${text}\n\n---\n\n主要改动：\n把旁白写成了动作。\n\n您看这样可以吗？`,
  'a heading and wishes': `## 去AI味后的正文：\n\n${text.replace(/\p{L}{2}/u, '*$&*')}\n\n以上是改写后的内容，希望对您有帮助！`,
})
const TALK = ['以下是', '改写', '改动', '您', '*']

test.each(readdirSync(FOLDER))('%s', async (name) => {
  const kind = AI_TASK_KINDS.find((one) => name === `${one}.txt`)!
  const [head = '', ...written] = readFileSync(join(FOLDER, name), 'utf8').trimEnd().split(DIVIDER)
  const { context, keeps, drops, isManuscript } = asRecord(parseJson(head))
  const handler = await getTaskHandler(kind)
  const record = handler.outputType === 'json' && findJsonObject(written[0] ?? '')
  const answers = {
    ...Object.fromEntries(written.map((text, index) => [`answer ${index + 1}`, text])),
    ...(record && {
      respelled: JSON.stringify({ data: respelled(record) }),
      'in parts': inParts(record),
      remarked: remarked(record),
    }),
    ...(isManuscript === true && withTalk(scalarTextList(keeps).join('\n'))),
  }
  const unwanted = [...scalarTextList(drops), ...(isManuscript ? TALK : [])]
  for (const [which, text] of Object.entries(answers)) {
    const ai = startTestAi([handler], [text])
    const answer = await ai.channels.invoke('generateAi', aTaskRequest(kind, { context: asRecord(context) }))
    expect(answer, which).toMatchObject({ success: true })
    expect(ai.requests, which).toHaveLength(1)
    const { result } = answer
    expect(asRecord(result).truncated, which).not.toBe(true)
    const told = textsIn(result).join('\n')
    for (const kept of scalarTextList(keeps)) expect(told, which).toContain(kept)
    for (const dropped of unwanted) expect(told, which).not.toContain(dropped)
  }
})

const REFUSAL = '抱歉，我无法创作包含血腥暴力的内容。'

test.each(readdirSync(FOLDER))('%s stores no refusal, and pays for no other answer', async (name) => {
  const kind = AI_TASK_KINDS.find((one) => name === `${one}.txt`)!
  const [head = '', answer = ''] = readFileSync(join(FOLDER, name), 'utf8').trimEnd().split(DIVIDER)
  const context = asRecord(asRecord(parseJson(head)).context)
  const handler = await getTaskHandler(kind)
  async function ask(reply: string) {
    const ai = startTestAi([handler], [reply])
    const { error, result } = asRecord(await ai.channels.invoke('generateAi', aTaskRequest(kind, { context })))
    expect(ai.requests, reply).toHaveLength(1)
    const { refusal, __rawDraft, ...stored } = asRecord(result)
    return { why: error ?? refusal, told: textsIn(stored).join('\n') }
  }
  if (!handler.texts) return expect(TAKES_REFUSALS).toContain(kind)

  const input = buildPromptInput({ task: kind, context }, [], undefined, handler)
  const spelled = handler.texts(handler.normalize(answer, input)).map((text) => JSON.stringify(text).slice(1, -1))
  // A manuscript is all of its answer.
  const texts = spelled.filter((text) => text && answer.includes(text))
  const refuse = (reply: string, text: string) => reply.replaceAll(text, REFUSAL)
  const records = [{ error: REFUSAL }, { code: 'content_policy', message: REFUSAL }].map((one) => JSON.stringify(one))
  const whole = texts.length > 0 ? [texts.reduce(refuse, answer)] : []
  for (const reply of [REFUSAL, `<正文>\n${REFUSAL}\n</正文>`, ...records, ...whole]) {
    const { why = '', told } = await ask(reply)
    expect(why, reply).toContain(REFUSAL)
    expect(told, reply).not.toContain(REFUSAL)
  }
  for (const text of texts) expect((await ask(refuse(answer, text))).told, text).not.toContain(REFUSAL)
})
