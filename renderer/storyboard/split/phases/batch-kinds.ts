// The three kinds of document that a skill delivers in batches, each with its units and its words for them.

import {
  fenweiContentBefore,
  fenweiContentFrom,
  fenweiSegmentId,
  inspectFenweiResumableBatch,
} from '@shared/storyboard/fenwei-batches'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import {
  buildFenweiBatchCheckpoint,
  buildFineStoryboardCheckpoint,
  buildShotlistCheckpoint,
  closingLine,
  doubtLine,
  joinSections,
  stripFineStoryboardCheckpointNotice,
  stripShotlistCheckpointNotice,
} from '@shared/storyboard/split-notices'
import {
  fineStoryboardBefore,
  fineStoryboardFrom,
  fineStoryboardUnitId,
  inspectFineStoryboardBatch,
  inspectShotlistBatch,
  shotlistBefore,
  shotlistFrom,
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
  kept: string
  idOf(number: number): string
  /** A unit as a sentence names it. */
  named(number: number): string
  read(text: string): BatchReading
  /** What begins with that unit. */
  contentFrom(content: string, number: number): string
  /** What stands before the unit at that place. */
  contentBefore(content: string, at: number): string
  checkpointOf(text: string, batchCount: number, lastUnitId: string): string
  /** The finished document, and what is to be said of it. Where nothing tells its end, more may be missing. */
  closed(text: string, isFinished: boolean): string
  firstContext: ScriptSplitPhaseContext
  contextOf(batchNumber: number, next: number, completedUnitIds: string[]): ScriptSplitPhaseContext
}

const unitReading = (batch: UnitBatchInspection): BatchReading => ({
  content: batch.content,
  numbers: batch.unitNumbers,
  indexed: batch.indexedUnitNumbers,
  total: batch.totalUnitCount,
  continues: batch.requestsContinuation,
  isFinal: batch.hasFinalBatchDeclaration,
})

const mayGoOn = (unit: string) => doubtLine(`没有索引，也没有说明是否写完，后面可能还有${unit}。`)

export type BatchKindName = 'fenwei' | 'fine' | 'shotlist'

export const BATCH_KINDS: Record<BatchKindName, BatchKind> = {
  fenwei: {
    name: '氛围分镜',
    documentName: '拆分稿',
    noUnit: '任何“片段编号”',
    unit: '片段',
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
        continues: batch.requestsContinuation,
        // The skill asks for it below the last segment.
        isFinal: batch.hasFinalBatchDeclaration || batch.hasZeroSoundCoverage,
      }
    },
    contentFrom: fenweiContentFrom,
    contentBefore: fenweiContentBefore,
    checkpointOf: buildFenweiBatchCheckpoint,
    closed(text, isFinished) {
      const { hasFinalBatchDeclaration, hasZeroSoundCoverage } = inspectFenweiResumableBatch(text)
      if (!isFinished) return joinSections(text, mayGoOn('片段'))
      // Earlier batches may have announced a next one in words.
      const last = hasFinalBatchDeclaration ? '' : closingLine('全部片段已交付，以上为最后一批。')
      return joinSections(text, last, hasZeroSoundCoverage ? '' : doubtLine('没有写明声音是否全部覆盖，请核对台词。'))
    },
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
    kept: '已保留最近检查点',
    idOf: fineStoryboardUnitId,
    named: (number) => ` ${fineStoryboardUnitId(number)}`,
    read: (text) => unitReading(inspectFineStoryboardBatch(text)),
    contentFrom: fineStoryboardFrom,
    contentBefore: fineStoryboardBefore,
    checkpointOf: (text, _batchCount, lastUnitId) => buildFineStoryboardCheckpoint(text, lastUnitId),
    closed: (text, isFinished) =>
      joinSections(
        stripFineStoryboardCheckpointNotice(text),
        isFinished ? closingLine('精细分镜结构终检完成，状态：待人工连续验收。') : mayGoOn(' B 段'),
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
    kept: '已保留最近成功检查点',
    idOf: shotlistUnitId,
    named: (number) => ` ${shotlistUnitId(number)}`,
    read: (text) => unitReading(inspectShotlistBatch(text)),
    contentFrom: shotlistFrom,
    contentBefore: shotlistBefore,
    checkpointOf: (text, _batchCount, lastUnitId) => buildShotlistCheckpoint(text, lastUnitId),
    closed: (text, isFinished) =>
      joinSections(
        stripShotlistCheckpointNotice(text),
        isFinished ? closingLine('工业镜头表结构终检完成，状态：待人工连续验收。') : mayGoOn(' SL 单元'),
      ),
    firstContext: { scriptSplitShotlistBatchNumber: 1 },
    contextOf: (batchNumber, next, completedUnitIds) => ({
      scriptSplitShotlistBatchNumber: batchNumber,
      scriptSplitShotlistNextUnit: next,
      scriptSplitCompletedUnitIds: completedUnitIds,
    }),
  },
}
