import { useFusionBoard } from '@renderer/fusion/use-fusion-board'
import { acceptLongTextJob, forgetLongTextJobs } from '@renderer/long-text-decomposition/client'
import { aJob } from '@renderer/long-text-decomposition/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { buildAdaptationChapterIndex, hashAdaptationSource } from '@shared/adaptation/chapter-index'
import { normalizeCharacter } from '@shared/adaptation/characters'
import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { withRunChange } from '@shared/adaptation/run-change'
import type { AdaptationCheckpoint, AdaptationPlotCard, AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeToneProfile } from '@shared/adaptation/tone'
import { deferred } from '@shared/async/waits'
import type { PlatformApi } from '@shared/channels'
import { changeEpisode } from '@shared/fusion/board'
import { editAdaptationCard } from '@shared/fusion/edits'
import { placeAdaptationCard } from '@shared/fusion/placement'
import { aScript } from '@shared/fusion/testing'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { LongTextCommand } from '@shared/long-text-decomposition/commands'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { updateCard, updateCardNote } from '../edits/card-edits'
import { updateStage, updateStageEvents } from '../edits/stage-edits'
import { aRun } from '../testing'
import { createProjectFor } from './fusion-entry'
import { type TakenPart, withPresentRun } from './project-changes'
import { useAdaptationDeconstruction } from './use-adaptation-deconstruction'

const TEXT = Array.from({ length: 12 }, (_, at) => `第${at + 101}章 夜航\r\n沈舟上了船。`).join('\r\n')

const stageAnswer = (title: string) => ({ id: 'stage-1', index: 1, title, sourceChapterStart: 1, sourceChapterEnd: 12 })

/** The host with one work. Jobs end when the test says so. */
async function open(stored?: AdaptationRun, members: Partial<PlatformApi> = {}, text = TEXT) {
  const runs = new Map(stored ? [[stored.id, stored]] : [])
  const checkpoints = new Map<string, AdaptationCheckpoint>()
  const jobs = new Map<string, ReturnType<typeof aJob>>()
  const results = new Map<string, UnknownRecord>()
  const legacySource = { hash: hashAdaptationSource(text), chapters: buildAdaptationChapterIndex(text) }

  function answerTo(command: LongTextCommand): unknown {
    if (command.operation === 'start') {
      const { projectId, title, configuration } = command.input
      const job = aJob({ id: `job-${jobs.size + 1}`, projectId, title, configuration, goals: ['adaptation'] })
      jobs.set(job.id, job)
      return job
    }
    if (command.operation === 'list') return { items: [...jobs.values()], hasMore: false }
    if (command.operation === 'source') return { hash: 'hash', offsetBasis: 'basis', legacySource }
    if (command.operation !== 'results') throw new Error(command.operation)
    // A change of team pauses the jobs, and nobody reads anything meanwhile.
    if (jobs.get(command.jobId)?.status === 'paused') throw new Error('正在切换')
    const analysis = results.get(command.jobId)
    if (command.resultId) return { id: command.resultId, data: { analysis } }
    return { items: analysis ? [{ id: `result-${command.jobId}`, kind: 'adaptation' }] : [], hasMore: false }
  }

  const library = libraryOf(1)
  library.referenceWorks = normalizeReferenceWorks([{ id: 'w', title: '灯船' }])
  let saves = 0
  const { store, bridge } = await startStore(library, {
    readReferenceNovelText: async () => ({ success: true, content: text }),
    listAdaptationRuns: async () => ({ success: true, result: [...runs.values()] }),
    getAdaptationRun: async ({ runId }) => ({ success: true, result: runs.get(runId) ?? null }),
    async saveAdaptationRun({ run, base }) {
      const now = base && runs.get(run.id)
      const merged = now ? withRunChange(now, { base, own: run }) : run
      const result = { ...merged, updatedAt: `saved ${++saves}` }
      runs.set(run.id, result)
      bridge.emit('onAdaptationRunSaved', result)
      return { success: true, result }
    },
    async saveAdaptationCheckpoint({
      checkpointPayload: payload,
      stage = '',
      chunkIndex = 0,
      sourceContentHash = '',
      runId,
    }) {
      const result = { runId, stage, chunkIndex, sourceContentHash, payload, createdAt: '', updatedAt: '' }
      checkpoints.set(`${stage} ${chunkIndex}`, result)
      return { success: true, result }
    },
    listAdaptationCheckpoints: async () => ({ success: true, result: [...checkpoints.values()] }),
    longTextDecomposition: (async (command: LongTextCommand) => ({
      success: true,
      result: answerTo(command),
    })) as PlatformApi['longTextDecomposition'],
    ...members,
  })
  const toasts: string[] = []
  const show = (message: string) => toasts.push(message)

  function visit() {
    const page = effectScope()
    onTestFinished(() => page.stop())
    const messages = { success: show, info: show, warning: show, error: show }
    return { page, driver: page.run(() => useAdaptationDeconstruction('w', messages))! }
  }
  onTestFinished(forgetLongTextJobs)

  return {
    ...{ store, runs, jobs, toasts, visit, checkpoints },
    /** The host tells the page, as it does at every step of a job. */
    end(jobId: string, analysis: UnknownRecord) {
      results.set(jobId, analysis)
      const job = jobs.get(jobId)!
      const ended = { ...job, status: 'awaiting_review' as const, revision: job.revision + 1 }
      jobs.set(jobId, ended)
      acceptLongTextJob(ended)
    },
  }
}

