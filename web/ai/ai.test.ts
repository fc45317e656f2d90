/*
 * Runs the AI members through the whole web adapter, with `fetchImpl` replaced. `openAdapter`
 * records the requests and the stream events, and each test decides how a start or a task is
 * answered. Streams are checked by the events that the page is told, tasks by what `generateAi`
 * resolves to, and both by what was sent to the backend. The cases cover the shapes of an answer,
 * stopping, waiting for a turn and a change of account.
 */
import type { AiTaskPayload } from '@shared/ai/types'
import { deferred } from '@shared/async/waits'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test } from 'vitest'
import { createWebPlatformAdapter } from '../adapter'

const EVENTS = { headers: { 'content-type': 'text/event-stream' } }
const json = (body: unknown, status = 200) =>
  new Response(JSON.stringify(body), { status, headers: { 'content-type': 'application/json' } })
const frame = (event: unknown) => `data: ${JSON.stringify(event)}\n\n`

/** A body that comes in these pieces, and then ends or goes on for ever. */
function bodyOf(text: string, { pieceBytes = 7, ends = true } = {}): ReadableStream<Uint8Array> {
  // A Chinese character takes three bytes in UTF-8, so pieces of seven cut through characters as
  // well as frames. The reader has to carry the rest of a character over to the next piece.
  const bytes = new TextEncoder().encode(text)
  return new ReadableStream({
    start(controller) {
      for (let at = 0; at < bytes.length; at += pieceBytes) controller.enqueue(bytes.slice(at, at + pieceBytes))
      // Left open, the body never ends by itself, so the end of its stream must come from the
      // page's side.
      if (ends) controller.close()
    },
  })
}

/** `answer` gives what the backend says to a start or a task. Whatever else is asked succeeds. */
function openAdapter(answer: (body: UnknownRecord) => Response | Promise<Response>) {
  const requests: { path: string; body: UnknownRecord }[] = []
  const api = createWebPlatformAdapter({
    async fetchImpl(address, { body }) {
      const [path = ''] = address.replace('/api/vq-web/', '').split('?')
      const fields = asRecord(parseJson(body))
      requests.push({ path, body: fields })
      // Reading the session gives user b. For an adapter that has read no session yet this is a
      // change of account, which two of the tests use.
      if (path.startsWith('auth')) return json({ success: true, result: { session: { user: { id: 'b' } } } })
      return path === 'ai/stream' || path === 'ai/generate' ? answer(fields) : json({ success: true, result: {} })
    },
  })
  const events: UnknownRecord[] = []
  // A copy, so that a later change to the same object cannot alter what was recorded.
  api.onAiStreamEvent?.((event) => events.push({ ...event }))
  async function start(payload: object = {}) {
    const started = await api.startAiStream!(aTask(payload))
    return started.success ? started.result.streamId : `failed: ${started.error}`
  }
  /** What the page is told of one stream, up to its end. */
  async function told(payload?: object) {
    const streamId = await start(payload)
    // The page must have the id before the first event, or it could not tell which stream the
    // event belongs to.
    expect(events).toEqual([])
    await waitFor(() => expect(events.at(-1)?.type).toMatch(/done|error|canceled/))
    expect(new Set(events.map((event) => event.streamId))).toEqual(new Set([streamId]))
    return events.map(({ streamId: _, ...event }) => event)
  }
  return { api, requests, events, start, told, sent: (path: string) => requests.filter((one) => one.path === path) }
}

const aTask = (payload: object) =>
  ({ task: 'chapter-first-draft', settings: {}, context: {}, ...payload }) as AiTaskPayload

const chunk = (delta: string) => ({ type: 'chunk', chunk: delta, delta })
const CUT_OFF = 'AI 流连接意外中断'
/**
 * The anchors use the wide and the narrow bar and two kinds of list marks. A further bar belongs
 * to the spoken text, as in 这么晚｜还过江？, and a line with only two parts is dropped. The line before
 * the first label is dropped too.
 */
