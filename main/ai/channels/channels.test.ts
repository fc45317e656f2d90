/*
 * Drives the AI channels through startTestAi, which is given task handlers and the model's
 * scripted replies, either plain text or functions such as hang that control their own timing.
 * Requests enter as a page would send them, and the checks look at the events sent, the run
 * records and the mocked ports. Tests that stop work at the model first wait until its request has
 * arrived there, since an earlier stop would end the run during preparation instead.
 */
import { SOFT_CHECK_TIMEOUT_STOP } from '@shared/ai/types'
import { abortable, deferred } from '@shared/async/waits'
import { waitUntil } from '@tests/waits'
import { describe, expect, it, vi } from 'vitest'
import { aJsonHandler, aTextHandler } from '../runner/test-handlers'
import { aTaskRequest, type ModelRequest, startTestAi } from '../testing'

const draft = aTextHandler('chapter-first-draft')
const draftRequest = () => aTaskRequest('chapter-first-draft', { context: { chapterId: 'c3', chapterIndex: 3 } })

/** Writes a little, hangs until it is stopped, and then lets one late delta through. */
async function hang({ stream, signal }: ModelRequest): Promise<string> {
  stream?.onTextDelta('开头')
  // The inner promise never resolves, so only the signal can end the wait. The finally passes the
  // rejection on after sending its delta, which thus arrives when the stop has already been made.
  return abortable(deferred<string>().promise, signal).finally(() => stream?.onTextDelta('迟到'))
}