test('a run begins with a name and a project, and takes in what its job brought while the page was left', async () => {
  const { store, runs, visit, end, checkpoints, jobs } = await open()
  const first = visit()
  await first.driver.load()
  await first.driver.start('  ')
  expect(first.driver.error.value).toBe('请先输入主角名字。')
  store.selectProject('')
  await first.driver.start('沈舟')
  expect(first.driver.error.value).toBe('请先选择所属项目，再开始改编拆书。')
  store.selectProject('p1')
  await first.driver.start(' 沈舟 ')
  expect(first.driver.run.value).toMatchObject({
    status: 'running',
    leadSelection: { name: '沈舟' },
    sourceChapterCount: 12,
  })
  expect([...checkpoints.keys()]).toEqual(['index 0', 'lead 0'])
  first.page.stop()

  end('job-1', { stages: [stageAnswer('入局')], toneProfile: { coreTone: '冷峻' } })
  const { driver } = visit()
  await driver.load()
  expect(driver.run.value).toMatchObject({
    status: 'waiting-user',
    stages: [{ title: '入局', sourceChapterStart: 101, sourceChapterEnd: 112 }],
    toneProfile: { coreTone: '冷峻' },
  })
  expect([...runs.values()]).toMatchObject([{ status: 'waiting-user', longTextAppliedResultId: 'result-job-1' }])

  await driver.confirmStages(driver.run.value!.stages)
  expect(jobs.get('job-2')?.configuration).toMatchObject({
    adaptationTask: 'cards',
    expectedSourceHash: 'hash',
    stages: [{ sourceChapterStart: 1, sourceChapterEnd: 12 }],
  })
})

test('a page that is open while the team changes says how its step goes on', async () => {
  const { visit, jobs } = await open()
  const { driver } = visit()
  await driver.load()
  await driver.start('沈舟')
  const paused = { ...jobs.get('job-1')!, status: 'paused' as const, revision: 2 }
  jobs.set('job-1', paused)
  acceptLongTextJob(paused)
  const told = { status: 'canceled', error: '后台任务已暂停，可在任务详情中继续。' }
  await vi.waitFor(() => expect(driver.run.value).toMatchObject(told))
})

