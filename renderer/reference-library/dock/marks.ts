import type { ReferenceOperationStatus } from '../operations'

export const OPERATION_MARKS = {
  running: { fill: 'busy', tone: 'primary', label: '进行中' },
  success: { fill: 'full', tone: 'neutral', label: '已完成' },
  error: { fill: 'failed', tone: 'danger', label: '失败' },
} as const satisfies Record<ReferenceOperationStatus, object>
