// What is being generated, by project. It outlives the page, and ends with the studio.
import { useAppStore } from '@renderer/store'
import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'

export interface GenerationMarks {
  /** The episodes whose outlines are being written. */
  outlines: readonly number[]
  /** A range of outlines, group by group. */
  outlineRange?: { percent: number; isStopping: boolean }
  /** Scripts of one group at a time. */
  scripts?: { groupId: string; episodeNumber?: number; isStopping: boolean }
  /** What is still to be written waits for the line. */
  isLineDown?: boolean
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

  function noteStop(projectId: string, name: FusionSeries): void {
    const held = of(projectId)[name]
    change(projectId, { [name]: held && { ...held, isStopping: true } })
  }

  /** What is on its way is still stored. */
  function stop(projectId: string): void {
    for (const name of ['outlineRange', 'scripts'] satisfies FusionSeries[]) {
      noteStop(projectId, name)
      store.cancelAiTask(fusionTaskKey(projectId, name))
    }
  }

  return { of, change, noteStop, stop, open: computed(() => of(store.selectedProjectId)) }
})
