/*
 * Tests the cloud library store against platform calls whose answers each test sets itself. A
 * shared helper starts the app store with one work, w1, and its documents d1 and d2, and gathers
 * the messages as text in a list. The tests then upload, download or take down a book and look at
 * what the library holds afterwards and what the author was told. Several of them turn on ids and
 * keys that clash between a package and the library, or on which side has the newer version.
 */
import { startStore } from '@renderer/testing/store-fixture'
import { createAdaptationRun } from '@shared/adaptation/run'
import { buildAdaptationRunDocument } from '@shared/adaptation/run-document'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { buildReferenceAssetLibraries } from '@shared/knowledge/asset-library'
import { buildKnowledgeCenterState } from '@shared/knowledge/center'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { aKnowledgeDocument, aPayload } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { type CloudMessages, useCloudLibrary } from './use-cloud-library'

/**
 * Already bound to a cloud book and flagged as one that came with an adaptation, which is what
 * withoutAdaptation looks for on upload.
 */
const [work] = normalizeReferenceWorks([
  { id: 'w1', title: '官船', metadata: { remoteBookId: 'decon-adapt-r1', adaptationAssetPackage: true } },
])
const [foreign] = normalizeReferenceWorks([{ id: 'w9', title: '夜航图', metadata: { remoteBookId: 'book-9' } }])

/**
 * The metadata is merged first and put last, so members may change single entries without losing
 * the others. By default a document belongs to w1 and gets a key made from its id, such as key-d1.
 */
function aDocument(id: string, members: Partial<KnowledgeDocument> = {}): KnowledgeDocument {
  const metadata = { referenceWorkId: 'w1', documentKey: `key-${id}`, ...members.metadata }
  return aKnowledgeDocument({ projectId: '', sourceType: 'reference-summary', ...members, id, metadata })
}

const confirm = async () => true

const aRunOf = (referenceWorkId: string) => ({
  id: 'r1',
  referenceWorkId,
  sourceTitle: '夜航图',
  sourceContentHash: 'h',
})

async function open(members: Partial<PlatformApi>) {
  const payload = aPayload({}, { referenceWorks: [work], knowledgeDocuments: [aDocument('d1'), aDocument('d2')] })
  const { store } = await startStore(payload, members)
  const toasts: string[] = []
  const showAs = (kind: string) => (text: string) => toasts.push(`${kind}: ${text}`)
  const messages: CloudMessages = {
    success: showAs('success'),
    warning: showAs('warning'),
    error: showAs('error'),
  }
  // Searches the store anew at each call, so it shows what an upload or download has left there.
  const document = (id: string) => store.knowledgeDocuments.find((each) => each.id === id)
  return { store, cloud: useCloudLibrary(), toasts, messages, document }
}

test('an upload marks what was sent and keeps what was edited, added or deleted meanwhile', async () => {
  // Held open by hand, so that the edits below fall between the sending and the answer.
  const sent = deferred<AnswerOf<'submitDeconstructionCloudPackage'>>()
  const submitDeconstructionCloudPackage = vi.fn(() => sent.promise)
  const { store, cloud, toasts, messages, document } = await open({ submitDeconstructionCloudPackage })
  const [asset] = buildReferenceAssetLibraries(
    store.referenceWorks,
    buildKnowledgeCenterState(store.knowledgeDocuments).documents,
  )
  const upload = cloud.handleManualCloudUpload(asset!, messages)
  // Begun while the first still waits: uploadingAssetId is set, so this one returns and the
  // platform is called once.
  void cloud.handleManualCloudUpload(asset!, messages)
  store.upsertReferenceWork({ ...work!, notes: '改过' })
  store.mergeKnowledgeDocuments([aDocument('d1', { content: '改过' }), aDocument('d3', { keywords: ['风格指纹'] })])
  store.removeKnowledgeDocuments(['d2'])
  sent.resolve({
    success: true,
    result: {
      cloudBookId: 'book-1',
      contentHash: 'hash',
      originalUploaded: true,
      originalHash: '',
      originalSize: 0,
      hasFingerprint: false,
      fingerprintCount: 0,
    },
  })
  await upload

  // The book that it came from has its adaptation, and must keep it.
  expect(submitDeconstructionCloudPackage).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ referenceWork: expect.objectContaining({ metadata: { remoteBookId: '' } }) }),
  )
  expect(toasts).toEqual(['success: 已上传《官船》到云端拆书库。'])
  // The answer gives hasFingerprint as false, yet true is expected: by now d3 is here with the
  // keyword 风格指纹.
  expect(store.referenceWorks).toMatchObject([
    { notes: '改过', metadata: { remoteBookId: 'book-1', hasFingerprint: true } },
  ])
  expect(store.referenceWorks[0]?.metadata).not.toHaveProperty('adaptationAssetPackage')
  // Marked as uploaded although its content was changed: the mark goes by the ids that were sent,
  // so d3 gets none.
  expect(document('d1')).toMatchObject({ content: '改过', metadata: { remoteHash: 'hash', remoteDocumentId: 'd1' } })
  expect(document('d2')).toBeUndefined()
  expect(document('d3')?.metadata).not.toHaveProperty('remoteBookId')
})

