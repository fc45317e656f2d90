import { startStore } from '@renderer/testing/store-fixture'
import { aPayload } from '@shared/testing/builders'
import { createReferenceLibrary } from '@shared/testing/reference-library'
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { selectReferenceAsset } from './selection'
import { useReferenceLibrary } from './use-library'

async function open() {
  const { store } = await startStore(aPayload({}, createReferenceLibrary({ works: 3, documentsPerWork: 4 })))
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    selectReferenceAsset('')
  })
  return { store, library: scope.run(useReferenceLibrary)! }
}

test('a search names the work and what happens in it', async () => {
  const { library } = await open()
  const found = (search: string) => {
    library.search = search
    return library.shownAssets.map(({ title }) => title)
  }
  expect(found('送信的人')).toHaveLength(3)
  expect(found('雾港 送信的人')).toEqual(['雾港来信'])
  expect(library.document?.document.title).toContain('雾港来信')
  expect(found(' 雾港 没有的词 ')).toEqual([])
})

test('what is read stays open while a run in the background files documents', async () => {
  const { store, library } = await open()
  const shown = () => [library.asset?.id, library.document?.document.id]
  const before = shown()
  const refile = (workId: string, id: string) => {
    const node = store.knowledgeDocuments.find(({ metadata }) => metadata.referenceWorkId === workId)!
    const metadata = { ...node.metadata, documentKey: id }
    store.mergeKnowledgeDocuments([
      { ...node, id, sourceType: 'reference-contract', metadata, updatedAt: '2027-01-01T00:00:00.000Z' },
    ])
  }
  refile('reference-2', 'of-another')
  expect(library.shownAssets[0]?.id).toBe('reference-2')
  expect(shown()).toEqual(before)
  refile(before[0]!, 'of-this')
  expect(library.documents[0]?.document.id).toBe('of-this')
  expect(shown()).toEqual(before)
})

test('documents that stand there twice can be looked through until none is left', async () => {
  const { store, library } = await open()
  const [first] = store.knowledgeDocuments
  const metadata = { ...first!.metadata, documentKey: 'again' }
  store.mergeKnowledgeDocuments([{ ...first!, id: 'again', metadata }])
  library.showsRepeated = true
  expect([library.repeatedCount, library.shownAssets.length, library.documents.length]).toEqual([2, 1, 2])
  store.removeKnowledgeDocuments(['again'])
  expect([library.showsRepeated, library.shownAssets.length]).toEqual([false, 3])
})