test('an author without a project gets one, and the cards go into that', async () => {
  const { store, visit, end } = await open(undefined, {
    deleteLocalProject: async () => ({ success: true, pendingSessionCleanup: false }),
  })
  for (const { id } of [...store.projects]) await store.deleteProject(id)
  const { driver } = visit()
  await driver.load()
  await driver.start('沈舟')
  expect([store.projects.length, store.currentView]).toEqual([1, 'deconstruction-adaptation'])
  store.updateFusionWorkspace({ ...store.fusionWorkspace!, globalInstruction: '不写梦境' })
  end('job-1', { stages: [stageAnswer('入局')] })
  await expect.poll(() => driver.run.value?.status).toBe('waiting-user')
  const card = normalizePlotCardCandidate({ id: 'card', title: '上船' }, 0, driver.run.value!.stages)
  const lead = { id: 'c1', name: '沈舟', gender: '男', age: '青年，约28岁', aliases: ['舟哥'], userDecision: 'keep' }
  const others = [
    { id: 'c2', name: '老六', userDecision: 'omit' },
    { id: 'c3', name: '阿青' },
  ]
  const characters = [lead, ...others].map(normalizeCharacter)
  driver.updateRun((run) => ({ ...run, plotCards: [card], characters }))
  await driver.enterFusion()
  expect([store.projects.length, store.currentView]).toEqual([1, 'fusion-studio'])
  expect(store.characters).toMatchObject([
    {
      name: '沈舟',
      description: expect.stringContaining('性别：男'),
      ageProfile: { lifeStage: 'young-adult', ageDescription: '青年，约28岁' },
      tags: [{ label: '改编资产' }, { label: '别名：舟哥' }],
    },
    { name: '阿青' },
  ])
  expect(store.fusionWorkspace?.adaptationOmittedCharacters).toEqual(['老六'])
  expect(store.fusionWorkspace?.globalInstruction).toMatch(/^不写梦境\n\n来源于《灯船》/)

  const toneProfile = normalizeToneProfile({ coreTone: '轻松诙谐' })!
  driver.updateRun((run) => ({ ...run, toneProfile }))
  await driver.confirmTone()
  expect(store.fusionWorkspace).toMatchObject({
    adaptationToneProfile: { coreTone: '轻松诙谐', status: 'confirmed' },
    globalInstruction: expect.stringMatching(/^不写梦境\n\n来源于《灯船》.*总体气质：轻松诙谐/s),
  })
  expect(store.fusionWorkspace?.stagedSources).toMatchObject([{ label: '上船' }])

  const { id: projectId } = store.currentProject!
  const studio = useFusionBoard()
  const change = (changes: Partial<AdaptationPlotCard>, added: AdaptationPlotCard[] = []) =>
    driver.updateRun((run) => ({
      ...run,
      plotCards: [...run.plotCards.map((held) => ({ ...held, ...changes })), ...added],
    }))
  const differences = (part?: TakenPart) => withPresentRun(studio.board!, driver.run.value!, part).changes
  const texts = () =>
    [studio.board!.stagedSources, studio.board!.groups[0]!.macroSources].map((list) => list[0]?.content)
  studio.updateState((held) => placeAdaptationCard(held, held.stagedSources[0]!, 1))
  expect(differences()).toEqual([])
  const before = texts()

  change({ storyBeats: ['沈舟混上灯船'], userNote: '不要打斗' }, [{ ...card, id: 'new', title: '下船' }])
  expect([differences(), texts()]).toEqual([['剧情卡：上船、下船'], before])
  await driver.takeToProject(projectId)
  const corrected = expect.stringMatching(/【用户备注】不要打斗.*1\. 沈舟混上灯船/s)
  expect([differences(), texts()]).toEqual([[], [corrected, corrected]])
  expect(store.knowledgeDocuments.some(({ content }) => content.includes('沈舟混上灯船'))).toBe(true)
  studio.undo()
  expect([differences(), texts()]).toEqual([['剧情卡：上船'], before])

  // Also where only its title is the author's own, or where an older board cannot tell. He is asked by itself, and once.
  const { label, content } = studio.board!.stagedSources[0]!
  const range = { start: 1, end: 1 }
  const older = { label, content, takenAs: undefined }
  for (const own of [{ label: '夜渡', content }, { label, content: '1. 沈舟游过去' }, older]) {
    studio.updateState((held) => editAdaptationCard(held, 'card', { ...own, ...range }))
    expect([differences(), differences('rewritten')]).toEqual([[], ['剧情卡：上船']])
  }
  await driver.takeToProject(projectId, 'kept')
  expect([differences(), differences('rewritten'), texts()]).toEqual([[], [], before])
  studio.undo()
  studio.redo()
  expect(differences('rewritten')).toEqual([])
  change({ userNote: '不要打斗，也不要追逐' })
  expect([differences(), differences('rewritten')]).toEqual([[], ['剧情卡：上船']])
  await driver.takeToProject(projectId, 'rewritten')
  expect([differences('rewritten'), texts()]).toEqual([[], Array(2).fill(expect.stringContaining('也不要追逐'))])

  // A script that waits to be written in was ordered in the former tone.
  studio.updateState((held) => changeEpisode(held, 2, (slot) => ({ ...slot, scriptDraft: aScript() })))
  driver.updateRun((run) => ({ ...run, toneProfile: { ...toneProfile, coreTone: '冷峻' } }))
  await driver.confirmTone()
  expect([studio.board?.adaptationToneProfile?.coreTone, differences()]).toEqual(['轻松诙谐', ['全书基调：冷峻']])
})

