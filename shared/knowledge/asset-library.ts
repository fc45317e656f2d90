// The reference works of the library with the documents that belong to them.
import { readUnitTitle } from '@shared/text/unit-titles'
import { asList, groupBy, trimmedText, uniqueTrimmedList } from '@shared/values'
import { type AssetContract, countFromDocuments, resolveAssetContract, resolveAssetMetadata } from './asset-contract'
import { comparableText } from './center'
import { createOwnerSearch, documentSource } from './document-owners'
import {
  compareReferenceAssetDocuments,
  documentInstants,
  instantOf,
  type KnowledgeDocumentView,
} from './document-view'
import { formatKnowledgeDateTime } from './labels'
import { isReferenceWorkAllowedAsPrimaryStyle } from './primary-style'
import { isFromVideo, isReferenceDocument, MISSING_WORK, ownerIdOf } from './reference-documents'
import { IMPORT_OVERVIEW } from './reference-works'
import type { KnowledgeDocument, ReferenceWork } from './types'

/** A work with its documents, or documents whose work is gone. */
export interface ReferenceAssetLibrary extends AssetContract {
  id: string
  title: string
  source: string
  fileName: string
  notes: string
  summary: string
  topKeywords: string[]
  styleRules: string[]
  documentCount: number
  summaryCount: number
  chunkCount: number
  chapterCount: number
  characterCount: number
  canUseAsMainStyle: boolean
  /** It was brought in as finished episode outlines, from which its documents are made. */
  isEpisodeOutline: boolean
  /** It was put together from analysed videos, so there is no text to take apart. */
  isVideoArchive: boolean
  updatedAtLabel: string
  primaryDocument?: KnowledgeDocumentView
  /** In asset order, like the documents that they name. */
  relatedDocumentIds: string[]
}

const MAX_KEYWORDS = 8
const MAX_STYLE_RULES = 6
/** 第十二章, 12章, 第1-10集 and 第三卷. */
const isUnitNumber = (keyword: string) =>
  readUnitTitle(keyword.replace(/^第?/, '第').replace(/[卷部]$/, '章'))?.rest === ''
const KEYWORD = /^[\p{Script=Han}a-zA-Z\d·_-]{2,10}$/u
/** What says how a document was made rather than what the work is about. */
const GENERIC_KEYWORDS = new Set(
  `拆书 拆书知识 拆情节 情节索引 逐章情节 十章情节 逐集情节 十集情节 集纲导入 视频分析 风格指纹 参考作品 参考原文 原文 小说 剧本 短剧
  正文 章节 分集 作者 未知 其他 undefined null`.split(/\s+/),
)

export function sanitizeReferenceKeywords(keywords: readonly string[]): string[] {
  const isShown = (keyword: string) => KEYWORD.test(keyword) && !GENERIC_KEYWORDS.has(keyword) && !isUnitNumber(keyword)
  return uniqueTrimmedList(keywords).filter(isShown).slice(0, MAX_KEYWORDS)
}

function getReferenceAssetStyleRules(views: readonly KnowledgeDocumentView[]): string[] {
  const rules = views.flatMap(({ document: { metadata } }) => [
    ...asList(metadata.styleRules),
    metadata.plotFunction,
    metadata.tensionCurve,
  ])
  return uniqueTrimmedList(rules)
    .filter((rule) => rule !== 'undefined' && rule !== 'null')
    .slice(0, MAX_STYLE_RULES)
}

/** Stands in for the work of documents whose work is gone. */
function missingWork(primary: KnowledgeDocument | undefined, title: string): ReferenceWork {
  return {
    id: trimmedText(primary?.metadata.referenceWorkId),
    title: trimmedText(primary?.metadata.sourceTitle) || title,
    source: '',
    notes: '',
    fileName: '',
    metadata: {},
  }
}

function latestInstant(work: ReferenceWork | undefined, documents: readonly KnowledgeDocument[]): number {
  return documents.reduce((latest, document) => {
    const { created, updated } = documentInstants(document)
    return Math.max(latest, created, updated)
  }, instantOf(work?.analysis?.createdAt))
}

