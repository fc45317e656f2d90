// The chapters of the book that stand behind an episode. A plot card tells many, and each of its episodes plays a part.
import { type ChapterRange, mergeChapterRanges } from '@shared/adaptation/chapter-ranges'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { clamp } from '@shared/values'
import { findEpisode, resolveFusionGroup } from './board'
import { allocationOfEpisode } from './source-material'
import type { FusionSourceSnapshot, FusionWorkspaceState } from './types'

/** 第3章, 第3-5章, 第三章至第五章 */
const NAMED_CHAPTERS = new RegExp(`第\\s*(${NUMBER})(?:\\s*章?\\s*[-–—~～至到]\\s*第?\\s*(${NUMBER}))?\\s*章`, 'g')

function chaptersNamedIn(beats: readonly string[], { start, end }: ChapterRange): ChapterRange[] {
  return [...beats.join('\n').matchAll(NAMED_CHAPTERS)]
    .map(([, first = '', last = first]) => ({
      start: parseUnitNumberToken(first) ?? 0,
      end: parseUnitNumberToken(last) ?? 0,
    }))
    .filter((named) => named.start >= start && named.end <= end)
}

/** The chapters are spread over the episodes as the beats are. One more on either side shows how they join. */
function shareOfEpisode(
  { start, end }: ChapterRange,
  { startUnit, endUnit }: FusionSourceSnapshot,
  episodeNumber: number,
): ChapterRange {
  const episodes = Math.max(1, endUnit - startUnit + 1)
  const place = clamp(episodeNumber - startUnit, 0, episodes - 1)
  const chapterAt = (episode: number) => start + (episode * (end - start + 1)) / episodes
  return {
    start: Math.max(start, Math.floor(chapterAt(place)) - 1),
    end: Math.min(end, Math.ceil(chapterAt(place + 1))),
  }
}

/** Of the cards that the episode plays; one that plays none bridges those that lie over it. */
export function sourceRangesOfEpisode(board: FusionWorkspaceState, episodeNumber: number): ChapterRange[] {
  const { sourceIds, requiredBeats } = allocationOfEpisode(board, episodeNumber)
  const ofGroup = resolveFusionGroup(board, episodeNumber)?.macroSources ?? []
  // The copy in an episode does not know how far its card reaches.
  const own = (findEpisode(board, episodeNumber)?.sourceBlocks ?? []).map(
    (block) => ofGroup.find(({ id }) => id === block.id) ?? block,
  )
  const played = [...own, ...ofGroup.filter(({ id }) => sourceIds.includes(id))]
  const around = ofGroup.filter(({ startUnit, endUnit }) => startUnit <= episodeNumber && episodeNumber <= endUnit)
  const rangesOf = (sources: readonly FusionSourceSnapshot[]) =>
    sources.flatMap((source) => {
      const { sourceChapterStart: start, sourceChapterEnd: end } = source
      if (!start || !end) return []
      const named = chaptersNamedIn(requiredBeats, { start, end })
      return named.length > 0 ? named : [shareOfEpisode({ start, end }, source, episodeNumber)]
    })
  const ranges = rangesOf(played)
  return mergeChapterRanges(ranges.length > 0 ? ranges : rangesOf(around))
}
