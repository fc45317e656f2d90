import type { ReferenceOperationProgress } from '../operations'

const MARKS = {
  running: { fill: 'busy', tone: 'primary', label: '进行中' },
  success: { fill: 'full', tone: 'neutral', label: '已完成' },
  error: { fill: 'failed', tone: 'danger', label: '失败' },
} as const
const STOPPED = { fill: 'half', tone: 'neutral', label: '已停止' } as const

export const operationMark = ({ status, isStopping }: ReferenceOperationProgress) =>
  status === 'error' && isStopping ? STOPPED : MARKS[status]
