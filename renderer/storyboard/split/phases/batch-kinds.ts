// The three kinds of document that a skill delivers in batches, each with its units and its words for them.

import {
  fenweiSegmentId,
  inspectCompleteFenweiResumableDocument,
  inspectFenweiResumableBatch,
} from '@shared/storyboard/fenwei-batches'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import {
  buildFenweiBatchCheckpoint,
  buildFineStoryboardCheckpoint,
  buildShotlistCheckpoint,
  closingLine,
  joinSections,
  stripFineStoryboardCheckpointNotice,
  stripShotlistCheckpointNotice,
} from '@shared/storyboard/split-notices'
import {
  fineStoryboardUnitId,
  inspectCompleteFineStoryboardDocument,
  inspectCompleteShotlistDocument,
  inspectFineStoryboardBatch,
  inspectShotlistBatch,
  shotlistUnitId,
  type UnitBatchInspection,
} from '@shared/storyboard/unit-batches'

/** What one batch delivers. */
export interface BatchReading {
  /** Without control markers. */
  content: string
  numbers: number[]
  /** Those that the complete index lists. */
  indexed: number[]
  /** As the marker declares them. */
  total?: number
  next?: number
  continues: boolean
  isFinal: boolean
}

export interface BatchKind {
  name: string
  /** What the document is called once it is whole. */
  documentName: string
  noUnit: string
  /** Joined to its neighbours as it stands. */
  unit: string
  /** What follows each other in the document. */
  sequence: string
  index: string
  wholeIndex: string
  kept: string
  idOf(number: number): string
  /** A unit as a sentence names it. */
  named(number: number): string
  read(text: string): BatchReading
  inspectWhole(text: string, expected: readonly number[], requireFinalDeclaration: boolean): { errors: string[] }
  checkpointOf(text: string, batchCount: number, lastUnitId: string): string
  /** Closes a document whose earlier batches announce a next one in words. */
  lastBatchLine?: string
  /** The document once it has passed its check. */
  approved(text: string): string
  firstContext: ScriptSplitPhaseContext
  contextOf(batchNumber: number, next: number, completedUnitIds: string[]): ScriptSplitPhaseContext
}

const unitReading = (batch: UnitBatchInspection, next?: number): BatchReading => ({
  content: batch.content,
  numbers: batch.unitNumbers,
  indexed: batch.indexedUnitNumbers,
  total: batch.totalUnitCount,
  next,
  continues: batch.requestsContinuation,
  isFinal: batch.hasFinalBatchDeclaration,
})

export type BatchKindName = 'fenwei' | 'fine' | 'shotlist'

export const BATCH_KINDS: Record<BatchKindName, BatchKind> = {
  fenwei: {
    name: '氛围分镜',
    documentName: '拆分稿',
    noUnit: '任何“片段编号”',
    unit: '片段',
    sequence: '片段',
    index: '完整索引',
    wholeIndex: '完整索引',
    kept: '已保留未完成检查点以防无限续跑',
    idOf: fenweiSegmentId,
    named: (number) => `片段 ${fenweiSegmentId(number)}`,
    read(text) {
      const batch = inspectFenweiResumableBatch(text)
      return {
        content: batch.content,
        numbers: batch.segmentNumbers,
        indexed: batch.indexedSegmentNumbers,
        total: batch.totalSegmentCount,
        next: batch.nextSegmentNumber,
        continues: batch.requestsContinuation,
        isFinal: batch.hasFinalBatchDeclaration,
      }
    },
    inspectWhole: inspectCompleteFenweiResumableDocument,
    checkpointOf: buildFenweiBatchCheckpoint,
    lastBatchLine: closingLine('全部片段已交付，以上为最后一批。'),
    approved: (text) => text,
    firstContext: { scriptSplitFenweiBatchNumber: 1 },
    contextOf: (batchNumber, next) => ({
      scriptSplitFenweiBatchNumber: batchNumber,
      scriptSplitFenweiNextSegment: next,
    }),
  },
  fine: {
    name: '精细分镜',
    documentName: '精细分镜稿',
    noUnit: '任何 B 段',
    unit: ' B 段',
    sequence: '段',
    index: '全局索引',
    wholeIndex: '完整 B 段索引',
    kept: '已保留最近检查点',
    idOf: fineStoryboardUnitId,
    named: (number) => ` ${fineStoryboardUnitId(number)}`,
    read(text) {
      const { nextUnitId: next, ...batch } = inspectFineStoryboardBatch(text)
      return unitReading(batch, next)
    },
    inspectWhole: inspectCompleteFineStoryboardDocument,
    checkpointOf: (text, _batchCount, lastUnitId) => buildFineStoryboardCheckpoint(text, lastUnitId),
    approved: (text) =>
      joinSections(
        stripFineStoryboardCheckpointNotice(text),
        closingLine('精细分镜结构终检完成，状态：待人工连续验收。'),
      ),
    firstContext: { scriptSplitFineStoryboardBatchNumber: 1 },
    contextOf: (batchNumber, next, completedUnitIds) => ({
      scriptSplitFineStoryboardBatchNumber: batchNumber,
      scriptSplitFineStoryboardNextUnit: next,
      scriptSplitCompletedUnitIds: completedUnitIds,
    }),
  },
  shotlist: {
    name: '工业镜头表',
    documentName: '工业镜头表',
    noUnit: '任何 SL 单元',
    unit: ' SL 单元',
    sequence: '单元',
    index: '全局索引',
    wholeIndex: '完整索引',
    kept: '已保留最近成功检查点',
    idOf: shotlistUnitId,
    named: (number) => ` ${shotlistUnitId(number)}`,
    read(text) {
      const { nextUnitNumber: next, ...batch } = inspectShotlistBatch(text)
      return unitReading(batch, next)
    },
    inspectWhole: inspectCompleteShotlistDocument,
    checkpointOf: (text, _batchCount, lastUnitId) => buildShotlistCheckpoint(text, lastUnitId),
    approved: (text) =>
      joinSections(stripShotlistCheckpointNotice(text), closingLine('工业镜头表结构终检完成，状态：待人工连续验收。')),
    firstContext: { scriptSplitShotlistBatchNumber: 1 },
    contextOf: (batchNumber, next, completedUnitIds) => ({
      scriptSplitShotlistBatchNumber: batchNumber,
      scriptSplitShotlistNextUnit: next,
      scriptSplitCompletedUnitIds: completedUnitIds,
    }),
  },
}
