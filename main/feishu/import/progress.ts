import {
  type FeishuAssetImportProgress,
  type FeishuAssetImportTableProgress,
  type FeishuImportCounts,
  firstImportProgress,
  NO_IMPORT_COUNTS,
} from '@shared/feishu/types'
import type { MatchedRow, MatchedTable } from './match'

export type ImportProgress = ReturnType<typeof createImportProgress>

/** A family has no gallery, and a row without a record has no place for its pictures. */
export const imagesToFetch = ({ row, target }: MatchedRow) => (target && target.type !== 'family' ? row.images : [])

/** Keeps the counts of an import and of each table in step, and reports them. */
export function createImportProgress(projectId: string, send: (progress: FeishuAssetImportProgress) => void) {
  const state = firstImportProgress(projectId)

  function report(patch: Partial<FeishuAssetImportProgress> = {}): void {
    Object.assign(state, patch)
    send({ ...state, tables: state.tables.map((table) => ({ ...table })) })
  }

  function addTable({ libraryType, tableName, rows }: MatchedTable) {
    const entry: FeishuAssetImportTableProgress = { ...NO_IMPORT_COUNTS, libraryType, tableName, status: 'pending' }
    state.tables.push(entry)
    function count(name: keyof FeishuImportCounts, by = 1): void {
      entry[name] += by
      state[name] += by
    }
    function reportRow(verb: string, { row }: MatchedRow): void {
      const name = row.displayName || '未命名资产'
      if (entry.status === 'pending') entry.status = 'running'
      report({ currentTable: libraryType, currentAssetName: name, message: `${verb}${tableName}：${name}` })
    }
    count('totalRows', rows.length)
    count('totalImages', rows.flatMap(imagesToFetch).length)

    return {
      imageEnded(row: MatchedRow, outcome: 'succeeded' | 'skipped' | 'failed'): void {
        count('processedImages')
        count(outcome === 'failed' ? 'failedImages' : 'succeededImages')
        if (outcome === 'skipped') count('skippedImages')
        reportRow('正在同步', row)
      },
      rowEnded(row: MatchedRow): void {
        count('processedRows')
        if (row.target || row.isDeleted) return
        count('unmatchedRows')
        entry.status = 'needs_review'
        reportRow('待确认', row)
      },
      end(): void {
        if (entry.status !== 'needs_review') entry.status = 'completed'
        report()
      },
    }
  }

  return { report, addTable }
}
