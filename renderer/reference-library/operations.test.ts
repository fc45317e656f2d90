import { beforeEach, expect, test } from 'vitest'
import {
  applyReferenceOperationIpcProgress,
  dismissReferenceOperation,
  finishReferenceOperationProgress,
  referenceOperationPhaseState,
  referenceOperations,
  startReferenceOperationProgress,
  updateReferenceOperationProgress,
} from './operations'

const row = (id: string) => referenceOperations.value.get(id)
let id: string

beforeEach(() => {
  const start = { kind: 'plot', referenceWorkId: 'w1', title: '拆情节《官船》', phase: '准备节点' } as const
  id = startReferenceOperationProgress({ ...start, phaseKey: 'chunking', chunkTotal: 5 })
})

test('a running row cannot be dismissed; a finished one is complete and can', () => {
  dismissReferenceOperation(id)
  updateReferenceOperationProgress(id, { phaseKey: 'plot-analysis', chunkIndex: 2 })
  const states = () => row(id)!.steps.map((step) => referenceOperationPhaseState(row(id)!, step))
  expect(states()).toEqual(['done', 'active', 'pending'])

  finishReferenceOperationProgress(id, 'success', '已完成')
  expect(row(id)).toMatchObject({ status: 'success', percent: 100, chunkIndex: 5, phase: '完成', detail: '已完成' })
  expect(states()).toEqual(['done', 'done', 'done'])
  dismissReferenceOperation(id)
  expect(row(id)).toBeUndefined()
})

test('a canceled operation of the host fails at the step that it had reached', () => {
  const report = { phase: 'saving', percent: 40, current: 2, total: 5 }
  applyReferenceOperationIpcProgress({ ...report, operationId: ` ${id} `, status: 'canceled', message: '已取消' })
  expect(row(id)).toMatchObject({ status: 'error', phase: '失败', phaseKey: 'chunking', percent: 40, detail: '已取消' })
})