describe('a stream', () => {
  it('is answered first, counts its text, ends with its record, and does not wait for the story state', async () => {
    const ai = startTestAi([draft], ['雪落𠮷了'])
    // Never resolves, so the stream can end only if nobody waits for the pipeline.
    vi.mocked(ai.knowledge.runPostGenerationPipeline).mockReturnValue(deferred().promise)
    const streamId = await ai.startStream(draftRequest())
    // The page has to learn the stream's id before the first event bearing it arrives.
    expect(ai.channels.sent).toEqual([])

    await ai.streamEnd()
    // The text comes in four chunks, one for each character, but charCount measures UTF-16 units:
    // 𠮷 takes two of them, hence the step from 2 to 4.
    expect(ai.streamEvents()).toMatchObject([
      { streamId, type: 'chunk', delta: '雪', charCount: 1 },
      { type: 'chunk', charCount: 2 },
      { type: 'chunk', charCount: 4 },
      { type: 'chunk', charCount: 5 },
      { type: 'done', content: '雪落𠮷了', meta: { id: ai.runs[0]?.id, chapterId: 'c3', finishReason: 'stop' } },
    ])
    // Stream events go to the window that asked, whereas run events name no window.
    const audience = new Set(ai.channels.sent.map(({ member, windowId }) => `${member} ${windowId}`))
    expect([...audience]).toEqual(['onAiStreamEvent window-1', 'onAiRunEvent undefined'])
    expect(ai.knowledge.runPostGenerationPipeline).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ projectId: 'p1', chapterId: 'c3', chapterIndex: 3, text: '雪落𠮷了' }),
    )
  })

  it('delivers the repaired result of a JSON kind without streaming the repair', async () => {
    // The first reply is no JSON, which calls for a repair, and the second is what the repair
    // returns.
    const ai = startTestAi([aJsonHandler('chapter-memo')], ['胡言', '{"title":"甲"}'])
    await ai.startStream(aTaskRequest('chapter-memo'))
    expect(await ai.streamEnd()).toMatchObject({ type: 'done', result: { title: '甲' } })
    // The two chunks are the two characters of the first reply; a streamed repair would add more.
    expect(ai.streamEvents().map(({ type }) => type)).toEqual(['chunk', 'chunk', 'done'])
  })

  it.each(['chapter-first-draft', 'chapter-repair'] as const)('marks a %s that a filter cut short', async (task) => {
    // The partial text is still delivered as done, with the cut marked in both the result and the
    // record.
    const ai = startTestAi([aTextHandler(task)], [{ text: '写到一半', finishReason: 'content-filter' }])
    await ai.startStream(aTaskRequest(task))
    expect(await ai.streamEnd()).toMatchObject({
      type: 'done',
      result: { truncated: true },
      meta: { streamCompleted: false },
    })
  })

  it('takes a refusal for no draft, and leaves the story state alone', async () => {
    // This text is not blank, so a check for empty output alone would let it pass as a draft.
    const ai = startTestAi([draft], ['抱歉，我无法创作这一章。'])
    await ai.startStream(draftRequest())
    expect(await ai.streamEnd()).toMatchObject({ type: 'error', error: '模型拒绝了这次请求：抱歉，我无法创作这一章。' })
    expect(ai.knowledge.runPostGenerationPipeline).not.toHaveBeenCalled()
  })

  it('fails for a blank draft, and leaves the story state alone', async () => {
    const ai = startTestAi([draft], [' '])
    await ai.startStream(draftRequest())
    expect(await ai.streamEnd()).toMatchObject({ type: 'error', error: expect.stringContaining('AI 初稿生成失败') })
    expect(ai.knowledge.runPostGenerationPipeline).not.toHaveBeenCalled()
  })

  // Both members send canceled twice. In the plain stream the late delta from hang still comes
  // through as a chunk between the two, while the agent stream holds it back.
  it.each([
    ['startAiStream', ['chunk', 'canceled', 'chunk', 'canceled']],
    ['startAiAgentStream', ['chunk', 'canceled', 'canceled']],
  ] as const)('of %s has ended when its stop is answered', async (member, types) => {
    const ai = startTestAi([draft], [hang])
    const streamId = await ai.startStream(draftRequest(), member)
    await waitUntil(() => ai.requests.length)
    // The deadline counts for soft checks only.
    const stop = () => ai.channels.invoke('stopAiStream', { streamId, reason: SOFT_CHECK_TIMEOUT_STOP })
    // The answer says settled, so the events and records below can be read without waiting again.
    expect(await stop()).toEqual({ success: true, result: { settled: true, alreadySettled: false } })

    expect(ai.streamEvents().map(({ type }) => type)).toEqual(types)
    // Only the beginning is matched, because the late delta may or may not have joined the text.
    expect(ai.streamEvents().at(-1)).toMatchObject({ content: expect.stringMatching(/^开头/), meta: ai.runs[0] })
    expect(ai.runs[0]?.output?.text).toMatch(/^开头/)
    expect(ai.runs).toMatchObject([{ status: 'canceled', error: '客户端请求停止 AI 流。' }])
    expect(ai.knowledge.runPostGenerationPipeline).not.toHaveBeenCalled()
    // An ended stream is no longer known by its id, so a second stop is refused.
    expect(await stop()).toEqual({ success: false, error: '当前没有可停止的生成任务' })
  })

  it.each(['at once', 'while it is prepared'])('that is stopped %s never reaches the model', async (moment) => {
    const ai = startTestAi([draft], ['正文'])
    // Skill resolution never finishes, so the stop has to break off the preparation rather than
    // wait for it.
    const preparing = vi.spyOn(ai.skills, 'resolveTaskSkills').mockReturnValue(deferred<never>().promise)
    const streamId = await ai.startStream(draftRequest())
    if (moment !== 'at once') await waitUntil(() => preparing.mock.calls.length)
    await ai.channels.invoke('stopAiStream', { streamId })
    // No request went out, yet the run is recorded, with the stage at which it ended.
    expect(ai.requests).toEqual([])
    expect(ai.runs).toMatchObject([{ diagnostic: { stage: 'local-preparation' } }])
  })

  it('of a soft check ends as an error at its deadline', async () => {
    const ai = startTestAi([aTextHandler('short-drama-script-split')], [hang])
    // This context makes the task a soft check, so the same stop reason that merely canceled the
    // drafts above now counts as a deadline.
    const context = {
      scriptSplitMode: 'skill-native',
      scriptSplitSoftCheckPhase: 'review',
      scriptSplitPhase: 'storyboard-soft-review',
    }
    const streamId = await ai.startStream(aTaskRequest('short-drama-script-split', { context }), 'startAiAgentStream')
    await waitUntil(() => ai.requests.length)
    await ai.channels.invoke('stopAiStream', { streamId, reason: SOFT_CHECK_TIMEOUT_STOP })
    const deadline = { type: 'error', error: expect.stringContaining('软校验已达到等待上限，') }
    // The ending is again sent twice, but as an error. No chunk appears, although hang writes some
    // text first.
    expect(ai.streamEvents()).toMatchObject([{ type: 'agent_status' }, deadline, deadline])
  })
})

