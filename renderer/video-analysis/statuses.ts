import { isUntold } from '@shared/video-analysis/organize'
import type { VideoAnalysisJob } from '@shared/video-analysis/types'

interface StatusMeta {
  label: string
  fill: 'open' | 'empty' | 'half' | 'full' | 'failed' | 'busy'
  tone?: 'primary' | 'success' | 'warning' | 'danger'
  isCancelable?: boolean
  /** Only of a job that is under way: it follows the id. */
  hint?: string
}

const IN_LINE = { isCancelable: true, hint: '已进入云端队列，完成后结果会显示在这里。' }

const STATUSES = new Map<string, StatusMeta>([
  [
    'uploading',
    { label: '上传中', fill: 'busy', tone: 'primary', hint: '尚未进入分析队列；上传完成后会自动开始分析。' },
  ],
  ['queued', { label: '排队中', fill: 'empty', ...IN_LINE }],
  ['submitting', { label: '提交中', fill: 'busy', tone: 'primary', ...IN_LINE }],
  ['running', { label: '分析中', fill: 'busy', tone: 'primary', ...IN_LINE }],
  ['succeeded', { label: '已完成', fill: 'full', tone: 'success' }],
  ['failed', { label: '失败', fill: 'failed', tone: 'danger' }],
  ['canceled', { label: '已取消', fill: 'half', tone: 'warning' }],
])

const statusMeta = (status: string): StatusMeta =>
  STATUSES.get(status) ?? { label: '未知状态', fill: 'open', tone: 'warning' }

/** Paid for and of no use: the author sends the video again, or with another model. */
const UNTOLD: StatusMeta = { label: '没有看出剧情', fill: 'half', tone: 'warning' }

export const jobMeta = (job: VideoAnalysisJob): StatusMeta => (isUntold(job) ? UNTOLD : statusMeta(job.status))

export const STATUS_FILTERS = [
  { value: '', label: '全部状态' },
  ...[...STATUSES].map(([value, { label }]) => ({ value, label })),
]

export const isInProgress = ({ status }: VideoAnalysisJob) => statusMeta(status).hint !== undefined

export const jobHint = ({ jobId, status }: VideoAnalysisJob) =>
  ['任务', jobId, statusMeta(status).hint].filter(Boolean).join(' ')