export function buildReferenceAssetLibrary(
  work: ReferenceWork | undefined,
  documentViews: readonly KnowledgeDocumentView[],
  fallbackTitle = '',
): ReferenceAssetLibrary {
  const views = documentViews.toSorted((a, b) => compareReferenceAssetDocuments(a.document, b.document))
  const documents = views.map(({ document }) => document)
  const [primary] = views
  const analysis = work?.analysis
  const metadata = resolveAssetMetadata(work, views)
  const contract = resolveAssetContract(work, metadata, views)
  const latest = latestInstant(work, documents)
  const overview = analysis?.overview.trim()
  const countOf = (...kinds: KnowledgeDocument['sourceType'][]) =>
    documents.filter(({ sourceType }) => kinds.includes(sourceType)).length
  const keywords = analysis?.topKeywords.length ? analysis.topKeywords : documents.flatMap((each) => each.keywords)

  return {
    // What is made from the documents of a missing work names it too, and is there when its record comes.
    id:
      work?.id ||
      (primary && ownerIdOf(primary.document)) ||
      `${MISSING_WORK}${comparableText(fallbackTitle || primary?.document.id || 'unknown')}`,
    title: work?.title.trim() || fallbackTitle || primary?.document.title || '未命名参考资产',
    source: work?.source.trim() || '未绑定参考作品',
    fileName:
      work?.fileName.trim() ||
      analysis?.fileName.trim() ||
      primary?.document.sourceLabel.split('/')[0]?.trim() ||
      (primary && documentSource(primary.document).fileName) ||
      '',
    notes: work?.notes.trim() ?? '',
    summary:
      (overview === IMPORT_OVERVIEW && primary?.preview) ||
      overview ||
      work?.notes.trim() ||
      primary?.preview ||
      '已沉淀参考资产，等待进一步整理。',
    topKeywords: sanitizeReferenceKeywords(keywords),
    styleRules: analysis?.styleRules.length ? analysis.styleRules : getReferenceAssetStyleRules(views),
    documentCount: documents.length,
    summaryCount: countOf('reference-summary'),
    chunkCount: countOf('reference-chunk', 'reference-beat-unit'),
    chapterCount: analysis?.chapterCount || countFromDocuments(views, 'chapterCount'),
    characterCount: analysis?.characterCount || countFromDocuments(views, 'characterCount'),
    ...contract,
    canUseAsMainStyle: isReferenceWorkAllowedAsPrimaryStyle(
      work ?? { ...missingWork(primary?.document, fallbackTitle), metadata },
      { isShortDramaProject: contract.sourceForm === 'screenplay', knowledgeDocuments: documents },
    ),
    isVideoArchive: isFromVideo(work, documents),
    isEpisodeOutline: [work, ...documents].some((each) => each?.metadata.episodeOutlineImport === true),
    updatedAtLabel: formatKnowledgeDateTime(latest > 0 ? new Date(latest).toISOString() : ''),
    primaryDocument: primary,
    relatedDocumentIds: documents.map(({ id }) => id),
  }
}

/**
 * The documents that go when the asset is deleted. One that names no work may belong to another of its title, too, and
 * one that names another machine's import of the book is that machine's.
 */
export function documentsOnlyOf(
  asset: ReferenceAssetLibrary,
  documents: readonly KnowledgeDocument[],
  works: readonly ReferenceWork[],
): KnowledgeDocument[] {
  const shown = new Set(asset.relatedDocumentIds)
  const otherOwnersOf = createOwnerSearch(works.filter(({ id }) => id !== asset.id))
  return documents.filter((document) => {
    const ownerId = ownerIdOf(document)
    return shown.has(document.id) && (ownerId ? ownerId === asset.id : otherOwnersOf(document).size === 0)
  })
}

/** The most recently changed first. */
export function buildReferenceAssetLibraries(
  works: readonly ReferenceWork[],
  documentViews: readonly KnowledgeDocumentView[],
): ReferenceAssetLibrary[] {
  const ownersOf = createOwnerSearch(works)
  const byWork = new Map(works.map(({ id }): [string, KnowledgeDocumentView[]] => [id, []]))
  const withoutWork: KnowledgeDocumentView[] = []
  for (const view of documentViews) {
    if (!isReferenceDocument(view.document)) continue
    const owners = ownersOf(view.document)
    for (const id of owners) byWork.get(id)?.push(view)
    if (owners.size === 0) withoutWork.push(view)
  }
  const groups = groupBy(withoutWork, ({ document }) => {
    const { titleKey, fileKey } = documentSource(document)
    return ownerIdOf(document) || titleKey || fileKey || document.id
  })
  // A work without documents goes by its import: at the end of a long list nobody would find it.
  const importedAt = new Map(works.map(({ id, analysis }) => [id, instantOf(analysis?.createdAt)]))
  const lastChange = ({ id, primaryDocument }: ReferenceAssetLibrary) =>
    primaryDocument ? documentInstants(primaryDocument.document).updated : (importedAt.get(id) ?? 0)
  return [
    ...works.map((work) => buildReferenceAssetLibrary(work, byWork.get(work.id) ?? [], work.title)),
    ...[...groups.values()].map((views) =>
      buildReferenceAssetLibrary(undefined, views, views[0] && documentSource(views[0].document).title),
    ),
  ].sort((a, b) => lastChange(b) - lastChange(a))
}

/** The documents to hand on with a work: read anew, since an asset that is shown may be older than its documents. */
export function collectReferenceAssetDocuments(
  asset: ReferenceAssetLibrary,
  documents: readonly KnowledgeDocument[],
  works: readonly ReferenceWork[],
): KnowledgeDocument[] {
  const shown = new Set(asset.relatedDocumentIds)
  const ownersOf = createOwnerSearch(works)
  return documents.filter((document) => shown.has(document.id) || ownersOf(document).has(asset.id))
}
