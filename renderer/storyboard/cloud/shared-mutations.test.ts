import type { TaskAnswer } from '@shared/channels/web-edition'
import type { StoryboardMutation, StoryboardTask } from '@shared/storyboard-tasks/types'
import { beforeEach, expect, it, vi } from 'vitest'
import { mutateStoryboardWithSharedLock, readStoredStoryboardMutation, storyboardMutationKey } from './shared-mutations'

const SCOPE = '["u1",null,"t1","p1","c1"]'
const locks = { request: vi.fn((_name: string, work: () => unknown) => Promise.resolve(work())) } as never

const aRetry = (operationId: string): StoryboardMutation => ({
  ...{ action: 'retry', projectId: 'p1', chapterId: 'c1', taskId: 't1', operationId },
})
const done: TaskAnswer<StoryboardTask> = { success: true, result: {} as StoryboardTask }
const refused: TaskAnswer<StoryboardTask> = { success: false, error: '冲突' }
const lost: TaskAnswer<StoryboardTask> = { success: false, error: '断开', unknown: true }

const marked = () => readStoredStoryboardMutation(localStorage, SCOPE)?.operationId
const mutate = (operationId: string, send: () => Promise<TaskAnswer<StoryboardTask>>, riskOverride = false) =>
  mutateStoryboardWithSharedLock({ scope: SCOPE, mutation: aRetry(operationId), riskOverride, send, locks })

beforeEach(() => localStorage.clear())

it.each([
  ['a success', async () => done, undefined],
  ['a refusal', async () => refused, undefined],
  ['an unknown outcome', async () => lost, 'a'],
  ['a broken send', () => Promise.reject(new Error('断开')), 'a'],
])('leaves after %s the marker %#', async (_case, send, left) => {
  await mutate('a', send)
  expect(marked()).toBe(left)
})

it('sends nothing while an earlier change is open, unless the author takes the risk', async () => {
  await mutate('a', async () => lost)
  const send = vi.fn(async () => lost)
  expect(await mutate('b', send)).toMatchObject({ success: false, error: expect.stringContaining('尚未核实') })
  expect(send).not.toHaveBeenCalled()
  await mutate('b', send, true)
  expect(marked()).toBe('b')

  localStorage.setItem(storyboardMutationKey(SCOPE), '{"operation":{"action":"delete"}}')
  expect(await mutate('c', send, true)).toMatchObject({ error: '云端分镜跨标签等待标记格式无效，已阻止新操作。' })
  expect(send).toHaveBeenCalledOnce()
})
