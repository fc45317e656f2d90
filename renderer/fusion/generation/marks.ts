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

const IDLE: GenerationMarks = { outlines: [] }

export const useGenerationMarks = defineStore('fusion-generation', () => {
  const store = useAppStore()
  const marks = shallowRef<ReadonlyMap<string, GenerationMarks>>(new Map())
  const of = (projectId: string): GenerationMarks => marks.value.get(projectId) ?? IDLE

  function change(projectId: string, changes: Partial<GenerationMarks>): void {
    marks.value = new Map(marks.value).set(projectId, { ...of(projectId), ...changes })
  }

  /** What is on its way is still stored. */
  function stop(projectId: string): void {
    const { outlineRange, scripts } = of(projectId)
    change(projectId, {
      outlineRange: outlineRange && { ...outlineRange, isStopping: true },
      scripts: scripts && { ...scripts, isStopping: true },
    })
  }

  return { of, change, stop, open: computed(() => of(store.selectedProjectId)) }
})
