import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { PlatformApi } from '@shared/channels'
import { normalizeAiRuns } from '@shared/knowledge/ai-runs'
import type { OpeningFlowType } from '@shared/opening/flows'
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { createCollaborativeOpening } from './collaborative-opening'
import { createWizardForm } from './form'
import { keptOpenings } from './kept-openings'
import { createProjectCreation } from './project-creation'
import { useWizardAi } from './use-wizard-ai'

type Answer = Awaited<ReturnType<PlatformApi['generateAi']>>

function answerWith(result: Record<string, unknown>): Answer {
  const [meta] = normalizeAiRuns([{ id: 'run-1', task: 'story-opening-stage' }])
  return meta ? { success: true, result, meta } : { success: false, error: 'no run' }
}

async function startOpening(flowType: OpeningFlowType) {
  const generateAi = vi.fn<PlatformApi['generateAi']>(async ({ context }) =>
    answerWith({ draftMarkdown: `草案 ${context.stageId}`, structuredPatch: { settled: true } }),
  )
  const cancelAiTask = vi.fn<PlatformApi['cancelAiTask']>(async () => ({ success: true }))
  const { store } = await startStore(libraryOf(1), { generateAi, cancelAiTask })
  const message = { info: vi.fn(), success: vi.fn(), warning: vi.fn(), error: vi.fn() }
  const page = effectScope()
  const ai = page.run(() => useWizardAi(message)) ?? expect.unreachable()
  const creation = createProjectCreation(ref({ ...createWizardForm(), title: '潮下盐' }), store, message)
  const opening = createCollaborativeOpening({ ai, creation, message, projectContext: (projectId) => ({ projectId }) })
  await opening.start(flowType)

  async function confirmAll() {
    for (const _ of opening.stages.value) await opening.confirm()
  }
  const statuses = () => opening.stages.value.map(({ status }) => status).join(' ')
  return { opening, store, page, message, generateAi, cancelAiTask, confirmAll, statuses }
}

test('reopening a stage takes the later ones out of the opening until they are confirmed again', async () => {
  const { opening, store, generateAi, confirmAll, statuses } = await startOpening('long')
  await confirmAll()
  opening.activate('long-cast')
  opening.reopen()
  expect(statuses()).toBe('locked reviewing stale stale stale')
  await opening.finalize()
  expect(store.projects).toHaveLength(1)

  // Nothing has changed, so nothing is ordered.
  await opening.confirm()
  expect(statuses()).toBe('locked locked locked locked locked')
  expect(generateAi).toHaveBeenCalledTimes(5)
})

test('a draft stays when an earlier stage changes, is brought into line on demand, and can be put back', async () => {
  const { opening, generateAi, confirmAll, statuses } = await startOpening('long')
  const answers = (draftMarkdown: string) => generateAi.mockResolvedValueOnce(answerWith({ draftMarkdown }))
  await confirmAll()
  opening.activate('long-cast')
  opening.reopen()
  answers('孟七是内鬼')
  await opening.generate()
  await opening.confirm()
  expect(statuses()).toBe('locked locked stale stale stale')
  expect(generateAi).toHaveBeenCalledTimes(6)

  answers('第一卷孟七出卖沈舟')
  await opening.generate()
  expect(generateAi.mock.lastCall?.[0].context).toMatchObject({
    stageId: 'long-volumes',
    userFeedback: expect.stringContaining('其余保持原样'),
    lockedStages: [{ id: 'long-core' }, { id: 'long-cast', draftMarkdown: '孟七是内鬼' }],
    currentDraft: { draftMarkdown: '草案 long-volumes' },
  })
  expect(opening.activeStage.value).toMatchObject({ status: 'reviewing', feedbackHistory: [] })

  opening.turnTo(1)
  expect(opening.activeStage.value).toMatchObject({ status: 'stale', draftMarkdown: '草案 long-volumes' })
  opening.turnTo(2)
  expect(opening.activeStage.value).toMatchObject({ status: 'reviewing', draftMarkdown: '第一卷孟七出卖沈舟' })

  // With the old cast, what followed from it counts again.
  opening.activate('long-cast')
  opening.reopen()
  opening.turnTo(1)
  await opening.confirm()
  opening.turnTo(1)
  await opening.confirm()
  expect(statuses()).toBe('locked locked locked locked locked')
  expect(generateAi).toHaveBeenCalledTimes(7)
})

