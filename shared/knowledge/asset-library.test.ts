import { aKnowledgeDocument } from '@shared/testing/builders'
import type { UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { buildReferenceAssetLibraries, documentsOnlyOf, sanitizeReferenceKeywords } from './asset-library'
import { buildKnowledgeCenterState } from './center'
import { mainStyleChoices, mainStyleIdOf, mainStyleRefusal, selectWorks } from './main-style-choices'
import { IMPORT_OVERVIEW, normalizeReferenceStyleAnalysis } from './reference-works'
import type { KnowledgeDocument, ReferenceWork } from './types'

const aWork = (members: Partial<ReferenceWork> = {}): ReferenceWork => ({
  id: 'w1',
  title: '官船',
  source: '拆书导入',
  notes: '',
  fileName: '官船.txt',
  metadata: {},
  ...members,
})

let count = 0
function aDocument(
  sourceType: KnowledgeDocument['sourceType'],
  metadata: UnknownRecord = {},
  members: Partial<KnowledgeDocument> = {},
): KnowledgeDocument {
  const id = `d${++count}`
  return aKnowledgeDocument({ id, title: id, projectId: '', sourceType, metadata, ...members })
}

const librariesOf = (works: ReferenceWork[], documents: KnowledgeDocument[]) =>
  buildReferenceAssetLibraries(works, buildKnowledgeCenterState(documents).documents)

test('a document belongs to the work that it names, else to those of its title or file, else to none', () => {
  const works = [aWork(), aWork({ id: 'w2', title: '重生', fileName: '集纲.txt' }), aWork({ id: 'w3', title: '官船' })]
  const documents = [
    aDocument('reference-summary', { referenceWorkId: 'w1', sourceTitle: '官船' }),
    aDocument('reference-summary', { sourceTitle: '官 船' }),
    aDocument('reference-summary', { referenceWorkId: 'w1', sourceTitle: '重生', fileName: '集纲.txt' }),
    aDocument('reference-summary', { fileName: '集纲.TXT' }),
    aDocument('reference-summary', { sourceTitle: '重生之后' }),
    aDocument('reference-summary', { referenceWorkId: 'theirs', sourceTitle: '官船', fileName: '另一部.txt' }),
    aDocument('workflow-document', { sourceTitle: '官船' }),
  ]
  const [own, named, other, byFile, orphan, ofTeammate] = documents.map(({ id }) => id)
  const found = new Map(librariesOf(works, documents).map((each) => [each.id, new Set(each.relatedDocumentIds)]))
  expect(found).toEqual(
    new Map([
      ['w1', new Set([own, named, other])],
      ['w2', new Set([byFile])],
      ['w3', new Set([named])],
      ['reference-asset-重生之后', new Set([orphan])],
      ['theirs', new Set([ofTeammate])],
    ]),
  )
})

test('of two works with one title, the deletion of one leaves the other what names neither', () => {
  const works = [aWork(), aWork({ id: 'again' })]
  const documents = [
    aDocument('reference-summary', { sourceTitle: '官船' }),
    aDocument('reference-summary', { referenceWorkId: 'reference-asset-官船', sourceTitle: '官船' }),
    aDocument('reference-summary', { referenceWorkId: 'again' }),
  ]
  const again = librariesOf(works, documents).find(({ id }) => id === 'again')!
  expect(again.documentCount).toBe(3)
  expect(documentsOnlyOf(again, documents, works)).toEqual(documents.slice(2))
  expect(documentsOnlyOf(again, documents, works.slice(1))).toEqual(documents)
})

const file = { sourceTitle: '官船', referenceFileName: '官船.txt' }

test.each([
  ['title and file', {}, file, true],
  ['the title alone', {}, { sourceTitle: '官船' }, false],
  ['title and file of another text', { originalAttachmentHash: 'a' }, { ...file, originalAttachmentHash: 'b' }, false],
  ['the text', { originalAttachmentHash: 'a' }, { sourceTitle: '官船（上）', originalAttachmentHash: 'a' }, true],
  ['the book in the cloud', { remoteBookId: 'book' }, { remoteBookId: 'book' }, true],
])('what another machine has made of a book is that of the import here by %s', (_name, ofWork, ofDocument, isSame) => {
  const metadata = { referenceWorkId: 'on-another-machine', ...ofDocument }
  const document = aDocument('reference-style-profile', metadata, { title: '官船风格指纹' })
  const works = [aWork({ metadata: ofWork })]
  const libraries = librariesOf(works, [document])
  expect(libraries.find(({ id }) => id === 'w1')?.documentCount).toBe(isSame ? 1 : 0)
  expect(libraries).toHaveLength(isSame ? 1 : 2)
  const [choice] = mainStyleChoices({ referenceWorks: works, knowledgeDocuments: [document] }, false)
  expect(choice?.obstacle === '').toBe(isSame)
  // The other machine still has the book.
  expect(documentsOnlyOf(libraries.find(({ id }) => id === 'w1')!, [document], works)).toEqual([])
})

test("a team's copy of a book from the cloud reads what is here of the book, and lends it nothing", () => {
  const metadata = { remoteBookId: 'book' }
  const works = [aWork({ metadata }), aWork({ id: 'w1-p1', metadata }), aWork({ id: 'w2', metadata })]
  const documents = ['w1', 'w1-p1'].map((referenceWorkId) => aDocument('reference-summary', { referenceWorkId }))
  const counts = librariesOf(works, documents).map(({ id, documentCount }) => [id, documentCount])
  expect(Object.fromEntries(counts)).toEqual({ w1: 1, 'w1-p1': 2, w2: 0 })
})

const owned = { referenceWorkId: 'w1' }
const fingerprint = aDocument('reference-style-profile', owned, { title: '官船风格指纹' })

test.each([
  ['nothing but the text', { importedOnly: true }, [], 'imported', false],
  ['a fingerprint', { importedOnly: true }, [fingerprint], 'fingerprint', true],
  ['a plot', { importedOnly: true }, [aDocument('reference-beat-unit', { ...owned, plotOnly: true })], '', false],
  ['a summary', { contractStatus: 'complete' }, [aDocument('reference-summary', owned)], 'complete', true],
  [
    'a whole novel that lacks its parts',
    { contractStatus: 'complete', workKind: 'novel-long' },
    [aDocument('reference-summary', owned), fingerprint],
    'partial',
    true,
  ],
  [
    'all that a job over the whole book has brought',
    { workKind: 'novel-short' },
    ['reference-contract', 'reference-beat-unit', 'reference-style-profile'].map((kind) =>
      aDocument(kind as 'reference-contract', {
        ...owned,
        contractStatus: 'partial',
        longTextPublicationId: 'p',
        primaryOutputs: { structureCounts: true },
      }),
    ),
    'complete',
    true,
  ],
] as const)('the status and use of a work that has %s', (_name, metadata, documents, contractStatus, allowed) => {
  const [asset] = librariesOf([aWork({ metadata })], [...documents])
  expect(asset).toMatchObject({ contractStatus, canUseAsMainStyle: allowed })
})

test('a work is summed up as merely imported only until there is a document of it', () => {
  const analysis = normalizeReferenceStyleAnalysis({ overview: IMPORT_OVERVIEW })
  const summaryWith = (...documents: KnowledgeDocument[]) => librariesOf([aWork({ analysis })], documents)[0]?.summary
  expect(summaryWith()).toBe(IMPORT_OVERVIEW)
  expect(summaryWith(aDocument('reference-summary', owned, { summary: '官船夜靠旧码头。' }))).toBe('官船夜靠旧码头。')
})

test('what a deconstruction lacks does not count parts of a chunk pass or of the plot alone', () => {
  const [asset] = librariesOf(
    [aWork({ metadata: { workKind: 'novel-long' } })],
    [
      fingerprint,
      aDocument('reference-emotion-module', { ...owned, deconstructionPass: 'chunk-pass' }),
      aDocument('reference-rhythm-index', { ...owned, deconstructionPass: 'aggregate-pass' }),
      aDocument('reference-beat-unit', { ...owned, plotOnly: true }),
    ],
  )
  expect(asset?.missingOutputs).toEqual(['情绪模块', '角色系统', '设定系统', '章节拆解'])
})

test('keywords that only count or describe are not shown', () => {
  const keywords = [
    '第十二章',
    '12集',
    '第001-010章',
    '风格指纹',
    'AI',
    '船',
    ' 官船 ',
    '官船',
    '沈/砚',
    '一二三四五六七八九十甲',
  ]
  expect(sanitizeReferenceKeywords(keywords)).toEqual(['AI', '官船'])
})

test('repeats and contradictions are found, the newest first', () => {
  const summary = '甲'.repeat(320)
  const at = (day: number) => ({ updatedAt: `2026-01-0${day}T00:00:00.000Z` })
  const documents = [
    aDocument('reference-summary', {}, { title: '总纲', summary: `${summary}一`, ...at(1) }),
    aDocument('reference-summary', {}, { title: ' 总纲', summary: `${summary}二`, ...at(2) }),
    aDocument('canon-fact', {}, { title: '年号', content: '景和三年', projectId: 'p1', ...at(3) }),
    aDocument('canon-fact', {}, { title: '年号', content: '景和五年', projectId: 'p1', ...at(4) }),
    aDocument('canon-fact', {}, { title: '年号', content: '元启元年', projectId: 'p2', ...at(5) }),
  ]
  const [older, newer, third, fifth] = documents.map(({ id }) => id)
  const { duplicateGroups, conflictGroups, stats } = buildKnowledgeCenterState(documents)
  expect(duplicateGroups).toMatchObject([{ id: 'duplicate-1', keepDocumentId: newer, removeDocumentIds: [older] }])
  expect(conflictGroups).toMatchObject([
    { documents: [{ document: { id: fifth }, conflictGroupId: 'conflict-1' }, { document: { id: third } }] },
  ])
  expect(stats).toMatchObject({ duplicateDocuments: 1, conflictDocuments: 2, referenceDocuments: 2 })
})

test('a plot can be borrowed without a main style, which a video never is', () => {
  const video = aWork({ metadata: { videoAnalysisKnowledge: true, hasFingerprint: true, sourceForm: 'prose' } })
  const [choice] = mainStyleChoices({ referenceWorks: [video], knowledgeDocuments: [] }, false)
  expect(mainStyleRefusal(choice!.obstacle)).toContain('只能放进桥段池')
  const selected = selectWorks('', ['w1', 'w2'])
  expect([mainStyleIdOf(selected), selected.slice(1)]).toEqual(['', ['w1', 'w2']])
  expect([selectWorks('w1', ['w2', 'w1']), selectWorks('', [])]).toEqual([['w1', 'w2'], []])
})
