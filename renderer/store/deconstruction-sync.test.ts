import { startStore } from '@renderer/testing/store-fixture'
import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { pass, useFakeClock } from './testing'

useFakeClock()

const notice = { referenceWorkId: 'work', remoteBookId: 'book', remoteHash: 'hash', documentIds: ['k1'] }
const work = { id: 'work', title: '灯船', source: '', notes: '', fileName: '', metadata: { kept: 1 } }

it('marks a work and its documents as soon as they arrive, but does not wait for ever', async () => {
  const { store } = await startStore()
  store.handleDeconstructionCloudSynced(notice)
  store.upsertReferenceWork(work)
  await pass(500)
  expect(store.referenceWorks).toMatchObject([{ metadata: { kept: 1, remoteBookId: 'book', fingerprintCount: 0 } }])
  store.mergeKnowledgeDocuments([aKnowledgeDocument(), aKnowledgeDocument({ id: 'k2' })])
  await pass(500)
  expect(store.knowledgeDocuments.map(({ metadata }) => metadata.remoteDocumentId)).toEqual(['k1', undefined])

  store.handleDeconstructionCloudSynced({ ...notice, referenceWorkId: 'late' })
  await pass(5000)
  store.upsertReferenceWork({ ...work, id: 'late' })
  await pass(5000)
  expect(store.referenceWorks.at(-1)?.metadata).toEqual({ kept: 1 })
})