describe('one-shot tasks', () => {
  it('can be canceled by an id that a finished task had before', async () => {
    const first = deferred<string>()
    // The first reply is released by hand and the second hangs, which fixes the order in which the
    // two tasks end.
    const ai = startTestAi([aJsonHandler('outline-item')], [() => first.promise, hang])
    const send = () => ai.channels.invoke('generateAi', aTaskRequest('outline-item', { clientTaskId: 'same' }))
    // Both run at the same time under the id 'same'.
    const [earlier, later] = [send(), send()]
    await waitUntil(() => ai.requests.length === 2)
    // When the earlier task ends, its clean-up must leave the later one's entry in place, or the
    // cancel below would find nothing.
    first.resolve('{"title":"甲"}')
    expect(await earlier).toMatchObject({ success: true })
    expect(await ai.channels.invoke('cancelAiTask', 'same')).toEqual({ success: true })
    expect(await later).toMatchObject({ success: false, error: '任务已停止' })
    expect(await ai.channels.invoke('cancelAiTask', 'same')).toEqual({
      success: false,
      error: '未找到对应的运行中任务',
    })
  })

  it('hand over a screenplay whose artifacts could not all be stored', async () => {
    // Only the draft fails to be stored; the brief and the outline go through.
    const createScreenplayArtifact = vi.fn(async (artifact) => {
      if (artifact.kind === 'draft') throw new Error('磁盘已满')
      return artifact
    })
    const ai = startTestAi([aJsonHandler('screenplay-create')], ['{"title":"甲"}'], { createScreenplayArtifact })
    // The failure is reported together with the result and its usage, so the generated screenplay
    // is not lost with the artifact.
    expect(await ai.channels.invoke('generateAi', aTaskRequest('screenplay-create'))).toMatchObject({
      success: false,
      error: '磁盘已满',
      result: { title: '甲' },
      meta: { usage: { totalTokens: 10 } },
    })
    // Each call has one argument, so flat turns the lists of arguments into a plain list of
    // artifacts, in the order they were handed over.
    expect(createScreenplayArtifact.mock.calls.flat()).toMatchObject([
      { kind: 'brief', markdown: '{}', skillId: 'screenplay-create' },
      { kind: 'outline' },
      { kind: 'draft', title: '剧本候选草稿' },
    ])
  })
})

it('saves a named screenplay artifact as a version that keeps what the request leaves out', async () => {
  const store = { createScreenplayArtifact: vi.fn(), createScreenplayArtifactVersion: vi.fn() }
  // The artifactId makes this a new version and not a new artifact. The empty markdown must arrive
  // as it is.
  const version = { artifactId: 'a1', projectId: 'p1', sourceHash: 'h', markdown: '' }
  await startTestAi([], [], store).channels.invoke('saveScreenplayArtifact', version)
  // Fields that the request leaves out are not filled in on the way, so the store can tell them
  // from changed ones.
  expect(store.createScreenplayArtifactVersion.mock.calls).toEqual([[version]])
  expect(store.createScreenplayArtifact).not.toHaveBeenCalled()
})

it('cancels a job by its request id, and tells that apart from its failure', async () => {
  const { service, channels } = startTestAi([], [])
  // The job ends only through its signal, so the result below can come from nothing but the
  // cancel.
  const job = service.withCancellableAiTask('job-1', (signal) => abortable(deferred().promise, signal))
  expect(await channels.invoke('cancelAiTask', 'job-1')).toEqual({ success: true })
  expect(await job).toEqual({ success: false, error: '任务已停止' })
  // The id is released once the job has ended.
  expect(await channels.invoke('cancelAiTask', 'job-1')).toMatchObject({ success: false })
  // A failure of the job's own keeps its message, where a cancel gives the fixed text above.
  const failing = service.withCancellableAiTask('job-2', () => Promise.reject(new Error('磁盘已满')))
  expect(await failing).toEqual({ success: false, error: '磁盘已满' })
})

it('stops and records all running work before the studio quits', async () => {
  const ai = startTestAi([draft, aJsonHandler('outline-item')], [hang, hang])
  await ai.startStream(draftRequest())
  // Not awaited, since this request ends only when quitting stops it.
  void ai.channels.invoke('generateAi', aTaskRequest('outline-item'))
  await waitUntil(() => ai.requests.length === 2)
  await ai.service.closeAiBackgroundForQuit()
  // Read straight after closing, which shows that closing waits until both records are final.
  expect(ai.runs.map(({ status }) => status)).toEqual(['canceled', 'canceled'])
})