const JOINED = {
  engine: 'long-text-v1',
  longTextProjectId: 'p1',
  sourceContentHash: hashAdaptationSource(TEXT),
} as const
const CHAPTERS = { sourceChapters: buildAdaptationChapterIndex(TEXT) }
const STAGED = aRun(
  {
    stages: [{ ...stageAnswer('入局'), sourceChapterStart: 101, sourceChapterEnd: 112 }],
    plotCards: [
      { id: 'stage-1-card-1', stageId: 'stage-1', sourceChapterStart: 105, sourceChapterEnd: 112, title: '归港' },
    ],
  },
  { ...JOINED, ...CHAPTERS },
)

test('an adaptation that gave way to a new one can be opened again', async () => {
  const { visit, end } = await open(STAGED)
  const { driver } = visit()
  await driver.load()
  await driver.startNewRun('许知意')
  expect(driver.error.value).toBe('')
  expect(await driver.readEarlierRuns()).toMatchObject([{ id: STAGED.id, cardCount: 1 }])

  await driver.openEarlierRun(STAGED.id)
  expect(driver.error.value).toBe('当前后台任务仍在运行，请先在任务详情中暂停或取消。')
  end('job-1', { stages: [stageAnswer('入局')] })
  await expect.poll(() => driver.loading.value).toBe(false)
  await driver.openEarlierRun(STAGED.id)
  expect(driver.run.value).toMatchObject({ id: STAGED.id, plotCards: [{ title: '归港' }] })
  expect(await driver.readEarlierRuns()).toMatchObject([{ leadName: '许知意', cardCount: 0 }])
})

test('filling gaps costs nothing without a gap, and keeps every card', async () => {
  const { store, jobs, toasts, visit, end } = await open(STAGED)
  const { driver } = visit()
  await driver.load()
  await driver.fillPlotCardGaps()
  expect(jobs.get('job-1')?.configuration.coverageGaps).toEqual([{ start: 1, end: 4 }])
  end('job-1', {
    cards: [
      { stageId: 'stage-1', title: '夺船', sourceChapterStart: 1, sourceChapterEnd: 4 },
      { stageId: 'stage-1', title: '又一次归港', sourceChapterStart: 6, sourceChapterEnd: 12 },
    ],
  })
  await expect.poll(() => driver.run.value?.plotCards.map(({ title }) => title)).toEqual(['夺船', '归港'])

  await expect.poll(() => driver.loading.value).toBe(false)
  await driver.fillPlotCardGaps()
  expect(toasts.at(-1)).toBe('当前没有需要补拆的主角剧情卡缺口。')
  expect(jobs.size).toBe(1)

  driver.updateRun((run) => ({
    ...run,
    plotCards: run.plotCards.map((card) => ({ ...card, reuseMode: 'omit' as const })),
  }))
  const projects = store.projects.length
  await driver.enterFusion()
  expect([toasts.at(-1), store.projects.length]).toEqual(['请至少选择一张剧情卡再进入融合开书。', projects])
})

test('a project that waits for another book is not filled with this one', async () => {
  const { store, runs, visit } = await open(STAGED)
  store.createFusionProject({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 80, targetPlatform: '', dramaMode: 'domestic' },
    projectTitle: '别的书｜80集改编',
    selectedReferenceWorkIds: ['other'],
  })
  const waiting = store.selectedProjectId
  runs.set(STAGED.id, { ...STAGED, longTextProjectId: waiting })
  const { driver } = visit()
  await driver.load()
  expect(await driver.findFusionProject()).toBeUndefined()
  await driver.enterFusion()
  expect(store.currentProject?.title).toBe('灯船｜80集改编')
  expect(await driver.findFusionProject()).toBe(store.currentProject)
  expect(store.projectWorkspaces[waiting]?.fusionWorkspace?.stagedSources).toEqual([])
})

