import type { AnyLongTextAnswer, LongTextCommand } from '../long-text-decomposition/commands'
import type { LongTextJobSummary } from '../long-text-decomposition/records'
import { hostEvent, request } from './define'

export const longTextRequests = {
  /** `LongTextAnswer` tells the result of each command. */
  longTextDecomposition: request<LongTextCommand, { result: AnyLongTextAnswer }>(
    'plotvane:long-text-decomposition',
    '长文操作失败',
  ),
}

export const longTextEvents = {
  /** Reaches the pages that have asked about the job's project. */
  onLongTextDecompositionProgress: hostEvent<LongTextJobSummary>('plotvane:long-text-decomposition-progress'),
}
