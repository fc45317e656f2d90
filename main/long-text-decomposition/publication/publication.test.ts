import { openSeededWorkspace } from '@main/workspace/testing'
import { aPayload } from '@shared/testing/builders'
import { describe, expect, it } from 'vitest'
import { protectPendingLongTextPublications, withPendingLongTextPublications } from './protect'
import { publishReferenceDocuments } from './publish'

const document = { title: '概要', sourceType: 'reference-summary', sourceLabel: '', content: '渡口的故事' }
const REQUEST = {
  ...{ projectId: 'p1', jobId: 'job', resultId: 'result', publicationId: 'publication', sourceHash: 'hash' },
  referenceWorkId: 'work',
  documents: [
    { ...document, metadata: { projectId: 'p1', contractStatus: 'complete', reviewRequired: true } },
    document,
  ],
}

async function open() {
  const referenceWorks = [{ id: 'work', title: '雾港', source: '', notes: '', fileName: '', metadata: {} }]
  const workspace = await openSeededWorkspace({ ...aPayload(), referenceWorks })
  const steps = { beforeSave: protectPendingLongTextPublications, filterLoaded: withPendingLongTextPublications }
  workspace.store.steps.add('long-text', steps)
  const db = await workspace.store.ensureWorkspaceDb()
  return { ...workspace, publish: (changed = {}) => publishReferenceDocuments(db, { ...REQUEST, ...changed }) }
}

describe('published reference documents', () => {
  it('are refused as a whole when the request is wrong', async () => {
    const { publish, stored } = await open()
    for (const [changed, error] of [
      [{ jobId: ' job' }, 'ID无效'],
      [{ documents: [document, { ...document, sourceType: 'canon-fact' }] }, '知识发布请求无效'],
      [{ projectId: 'gone' }, '项目不存在'],
      [{ referenceWorkId: 'gone' }, '参考作品已删除或不存在'],
    ] as const) {
      expect(() => publish(changed)).toThrow(error)
    }
    expect((await stored()).knowledgeDocuments).toEqual([])
    publish()
    expect(() => publish({ documents: [document] })).toThrow('publicationId已对应不同结果／项目，拒绝覆盖')
  })

  it('are watched until a save has carried them, and stay deleted afterwards', async () => {
    const { publish, load, save, stored } = await open()
    const [first, second] = publish().documents
    expect(first).toMatchObject({ projectId: '', metadata: { contractStatus: 'partial', reviewRequired: false } })
    expect(first?.metadata).not.toHaveProperty('projectId')

    const page = await load()
    await save({ ...page, knowledgeDocuments: [] })
    expect((await stored()).knowledgeDocuments).toHaveLength(2)
    const withMetadata = (metadata = {}) => ({ ...page, knowledgeDocuments: [{ ...first!, metadata }, second!] })
    await expect(save(withMetadata({ longTextPublicationId: 'other' }))).rejects.toThrow('身份冲突')
    await save(withMetadata())
    expect(publish().documents[0]?.metadata.longTextPublicationId).toBe('publication')

    await save({ ...page, knowledgeDocuments: [second!] })
    expect(publish()).toMatchObject({ replayed: true, documents: [second], missingDocumentIds: [first?.id] })
  })
})
