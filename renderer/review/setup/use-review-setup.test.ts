import { resolveHumanizeBatchTargets } from '@renderer/humanize/batch-targets'
import { readLongTextProjectChapters } from '@renderer/long-text-decomposition/project-chapters'
import { useEpisodeRange } from '@renderer/storyboard/dialog/use-episode-range'
import { startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { createDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { aChapter, aPayload, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { useReviewSetup } from './use-review-setup'

const documentsSaying = (content: string) =>
  createDefaultWorkflowDocuments().map((document) =>
    document.key === 'current_status' ? { ...document, content } : document,
  )

test('an episode is judged by what holds in its volume, and not by what happens later', async () => {
  const volumes = ['还在牢里。', '出狱一年。'].map((status, at) =>
    aVolume({ id: `v${at + 1}`, workflowDocuments: documentsSaying(status) }),
  )
  const chapters = volumes.map(({ id }) => aChapter({ id: `c-${id}`, volumeId: id }))
  const { store } = await startStore(aPayload({ outlineVolumes: volumes, chapters }))
  store.selectChapter('c-v1')
  const setup = useReviewSetup()
  setup.resetFromProject()
  const told = () => setup.basis.value?.workflowDocuments.flatMap(({ content, included }) => (included ? content : []))
  expect(told()).toEqual(['还在牢里。'])
  setup.scope.value = 'full-book'
  await nextTick()
  expect(told()).toEqual(['还在牢里。', '出狱一年。'])
  expect(setup.isBasisEdited.value).toBe(false)
})

test('an episode is not judged by how things stand after it', async () => {
  const content = '# 项目概况\n\n## 写到《第1集》时\n还在牢里。\n\n## 写到《第3集》时\n出狱一年。'
  const volume = aVolume({ id: 'v1', workflowDocuments: documentsSaying(content) })
  const chapters = [1, 2, 3].map((n) => aChapter({ id: `c${n}`, title: `第${n}集`, volumeId: 'v1' }))
  const { store } = await startStore(aPayload({ outlineVolumes: [volume], chapters }))
  function toldOf(chapterId: string) {
    store.selectChapter(chapterId)
    const setup = useReviewSetup()
    setup.resetFromProject()
    return setup.basis.value?.projectOverview.storyOverview
  }
  expect(['c1', 'c2'].map(toldOf)).toEqual(['', '【项目概况（写到《第1集》时的情况）】\n还在牢里。'])
})

test('a thread is open to the episodes before the one that closes it', async () => {
  const volume = aVolume({ id: 'v1', workflowDocuments: documentsSaying('蓝布遗信还没有人拆。') })
  const chapters = [1, 2, 3].map((n) => aChapter({ id: `c${n}`, title: `第${n}集`, volumeId: 'v1' }))
  const letter = { id: 't', title: '蓝布遗信', status: 'resolved', openedInChapterId: 'c1', closedInChapterId: 'c2' }
  const { store } = await startStore(aPayload({ outlineVolumes: [volume], chapters, plotThreads: [letter] }))
  store.selectChapter('c1')
  const setup = useReviewSetup()
  setup.resetFromProject()
  const told = () => setup.basis.value?.projectConstraints.map(({ content }) => content)
  expect(told()).toEqual([])
  setup.basis.value!.userFocus = '她的反击'
  setup.scope.value = 'full-book'
  await nextTick()
  expect(told()).toEqual(['线索“蓝布遗信”已在《第2集》收尾'])
  expect(setup.basis.value?.userFocus).toBe('她的反击')
})

test('a review reads the setting that tells the changed plot', async () => {
  const outlineVolumes = [aVolume({ workflowDocuments: documentsSaying('父亲推了她。') })]
  const entry = { id: 'w', title: '旧案', content: '她自己失足。', rewrittenAt: '2026-01-01T00:00:00.000Z' }
  await startStore(
    aPayload({ outlineVolumes, worldviewEntries: [entry, { id: 'x', title: '渡口', content: '有船。' }] }),
  )
  const setup = useReviewSetup()
  setup.resetFromProject()
  const told = setup.basis.value?.projectConstraints.map(({ content }) => content)
  expect(told).toEqual(['剧情照改写过的写，越靠前的越新：设定“旧案”', '她自己失足。'])
})

test('what the author leaves out of the documents is not told by the overview', async () => {
  await startStore(aPayload({ outlineVolumes: [aVolume({ workflowDocuments: documentsSaying('沈青禾还在牢里。') })] }))
  const setup = useReviewSetup()
  setup.resetFromProject()
  const basis = setup.basis.value!
  expect(basis.projectOverview.storyOverview).toContain('还在牢里')
  for (const document of basis.workflowDocuments) document.included = false
  expect(setup.buildConfiguration().contextSnapshot.projectOverview.storyOverview).toBe('')
  basis.projectOverview.storyOverview = '沈青禾出狱一年。'
  expect(setup.buildConfiguration().contextSnapshot.projectOverview.storyOverview).toBe('沈青禾出狱一年。')
  expect(setup.isBasisEdited.value).toBe(true)
  setup.resetFromProject()
  expect(setup.isBasisEdited.value).toBe(false)
})

test('nobody pays for what was kept of a deleted episode when he asks for the whole book', async () => {
  const titles = ['第1集：夜雨', '第2集：旧债（冲突副本）', '第3集：火漆', '第4集：渡口']
  const chapters = titles.map((title, at) => aChapter({ id: `c${at + 1}`, title, content: '<p>船到江心。</p>' }))
  const { store } = await startStore(aPayload({ chapters }))
  const setup = useReviewSetup()
  const range = useEpisodeRange({ value: 'automatic-storyboard' }, () => '')
  const reviewed = () => setup.selectedChapters.value.map(({ id }) => id)
  const split = () => range.episodes.value.map(({ id }) => id)
  store.selectChapter('c1')
  setup.scope.value = 'full-book'
  range.targetMode.value = 'batch'
  range.requestedTaskCount.value = 2
  const all = { targetMode: 'all', rangeStart: 1, rangeEnd: 4, concurrency: 1 } as const
  const rewritten = resolveHumanizeBatchTargets(store.chapters, 'c1', all).targets.map(({ id }) => id)
  const read = (await readLongTextProjectChapters(store, 'p1')).map(({ id }) => id)
  expect([reviewed(), split(), rewritten, read]).toEqual([
    ['c1', 'c3', 'c4'],
    ['c1', 'c3'],
    ['c1', 'c3', 'c4'],
    ['c1', 'c3', 'c4'],
  ])

  // Whoever has opened it, or begins with it, means it.
  store.selectChapter('c2')
  setup.scope.value = 'ten-chapters'
  setup.windowStartId.value = 'c2'
  setup.windowSize.value = 2
  expect([reviewed(), split()]).toEqual([
    ['c2', 'c3'],
    ['c2', 'c3'],
  ])
})

test('a review says beforehand what it orders, with the warm-up of a line that has billed known beginnings', async () => {
  const chapters = [1, 2].map((n) => aChapter({ id: `c${n}`, title: `第${n}集`, content: '<p>船到江心。</p>' }))
  const { store } = await startStore(aPayload({ chapters }))
  const setup = useReviewSetup()
  await setup.resetDialog()
  expect(setup.cost.value).toContain('约 2 次 AI 调用')
  setup.type.value = 'deep'
  expect(setup.cost.value).toContain('约 3 次 AI 调用')
  setup.scope.value = 'full-book'
  expect(setup.cost.value).toContain('约 11 次 AI 调用')
  const bill = { model: store.appSettings.model, usage: { cachedInputTokens: 900 } }
  store.appendAiRun(store.selectedProjectId, normalizeAiRun(bill))
  expect(setup.cost.value).toContain('约 12 次 AI 调用')
})