// The package's d1 clashes twice, by its id with d1 and by its key with d2. It is therefore
// renamed to w9-d1 with the key w9::key-d2, while n1 keeps its id and the run document is left out
// of the library.
test('a package brings its own documents, and replaces none of another work', async () => {
  const knowledgeDocuments = [
    aDocument('d1', { content: '别人的', metadata: { referenceWorkId: 'w9', documentKey: 'key-d2' } }),
    aDocument('n1', { metadata: { referenceWorkId: 'w9' } }),
    aDocument('run', { metadata: { referenceWorkId: 'w9', adaptationRunPackage: 'adaptation-run-v1' } }),
  ]
  const answer = { success: true, result: { referenceWork: foreign!, knowledgeDocuments } } as const
  const { store, cloud, toasts, messages, document } = await open({
    downloadDeconstructionCloudPackage: async () => answer,
  })
  const entry = { cloudBookId: 'book-9', title: '夜航图' }
  const idsAfterDownload = async () => {
    await cloud.downloadCloudAsset(entry, messages, confirm)
    return store.knowledgeDocuments.map(({ id }) => id).sort()
  }
  expect(await idsAfterDownload()).toEqual(['d1', 'd2', 'n1', 'w9-d1'])
  // The second time w9-d1 and n1 count as documents of the same book, so the same renaming leads
  // back to them and nothing is doubled.
  expect(await idsAfterDownload()).toEqual(['d1', 'd2', 'n1', 'w9-d1'])
  expect(document('d1')?.content).not.toBe('别人的')
  expect(toasts).toEqual(['success: 已获取《夜航图》', 'success: 已获取《夜航图》'])
})

// The package bears the id w1 but another remoteBookId, so its documents are told apart by the
// book: d1 becomes book-9-d1, d2 has the same content as the one here and is dropped, and d3
// clashes with nothing.
test('a book of somebody who went on with the author’s work replaces nothing of it', async () => {
  const at = (id: string, content: string) =>
    aDocument(id, { updatedAt: '2099', content, metadata: { remoteBookId: 'book-9' } })
  const referenceWork = { ...work!, title: '别人的官船', metadata: { remoteBookId: 'book-9' } }
  const { store, cloud, messages, document } = await open({
    downloadDeconstructionCloudPackage: async () => ({
      success: true,
      result: {
        referenceWork,
        knowledgeDocuments: [at('d1', '别人的'), at('d2', document('d2')!.content), at('d3', '新')],
      },
    }),
  })
  for (let time = 0; time < 2; time++) await cloud.downloadCloudAsset({ cloudBookId: 'book-9' }, messages, confirm)
  expect(store.knowledgeDocuments.map(({ id }) => id).sort()).toEqual(['book-9-d1', 'd1', 'd2', 'd3'])
  expect(document('d1')?.content).not.toBe('别人的')
  expect(store.referenceWorks[0]?.title).toBe('官船')
})

test('a package that is fetched again leaves what was made here since', async () => {
  const at = (updatedAt: string, content: string) => ({ updatedAt, content, metadata: { remoteBookId: 'book-9' } })
  const own = { referenceWork: { ...work!, notes: '云端的旧档案' } }
  const { store, cloud, toasts, messages, document } = await open({
    downloadDeconstructionCloudPackage: async () => ({
      success: true,
      result: { ...own, knowledgeDocuments: [aDocument('d1', at('2031', '旧')), aDocument('d2', at('2033', '新'))] },
    }),
  })
  // Both documents here date from 2032. The package's d1 of 2031 is older and stays out, its d2 of
  // 2033 is taken. One newer document here is enough to keep the held work as well, so the notes
  // from the cloud do not arrive.
  store.mergeKnowledgeDocuments([aDocument('d1', at('2032', '重拆')), aDocument('d2', at('2032', '重拆'))])
  await cloud.downloadCloudAsset({ cloudBookId: 'book-9', title: '官船' }, messages, confirm)
  expect([document('d1')?.content, document('d2')?.content]).toEqual(['重拆', '新'])
  expect(store.referenceWorks[0]?.notes).not.toBe('云端的旧档案')
  expect(toasts).toEqual(['success: 已获取《官船》；本机有 1 篇文档比云端的新，已保留'])
})

test('what the uploader has taken out goes here too, if the author agrees, but never what was made here', async () => {
  const metadata = { remoteBookId: 'book-9', referenceWorkId: 'w9' }
  const fetched = { ...metadata, downloadedAt: '2030' }
  let ids = ['a', 'b', 'c']
  const { store, cloud, messages } = await open({
    downloadDeconstructionCloudPackage: async () => ({
      success: true,
      result: { referenceWork: foreign!, knowledgeDocuments: ids.map((id) => aDocument(id, { metadata: fetched })) },
    }),
  })
  const entry = { cloudBookId: 'book-9', title: '夜航图' }
  const idsAfterDownload = async (agrees: boolean) => {
    await cloud.downloadCloudAsset(entry, messages, async () => agrees)
    return store.knowledgeDocuments.map(({ id }) => id).sort()
  }
  await idsAfterDownload(true)
  // This version of c has no downloadedAt and so counts as made here; it stays although the next
  // package no longer has it.
  store.mergeKnowledgeDocuments([aDocument('c', { metadata })])
  ids = ['a']
  // Both b and c are missing from the package, but only b is offered for removal. A refusal keeps
  // it, and the next download asks again.
  expect(await idsAfterDownload(false)).toEqual(['a', 'b', 'c', 'd1', 'd2'])
  expect(await idsAfterDownload(true)).toEqual(['a', 'c', 'd1', 'd2'])
})

