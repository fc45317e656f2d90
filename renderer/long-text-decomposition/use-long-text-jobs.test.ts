import { startStore } from '@renderer/testing/store-fixture'
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, nextTick, type VNode } from 'vue'
import { acceptLongTextJob, openLongTextJob, selectedJobId } from './client'
import { aJob } from './testing'
import { useLongTextJobs } from './use-long-text-jobs'

const tell = vi.hoisted(() => vi.fn<(content: () => [told: string, open: VNode]) => void>())
vi.mock('naive-ui', () => ({ useMessage: () => ({ success: tell, warning: tell }) }))

it('a job that has ended is told once, with a way to it, unless its author looks at it', async () => {
  const { store } = await startStore(undefined, { longTextDecomposition: () => new Promise(() => {}) })
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(useLongTextJobs)
  async function run(id: string, ...statuses: Parameters<typeof aJob>[0][]) {
    for (const [at, members] of [{}, ...statuses].entries()) {
      acceptLongTextJob(aJob({ id, title: id, revision: at + 1, ...members }))
      await nextTick()
    }
  }
  await run('全书', { status: 'awaiting_review' }, { status: 'awaiting_review' })
  await run('欠费', { status: 'blocked' })
  await run('停下', { status: 'pausing' }, { status: 'paused' })
  openLongTextJob('打开着')
  await run('打开着', { status: 'awaiting_review' })
  store.currentView = 'deconstruction-adaptation'
  await run('改编', { status: 'completed', goals: ['adaptation'] })

  const shown = tell.mock.calls.map(([content]) => content())
  expect(shown.map(([told]) => told)).toEqual(['“全书”已读完。', '“欠费”需要处理。'])
  shown[1]?.[1].props?.onClick()
  expect(selectedJobId.value).toBe('欠费')
})