test('whoever goes back to a former draft has not asked for the change after it', async () => {
  const { opening, generateAi } = await startOpening('long')
  const changed = { draftMarkdown: '灯禁从戌时起', confirmationQuestion: '戌时可好？' }
  generateAi.mockResolvedValueOnce(answerWith(changed))
  opening.activeStage.value!.feedback = '改成戌时'
  await opening.submitFeedback()
  opening.turnTo(1)
  await opening.confirm()
  const told = () => JSON.stringify(generateAi.mock.lastCall?.[0].context.lockedStages)
  expect(told()).toContain('草案 long-core')
  expect(told()).not.toContain('戌时')

  opening.activate('long-core')
  opening.reopen()
  opening.turnTo(2)
  await opening.confirm()
  await opening.generate()
  expect(told()).toContain('改成戌时')
})

test('a failed revision keeps draft and feedback, and an empty one keeps draft and patch', async () => {
  const { opening, message, generateAi } = await startOpening('short')
  const kept = { status: 'reviewing', draftMarkdown: '草案 short-emotion', structuredPatch: { settled: true } }
  generateAi.mockResolvedValueOnce({ success: false, error: '' }).mockResolvedValueOnce(answerWith({}))
  opening.activeStage.value!.feedback = ' 再狠一点 '
  await opening.submitFeedback()
  expect(message.error).toHaveBeenCalledWith('协同开书阶段生成失败')
  expect(opening.activeStage.value).toMatchObject({ ...kept, feedbackHistory: [{ role: 'user', content: '再狠一点' }] })
  expect(opening.activeStage.value?.feedback).toBe(' 再狠一点 ')

  await opening.submitFeedback()
  expect(opening.activeStage.value).toMatchObject({ ...kept, confirmationQuestion: '这个阶段是否可以确认？' })
  expect(opening.activeStage.value?.feedback).toBe('')
  expect(opening.activeStage.value?.feedbackHistory.filter(({ role }) => role === 'user')).toHaveLength(1)

  opening.activeStage.value!.feedback = '女主更强势'
  await opening.generate()
  expect(generateAi.mock.lastCall?.[0].context.userFeedback).toBe('女主更强势')
})

test('a stage cannot be confirmed while it is drafted again', async () => {
  const { opening, statuses } = await startOpening('long')
  await Promise.all([opening.generate(), opening.confirm()])
  expect(statuses()).toBe('reviewing drafting drafting drafting drafting')
  expect(opening.activeStage.value?.id).toBe('long-core')
})

test('an opening that an earlier studio has kept goes on with its box and with what was confirmed', async () => {
  await startStore()
  const stage = (id: string, status: string) => ({ id, status, draftMarkdown: `草案 ${id}` })
  const stages = [stage('long-core', 'locked'), stage('long-cast', 'reviewing'), stage('long-volumes', 'stale')]
  const entries = [{ id: 'p9', form: {}, activeStageId: 'long-cast', feedback: '让孟七早点露面', stages }]
  localStorage.setItem('plotvane:unfinished-openings', JSON.stringify({ entries }))
  expect(keptOpenings.list()).toMatchObject([
    {
      stages: [
        { status: 'locked', feedback: '' },
        { status: 'reviewing', feedback: '让孟七早点露面' },
        { status: 'stale', feedback: '' },
        { status: 'drafting' },
        { status: 'drafting' },
      ],
    },
  ])
})

test('a drama keeps the episodes that were drafted and not confirmed', async () => {
  const { opening, store } = await startOpening('short-drama')
  for (const _ of ['start', 'plan', 'characters']) await opening.confirm()
  await opening.generate()
  await opening.finalize()
  expect(store.knowledgeDocuments).toMatchObject([{ content: '草案 drama-outline' }])
})

test('leaving the wizard stops its call, and a late answer makes no project', async () => {
  const { opening, store, page, message, generateAi, cancelAiTask, confirmAll } = await startOpening('long')
  await confirmAll()
  const late = deferred<Answer>()
  generateAi.mockReturnValueOnce(late.promise)
  const finalized = opening.finalize()
  page.stop()
  late.resolve(answerWith({ chapters: [{}] }))
  await finalized
  expect(cancelAiTask).toHaveBeenCalledWith(generateAi.mock.lastCall?.[0].clientTaskId)
  expect(store.projects).toHaveLength(1)
  expect(message.error).not.toHaveBeenCalled()
})
