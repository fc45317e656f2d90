// What is being generated, by project. It outlives the page, and ends with the studio.
import { useAppStore } from '@renderer/store'
import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'

export interface GenerationMarks {
  /** The episodes whose outlines are being written. */
  outlines: readonly number[]
  /** Scripts of one group at a time. */
  scripts?: { groupId: string; episodeNumber?: number }
}

/** What is made one request after the other, and can be stopped. */
export type FusionSeries = 'outlineRange' | 'scripts'

const IDLE: GenerationMarks = { outlines: [] }

/** Two projects may write the same episode at the same time. */
export const fusionTaskKey = (projectId: string, key: string) => `fusion:${projectId}:${key}`

export const useGenerationMarks = defineStore('fusion-generation', () => {
  const store = useAppStore()
  const marks = shallowRef<ReadonlyMap<string, GenerationMarks>>(new Map())
  const of = (projectId: string): GenerationMarks => marks.value.get(projectId) ?? IDLE

  function change(projectId: string, changes: Partial<GenerationMarks>): void {
    marks.value = new Map(marks.value).set(projectId, { ...of(projectId), ...changes })
  }

  const runOf = (name: FusionSeries) =>
    computed(() => store.runningAiTasks.find(({ key }) => key === fusionTaskKey(store.selectedProjectId, name)))

  return {
    of,
    change,
    open: computed(() => of(store.selectedProjectId)),
    outlineRange: runOf('outlineRange'),
    scriptRange: runOf('scripts'),
  }
})
