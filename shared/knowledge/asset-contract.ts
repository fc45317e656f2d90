// What of a reference work has been taken apart, read from the work and its documents.
import { asRecord, finiteNumber, trimmedText, type UnknownRecord } from '@shared/values'
import type { KnowledgeDocumentView } from './document-view'
import { isFinalContract, isPlotDeconstructionDocument } from './primary-style'
import { isReferenceDocument, isStyleFingerprintKnowledgeDocument } from './reference-documents'
import type { KnowledgeSourceType, ReferenceWork } from './types'

interface Output {
  label: string
  kind?: KnowledgeSourceType
}

const STYLE = 'reference-style-profile'
const SCRIPT_OUTPUTS: readonly Output[] = [
  { label: '剧本格式画像', kind: STYLE },
  { label: '分集节奏', kind: 'reference-rhythm-index' },
  { label: '情绪/付费模块', kind: 'reference-emotion-module' },
  { label: '阻力系统', kind: 'reference-character-system' },
  { label: '逐集拆解', kind: 'reference-beat-unit' },
]
/** An output without a kind is the count of the structure. */
const OUTPUTS: Readonly<Record<string, readonly Output[]>> = {
  'short-drama': SCRIPT_OUTPUTS,
  screenplay: SCRIPT_OUTPUTS,
  'novel-short': [
    { label: '短篇总纲', kind: 'reference-contract' },
    { label: '情节节点', kind: 'reference-beat-unit' },
    { label: '写作手法', kind: STYLE },
    { label: '结构计数' },
  ],
  'novel-long': [
    { label: '情绪模块', kind: 'reference-emotion-module' },
    { label: '节奏索引', kind: 'reference-rhythm-index' },
    { label: '文风', kind: STYLE },
    { label: '角色系统', kind: 'reference-character-system' },
    { label: '设定系统', kind: 'reference-setting-system' },
    { label: '章节拆解', kind: 'reference-beat-unit' },
  ],
}

export interface AssetContract {
  sourceForm: string
  workKind: string
  deconstructionMode: string
  /** The stored status, or "imported" or "fingerprint". */
  contractStatus: string
  /** Labels. */
  missingOutputs: string[]
}

function hasContractDocument(views: readonly KnowledgeDocumentView[]): boolean {
  return views.some(({ document }) => isReferenceDocument(document) && !isStyleFingerprintKnowledgeDocument(document))
}

function hasFingerprintDocument(views: readonly KnowledgeDocumentView[]): boolean {
  return views.some(({ document }) => isStyleFingerprintKnowledgeDocument(document))
}

/** The work's metadata under those of its documents, which come in asset order. */
export function resolveAssetMetadata(
  work: ReferenceWork | undefined,
  views: readonly KnowledgeDocumentView[],
): UnknownRecord {
  const merged: UnknownRecord = { ...work?.metadata }
  for (const { document } of views) {
    if (!isPlotDeconstructionDocument(document)) Object.assign(merged, document.metadata)
  }
  return hasContractDocument(views) ? { ...merged, importedOnly: false } : merged
}

/** The labels of what a whole deconstruction of this kind of work still lacks. */
function resolveMissingOutputs(metadata: UnknownRecord, views: readonly KnowledgeDocumentView[]): string[] {
  const outputs = OUTPUTS[trimmedText(metadata.workKind)]
  if (!outputs) return []
  const present = new Set(
    views.filter(({ document }) => isFinalContract(document)).map(({ document }) => document.sourceType),
  )
  if (hasFingerprintDocument(views)) present.add(STYLE)
  const isThere = ({ kind }: Output) =>
    kind ? present.has(kind) : asRecord(metadata.primaryOutputs).structureCounts === true
  return outputs.filter((output) => !isThere(output)).map(({ label }) => label)
}

export function resolveAssetContract(
  work: ReferenceWork | undefined,
  metadata: UnknownRecord,
  views: readonly KnowledgeDocumentView[],
): AssetContract {
  const isAnalysed = work?.analysis !== undefined
  const missingOutputs = resolveMissingOutputs(metadata, views)
  // A job over the whole book says only that it has brought a part: what is there decides.
  const isWholeBook = views.some(({ document }) => trimmedText(document.metadata.longTextPublicationId) !== '')
  const stored = isWholeBook ? 'complete' : trimmedText(metadata.contractStatus) || (isAnalysed ? 'legacy' : '')
  const isStyleOnly = hasFingerprintDocument(views) && !hasContractDocument(views)
  const isPartial = stored === 'complete' && missingOutputs.length > 0
  const isImportedOnly = metadata.importedOnly === true && !isStyleOnly && !hasContractDocument(views)
  return {
    sourceForm: trimmedText(metadata.sourceForm) || (isAnalysed ? 'prose' : ''),
    workKind: trimmedText(metadata.workKind),
    deconstructionMode: trimmedText(metadata.deconstructionMode) || (isAnalysed ? 'quick-style' : ''),
    contractStatus: isImportedOnly ? 'imported' : isStyleOnly ? 'fingerprint' : isPartial ? 'partial' : stored,
    missingOutputs,
  }
}

/** The first count that a document gives for the whole work. */
export function countFromDocuments(views: readonly KnowledgeDocumentView[], field: string): number {
  for (const { document } of views) {
    const count = finiteNumber(document.metadata[field])
    if (count !== undefined) return count
  }
  return 0
}
