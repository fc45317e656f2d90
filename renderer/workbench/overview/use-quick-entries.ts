import { getChapterPreviewText } from '@shared/text/plain-text'
import { computed, onActivated, onDeactivated, type Ref, ref, shallowReactive, watch } from 'vue'
import { useProject } from '../use-project'
import { pickQuickEntries, type QuickEntry } from './overview-content'

/** The overview's short list. It reads the texts of the chapters that it shows, and all of them for a search. */
export function useQuickEntries(searchQuery: Ref<string>) {
  const { store, words } = useProject()
  const projectId = store.selectedProjectId
  const query = computed(() => searchQuery.value.trim().toLowerCase())
  // Kept here, since the store holds only a few bodies at a time.
  const texts = shallowReactive(new Map<string, string>())
  const failed = shallowReactive(new Set<string>())
  const loading = ref(false)
  const isShown = ref(true)
  const attempt = ref(0)

  const entries = computed(() =>
    pickQuickEntries({
      workspace: store.currentWorkspace,
      words: words.value,
      query: query.value,
      chapterText: (id) => texts.get(id) ?? '',
    }),
  )
  const wantedIds = computed(() => {
    if (!isShown.value) return []
    return query.value ? store.chapters.map(({ id }) => id) : entries.value.flatMap(({ chapterId }) => chapterId ?? [])
  })

  async function readTexts(isStale: () => boolean): Promise<void> {
    failed.clear()
    loading.value = true
    for (const id of wantedIds.value.filter((wanted) => !texts.has(wanted))) {
      const chapter = await store.readChapterWithBody(id, projectId).catch(() => null)
      if (isStale()) return
      if (chapter === null) failed.add(id)
      else texts.set(id, getChapterPreviewText(chapter?.content))
    }
    loading.value = false
  }

  watch(
    [() => wantedIds.value.join('\n'), attempt],
    (_now, _before, onCleanup) => {
      let stale = false
      onCleanup(() => (stale = true))
      void readTexts(() => stale)
    },
    { immediate: true },
  )
  onActivated(() => (isShown.value = true))
  onDeactivated(() => {
    isShown.value = false
    texts.clear()
  })

  function describe({ chapterId, description }: QuickEntry): string {
    if (!chapterId || description) return description
    if (failed.has(chapterId)) return '正文读取失败，请重试'
    return texts.has(chapterId) ? `${words.value.unit}尚未写入内容` : '正在读取正文...'
  }

  return {
    query,
    loading,
    entries: computed(() => entries.value.map((entry) => ({ ...entry, description: describe(entry) }))),
    error: computed(() => (failed.size > 0 ? `${failed.size} 个章节正文读取失败` : '')),
    retry: () => attempt.value++,
  }
}
