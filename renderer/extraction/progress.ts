// How a run's progress is put into words.
import type { AssetExtractionUnit, AssetExtractionView } from '@shared/extraction/view'
import { uniqueTrimmedList } from '@shared/values'

const UNIT_STATES = {
  completed: { label: '已保存', tone: 'success', fill: 'full' },
  failed: { label: '失败待处理', tone: 'danger', fill: 'failed' },
  skipped: { label: '已跳过', tone: 'neutral', fill: 'open' },
  running: { label: '处理中', tone: 'primary', fill: 'busy' },
  pending: { label: '待处理', tone: 'neutral', fill: 'empty' },
} as const

export function extractionProgressText({ success, total, failed }: AssetExtractionView): string {
  return `已完成 ${success}/${total}${failed ? `，失败 ${failed}` : ''}`
}

function detailOf({ error, kind, passes, status }: AssetExtractionUnit): string {
  if (error) return error
  if (kind === 'description') return '场景四视角描述'
  if (status === 'skipped') return '没有读完，下次用“新增或改动”提取'
  return passes ? `已保存 ${passes} 轮扫描${status === 'completed' ? '' : '，等待继续核对'}` : '初次扫描'
}

export function legacyExtractionChapterRows({ units, processedChapters }: AssetExtractionView) {
  return (
    units?.map((unit) => ({
      id: unit.id,
      title: unit.title,
      state: UNIT_STATES[unit.status],
      detail: detailOf(unit),
    })) ??
    processedChapters.map(({ chapterId, chapterTitle, textLength }) => ({
      id: chapterId,
      title: chapterTitle,
      state: UNIT_STATES.completed,
      detail: `已记录 ${textLength.toLocaleString()} 字`,
    }))
  )
}

export function legacyExtractionCandidateNames({ payload, assetType }: AssetExtractionView): string[] {
  return uniqueTrimmedList(payload[assetType].map(({ name }) => name))
}