const EPISODE = [
  '先说两句。',
  '【标题】夜渡',
  '【集纲】：林晚过江！船家不肯。她留下账本。',
  '【别的】也在集纲里',
  '【台词锚点】',
  '1. 原文｜船家｜这么晚｜还过江？',
  '- 改编|林晚|开船',
  '少一段｜不算',
].join('\n')
/**
 * The summary runs up to the next label that is known, so the unknown 【别的】 stays in it. The
 * conflict is its first sentence without the closing mark, and the hook is its last line.
 */
const OUTLINE = {
  episode: {
    episodeNumber: 3,
    title: '夜渡',
    wordTarget: '1000',
    conflict: '林晚过江',
    summary: '林晚过江！船家不肯。她留下账本。\n【别的】也在集纲里',
    endingHook: '【别的】也在集纲里',
    dialogueAnchors: [
      { mode: 'original', speaker: '船家', text: '这么晚｜还过江？' },
      { mode: 'adapted', speaker: '林晚', text: '开船' },
    ],
  },
  continuityLedger: '',
}
/**
 * The number is given as the text '3' and comes out as the number 3 in `OUTLINE`.
 */
const fusion = { task: 'short-drama-fusion-episode', context: { episodeNumber: '3' } }

// An error ends the stream, so text after it is not told. A last frame without its blank line is
// still read; the missing end then becomes an error that keeps the text so far, here 雨 and 夜
// joined. Where the backend gives a record as `result`, that one is passed on, and the different
// title in `content` does not replace it.
test.each<[string, string, object[], object?]>([
  [
    'the events of the host',
    frame({ type: 'chunk', delta: '雨' }) + frame({ type: 'tool_result', content: '好' }) + frame({ type: 'done' }),
    [chunk('雨'), { type: 'tool_result', content: '好' }, { type: 'done', content: '雨' }],
  ],
  [
    'a chat completion, with line ends of both kinds',
    `: open\r\n\r\n${frame({ choices: [{ delta: { reasoning_content: '想', content: '雨夜' } }] })}data: [DONE]\r\n\r\n`,
    [{ type: 'reasoning', delta: '想' }, chunk('雨夜'), { type: 'done', content: '雨夜' }],
  ],
  [
    'plain text, and an error that only the frame names',
    'data: 雨\n\nevent: error\ndata: {"error":"额度不足","delta":"夜"}\n\ndata: 晚了\n\n',
    [chunk('雨'), { type: 'error', error: '额度不足', delta: '夜' }],
  ],
  [
    'a connection that is lost in the middle',
    `${frame({ delta: '雨' })}data: {"delta":"夜"}`,
    [chunk('雨'), chunk('夜'), { type: 'error', error: CUT_OFF, content: '雨夜' }],
  ],
  [
    'a labelled text, where the page expects a record',
    frame({ type: 'done', result: { text: EPISODE } }),
    [{ type: 'done', content: '', result: OUTLINE }],
    fusion,
  ],
  [
    'a record that the backend has checked',
    frame({ type: 'done', content: '{"title":"未查"}', result: { title: '已查' } }),
    [{ type: 'done', content: '{"title":"未查"}', result: { title: '已查' } }],
  ],
])('a stream brings %s', async (_, body, expected, payload) => {
  const { told } = openAdapter(() => new Response(bodyOf(body), EVENTS))
  expect(await told(payload)).toEqual(expected)
})

test('an answer in one piece is told as a stream, and is stopped under the name of the backend', async () => {
  const result = { streamId: 'remote', content: '雨夜' }
  const { api, told, events, sent } = openAdapter(() =>
    json({ success: true, events: [{ delta: '雨' }], result, meta: { id: 'r' } }),
  )
  // The events inside the answer are told first. As none of them ends the stream, a `done` with
  // the content, result and `meta` follows.
  expect(await told({ prompt: '写' })).toEqual([
    chunk('雨'),
    { type: 'done', content: '雨夜', result, meta: { id: 'r' } },
  ])
  // The page knows the stream by its local id, while the cancel must carry `remote`, the id from
  // the backend's result.
  const streamId = String(events[0]?.streamId)
  const stopped = { success: true, result: { settled: true, alreadySettled: true } }
  expect(await api.stopAiStream?.({ streamId })).toEqual(stopped)
  expect(sent('ai/cancel')).toMatchObject([{ body: { streamId: 'remote' } }])
})

