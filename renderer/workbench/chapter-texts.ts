// The plain texts of a book's chapters, for the panels that search them. The store holds only a few bodies at a time.
import { useAppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import { getChapterPreviewText } from '@shared/text/plain-text'
import { type InjectionKey, inject, onActivated, onDeactivated, provide, ref, shallowRef, triggerRef, watch } from 'vue'

const READS_AT_ONCE = 8

// A record is replaced whenever its chapter changes, so a text that is kept by record cannot be out of date.
const createShelf = () => ({ texts: shallowRef(new WeakMap<ChapterRecord, string>()), isShown: ref(true) })

const SHELF: InjectionKey<ReturnType<typeof createShelf>> = Symbol('chapter texts')

/** Lets the panels of a page share what they have read, for as long as the page is shown. */
export function provideChapterTexts(): void {
  const shelf = createShelf()
  provide(SHELF, shelf)
  onActivated(() => (shelf.isShown.value = true))
  onDeactivated(() => {
    shelf.isShown.value = false
    shelf.texts.value = new WeakMap()
  })
}

/** Reads the wanted chapters in order, and shows their texts together. One that cannot be read is skipped. */
export function useChapterTexts(wanted: () => readonly ChapterRecord[]) {
  const store = useAppStore()
  const { texts, isShown } = inject(SHELF, createShelf, true)
  const failedIds = shallowRef<ReadonlySet<string>>(new Set())
  const loading = ref(false)
  const attempt = ref(0)

  async function read(chapters: readonly ChapterRecord[], isStale: () => boolean): Promise<void> {
    const kept = texts.value
    const missing = chapters.filter((chapter) => !kept.has(chapter))
    const failed = new Set<string>()
    async function readOne(chapter: ChapterRecord): Promise<void> {
      const body = await store.peekChapterBody(chapter)
      if (body === undefined) failed.add(chapter.id)
      else kept.set(chapter, getChapterPreviewText(body))
    }

    loading.value = missing.length > 0
    for (let start = 0; start < missing.length; start += READS_AT_ONCE) {
      await Promise.all(missing.slice(start, start + READS_AT_ONCE).map(readOne))
      if (isStale()) return
    }
    failedIds.value = failed
    loading.value = false
    triggerRef(texts)
  }

  watch(
    [() => (isShown.value ? wanted() : []), attempt],
    ([chapters], _before, onCleanup) => {
      let stale = false
      onCleanup(() => (stale = true))
      void read(chapters, () => stale)
    },
    { immediate: true },
  )

  return {
    /** Nothing until the chapter has been read. */
    textOf: (chapter: ChapterRecord) => texts.value.get(chapter),
    failedIds,
    loading,
    retry: () => attempt.value++,
  }
}
