import { pass, useFakeClock } from '@renderer/store/testing'
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import type { PlatformApi } from '@shared/channels'
import { afterEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { longTextJobs } from './client'
import { observerError, startLongTextDecompositionObserver, stopLongTextDecompositionObserver } from './observer'
import { aJob } from './testing'

useFakeClock()
afterEach(stopLongTextDecompositionObserver)

const page = (id: string, nextCursor?: number) => ({
  success: true as const,
  result: { items: [aJob({ id, revision: 5 })], hasMore: !!nextCursor, nextCursor },
})

it('lists until it has succeeded and to the last page, and never steps back', async () => {
  const longTextDecomposition = vi
    .fn<PlatformApi['longTextDecomposition']>()
    .mockResolvedValueOnce({ success: false, error: '请先登录' })
    .mockResolvedValueOnce(page('first', 100))
    .mockResolvedValueOnce(page('last'))
  const bridge = installFakeBridge({ longTextDecomposition })
  startLongTextDecompositionObserver(() => ['p1'])
  await pass(1)
  expect(observerError.value).toBe('请先登录')
  await pass(5000)
  expect(observerError.value).toBe('')

  for (const pushed of [
    { id: 'first', revision: 4 },
    { id: 'last', revision: 6 },
    { id: 'foreign', projectId: 'p2' },
  ])
    bridge.emit('onLongTextDecompositionProgress', aJob(pushed))
  expect([...longTextJobs.value.values()].map(({ id, revision }) => `${id}:${revision}`)).toEqual(['first:5', 'last:6'])
})

it('says nothing of a new project that the host has not been given yet', async () => {
  const longTextDecomposition = vi
    .fn<PlatformApi['longTextDecomposition']>()
    .mockResolvedValueOnce({ success: false, error: '项目不存在或尚未加载' })
    .mockResolvedValue(page('first'))
  installFakeBridge({ longTextDecomposition })
  const projectIds = ref<string[]>([])
  startLongTextDecompositionObserver(() => projectIds.value)
  projectIds.value = ['p1']
  await pass(1)
  expect([longTextDecomposition.mock.calls.length, observerError.value]).toEqual([1, ''])
  await pass(5000)
  expect([...longTextJobs.value.keys()]).toEqual(['first'])
})

it('drops what is answered after it has stopped', async () => {
  installFakeBridge({ longTextDecomposition: async () => page('of the old team') })
  startLongTextDecompositionObserver(() => ['p1'])
  stopLongTextDecompositionObserver()
  await pass(1)
  expect(longTextJobs.value.size).toBe(0)
})
