import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { listTitles } from './revision'

interface Titled {
  id: string
  title: string
}

const numberOf = ({ title }: Titled) => extractShortDramaEpisodeNumber(title) ?? 0

/**
 * What the author should know of the episodes that a revision has left out: they stay, and others may have their numbers
 * now. Episodes before and behind those of the file were not left out.
 */
export function describeDropped(
  held: readonly Titled[],
  imported: readonly Titled[],
  matchedIds: Iterable<string | undefined>,
): string {
  const matched = new Set(matchedIds)
  const numbers = held.filter(({ id }) => matched.has(id)).map(numberOf)
  const [first, last] = [Math.min(...numbers), Math.max(...numbers)]
  const taken = new Set(imported.map(numberOf))
  const dropped = held.filter((episode) => {
    const number = numberOf(episode)
    return !matched.has(episode.id) && number > 0 && (taken.has(number) || (number > first && number < last))
  })
  if (numbers.length === 0 || dropped.length === 0) return ''
  return `文件里没有${listTitles(dropped, '集')}，仍保留在原处；集数可能和别的重复，请核对。`
}
