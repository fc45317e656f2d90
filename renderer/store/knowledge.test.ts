import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { expect, it } from 'vitest'
import { settle, useFakeClock } from './testing'

useFakeClock()

const documents = (...list: object[]) =>
  normalizeKnowledgeDocuments(list.map((fields) => ({ title: '文档', content: '内容', ...fields })))
const ids = (list: { id: string }[]) => list.map(({ id }) => id)

it('lets a merged document replace those of its id or its source', async () => {
  const { store } = await startStore()
  const file = { sourceTitle: '书', fileName: '书.txt' }
  store.mergeKnowledgeDocuments(
    documents(
      { id: 'same-id' },
      { id: 'old-key', projectId: 'p2', metadata: { documentKey: 'k' } },
      { id: 'old-file', projectId: 'p1', metadata: file },
      { id: 'other-project', projectId: 'p2', metadata: file },
    ),
  )
  store.mergeKnowledgeDocuments(
    documents(
      { id: 'same-id' },
      { id: 'new-key', projectId: 'p1', metadata: { documentKey: 'k' } },
      { id: 'new-file', projectId: 'p1', metadata: file },
    ),
  )
  expect(ids(store.knowledgeDocuments)).toEqual(['other-project', 'same-id', 'new-key', 'new-file'])
})

it('offers the documents of the selected works, and keeps apart two works of one title', async () => {
  const library = libraryOf(1, 1)
  library.projects[0]!.selectedReferenceWorkIds = ['a']
  library.referenceWorks = normalizeReferenceWorks(['a', 'b'].map((id) => ({ id, title: '同名' })))
  const ofWork = (id: string, referenceWorkId?: string, title = '同名') => ({
    id,
    title,
    sourceType: 'reference-summary',
    metadata: { referenceWorkId },
  })
  library.knowledgeDocuments = documents(
    ofWork('of-a', 'a'),
    ofWork('of-b', 'b', '同名 风格指纹'),
    ofWork('of-a-teammate', 'theirs', '同名 风格指纹'),
    ofWork('by-title'),
  )
  const { store, host } = await startStore(library)
  expect(ids(store.projectKnowledgeDocuments)).toEqual(['of-a', 'by-title'])
  expect(store.referenceWorks.map(({ metadata }) => metadata.fingerprintCount)).toEqual([undefined, 1])

  store.removeReferenceWork('a')
  await settle()
  expect([store.currentProject?.selectedReferenceWorkIds, store.projectKnowledgeDocuments]).toEqual([[], []])
  expect(host.storage.payload.__explicitCloudDeletes).toHaveLength(2)

  store.removeKnowledgeDocuments(['of-b'])
  expect(store.referenceWorks.map(({ metadata }) => metadata.hasFingerprint)).toEqual([false])
})

it('lends the style of no other book once the main style is deleted', async () => {
  const library = libraryOf(1, 1)
  library.referenceWorks = normalizeReferenceWorks(['style', 'plot', 'more'].map((id) => ({ id, title: id })))
  library.projects[0]!.selectedReferenceWorkIds = ['style', 'plot', 'more']
  const { store } = await startStore(library)
  const left = ['style', 'more', 'plot'].map((id) => {
    store.removeReferenceWork(id)
    return store.currentProject?.selectedReferenceWorkIds
  })
  expect(left).toEqual([['style', 'plot', 'more'], ['style', 'plot'], []])
})

it('rewrites a constraint in its place and keeps what the change does not name', async () => {
  const { store } = await startStore()
  store.upsertProjectConstraint({ title: '禁忌', content: '不', locked: false, scope: '第一卷' })
  store.upsertProjectConstraint({ id: store.projectConstraints[0]?.id, title: '禁忌', content: '字'.repeat(500) })
  expect(store.projectConstraints).toMatchObject([
    { summary: '字'.repeat(180), metadata: { scope: '第一卷', weight: 'core', locked: false } },
  ])
})

it('keeps the last 200 runs, a repeated one in its place', async () => {
  const { store } = await startStore()
  for (let index = 0; index <= 200; index += 1) store.appendAiRun('p1', normalizeAiRun({ id: `run-${index}` }))
  store.appendAiRun('p1', { ...normalizeAiRun({ id: 'run-1' }), usage: { promptTokens: -5 } })
  expect(store.aiRuns).toHaveLength(200)
  expect(store.aiRuns[0]).toMatchObject({ id: 'run-1', projectId: 'p1', usage: { promptTokens: 0 } })
})
