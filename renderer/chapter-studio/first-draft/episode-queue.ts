import type { AppStore } from '@renderer/store'
import { isPlaceholderSummary, resolveChapterOutlineSummaryFromItems } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { type DraftConfig, episodeNumber } from './config'

/** A title's number counts only when no other title has it; otherwise the place in the list does. */
function numberEpisodes(chapters: readonly ChapterRecord[]) {
  const titled = chapters.map(({ title }) => extractNumberedUnit(title, '集'))
  return chapters.map((chapter, index) => {
    const number = titled[index]
    const isUnique = number !== undefined && titled.indexOf(number) === titled.lastIndexOf(number)
    return { chapter, number: isUnique ? number : index + 1 }
  })
}

/** The episodes of the range that have an outline and no text yet, in the order of their numbers. */
export async function buildEpisodeRangeQueue(store: AppStore, projectId: string, config: DraftConfig) {
  const [start, end] = [episodeNumber(config.rangeStartEpisode), episodeNumber(config.rangeEndEpisode)]
  if (start <= 0 || start > end) throw new Error('请填写有效的起止集数。')

  const { chapters = [], outlineItems = [] } = store.projectWorkspaces[projectId] ?? {}
  const outlined = numberEpisodes(chapters)
    .filter(({ number }) => number >= start && number <= end)
    .filter(({ chapter }) => !isPlaceholderSummary(resolveChapterOutlineSummaryFromItems(chapter, outlineItems)))
    .sort((a, b) => a.number - b.number)

  const ids = outlined.map(({ chapter }) => chapter.id)
  const loaded = await store.ensureChapterBodiesLoaded(ids, projectId)
  const queue = loaded.filter(({ content }) => getChapterCharacterCount(content) === 0)
  if (queue.length === 0) throw new Error('这个集数范围内没有“有集纲且无正文”的分集。')
  return queue
}
