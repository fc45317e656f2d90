import { useAppStore } from '@renderer/store'
import type { Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { isCheckedAgainst, matchesStoryboardCheckHash } from '@shared/storyboard/check-text'
import { tellsFormerStyle } from '@shared/storyboard/present-style'
import { reportOnScript } from '@shared/storyboard/script-changes'
import { extractStoryboardSegments, storyboardVideoBlocks } from '@shared/storyboard/segment-blocks'
import { STORYBOARD_CHECK_LIMIT } from '@shared/storyboard/soft-check-report'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { defineStore } from 'pinia'
import { computed, shallowRef, watch } from 'vue'
import { useOpenStoryboard } from './use-open-storyboard'

/** Reading a long storyboard takes longer than a key may wait. */
const PAUSE_MS = 800

/** Of the episode's script there may be none in memory, which says nothing about the report. */
function readStoryboard(document: ChapterParallelDocument, renamed: Renamed, script?: string) {
  const text = getScriptSplitTextFromEditorContent(document.content)
  const report = script === undefined ? document.storyboardSoftCheck : reportOnScript(document, script, renamed)
  const isOfScript = !report || script === undefined || isCheckedAgainst(report, script)
  const blocks = text.length > STORYBOARD_CHECK_LIMIT ? [] : storyboardVideoBlocks(text)
  return {
    document,
    text,
    segments: extractStoryboardSegments(text),
    /** The text of each segment by its number. */
    blocks: new Map(blocks.map(({ video, block }) => [video, block])),
    report,
    /** Whether the report describes an older text. */
    isOutdated: !!report && !(isOfScript && matchesStoryboardCheckHash(report.outputHash, text, report.originalOutput)),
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

  const script = computed(() => {
    const chapterId = storyboard.document?.chapterId
    if (!chapterId || store.getChapterBodyLoadState(chapterId) !== 'loaded') return undefined
    return getPlainTextFromEditorContent(store.chapters.find(({ id }) => id === chapterId)?.content)
  })

  function read(): void {
    const { document } = storyboard
    reading.value = document && readStoryboard(document, renamedIn(store), script.value)
  }

  watch([reportKey, script], read, { immediate: true })
  watch(
    () => storyboard.document?.content,
    (_now, _before, onCleanup) => {
      const timer = setTimeout(read, PAUSE_MS)
      onCleanup(() => clearTimeout(timer))
    },
  )

  watch(
    () => storyboard.document?.chapterId,
    (chapterId) => chapterId && void store.ensureChapterBodyLoaded(chapterId),
    { immediate: true },
  )

  return {
    script,
    text: computed(() => reading.value?.text ?? ''),
    segments: computed(() => reading.value?.segments ?? []),
    isRestyled: computed(() => tellsFormerStyle(reading.value?.document, store.visualStyleProfile)),
    blocks: computed(() => reading.value?.blocks ?? new Map<number, string>()),
    /** On the script as it is. */
    report: computed(() => reading.value?.report),
    isStale: computed(() => !!reading.value?.isOutdated),
  }
})
