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

/** The newest run, which stays on show after its end until the author dismisses it. */
export const useScreenplayWorkflow = defineStore('screenplay-workflow', () => {
  const store = useAppStore()
  const workflow = shallowRef<ShownWorkflow>()
  return {
    workflow,
    isShown: ref(false),
    isRunning: computed(() => store.isAiTaskRunning(WORKFLOW_TASK_KEY)),
    /** Answers the waiting gate: whether to go on. */
    answerGate: shallowRef<(goesOn: boolean) => void>(),
    dismiss: () => void (workflow.value = undefined),
  }
})