test('what the author has done in the project that waits is no reason to leave it', async () => {
  const { store, runs, visit } = await open(STAGED)
  store.createFusionProject({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 80, targetPlatform: '', dramaMode: 'domestic' },
    projectTitle: '灯船｜80集改编',
    selectedReferenceWorkIds: [STAGED.referenceWorkId],
  })
  const waiting = store.selectedProjectId
  store.createCharacter({ name: '阿禾' })
  const characters = ['阿禾', '沈舟'].map((name, at) =>
    normalizeCharacter({ id: name, name, userDecision: 'keep' }, at),
  )
  runs.set(STAGED.id, { ...STAGED, characters, longTextProjectId: waiting })
  const { driver } = visit()
  await driver.load()
  expect(await driver.findTouchedProject()).toMatchObject({ id: waiting })
  await driver.enterFusion({ joins: true })
  expect(store.selectedProjectId).toBe(waiting)
  expect(store.characters.map(({ name }) => name).toSorted()).toEqual(['沈舟', '阿禾'])
  expect(store.fusionWorkspace?.adaptationRunId).toBe(STAGED.id)
})

test('a drama takes over the platform of the drama that is open, and not that of the novel', async () => {
  const { store } = await open()
  const platformAfter = (targetPlatform: string) => {
    store.updateProject(store.selectedProjectId, { targetPlatform })
    createProjectFor(store, { sourceTitle: '灯船', referenceWorkId: 'w', targetEpisodeCount: 80 })
    return store.currentProject?.targetPlatform
  }
  expect([platformAfter('番茄小说'), platformAfter('红果')]).toEqual(['', '红果'])
})

test('an edit made during a save is kept, and states in between are not sent', async () => {
  const sent: string[] = []
  const first = deferred()
  const { visit } = await open(STAGED, {
    async saveAdaptationRun({ run }) {
      sent.push(run.stages[0]!.title)
      if (sent.length === 1) await first.promise
      return { success: true, result: { ...run, updatedAt: String(sent.length) } }
    },
  })
  const { driver } = visit()
  await driver.load()
  for (const title of ['一', '二', '三']) {
    driver.updateRun((run) => ({ ...run, stages: run.stages.map((stage) => ({ ...stage, title })) }))
    await Promise.resolve()
  }
  first.resolve()
  await expect.poll(() => driver.run.value?.updatedAt).toBe('2')
  expect(sent).toEqual(['一', '三'])
  expect(driver.run.value).toMatchObject({ stages: [{ title: '三' }], longTextEditRevision: 3 })
})

const retitle = (title: string) => (run: AdaptationRun) => updateStage(run, 'stage-1', { title })

test('an upload that ends when its page was left undoes nothing of the next one', async () => {
  const uploaded = deferred()
  const { runs, visit } = await open(STAGED, {
    async submitAdaptationDeconstructionCloudPackage() {
      await uploaded.promise
      return { success: true, result: { cloudBookId: 'book', contentHash: 'h', originalUploaded: true } as never }
    },
  })
  const left = visit()
  await left.driver.load()
  const upload = left.driver.uploadToCloud()
  left.page.stop()
  const { driver } = visit()
  await driver.load()
  driver.updateRun(retitle('上船'))
  await expect.poll(() => runs.get(STAGED.id)?.stages[0]?.title).toBe('上船')
  uploaded.resolve()
  await upload
  expect(runs.get(STAGED.id)).toMatchObject({ stages: [{ title: '上船' }] })
  expect(runs.get(STAGED.id)?.cloudBookId).toBeUndefined()
})