test('a stop ends a stream at once, a task all of its own, and a change of account everything', async () => {
  const { api, events, start, sent } = openAdapter(
    () => new Response(bodyOf(frame({ delta: '雨' }), { ends: false }), EVENTS),
  )
  // The second and third share a `clientKey`, which makes them one task for `cancelAiTask`. The
  // last has none and must outlive that stop.
  const [first, second, third] = [await start(), await start({ clientKey: '稿' }), await start({ clientKey: '稿' })]
  const last = await start()
  await waitFor(() => expect(events).toHaveLength(4))
  // `splice(0)` empties the record, so each check sees only the events since the one before.
  const ended = () => events.splice(0).map(({ streamId, type, content }) => [streamId, type, content])
  ended()

  expect(await api.stopAiStream?.({ streamId: first, reason: '够了' })).toEqual({
    success: true,
    result: { settled: true },
  })
  expect(ended()).toEqual([[first, 'canceled', '雨']])
  expect(await api.cancelAiTask?.('稿')).toMatchObject({ success: true })
  expect(ended()).toEqual([second, third].map((id) => [id, 'canceled', '雨']))
  // The task sends a single cancel under its key, although it ended two streams.
  expect(sent('ai/cancel').map(({ body }) => body)).toEqual([
    { streamId: first, reason: '够了' },
    { clientTaskId: '稿' },
  ])

  // Only the last stream still runs here, and the arrival of an account ends it.
  await api.getDuskmereSession?.()
  expect(ended()).toEqual([[last, 'canceled', '雨']])
  for (const streamId of [first, last])
    expect(await api.stopAiStream?.({ streamId })).toMatchObject({ result: { alreadySettled: true } })
  // Still the two from before: neither the change of account nor a second stop of an ended stream
  // sends another.
  expect(sent('ai/cancel')).toHaveLength(2)
  expect(await api.stopAiStream?.({ streamId: 'web-stream-9' })).toEqual({ success: false, error: 'Unknown AI stream' })
})

test('a start that is refused says why, and gives its turn back', async () => {
  const { start } = openAdapter(() => json({ error: '没有额度' }, 500))
  // Six starts are more than the four turns there are. If a refused start kept its turn, the fifth
  // would wait for ever.
  for (let n = 0; n < 6; n++) expect(await start()).toBe('failed: 没有额度')
})

test('more than four requests wait for their turn, and can be canceled there', async () => {
  const held = deferred<Response>()
  // All requests share one held answer, so the first four keep their turns until it is resolved.
  const { api, sent } = openAdapter(() => held.promise)
  const ask = (clientTaskId: string) => api.generateAi!(aTask({ clientTaskId }))
  const asked = ['1', '2', '3', '4', '5', '6'].map(ask)
  await waitFor(() => expect(sent('ai/generate')).toHaveLength(4))
  await api.cancelAiTask?.('5')
  expect(await asked[4]).toEqual({ success: false, error: '任务已停止' })
  held.resolve(json({ success: true, result: {} }))
  await waitFor(() => expect(sent('ai/generate')).toHaveLength(5))
  // The canceled 5 never reached the backend, so the fifth request sent is that of task 6.
  expect(sent('ai/generate')[4]?.body.clientTaskId).toBe('6')
})

