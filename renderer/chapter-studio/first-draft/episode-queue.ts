import type { AppStore } from '@renderer/store'
import { bookOf } from '@shared/chapters/book'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { type DraftConfig, episodeNumber } from './config'

/** A title's number counts unless another title has it, too. Then the place in the list does, where no title has that. */
function numberEpisodes(chapters: readonly ChapterRecord[]) {
  const titled = chapters.map(({ title }) => extractNumberedUnit(title, '集'))
  return chapters.map((chapter, index) => {
    const number = titled[index]
    const place = index + 1
    const isUnique = number !== undefined && titled.indexOf(number) === titled.lastIndexOf(number)
    return { chapter, number: isUnique || titled.includes(place) ? (number ?? place) : place }
  })
}

/**
 * The blank episodes of the range, and those among them that have no outline to go by. They stand as their author has put
 * them, whatever their numbers say: each goes on from the text of the one before it.
 */
export function buildEpisodeRangeQueue(store: AppStore, projectId: string, config: DraftConfig) {
  const [start, end] = [episodeNumber(config.rangeStartEpisode), episodeNumber(config.rangeEndEpisode)]
  if (start <= 0 || start > end) throw new Error('请填写有效的起止集数。')

  const { chapters = [], outlineItems = [] } = store.projectWorkspaces[projectId] ?? {}
  const wordCounts = store.getChapterWordCounts(projectId)
  const blank = numberEpisodes(chapters)
    .filter(({ chapter, number }) => config.episodeIds?.includes(chapter.id) ?? (number >= start && number <= end))
    .filter(({ chapter }) => wordCounts.get(chapter.id) === 0)
    .map(({ chapter }) => chapter)
  const { summaryOf } = bookOf({ chapters, outlineItems })
  const queue = blank.filter((chapter) => !isPlaceholderSummary(summaryOf(chapter)))
  if (queue.length === 0) throw new Error('这个集数范围内没有“有集纲且无正文”的分集。')
  return { queue, unplanned: blank.filter((chapter) => !queue.includes(chapter)) }
}
