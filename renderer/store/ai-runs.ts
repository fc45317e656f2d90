import { withAiRun } from '@shared/knowledge/ai-run-log'
import type { AiRunRecord } from '@shared/knowledge/types'
import type { StoreCore } from './core'

export type AiRunLog = ReturnType<typeof createAiRunLog>

export function createAiRunLog({ workspaces, changeProject, resets }: StoreCore) {
  // The wizard's runs carry the id of a project that is made only afterwards.
  const waitingRuns = new Map<string, AiRunRecord[]>()
  resets.add(() => waitingRuns.clear())

  /** `isWork` is false for a run that the host has stored already. */
  function appendAiRun(rawProjectId: string, run: AiRunRecord, saving?: { isWork: boolean }): void {
    const projectId = rawProjectId.trim()
    if (!projectId) return
    if (workspaces.findProject(projectId)) {
      changeProject(projectId, (held) => ({ ...held, aiRuns: withAiRun(held.aiRuns, run, projectId) }), saving)
    } else waitingRuns.set(projectId, withAiRun(waitingRuns.get(projectId) ?? [], run, projectId))
  }

  /** The runs that a project which is being made starts with. */
  function takeEarlierRuns(projectId: string): AiRunRecord[] {
    const runs = [...(workspaces.findWorkspace(projectId)?.aiRuns ?? []), ...(waitingRuns.get(projectId) ?? [])]
    waitingRuns.delete(projectId)
    return runs
  }

  return { appendAiRun, takeEarlierRuns }
}
