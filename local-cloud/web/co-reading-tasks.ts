import type { CoReadingTask } from '@shared/co-reading/types'
import type { CoReadingApproval } from '@shared/co-reading/writes'
import { type AssetExtractionPayload, emptyExtractionPayload } from '@shared/extraction/candidates'
import type { AssetExtractionType } from '@shared/extraction/types'
import { isOneOf } from '@shared/values'
import type { WebBackend } from './backend'
import { createServiceTasks } from './service-tasks'

/** A task, and what only the backend knows of it. */
export interface StoredCoReading {
  task: CoReadingTask
  chapters: { id: string; title: string }[]
  target?: { name: string; aliases: string[]; excerpt?: string; scanAll: boolean }
  /** The host's run of each kind, as far as it has come. */
  runs: { [Kind in AssetExtractionType]?: { id: string; success: number; total: number } }
  /** The kinds whose findings are in `found`. */
  done: AssetExtractionType[]
  found: AssetExtractionPayload
  read?: CoReadingApproval['read']
  /** The author wants no more of it read. */
  isStopping?: boolean
  /** The candidates that are cards by now, and must not be offered again after a retry. */
  approved?: string[]
}

type Content = Pick<StoredCoReading, 'task' | 'chapters' | 'target'>

export const isActive = ({ status }: CoReadingTask) => isOneOf(status, ['queued', 'pending', 'running'])

export const newCoReading = (content: Content): StoredCoReading => ({
  ...content,
  runs: {},
  done: [],
  found: emptyExtractionPayload(),
})

export const createCoReadingTasks = (backend: Pick<WebBackend, 'db' | 'projectEnds'>) =>
  createServiceTasks<StoredCoReading>(backend, 'co-reading', '后台重启，共读已中断，可以重试。')
