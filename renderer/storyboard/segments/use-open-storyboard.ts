import { useAppStore } from '@renderer/store'
import { SEGMENTS_TAB, useRightRail } from '@renderer/store/right-rail'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { defineStore } from 'pinia'
import { computed, nextTick, reactive, ref, shallowRef, watch } from 'vue'

const HEAD_LOAD_MS = 5000

/** The automatic storyboard in the editor, and the segment at which it is open. */
export const useOpenStoryboard = defineStore('open-storyboard', () => {
  const store = useAppStore()
  const rail = useRightRail()

  const document = computed(() => {
    const shown = store.selectedChapterParallelDocument
    return shown && isAutomaticStoryboardSkillId(shown.skillId) ? shown : undefined
  })
  const documentId = computed(() => document.value?.id)
  const activeVideo = ref<number>()
  /** Put here by whatever shows the text. False when it has no such segment. */
  const scrollToSegment = shallowRef<(videoNumber: number) => boolean>()

  /** What the author asks of the rewrite of a segment, by document and segment. */
  const notes = reactive(new Map<string, string>())

  watch(documentId, () => (activeVideo.value = undefined))

  /** What finds the segments is loaded with the first storyboard that is opened. */
  function untilSegmentsAreKnown(): Promise<void> {
    if (scrollToSegment.value) return Promise.resolve()
    return new Promise((resolve) => {
      setTimeout(resolve, HEAD_LOAD_MS)
      watch(scrollToSegment, () => resolve(), { once: true })
    })
  }

  /** Shows a segment in the editor and in the rail. False when the text has no such segment. */
  async function jumpStoryboardSegment(videoNumber: number): Promise<boolean> {
    if (!document.value) return false
    rail.open(SEGMENTS_TAB)
    activeVideo.value = videoNumber
    await nextTick()
    return scrollToSegment.value?.(videoNumber) ?? false
  }

  return { document, documentId, activeVideo, notes, scrollToSegment, untilSegmentsAreKnown, jumpStoryboardSegment }
})
