import { useAppStore } from '@renderer/store'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { findKnownChapters } from '@shared/transfer/known-chapters'
import type { ImportedChapter } from '@shared/transfer/types'
import { slicesOf } from '@shared/values'
import { ref, shallowRef } from 'vue'

const READS_AT_ONCE = 16

/** A book that is imported a second time must not stand there twice, unless its author wants that. */
export function useKnownChapters() {
  const store = useAppStore()
  const known = shallowRef<ReadonlySet<string>>(new Set())
  const leavesOutKnown = ref(true)

  async function lookFor(imported: readonly ImportedChapter[]): Promise<void> {
    store.flushEditorContent()
    const texts: string[] = []
    for (const slice of slicesOf(store.chapters, READS_AT_ONCE)) {
      const bodies = await Promise.all(slice.map((chapter) => store.peekChapterBody(chapter)))
      texts.push(...bodies.map(getPlainTextFromEditorContent))
    }
    known.value = findKnownChapters(texts, imported)
    leavesOutKnown.value = true
  }

  return { known, leavesOutKnown, lookFor }
}
