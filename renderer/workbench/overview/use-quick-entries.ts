import { useProject } from '@renderer/store/use-project'
import { normalizeQuery } from '@shared/text/search'
import { computed, type Ref } from 'vue'
import { useChapterTexts } from '../chapter-texts'
import { pickQuickEntries, type QuickEntry } from './overview-content'

/** The overview's short list. It reads the texts of the chapters that it shows, and all of them for a search. */
export function useQuickEntries(searchQuery: Ref<string>) {
  const { store, words } = useProject()
  const query = computed(() => normalizeQuery(searchQuery.value))
  const source = () => ({ workspace: store.currentWorkspace, words: words.value, query: query.value })
  const { textOf, failedIds, loading, retry } = useChapterTexts(() =>
    query.value
      ? store.chapters
      : pickQuickEntries({ ...source(), chapterText: () => '' }).flatMap(({ chapter }) => chapter ?? []),
  )

  function describe({ chapter, description }: QuickEntry): string {
    if (!chapter || description) return description
    if (failedIds.value.has(chapter.id)) return '正文读取失败，请重试'
    return textOf(chapter) === undefined ? '正在读取正文...' : `${words.value.unit}尚未写入内容`
  }

  const entries = computed(() =>
    pickQuickEntries({ ...source(), chapterText: (chapter) => textOf(chapter) ?? '' }).map((entry) => ({
      ...entry,
      description: describe(entry),
    })),
  )
  const error = computed(() => (failedIds.value.size > 0 ? `${failedIds.value.size} 个章节正文读取失败` : ''))
  return { query, loading, entries, error, retry }
}
