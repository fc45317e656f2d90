import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'

test.for([
  ['chapter-assistant', [{ projectId: 'p2', title: '设定', summary: '剑在井底' }]],
  ['style-fingerprint-extract', []],
] as const)('a run of %s is logged once in its own project, with what it produced', async ([task, documents]) => {
  const { store, bridge } = await startStore(libraryOf(1, 1))
  const producedKnowledgeDocuments = [
    { id: 'fact', title: ' 设定 ', content: '剑在井底', sourceType: 'canon-fact' },
    { title: '空白', content: ' ', sourceType: 'canon-fact' },
  ]
  const meta = normalizeAiRun({ id: 'run', task, projectId: 'p2', producedKnowledgeDocuments })
  await store.ensureProjectWorkspace('p2')
  bridge.emit('onAiRunEvent', { projectId: '', meta })
  bridge.emit('onAiRunEvent', { projectId: '', meta })
  expect(store.aiRuns).toEqual([])
  expect(store.projectWorkspaces.p2?.aiRuns).toMatchObject([{ id: 'run' }])
  expect(store.knowledgeDocuments).toMatchObject(documents)
})

test('the issues of a chapter go with an empty report and with the chapter', async () => {
  const { store, bridge } = await startStore(libraryOf(3))
  const issues = [{ stage: 'pipeline', severity: 'warning', message: '未同步', detail: '' } as const]
  const report = { projectId: 'p1', chapterIndex: 1, generatedAt: '', issues }
  for (const chapterId of ['p1-c1', 'p1-c2', 'p1-c3'])
    bridge.emit('onChapterPostGenerationIssues', { ...report, chapterId })
  bridge.emit('onChapterPostGenerationIssues', { ...report, chapterId: 'p1-c1', issues: [] })
  store.deleteChapter('p1-c2')
  await nextTick()
  expect([...store.chapterPostGenerationIssues.keys()]).toEqual(['p1-c3'])
})

test('a proposal for a book on the shelf brings it, and is saved before the window closes', async () => {
  const { store, host, bridge } = await startStore(libraryOf(1, 1))
  const producedSettingProposal = { worldviewCreates: [{ type: '地理', title: '渡口', content: '一条船' }] }
  const run = normalizeAiRun({ id: 'run', task: 'global-assistant', projectId: 'p2' })
  // The host stores the runs themselves.
  bridge.emit('onAiRunEvent', { projectId: 'p2', meta: run })
  expect(host.api.loadWorkspace).toHaveBeenCalledOnce()
  bridge.emit('onAiRunEvent', { projectId: 'p2', meta: { ...run, producedSettingProposal } })
  await store.flushBeforeClose()
  expect(host.storage.payload.workspaces.p2).toMatchObject({
    globalAssistantSessions: [{ proposal: producedSettingProposal }],
    chapters: [{ id: 'p2-c1' }],
  })
})

test('a report about a chapter of a book on the shelf waits for its author', async () => {
  const { store, bridge } = await startStore(libraryOf(1, 1, 1))
  const issues = [{ stage: 'pipeline', severity: 'warning', message: '未同步', detail: '' } as const]
  for (const projectId of ['p2', 'p3', 'gone'])
    bridge.emit('onChapterPostGenerationIssues', {
      projectId,
      chapterId: `${projectId}-c1`,
      chapterIndex: 1,
      generatedAt: '',
      issues,
    })
  await store.openProject('p2')
  await nextTick()
  expect([...store.chapterPostGenerationIssues.keys()]).toEqual(['p2-c1', 'p3-c1'])
})