test('what a step brings after its page was left comes to the next one, beside what was edited there', async () => {
  const answered = deferred()
  const { engine, longTextProjectId, ...older } = STAGED
  const { runs, visit } = await open(older, {
    async generateAi() {
      await answered.promise
      return { success: true, result: { cards: [{ title: '雨夜归港', synopsis: '雨夜里回来。' }] }, meta: {} as never }
    },
  })
  const left = visit()
  await left.driver.load()
  const step = left.driver.regenerateCard('stage-1-card-1')
  left.page.stop()
  const { driver } = visit()
  await driver.load()
  driver.updateRun((run) => updateCard(run, 'stage-1-card-1', { title: '回家' }))
  answered.resolve()
  await step
  const both = { plotCards: [{ id: 'stage-1-card-1', title: '回家', synopsis: '雨夜里回来。' }] }
  await expect.poll(() => driver.run.value).toMatchObject(both)
  driver.updateRun((run) => updateCardNote(run, 'stage-1-card-1', '留着雨夜'))
  await expect.poll(() => runs.get(STAGED.id)?.plotCards[0]?.userNote).toBe('留着雨夜')
  expect(runs.get(STAGED.id)).toMatchObject(both)
})

test('a run whose project is gone opens, and its next step works in the project that is open', async () => {
  const states = STAGED.stageStates.map((state) => ({ ...state, status: 'running' as const }))
  const lost = {
    ...STAGED,
    longTextProjectId: 'gone',
    longTextJobId: 'gone',
    status: 'running' as const,
    stageStates: states,
  }
  const { jobs, visit } = await open(lost)
  const { driver } = visit()
  await driver.load()
  expect(driver.run.value).toMatchObject({ status: 'failed', stages: [{ title: '入局' }] })
  expect(driver.run.value?.stageStates.map(({ status }) => status)).toEqual(Array(4).fill('failed'))
  await driver.regenerateStage('stage-1')
  expect(jobs.get('job-1')).toMatchObject({ projectId: 'p1', configuration: { focusStage: { id: 'stage-1' } } })
})

test('an older run has a stage told again once the author has edited it, and not before', async () => {
  const asked: string[] = []
  const { engine, longTextProjectId, ...older } = STAGED
  const { visit } = await open(older, {
    async generateAi({ context }) {
      asked.push(JSON.stringify(asRecord(asRecord(context).focusStage).protagonistEvents))
      return { success: true, result: { cards: [{ title: '上船' }] }, meta: {} as never }
    },
  })
  const { driver } = visit()
  await driver.load()
  await driver.generatePlotCards()
  await driver.generatePlotCards()
  driver.updateRun((run) => updateStageEvents(run, 'stage-1', '沈舟烧了船票'))
  await driver.generatePlotCards()
  expect(asked).toEqual(['[]', '["沈舟烧了船票"]'])
})

test('an older run asks again only about what is missing, and all anew about another lead', async () => {
  const text = Array.from({ length: 12 }, (_, at) => `第${at + 1}章\n${'夜'.repeat(12_000)}`).join('\n')
  const asked: string[] = []
  const failing = new Set([2])
  const { visit } = await open(
    aRun({}, { sourceContentHash: hashAdaptationSource(text), sourceChapters: buildAdaptationChapterIndex(text) }),
    {
      async generateAi({ context }) {
        const { adaptationChunkIndex: chunk, adaptationSynthesis, sourceText } = asRecord(context)
        asked.push(adaptationSynthesis ? 'all' : String(chunk))
        if (failing.delete(Number(chunk))) return { success: false, error: '余额不足' }
        const titles = String(sourceText).match(/第\d阶段/g) ?? [`第${chunk}阶段`]
        const stages = adaptationSynthesis ? titles.map((title) => ({ title })) : [{ id: 'stage-1', title: titles[0] }]
        return { success: true, result: { stages, toneProfile: {} }, meta: {} as never }
      },
    },
    text,
  )
  const { driver } = visit()
  await driver.load()
  const lead = { candidateId: '', name: '沈舟', role: 'custom', userNote: '', confirmedAt: '' } as const
  await driver.confirmLead(lead)
  expect(driver.run.value).toMatchObject({ sourceCoverage: { totalChunks: 3, failedChunks: [2], isComplete: false } })
  expect(driver.run.value?.stages.map(({ title }) => title)).toEqual(['第1阶段', '第3阶段'])

  asked.length = 0
  await driver.confirmLead(lead)
  expect(asked).toEqual(['2', 'all'])
  asked.length = 0
  await driver.confirmLead({ ...lead, name: '阿青' })
  expect(asked.toSorted()).toEqual(['1', '2', '3', 'all'])
})
