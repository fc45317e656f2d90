import type { WorkflowStage } from './stages'

/** How a stage's status reads and looks, in the dialog and in the status line. */
export const STATUS_LOOKS = {
  pending: { label: '等待中', mark: { fill: 'empty', tone: 'neutral' } },
  running: { label: '进行中', mark: { fill: 'busy', tone: 'primary' } },
  completed: { label: '已完成', mark: { fill: 'full', tone: 'success' } },
  skipped: { label: '已跳过', mark: { fill: 'open', tone: 'neutral' } },
  'waiting-human': { label: '等你决定', mark: { fill: 'half', tone: 'warning' } },
  failed: { label: '失败', mark: { fill: 'failed', tone: 'danger' } },
} as const satisfies Record<WorkflowStage['status'], object>

/** The stage that the author should hear of first: what failed, waits for a decision, or runs. */
export function stageOfInterest(stages: readonly WorkflowStage[]): WorkflowStage | undefined {
  const byUrgency = (['failed', 'waiting-human', 'running'] as const).map((wanted) =>
    stages.find(({ status }) => status === wanted),
  )
  return byUrgency.find(Boolean) ?? stages.findLast(({ status }) => status !== 'pending')
}
