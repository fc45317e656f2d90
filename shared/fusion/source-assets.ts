// Which plot material of the reference works the fusion studio can use.
import { documentsByWork } from '@shared/knowledge/document-owners'
import { isPlotDeconstructionDocument } from '@shared/knowledge/primary-style'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { finiteNumber, isOneOf, trimmedText } from '@shared/values'
import type { FusionSourceSnapshot } from './types'

type FusionUnit = '集' | '章'

export interface FusionSourceAsset {
  work: ReferenceWork
  /** One node for each chapter or episode. */
  single: KnowledgeDocument[]
  /** The blocks of ten whose every unit has a node of its own. */
  ten: KnowledgeDocument[]
  allTen: KnowledgeDocument[]
  unitLabel: FusionUnit
  status: 'ready' | 'building' | 'incomplete'
  reason: string
  missingEpisodeNumbers: number[]
  invalidTenBlockCount: number
}

interface UnitRange {
  start: number
  end: number
}

const SHOWN_MISSING = 8
/** Packages of others carry their own ranges, and every unit of a block is looked up. */
const MAX_UNITS = 10_000

export function inferWorkUnitLabel({ metadata }: ReferenceWork): FusionUnit {
  const hasEpisodes =
    trimmedText(metadata.sourceForm) === 'screenplay' ||
    isOneOf(trimmedText(metadata.workKind), ['short-drama', 'screenplay']) ||
    metadata.episodeOutlineImport === true ||
    trimmedText(metadata.videoAnalysisArchiveId) !== ''
  return hasEpisodes ? '集' : '章'
}

export function resolveFusionSourceUnitLabel({ metadata }: KnowledgeDocument, work: ReferenceWork): FusionUnit {
  const unit = trimmedText(metadata.unitLabel)
  return isOneOf(unit, ['集', '章']) ? unit : inferWorkUnitLabel(work)
}

export function resolveFusionSourceRange({ metadata }: KnowledgeDocument): UnitRange {
  const chapterStart = finiteNumber(metadata.chapterStart) ?? 0
  const chapterEnd = finiteNumber(metadata.chapterEnd) ?? 0
  const nodeIndex = finiteNumber(metadata.nodeIndex) ?? -1
  const start = chapterStart > 0 ? chapterStart : Math.max(0, nodeIndex + 1)
  return { start, end: chapterEnd > 0 ? chapterEnd : start }
}

const isValidRange = ({ start, end }: UnitRange) => start > 0 && end >= start && end - start < MAX_UNITS
const startOf = (document: KnowledgeDocument) => resolveFusionSourceRange(document).start
const timestampOf = ({ updatedAt, createdAt }: KnowledgeDocument) => Date.parse(updatedAt || createdAt) || 0

/** The newest document of each range, in the order of their starts. */
export function dedupeDocumentsByRange(documents: readonly KnowledgeDocument[]): KnowledgeDocument[] {
  const holders = new Map<string, KnowledgeDocument>()
  for (const document of documents) {
    const range = resolveFusionSourceRange(document)
    if (!isValidRange(range)) continue
    const key = `${range.start}:${range.end}`
    const holder = holders.get(key)
    if (!holder || timestampOf(document) >= timestampOf(holder)) holders.set(key, document)
  }
  return [...holders.values()].sort((a, b) => startOf(a) - startOf(b))
}

function unitsOf(document: KnowledgeDocument): number[] {
  const { start, end } = resolveFusionSourceRange(document)
  return Array.from({ length: end - start + 1 }, (_, index) => start + index)
}

function readiness(
  { single, ten, allTen, unitLabel: unit, invalidTenBlockCount }: Omit<FusionSourceAsset, 'status' | 'reason'>,
  missing: readonly number[],
  hasTenDocuments: boolean,
): Pick<FusionSourceAsset, 'status' | 'reason'> {
  if (single.length === 0) return { status: 'incomplete', reason: `缺少逐${unit}情节，暂时不能用于融合` }
  if (!hasTenDocuments) return { status: 'building', reason: `逐${unit}情节已入库，正在等待十${unit}情节块` }
  if (allTen.length === 0) return { status: 'incomplete', reason: `十${unit}块的范围信息不完整` }
  if (ten.length === 0) {
    const shown = missing.slice(0, SHOWN_MISSING).join('、')
    return { status: 'incomplete', reason: `十${unit}块缺少对应单${unit}：${shown}` }
  }
  return {
    status: 'ready',
    reason:
      invalidTenBlockCount > 0
        ? `${ten.length} 个十${unit}块可用，另有 ${invalidTenBlockCount} 个块缺${unit}或范围无效未启用`
        : `${ten.length} 个十${unit}块 · ${single.length} 个单${unit}块`,
  }
}

function assetOf(work: ReferenceWork, beats: readonly KnowledgeDocument[]): FusionSourceAsset {
  const plot = beats.filter(isPlotDeconstructionDocument)
  const units = plot.map((document) => resolveFusionSourceUnitLabel(document, work))
  const inferred = inferWorkUnitLabel(work)
  const unitLabel = units.includes(inferred) ? inferred : (units[0] ?? inferred)
  const ofUnit = plot.filter((_, index) => units[index] === unitLabel)
  const rawTen = ofUnit.filter(({ metadata }) => metadata.plotGranularity === 'ten')

  const single = dedupeDocumentsByRange(ofUnit.filter(({ metadata }) => metadata.plotGranularity === 'single'))
  const allTen = dedupeDocumentsByRange(rawTen)
  const covered = new Set(single.map(startOf))
  const missing = [...new Set(allTen.flatMap(unitsOf).filter((unit) => !covered.has(unit)))]
  const ten = allTen.filter((document) => unitsOf(document).every((unit) => covered.has(unit)))
  const invalidRanges = rawTen.filter((document) => !isValidRange(resolveFusionSourceRange(document))).length
  const asset = {
    work,
    single,
    ten,
    allTen,
    unitLabel,
    missingEpisodeNumbers: [...missing].sort((a, b) => a - b),
    invalidTenBlockCount: invalidRanges + allTen.length - ten.length,
  }
  return { ...asset, ...readiness(asset, missing, rawTen.length > 0) }
}

export function resolveFusionSourceAssets(
  works: readonly ReferenceWork[],
  documents: readonly KnowledgeDocument[],
): FusionSourceAsset[] {
  const byWork = documentsByWork(
    works,
    documents.filter(({ sourceType }) => sourceType === 'reference-beat-unit'),
  )
  return works.flatMap((work) => {
    const own = byWork.get(work.id) ?? []
    return own.length > 0 ? [assetOf(work, own)] : []
  })
}

/** A plot document as a block. The block is a copy and stays when the document goes. */
export function sourceSnapshot(document: KnowledgeDocument, work: ReferenceWork): FusionSourceSnapshot {
  const { start, end } = resolveFusionSourceRange(document)
  return {
    id: `fusion-source-${document.id}`,
    documentId: document.id,
    referenceWorkId: work.id,
    sourceTitle: work.title,
    sourceFileName: work.fileName,
    label: trimmedText(document.metadata.nodeLabel) || document.title,
    unitLabel: resolveFusionSourceUnitLabel(document, work),
    granularity: document.metadata.plotGranularity === 'ten' ? 'ten' : 'single',
    startUnit: start,
    endUnit: end,
    content: document.content,
  }
}
