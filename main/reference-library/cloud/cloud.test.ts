/*
 * Runs the library's channels against a local cloud with two signed-in accounts, then tests
 * packages directly without any cloud. The first group follows a book through upload, download,
 * refusal, removal and the late arrival of its text, with each opened library standing for one
 * machine. The second group builds packages with `packed` and changes single members to show what
 * the content hash covers, which packages are refused and when a contract counts as complete.
 */
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { startLocalCloud } from '@local-cloud/start'
import type { CloudClient } from '@main/cloud/client'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { aKnowledgeDocument, aPayload, aProject } from '@shared/testing/builders'
import type { UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { registerDeconstructionCloudChannels } from './channels'
import { buildPackage } from './package'
import { openReceivedPackage } from './received-package'

const NOTHING_HELD = { projects: [], referenceWorks: [], knowledgeDocuments: [] }

/**
 * The status `complete` is only the work's claim. With too few documents behind it the manifest
 * lowers it to `partial`, which the first test relies on.
 */
const aWork = (metadata: UnknownRecord = {}): ReferenceWork => ({
  id: 'work',
  title: '灯船',
  source: 'TXT',
  notes: '',
  fileName: '灯船.txt',
  metadata: { workKind: 'novel-short', contractStatus: 'complete', ...metadata },
})

/**
 * The fixed creation time matters because documents are hashed whole: two packages built moments
 * apart must get the same hash.
 */
const aDocument = (members: Partial<KnowledgeDocument> = {}) =>
  aKnowledgeDocument({
    id: 'node',
    title: '第1章',
    sourceType: 'reference-beat-unit',
    content: '渡口的灯亮了',
    createdAt: '2026-03-01T08:00:00.000Z',
    ...members,
  })

/**
 * Every call opens a workspace of its own, so two libraries on the same client act as two machines
 * of one account.
 */
async function openLibrary(client: Pick<CloudClient, 'duskmereCloudFetch'>, payload = aPayload()) {
  const { channels, store } = await openSeededWorkspace(payload)
  const cloudFetch = client.duskmereCloudFetch
  registerDeconstructionCloudChannels(channels, { workspace: store, cloudFetch, appVersion: '1.2.3' })
  return { ...channels, texts: store.referenceTexts }
}

/**
 * The second client gets its own directory and credentials, so its login does not replace the
 * first account's session.
 */
async function startTwoAuthors() {
  const dataDir = temporaryDirectory()
  const { cloud, client, startClient } = await startSignedIn({ dataDir })
  const reader = startClient({ directory: temporaryDirectory(), credentials: createMemoryCredentials() })
  await reader.loginDuskmere({ username: '读者', password: 'other' })
  return { cloud, dataDir, client, reader }
}

test('another account fetches work, documents and raw text, also after a restart of the cloud', async () => {
  const { cloud, dataDir, client, reader } = await startTwoAuthors()
  const author = await openLibrary(client)
  // The byte order mark, the leading blank and the final line break are there to be lost if any
  // step trims or decodes the text carelessly.
  const original = '\uFEFF 第1章 渡口\n灯亮了。\n'
  await author.texts.write('work', original)
  // These links mean something in the author's workspace only. The reader has no project `p1`, so
  // the project id must come out blank.
  const referenceWork = aWork({ projectId: 'p1', longTextJobId: 'job', longTextProjectId: 'p1' })
  const knowledgeDocuments = [aDocument({ metadata: { longTextPublicationId: 'theirs' } })]
  const uploaded = await author.invoke('submitDeconstructionCloudPackage', { referenceWork, knowledgeDocuments })
  expect(uploaded).toMatchObject({ result: { originalUploaded: true, hasFingerprint: false } })
  const { cloudBookId, originalHash } = uploaded.success ? uploaded.result : expect.fail()
  // A new cloud starts on the same directory, so the answers below come from what was stored, not
  // from memory.
  await cloud.stop()
  onTestFinished((await startLocalCloud({ dataDir })).stop)

  // The reader holds a work of the same id with a long-text job of its own. That link must outlive
  // the download, while the uploader's job and long-text project are dropped.
  const held = { referenceWorks: [aWork({ longTextJobId: 'own' })], projects: [aProject({ id: 'p2' })] }
  const other = await openLibrary(reader, aPayload({}, held))
  expect(await other.invoke('fetchDeconstructionCloudCatalog', undefined)).toMatchObject({
    catalog: [{ cloudBookId, title: '灯船', documentCount: 1, originalAttachment: { exists: true } }],
  })
  const fetched = await other.invoke('downloadDeconstructionCloudPackage', cloudBookId)
  const { referenceWork: work, knowledgeDocuments: documents } = fetched.success ? fetched.result : expect.fail()
  // `partial` comes from the manifest: the single beat unit does not bear out the `complete` in
  // the work's metadata, and the manifest's word replaces it.
  expect(work.metadata).toMatchObject({ projectId: '', longTextJobId: 'own', contractStatus: 'partial' })
  expect(work.metadata).not.toHaveProperty('longTextProjectId')
  expect(documents).toMatchObject([
    { id: 'node', projectId: '', metadata: { projectId: '', remoteDocumentId: 'node' } },
  ])
  expect(documents[0]?.metadata).not.toHaveProperty('longTextPublicationId')

  const fetchText = (referenceWorkId: string, expectedHash: string) =>
    other.invoke('downloadDeconstructionOriginal', { cloudBookId, referenceWorkId, expectedHash })
  // A well-formed but wrong hash, a work id that leaves the directory and finally the right pair:
  // only the last may store the text.
  expect(await fetchText('work', 'f'.repeat(64))).toMatchObject({ error: '原文附件校验失败，内容 hash 不一致。' })
  expect(await fetchText('../work', originalHash)).toMatchObject({ success: false })
  expect(await fetchText('work', originalHash)).toMatchObject({ success: true })
  expect(await other.texts.read('work')).toBe(original)
})

test('only the uploader changes a book or takes it down, and a refusal says why', async () => {
  const { client, reader } = await startTwoAuthors()
  const [author, other] = [await openLibrary(client), await openLibrary(reader)]
  // The given `remoteBookId` becomes the book's id, so both accounts aim at the same book. The
  // work carries no `downloadedAt`, so the other account's 403 is not followed by a second try
  // under a new id.
  const own = { referenceWork: aWork({ remoteBookId: 'book' }), knowledgeDocuments: [aDocument()] }
  const submit = (library: typeof author) => library.invoke('submitDeconstructionCloudPackage', own)
  expect(await submit(author)).toMatchObject({ result: { cloudBookId: 'book', originalUploaded: false } })
  expect(await submit(other)).toMatchObject({ error: expect.stringMatching(/^云端共享失败：这部作品由其他账号共享/) })
  expect(await other.invoke('deleteDeconstructionCloudBook', 'book')).toMatchObject({
    error: expect.stringMatching(/^删除云端拆书包失败：/),
  })
  // The blanks around the id are trimmed before it goes into the path.
  expect(await author.invoke('deleteDeconstructionCloudBook', ' book ')).toEqual({ success: true })
  // A book that was taken down stays listed as `deleted`, although its package can no longer be
  // fetched.
  expect(await other.invoke('fetchDeconstructionCloudCatalog', undefined)).toMatchObject({
    catalog: [{ cloudBookId: 'book', status: 'deleted', isOwn: false }],
  })
  expect(await other.invoke('downloadDeconstructionCloudPackage', 'book')).toMatchObject({
    error: '下载拆书包失败：这个拆书包已下架',
  })
  // Submitting again under the same id brings the uploader's book back.
  await submit(author)
  expect(await other.invoke('downloadDeconstructionCloudPackage', 'book')).toMatchObject({ success: true })
  expect(await other.invoke('downloadDeconstructionCloudPackage', ' ')).toMatchObject({ error: '缺少云端拆书包 ID' })
})

test('the text of a fetched book comes when it is read, so the book never loses it in the cloud', async () => {
  const { client } = await startTwoAuthors()
  const author = await openLibrary(client)
  await author.texts.write('work', '第1章 渡口')
  const own = { referenceWork: aWork({ remoteBookId: 'book' }), knowledgeDocuments: [aDocument()] }
  await author.invoke('submitDeconstructionCloudPackage', own)

  // A new machine holds the fetched work but not its text, which makes the first read go to the
  // cloud.
  const openNewMachine = async () => {
    const fetched = await author.invoke('downloadDeconstructionCloudPackage', 'book')
    const { referenceWork, knowledgeDocuments } = fetched.success ? fetched.result : expect.fail()
    const library = await openLibrary(client, aPayload({}, { referenceWorks: [referenceWork] }))
    const submit = () => library.invoke('submitDeconstructionCloudPackage', { referenceWork, knowledgeDocuments })
    return { ...library, submit }
  }
  // The text was never read on this machine beforehand. It is uploaded because submitting reads
  // it, and reading fetches it.
  expect(await (await openNewMachine()).submit()).toMatchObject({ result: { originalUploaded: true } })
  // Both machines fetch the book before it is taken down, but only `reader` also reads the text in
  // time. `late` then finds it gone and submits without it instead of failing.
  const [reader, late] = [await openNewMachine(), await openNewMachine()]
  expect(await reader.texts.read('work')).toBe('第1章 渡口')
  await author.invoke('deleteDeconstructionCloudBook', 'book')
  expect(await late.submit()).toMatchObject({ result: { originalUploaded: false } })
})

test('whoever goes on with a fetched book shares it as their own', async () => {
  const { client, reader } = await startTwoAuthors()
  const [author, other] = [await openLibrary(client), await openLibrary(reader)]
  const own = { referenceWork: aWork({ remoteBookId: 'book' }), knowledgeDocuments: [aDocument()] }
  await author.invoke('submitDeconstructionCloudPackage', own)
  const fetched = await other.invoke('downloadDeconstructionCloudPackage', 'book')
  const { referenceWork, knowledgeDocuments } = fetched.success ? fetched.result : expect.fail()
  // Called without arguments it sends the book just as it was fetched, which stays refused. One
  // document without `downloadedAt` is enough to turn it into a book of its own.
  const submit = (...more: KnowledgeDocument[]) =>
    other.invoke('submitDeconstructionCloudPackage', {
      referenceWork,
      knowledgeDocuments: [...knowledgeDocuments, ...more],
    })
  expect(await submit()).toMatchObject({ error: expect.stringContaining('由其他账号共享') })
  const shared = await submit(aDocument({ id: 'more' }))
  const { cloudBookId } = shared.success ? shared.result : expect.fail()
  // The new book counts the fetched document and the added one, 1 + 1 = 2, and the author's book
  // still has its 1.
  expect(await author.invoke('fetchDeconstructionCloudCatalog', undefined)).toMatchObject({
    catalog: [
      { cloudBookId, documentCount: 2, isOwn: false },
      { cloudBookId: 'book', documentCount: 1, isOwn: true },
    ],
  })
})

/**
 * The summary ends in half a surrogate pair, as a text cut inside an emoji does. The round trip
 * through JSON gives the package the form in which it arrives, and its hash must still match then.
 */
const packed = (
  metadata: UnknownRecord = {},
  documents = [aDocument({ summary: '断在\uD83D' })],
  version = '1.2.3',
) => {
  const work = { referenceWork: aWork(metadata), knowledgeDocuments: documents }
  const built = buildPackage(work, { exists: false, size: 0, hash: '' }, version)
  return JSON.parse(JSON.stringify(built)) as UnknownRecord & typeof built
}

test('the content hash covers the content, and nothing that the cloud adds', () => {
  const { contentHash } = packed({ remoteBookId: 'book' })
  // The book id equals that of the first package because it is hashed as `cloudBookId`. The other
  // members must drop out of the hash.
  const remote = {
    remoteBookId: 'book',
    remoteHash: 'x',
    downloadedAt: 'x',
    fingerprintSyncedAt: 'x',
    cloudSyncedAt: 'x',
  }
  expect(packed(remote).contentHash).toBe(contentHash)
  // One change each: a metadata key the cloud does not use, a document's content, the app version.
  // Passing `undefined` keeps the default documents. Together with the first hash that makes 4
  // different values.
  const others = [
    packed({ remoteBookId: 'book', note: 1 }),
    packed({ remoteBookId: 'book' }, [aDocument({ content: '改' })]),
    packed({ remoteBookId: 'book' }, undefined, '1.2.4'),
  ]
  expect(new Set([contentHash, ...others.map((each) => each.contentHash)]).size).toBe(4)
})

test('a received package is checked before anything is taken from it', () => {
  const open = (changed: UnknownRecord) => openReceivedPackage({ ...packed(), ...changed }, NOTHING_HELD)
  // The unchanged package is the control. A package without a manifest opens too, since the
  // manifest is not hashed and the records' own contract status is used instead.
  for (const changed of [{}, { manifest: undefined }]) expect(open(changed).knowledgeDocuments).toHaveLength(1)
  // The uploader had imported the book before, and its documents name that import.
  const older = packed({}, [aDocument({ metadata: { referenceWorkId: 'earlier' } })])
  expect(open(older).knowledgeDocuments[0]?.metadata.referenceWorkId).toBe(open(older).referenceWork.id)
  // The checks run in the order version, hash format, shape, hash value. An upper-case hash
  // therefore passes the format and fails the exact comparison, while `null` documents are
  // reported as incomplete before anything is hashed.
  for (const [changed, error] of [
    [{ schemaVersion: 2 }, '不支持的拆书包版本：2'],
    [{ contentHash: 'abc' }, '拆书包缺少有效内容 hash。'],
    [{ contentHash: packed().contentHash.toUpperCase() }, '拆书包校验失败，内容 hash 不一致。'],
    [{ referenceWork: { ...aWork(), title: '灯舟' } }, '拆书包校验失败，内容 hash 不一致。'],
    [{ knowledgeDocuments: null }, '拆书包内容不完整，缺少参考作品或拆书文档。'],
  ] as const) {
    expect(() => open(changed)).toThrow(error)
  }
})

test('a complete contract bears out, and a fingerprint counts as the style', () => {
  const output = (id: string, sourceType: KnowledgeDocument['sourceType'], members = {}) =>
    aDocument({ id, sourceType, ...members })
  const documents = [
    output('report', 'reference-contract'),
    output('node', 'reference-beat-unit'),
    output('style', 'reference-summary', { keywords: ['作者风格指纹'] }),
  ]
  // The structure counts are vouched for by metadata alone, and the episode map, which is not
  // named here, stays false.
  const counted = { primaryOutputs: { structureCounts: true } }
  expect(packed(counted, documents).manifest).toMatchObject({
    contractStatus: 'complete',
    requiredOutputs: { styleProfile: true, structureCounts: true, episodeMap: false },
  })
  // The full report is swapped for one that covers the plot only, which no longer bears out
  // `complete`.
  const plotOnly = [...documents.slice(1), output('report', 'reference-contract', { metadata: { plotOnly: true } })]
  expect(packed(counted, plotOnly).manifest.contractStatus).toBe('partial')
})
