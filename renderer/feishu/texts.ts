import {
  type FeishuAssetImportProgress,
  type FeishuAssetImportSummary,
  type FeishuAssetImportTableProgress,
  type FeishuPublishJob,
  isImportIncomplete,
} from '@shared/feishu/types'

export const STAGE_LABELS: Partial<Record<string, string>> = {
  preparing: '准备数据',
  awaiting_assets: '上传素材',
  queued: '等待云端发布',
  publishing: '写入人物、场景和道具',
  succeeded: '同步成功',
  partial: '部分成功',
  failed: '同步失败',
}

export const TABLE_STATES: Record<FeishuAssetImportTableProgress['status'], string> = {
  pending: '等待中',
  running: '同步中',
  completed: '已完成',
  needs_review: '需补充',
}

const PHASE_LABELS = {
  resolving: '解析来源',
  reading: '读取资产',
  importing: '写入项目',
  completed: '同步完成',
  failed: '同步失败',
}

export const phaseLabelOf = ({ phase, status }: FeishuAssetImportProgress) =>
  phase === 'completed' && status === 'partial' ? '部分完成' : PHASE_LABELS[phase]

const sumOf = <Name extends string>(tables: Record<Name, number>[], name: Name) =>
  tables.reduce((sum, table) => sum + table[name], 0)

const unlessZero = (label: string, count: number, advice = '') => (count ? `，${label} ${count}${advice}` : '')

export function describePublish({ status, result }: FeishuPublishJob) {
  const tables = result?.tables ?? []
  const failed = sumOf(tables, 'imageFailed')
  const counts = `新增 ${sumOf(tables, 'created')}、更新 ${sumOf(tables, 'updated')}、跳过 ${sumOf(tables, 'skipped')}、标记删除 ${sumOf(tables, 'softDeleted')}`
  return {
    text: tables.length > 0 ? `飞书同步完成：${counts}${unlessZero('图片失败', failed)}` : '飞书同步完成',
    isPartial: status === 'partial' || failed > 0,
  }
}

export function describeImport(summary: FeishuAssetImportSummary) {
  const { unmatchedRows, deletedRows, warnings } = summary
  const tables = Object.values(summary.tables)
  const isPartial = isImportIncomplete(summary)
  const text = [
    isPartial ? '飞书资产部分同步完成' : '飞书资产同步完成',
    `：扫描 ${sumOf(tables, 'rows')} 行，新增资产 ${sumOf(tables, 'created')}`,
    `，新增图片 ${sumOf(tables, 'images')}，已有图片跳过 ${sumOf(tables, 'skippedImages')}`,
    unlessZero('移除飞书旧角色', summary.removedCharacters),
    unlessZero('清理重复旧变体', summary.removedCharacterVariants),
    unlessZero('移除飞书旧场景', summary.removedScenes),
    unlessZero('收敛旧场景族组', summary.removedSceneFamilies),
    unlessZero('移除飞书旧道具', summary.removedProps),
    unlessZero('清理空场景族组', summary.removedEmptySceneFamilies),
    unlessZero('图片失败', sumOf(tables, 'failedImages'), '（可再次增量补充）'),
    unlessZero('待确认', unmatchedRows.length, '（处理后可再次补充）'),
    deletedRows.length > 0 && `。你在图鉴里删除过的没有再写入：${deletedRows.join('、')}`,
  ]
    .filter(Boolean)
    .join('')
  const preview = unmatchedRows
    .slice(0, 3)
    .map(({ table, name }) => `${table}·${name}`)
    .join('、')
  const detail =
    unmatchedRows.length > 0
      ? `有 ${unmatchedRows.length} 行未能安全匹配，已保留本地数据：${preview}${unmatchedRows.length > 3 ? '等' : ''}`
      : warnings.slice(0, 2).join('；')
  return { text, detail, isPartial }
}
