import type { KnowledgeDocumentView } from '@shared/knowledge/document-view'
import {
  formatPlotGranularityTitle,
  formatUnitRange,
  PLOT_GRANULARITIES,
  type PlotGranularity,
} from '@shared/reference-library/plot-nodes'
import { finiteNumber, isOneOf, trimmedText } from '@shared/values'

const CONTRACT_STATUSES: Readonly<Record<string, string>> = {
  complete: '已完整拆书',
  partial: '部分拆解',
  legacy: '快速分析',
  imported: '尚未拆解',
  fingerprint: '仅风格指纹',
}
export const formatContractStatus = (status: string) => CONTRACT_STATUSES[status] ?? ''

const isPlotIndex = ({ document }: KnowledgeDocumentView) => document.metadata.plotIndex === true
const granularityOf = ({ document }: KnowledgeDocumentView) => trimmedText(document.metadata.plotGranularity)

/** Without a granularity: whether it is a node of either. */
export function isPlotNodeDocument(view: KnowledgeDocumentView, granularity?: PlotGranularity): boolean {
  if (view.document.sourceType !== 'reference-beat-unit' || isPlotIndex(view)) return false
  return granularity ? granularityOf(view) === granularity : isOneOf(granularityOf(view), PLOT_GRANULARITIES)
}

/** What the type filter of a work's documents goes by. */
export function documentTypeKey(view: KnowledgeDocumentView): string {
  if (isPlotNodeDocument(view)) return `plot-${granularityOf(view)}`
  return isPlotIndex(view) ? `plot-index-${granularityOf(view) || 'all'}` : view.document.sourceType
}

function unitLabelOf({ metadata }: KnowledgeDocumentView['document']): string {
  return trimmedText(metadata.unitLabel) || (metadata.sourceForm === 'screenplay' ? '集' : '章')
}

export function documentTypeLabel(view: KnowledgeDocumentView): string {
  const isIndex = isPlotIndex(view)
  if (!isIndex && !isPlotNodeDocument(view)) return view.sourceTypeLabel
  const granularity = granularityOf(view) === 'ten' ? 'ten' : 'single'
  return formatPlotGranularityTitle(granularity, unitLabelOf(view.document)) + (isIndex ? '索引' : '')
}

/** 第001章 or 第001-010章; a document that covers no range has its own name. */
export function formatDocumentRangeLabel({ document }: KnowledgeDocumentView): string {
  const { chapterStart, chapterEnd, nodeLabel } = document.metadata
  const start = finiteNumber(chapterStart) ?? 0
  if (start > 0) return formatUnitRange(start, finiteNumber(chapterEnd) ?? start, unitLabelOf(document))
  return trimmedText(nodeLabel) || document.title
}
