import { useAppStore } from '@renderer/store'
import { type ComputedRef, computed } from 'vue'

export const CHAPTER_DRAFT_TASK_KEY = 'chapter-first-draft'
export const CHAPTER_DRAFT_BATCH_TASK_PREFIX = 'chapter-draft-batch:'

/**
 * Whether a first draft or a batch of them runs in the open project. Its chapters are not edited, moved, deleted or
 * imported meanwhile.
 */
export function useFirstDraftLock(): ComputedRef<boolean> {
  const store = useAppStore()
  return computed(() =>
    store.runningAiTasks.some(
      ({ key, projectId }) =>
        projectId === store.selectedProjectId &&
        (key === CHAPTER_DRAFT_TASK_KEY || key.startsWith(CHAPTER_DRAFT_BATCH_TASK_PREFIX)),
    ),
  )
}
