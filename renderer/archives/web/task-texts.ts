import { ARCHIVE_MODULE_LABELS } from '@shared/archives/modules'
import type { ArchiveMigrationTask } from '@shared/web-edition/archive-migration'

export const STATUS_LABELS: Record<ArchiveMigrationTask['status'], string> = {
  pending: '等待处理',
  queued: '已排队',
  running: '处理中',
  succeeded: '已完成',
  failed: '失败',
  cancelled: '已取消',
}

const LABELS: Record<string, string> = { media: '媒体文件', archive: '归档条目', ...ARCHIVE_MODULE_LABELS }

export const migrationModuleLabel = (module: string) => (Object.hasOwn(LABELS, module) && LABELS[module]) || '其他模块'

const MIB = 2 ** 20

export const sizeText = (bytes: number) =>
  bytes < MIB ? `${Math.ceil(bytes / 1024)} KiB` : `${(bytes / MIB).toFixed(1)} MiB`

const isOneOfThese = (...statuses: ArchiveMigrationTask['status'][]) => {
  return ({ status }: ArchiveMigrationTask) => statuses.includes(status)
}

export const isActive = isOneOfThese('pending', 'queued', 'running')
const isWaiting = isOneOfThese('pending', 'queued')

/** It has been looked through, and the author has to say whether it becomes a project. */
export const isReviewable = ({ phase, status, preview }: ArchiveMigrationTask) =>
  phase === 'inspect' && status === 'succeeded' && preview !== undefined

export const mayCancel = (task: ArchiveMigrationTask) =>
  task.phase === 'inspect' ? isActive(task) || isReviewable(task) : isWaiting(task)

/** Names one preview, with its content. */
export const approvalKey = ({ uploadId, preview }: ArchiveMigrationTask) =>
  JSON.stringify([uploadId, preview?.previewHash])

const rank = (task: ArchiveMigrationTask) => (isReviewable(task) ? 0 : isActive(task) ? 1 : 2)

/** What waits for the author comes first, then what is under way; the newest before the older ones. */
export const inShownOrder = (tasks: readonly ArchiveMigrationTask[]) =>
  tasks.toSorted((a, b) => rank(a) - rank(b) || Date.parse(b.createdAt) - Date.parse(a.createdAt))
