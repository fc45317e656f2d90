/*
 * Runs single extraction steps against a simulated backend and checks when the model is asked
 * again and when the step fails. A helper answers skill requests from a list and model requests
 * from a queue, and records the model requests. The cases cover busy answers, one repair,
 * refusals, a missing skill and loosely formed replies.
 */
import { createLinePause, LINE_DOWN } from '@shared/ai/line-pause'
import type { AssetExtractionStep } from '@shared/extraction/run/types'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createWebContext } from '../core/context'
import { runExtractionStep } from './step'

/**
 * The automatic mode makes the step depend on the skill text, so tests with this step have to
 * offer one or expect the failure.
 */
const step: AssetExtractionStep = {
  id: 'scene-1',
  task: 'scene-visual-description',
  context: { sceneName: '渡口', sceneGraphAutoMode: true },
}

/** A backend with these skills, whose model gives one answer after the other. */
function runStep({ skills, answers }: { skills: unknown[]; answers: (Response | string)[] }, asked = step) {
  // Holds the bodies of model requests only; skill requests are answered before this list is
  // touched.
  const prompts: Record<string, unknown>[] = []
  const context = createWebContext({
    async fetchImpl(path, { body }) {
      if (path.startsWith('/api/vq-web/skills')) return Response.json({ success: true, skills })
      prompts.push(JSON.parse(String(body)))
      const answer = answers.shift()
      // A string becomes the text of a successful reply, while a Response is passed on as it is,
      // to simulate a failure.
      return answer instanceof Response ? answer : Response.json({ success: true, result: { text: answer } })
    },
  })
  const onRetry = vi.fn()
  const { signal } = new AbortController()
  const onLine = vi.fn()
  const line = createLinePause(onLine)
  const run = { step: asked, projectId: 'p1', settings: {}, fence: context.captureFence(), signal, onRetry, line }
  return { result: runExtractionStep(context, run), prompts, onRetry, onLine }
}

it('repairs an answer once, and fails when that does not pass either', async () => {
  const skills = [{ id: 'scene-graph-auto-description', content: '四宫格写法' }]
  const busy = Response.json({ success: false, error: '繁忙' }, { status: 503, headers: { 'retry-after': '0' } })
  const { result, prompts, onRetry } = runStep({ skills, answers: [busy, '{"visualDescription":"太短"}', '{}'] })
  await expect(result).rejects.toThrow('AI 提取结果未通过校验')
  expect(onRetry.mock.calls).toEqual([[1]])
  // The busy one, the one with the short description and the repair. The repair's "{}" ends the
  // step without a fourth.
  expect(prompts).toHaveLength(3)
  expect(prompts[0]).toMatchObject({ reasoning_effort: 'disabled', prompt: expect.stringContaining('四宫格写法') })
  // The repair quotes the rejected answer and asks for more reasoning than the first request did.
  expect(prompts[2]).toMatchObject({ reasoning_effort: 'low', prompt: expect.stringContaining('太短') })
})

it('waits for a line that takes nothing on', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const skills = [{ id: 'scene-graph-auto-description', content: '四宫格写法' }]
  // A function, because the body of a Response can be read only once.
  const busy = () => Response.json({ success: false, error: '繁忙' }, { status: 503, headers: { 'retry-after': '0' } })
  const { result, onLine } = runStep({ skills, answers: [busy(), busy(), busy(), busy(), '{}', '{}'] })
  // Attached before the clock moves; otherwise the rejection would come while nobody handles it.
  const ended = expect(result).rejects.toThrow('AI 提取结果未通过校验')
  await vi.advanceTimersByTimeAsync(120_000)
  await ended
  // Four busy answers lead to two pauses. Each is announced with its reason and ended by a call
  // without a text.
  expect(onLine.mock.calls).toEqual([[`${LINE_DOWN}：繁忙`], [], [`${LINE_DOWN}：繁忙`], []])
})

it('asks for no scene description without the skill that says how', async () => {
  const skills = [{ id: 'scene-graph-auto-description', content: '四宫格写法', enabled: false }]
  const { result, prompts } = runStep({ skills, answers: [] })
  await expect(result).rejects.toThrow('场景图谱自动描述 Skill 未加载，已停止生成')
  // The skill is read before the prompt is built, so the model is never reached.
  expect(prompts).toEqual([])
})

const roster = {
  id: '1',
  task: 'fulltext-character-extract',
  context: { chunkText: '林晚上了船。' },
} as AssetExtractionStep

const props = { ...roster, task: 'fulltext-prop-extract' } as AssetExtractionStep

// The refusal comes as bare text, as the error of a JSON record, and as a message beside an error
// code. None of them may pass for a chapter without people or props.
it.each([
  [roster, '抱歉，我无法提供这类内容。'],
  [roster, '{"error":"抱歉，我无法提供这类内容。"}'],
  [roster, '{"error":"content_policy","message":"抱歉，我无法提供这类内容。"}'],
  [props, '抱歉，我无法提供这类内容。'],
])('asks a model that refuses no second time, and takes it for no empty chapter: %#', async (asked, answer) => {
  const { result, prompts } = runStep({ skills: [], answers: [answer] }, asked)
  await expect(result).rejects.toThrow('模型拒绝了这次请求：抱歉')
  expect(prompts).toHaveLength(1)
})

it('takes no record without any of the members for an answer', async () => {
  // "{}" says nothing about characters and costs a repair; the second answer names the member, and
  // its null is read as an empty list.
  const { result, prompts } = runStep({ skills: [], answers: ['{}', '{"complete":true,"characters":null}'] }, roster)
  expect(await result).toMatchObject({ characters: [] })
  expect(prompts).toHaveLength(2)
})

it('finds people whom the model lists under names of its own', async () => {
  // No further answer is queued, so this one has to pass without a repair.
  const { result } = runStep({ skills: [], answers: ['{"角色":[{"姓名":"林晚"}],"形象":[]}'] }, roster)
  expect(await result).toMatchObject({ characters: [{ name: '林晚' }] })
})
