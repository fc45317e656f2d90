import { openKeptRun } from '@renderer/ai/kept-run'
import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import { beforeEach, expect, test, vi } from 'vitest'
import { runScreenplayWorkflow, type WorkflowInput } from './run'
import type { WorkflowStage } from './stages'

vi.mock('@renderer/ai/screenplay-task')
const task = vi.mocked(runScreenplayTask)
beforeEach(() => void task.mockReset())

async function run(mode: WorkflowInput['mode'], more: Partial<WorkflowInput> = {}) {
  let stages: readonly WorkflowStage[] = []
  const runFineStoryboard = vi.fn(async () => {})
  const keepDraft = vi.fn()
  const outcome = await runScreenplayWorkflow({
    workflowRunId: 'r1',
    mode,
    projectId: 'p1',
    projectTitle: '雾港来信',
    projectGenre: '悬疑',
    chapterId: 'c1',
    chapterTitle: '第1集',
    sourceText: '原稿',
    userPrompt: '',
    settings: {},
    onStages: (next) => (stages = next),
    keepDraft,
    waitForHumanGate: async () => true,
    runFineStoryboard,
    ...more,
  }).catch((error: Error) => error.message)
  const statuses = Object.fromEntries(stages.map(({ id, status }) => [id, status]))
  return {
    outcome,
    statuses,
    runFineStoryboard,
    keepDraft,
    kept: localStorage.getItem('vane-screenplay-workflow:p1:c1'),
  }
}

test('a new screenplay is what the reviews read and the storyboard is made from', async () => {
  task.mockResolvedValue({ draftText: ' 新稿 ' } as never)
  const { outcome, statuses, runFineStoryboard } = await run('full-screenplay')
  expect(task.mock.calls.map(([, { skillId, sourceText }]) => `${skillId}:${sourceText}`)).toEqual([
    'screenplay-project-bible-v1:原稿',
    'screenplay-writer-v1:原稿',
    'screenplay-doctor-v1:新稿',
    'screenplay-dialogue-diagnostic-v1:新稿',
  ])
  expect(runFineStoryboard).toHaveBeenCalledWith('新稿')
  expect([outcome, new Set(Object.values(statuses))]).toEqual([true, new Set(['completed'])])
})

test('a new screenplay is kept even when its reviews fail, and not written again', async () => {
  task.mockResolvedValueOnce({} as never).mockResolvedValueOnce({ draftText: '新稿' } as never)
  task.mockRejectedValue(new Error('线路中断'))
  const { outcome, keepDraft } = await run('full-screenplay', { kept: openKeptRun('w1', '原稿') })
  expect([outcome, keepDraft.mock.calls]).toEqual(['线路中断', [['新稿']]])

  task.mockReset().mockResolvedValue({} as never)
  const next = await run('full-screenplay', { kept: openKeptRun('w1', '原稿') })
  expect(task.mock.calls.map(([kind, { sourceText }]) => `${kind} ${sourceText}`)).toEqual([
    'screenplay-review 新稿',
    'screenplay-review 新稿',
  ])
  expect([next.outcome, next.keepDraft.mock.calls]).toEqual([true, []])
})

test('a pause at the gate is an end like any other, without a storyboard', async () => {
  task.mockResolvedValue({} as never)
  const { outcome, statuses, runFineStoryboard, kept } = await run('review-then-fine', {
    waitForHumanGate: async () => false,
  })
  expect([outcome, statuses['fine-storyboard'], runFineStoryboard.mock.calls]).toEqual([false, 'skipped', []])
  expect(kept).toContain('用户选择暂停；正式剧本未修改')
})

test('only the review that failed is marked so, and the other one is stopped and open again', async () => {
  const stopped = vi.fn()
  task.mockImplementation((_, { specialty }, { signal } = {}) => {
    if (specialty === 'dialogue-diagnostic') return Promise.reject(new Error('线路中断'))
    signal?.addEventListener('abort', stopped)
    return new Promise(() => {})
  })
  const { outcome, statuses } = await run('review-then-fine')
  expect(stopped).toHaveBeenCalledOnce()
  expect([outcome, statuses]).toEqual([
    '线路中断',
    {
      'script-doctor': 'pending',
      'dialogue-diagnostic': 'failed',
      'human-gate': 'pending',
      'fine-storyboard': 'pending',
    },
  ])
})
