import { useAppStore } from '@renderer/store'
import { isCheckedAgainst, matchesStoryboardCheckHash } from '@shared/storyboard/check-text'
import { extractStoryboardSegments, storyboardVideoBlocks } from '@shared/storyboard/segment-blocks'
import { STORYBOARD_CHECK_LIMIT } from '@shared/storyboard/soft-check-report'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { defineStore } from 'pinia'
import { computed, shallowRef, watch } from 'vue'
import { useOpenStoryboard } from './use-open-storyboard'

/** Reading a long storyboard takes longer than a key may wait. */
const PAUSE_MS = 800

function readStoryboard(content: string, report?: StoryboardSoftCheckReport) {
  const text = getScriptSplitTextFromEditorContent(content)
  const blocks = text.length > STORYBOARD_CHECK_LIMIT ? [] : storyboardVideoBlocks(text)
  return {
    text,
    segments: extractStoryboardSegments(text),
    /** The text of each segment by its number. */
    blocks: new Map(blocks.map(({ video, block }) => [video, block])),
    /** Whether the report describes an older text. */
    isOutdated: !!report && !matchesStoryboardCheckHash(report.outputHash, text, report.originalOutput),
  }
}

/** What the panels need of the open storyboard's text, worked out anew when the author pauses. */
export const useStoryboardReading = defineStore('storyboard-reading', () => {
  const store = useAppStore()
  const storyboard = useOpenStoryboard()
  const reading = shallowRef<ReturnType<typeof readStoryboard>>()

  // The record is new after every pause in typing; its report is a new one only when it says something else.
  const reportKey = computed(() => {
    const { status, checkedAt, outputHash } = storyboard.document?.storyboardSoftCheck ?? {}
    return [storyboard.documentId, status, checkedAt, outputHash].join('|')
  })

  function read(): void {
    const { document } = storyboard
    reading.value = document && readStoryboard(document.content, document.storyboardSoftCheck)
  }

  watch(reportKey, read, { immediate: true })
  watch(
    () => storyboard.document?.content,
    (_now, _before, onCleanup) => {
      const timer = setTimeout(read, PAUSE_MS)
      onCleanup(() => clearTimeout(timer))
    },
  )

  // An episode whose body is not in memory has an empty text, which says nothing about the report.
  const episodeBody = computed(() => {
    const chapterId = storyboard.document?.chapterId
    if (!chapterId || store.getChapterBodyLoadState(chapterId) !== 'loaded') return undefined
    return store.chapters.find(({ id }) => id === chapterId)?.content
  })
  const sourceHash = computed(() => storyboard.document?.storyboardSoftCheck?.sourceHash)
  const isSourceOutdated = computed(() => {
    if (!sourceHash.value || episodeBody.value === undefined) return false
    return !isCheckedAgainst(sourceHash.value, getPlainTextFromEditorContent(episodeBody.value))
  })
  watch(
    () => storyboard.document?.chapterId,
    (chapterId) => chapterId && void store.ensureChapterBodyLoaded(chapterId),
    { immediate: true },
  )

  return {
    text: computed(() => reading.value?.text ?? ''),
    segments: computed(() => reading.value?.segments ?? []),
    blocks: computed(() => reading.value?.blocks ?? new Map<number, string>()),
    isStale: computed(() => !!reading.value?.isOutdated || isSourceOutdated.value),
  }
})
