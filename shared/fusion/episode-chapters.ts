// The chapters of the book that stand behind an episode. A plot card tells many, and each of its episodes plays a part.
import { type ChapterRange, mergeChapterRanges } from '@shared/adaptation/chapter-ranges'
import { UNIT_NUMBER_TOKEN_PATTERN as NUMBER, parseUnitNumberToken } from '@shared/text/unit-numbers'
import { clamp } from '@shared/values'
import { type Episodes, lengthOf, spreadBeats, storyBeats } from './allocation'
import { findEpisode, resolveFusionGroup } from './board'
import { allocationOfEpisode } from './source-material'
import type { FusionSourceSnapshot, FusionWorkspaceState } from './types'

/** Anywhere in a sentence: 第3章, 第3-5章, 第三章至第五章, 第3、4章; 第12回： at the head of a beat, as the book itself may call them. */
const NAMED_CHAPTERS = new RegExp(
  `第\\s*(${NUMBER})(?:\\s*(?:[章回]?\\s*[-–—~～至到]|[、,，和及])\\s*第?\\s*(${NUMBER}))?\\s*(?:章|回(?=\\s*[:：]))`,
  'g',
)

/** Of a card's own chapters: a beat may also recall others. */
function chaptersNamedIn(beats: readonly string[], { start, end }: ChapterRange): ChapterRange[] {
  return [...beats.join('\n').matchAll(NAMED_CHAPTERS)]
    .map(([, first = '', last = first]) => ({
      start: Math.max(start, parseUnitNumberToken(first) ?? 0),
      end: Math.min(end, parseUnitNumberToken(last) ?? 0),
    }))
    .filter((named) => named.start <= named.end)
}

/** An even share of the chapters. One more on either side shows how they join. */
function shareOfEpisode({ start, end }: ChapterRange, episodes: Episodes, episodeNumber: number): ChapterRange {
  const length = Math.max(1, lengthOf(episodes))
  const place = clamp(episodeNumber - episodes.first, 0, length - 1)
  const chapterAt = (episode: number) => start + (episode * (end - start + 1)) / length
  return {
    start: Math.max(start, Math.floor(chapterAt(place)) - 1),
    end: Math.min(end, Math.ceil(chapterAt(place + 1))),
  }
}

/** Of an episode whose own beats name no chapter: it plays between those that the beats around it name. */
function chaptersBetween(card: ChapterRange, source: FusionSourceSnapshot, episodeNumber: number): ChapterRange {
  const episodes = { first: source.startUnit, last: source.endUnit }
  const beats = storyBeats(source)
  const named = spreadBeats(beats.length, episodes).flatMap(({ beat, episode }) =>
    chaptersNamedIn(beats.slice(beat, beat + 1), card).map((chapters) => ({ ...chapters, episode })),
  )
  const before = named.findLast(({ episode }) => episode < episodeNumber)
  const after = named.find(({ episode }) => episode > episodeNumber)
  const [start, end] = [before?.end ?? card.start, after?.start ?? card.end]
  return shareOfEpisode(
    // A beat that looks back may name an earlier chapter than the one before it.
    start <= end ? { start, end } : { start: end, end: start },
    { first: before ? before.episode + 1 : episodes.first, last: after ? after.episode - 1 : episodes.last },
    episodeNumber,
  )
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
      return named.length > 0 ? named : [chaptersBetween({ start, end }, source, episodeNumber)]
    })
  const ranges = rangesOf(played)
  return mergeChapterRanges(ranges.length > 0 ? ranges : rangesOf(around))
}
