import { useAppStore } from '@renderer/store'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import type { WorkflowStage } from './stages'

export const WORKFLOW_TASK_KEY = 'screenplay-workflow'

export interface ShownWorkflow {
  workflowRunId: string
  projectId: string
  chapterTitle: string
  stages: readonly WorkflowStage[]
}

/** Where the author decides whether to go on. */
interface WorkflowGate {
  answer(goesOn: boolean): void
  /** The new screenplay, if one was written. It stands in no document, only in the conversation. */
  draftText: string
  /** The conversation that has the two reports. */
  sessionId?: string
}

/** The newest run, which stays on show after its end until the author dismisses it. */
export const useScreenplayWorkflow = defineStore('screenplay-workflow', () => {
  const store = useAppStore()
  const workflow = shallowRef<ShownWorkflow>()
  return {
    workflow,
    isShown: ref(false),
    isRunning: computed(() => store.isAiTaskRunning(WORKFLOW_TASK_KEY)),
    /** Set while it waits. */
    gate: shallowRef<WorkflowGate>(),
    dismiss: () => void (workflow.value = undefined),
  }
})