// The packaged run is of 2031. It is saved when no run r1 is here, or when it is newer and the
// package's book is the one of that run, decon-adapt-r1. In the last row it is newer too, but
// book-9 is not that book.
test.each([
  ['no run of that id is here', 'book-9', null, true],
  ['the run here is older', 'decon-adapt-r1', { updatedAt: '2030' }, true],
  ['the run here was edited since', 'decon-adapt-r1', { updatedAt: '2032' }, false],
  ['somebody else went on with the run here', 'book-9', { updatedAt: '2030' }, false],
])('a package may bring its run: %s', async (_, remoteBookId, held, isSaved) => {
  const run = { ...createAdaptationRun(aRunOf('w9')), updatedAt: '2031' }
  const saveAdaptationRun = vi.fn<PlatformApi['saveAdaptationRun']>(async () => ({ success: true, result: run }))
  const original = { remoteBookId, hasOriginalAttachment: true, originalAttachmentHash: 'hash' }
  const referenceWork = { ...foreign!, metadata: original }
  const { store, cloud, toasts, messages } = await open({
    downloadDeconstructionCloudPackage: async () => ({
      success: true,
      result: { referenceWork, knowledgeDocuments: [buildAdaptationRunDocument(run)] },
    }),
    getAdaptationRun: async () => ({ success: true, result: held && { ...run, ...held } }),
    saveAdaptationRun,
    readReferenceNovelText: async () => ({ success: false }),
    // Gives the id it was asked for back as the error, so the warning shows that the text was
    // wanted for w9.
    downloadDeconstructionOriginal: async ({ referenceWorkId }) => ({ success: false, error: referenceWorkId }),
  })
  await cloud.downloadCloudAsset({ cloudBookId: 'book-9', title: '夜航图' }, messages, confirm)
  expect(saveAdaptationRun).toHaveBeenCalledTimes(isSaved ? 1 : 0)
  expect(store.knowledgeDocuments).toHaveLength(2)
  expect(toasts).toEqual([
    'warning: 改编运行已恢复，但原文附件未能下载：w9',
    'success: 已获取《夜航图》，可继续改编拆书。',
  ])
})

test('a run that bears the id of another work’s run does not replace it, and one that cannot be kept brings nothing', async () => {
  const run = createAdaptationRun(aRunOf('w9'))
  const held = vi.fn<PlatformApi['getAdaptationRun']>()
  const saveAdaptationRun = vi.fn<PlatformApi['saveAdaptationRun']>(async () => ({ success: false, error: '超过上限' }))
  const { store, cloud, toasts, messages } = await open({
    downloadDeconstructionCloudPackage: async () => ({
      success: true,
      result: { referenceWork: foreign!, knowledgeDocuments: [buildAdaptationRunDocument(run)] },
    }),
    getAdaptationRun: held,
    saveAdaptationRun,
  })
  const entry = { cloudBookId: 'book-9', title: '夜航图' }
  // No run is held, so the save is tried and refused. That happens before the store is written,
  // and the work stays out.
  held.mockResolvedValueOnce({ success: true, result: null })
  await cloud.downloadCloudAsset(entry, messages, confirm)
  expect(store.referenceWorks).toHaveLength(1)
  // Here r1 exists but belongs to w1: nothing is saved, the work is taken in, and the message does
  // not offer to go on with the adaptation.
  held.mockResolvedValueOnce({ success: true, result: createAdaptationRun(aRunOf('w1')) })
  await cloud.downloadCloudAsset(entry, messages, confirm)
  expect(saveAdaptationRun).toHaveBeenCalledOnce()
  expect(toasts).toEqual(['error: 超过上限', 'success: 已获取《夜航图》'])
})

test('a refused take-down leaves the book in the list', async () => {
  const catalog = [{ cloudBookId: 'book-1', title: '官船' }]
  const { cloud, toasts, messages } = await open({
    fetchDeconstructionCloudCatalog: async () => ({ success: true, catalog }),
    deleteDeconstructionCloudBook: async () => ({ success: false, error: '没有权限' }),
  })
  await cloud.refreshCloudCatalog(messages)
  await cloud.deleteCloudAsset(catalog[0]!, messages, async () => true)
  expect(toasts).toEqual(['success: 云端拆书库已刷新', 'error: 没有权限'])
  // The entry would go only after the cloud had agreed. The id is cleared in either case, or no
  // further take-down could begin.
  expect(cloud.catalog).toEqual(catalog)
  expect(cloud.deletingBookId).toBe('')
})