// A task name becomes an action with `writing_` in front, its space turned into an underscore and
// the mark at its end dropped: 'Chapter Review!' gives 'writing_Chapter_Review'. A name that has
// the prefix already stays as it is, and 写作 gives no action. The model goes along when the mode is
// `manual` and is left out without a mode; `apiKey` is not among the settings sent.
test.each<[object, UnknownRecord]>([
  [
    { task: 'Chapter Review!', context: { userPrompt: '看看' }, settings: { model: 'm', apiKey: 'k', topP: 1 } },
    { action: 'writing_Chapter_Review', prompt: '看看', model: undefined, settings: { topP: 1 } },
  ],
  [
    { task: 'writing_a:b', prompt: '我的', settings: { model: 'm', modelSelectionMode: 'manual' } },
    { action: 'writing_a:b', prompt: '我的', model: 'm', settings: { modelSelectionMode: 'manual' } },
  ],
  [
    { task: '写作', context: { n: 1 } },
    {
      action: undefined,
      settings: undefined,
      prompt: '完成写作任务“写作”。遵循任务上下文中的要求，按任务预期格式只返回结果。\n\n任务上下文 JSON：\n{"n":1}',
    },
  ],
  [
    {
      task: 'worldview-entry',
      context: {
        projectKind: 'short-drama',
        projectTitle: '长夜',
        worldviewTitles: ['雾港'],
        writingStyleLabel: '冷',
      },
    },
    {
      prompt: expect.stringMatching(
        /^为当前微短剧剧本项目.+\n\n项目标题：长夜\n\n项目题材：\n\n已有世界观标题：\["雾港"\]\n\n写作风格要求：冷\n\n.+""}。$/s,
      ),
    },
  ],
])('%j reaches the backend with its prompt and no other settings', async (payload, expected) => {
  const { api, sent } = openAdapter(() => json({ success: true, result: '好的' }))
  await api.generateAi?.(aTask(payload))
  const body = sent('ai/generate')[0]?.body ?? {}
  // A field that was not sent reads as `undefined` here, so an expected `undefined` checks that it
  // is absent.
  expect(Object.fromEntries(Object.keys(expected).map((name) => [name, body[name]]))).toEqual(expected)
})

// With a prompt of the caller's own the answer stays text, even if it looks like JSON: '{"a":1}'
// is not parsed. Without one, text that holds no record is wrapped as `content`.
test.each<[string, unknown, object, unknown]>([
  ['a record in a code fence', '```json\n{"title":"雾港"}\n```', {}, { title: '雾港' }],
  ['text around which the page expects a record', '好的', {}, { content: '好的' }],
  ['text for a prompt of its own', '{"a":1}', { prompt: '写' }, '{"a":1}'],
  ['a labelled outline', { text: EPISODE }, fusion, OUTLINE],
])('a task is answered with %s', async (_, result, payload, expected) => {
  const runs: unknown[] = []
  const { api } = openAdapter(() => json({ success: true, result, meta: { id: 'r' }, projectId: 'p1' }))
  onTestFinished(api.onAiRunEvent!((run) => runs.push(run)))
  expect(await api.generateAi?.(aTask(payload))).toEqual({ success: true, result: expected, meta: { id: 'r' } })
  expect(runs).toMatchObject([{ projectId: 'p1', meta: { id: 'r' } }])
})

test('a request that its account has left counts as canceled, and its answer is dropped', async () => {
  const held = deferred<Response>()
  const { api, sent } = openAdapter(() => held.promise)
  const asked = api.generateAi!(aTask({}))
  // The request must be out before the account changes, so that the change meets it while its
  // answer is pending.
  await waitFor(() => expect(sent('ai/generate')).toHaveLength(1))
  await api.getDuskmereSession?.()
  held.resolve(json({ success: true, result: { title: '甲' } }))
  expect(await asked).toMatchObject({ success: false, code: 'SESSION_CHANGED' })
})

test('a failure keeps what the run has brought', async () => {
  const failure = { success: false, error: '磁盘已满', result: { title: '甲' }, meta: { id: 'r' } }
  const { api } = openAdapter(() => json(failure))
  expect(await api.generateAi?.(aTask({}))).toEqual(failure)
})
