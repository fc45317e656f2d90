import { formatUnitRange, PLOT_GROUP_SIZES } from './plot-nodes'

/** Episodes that follow one another without a gap, in ascending order. */
export interface EpisodeGroup<Episode> {
  /** Among the groups, from 0. */
  index: number
  startEpisode: number
  endEpisode: number
  episodes: Episode[]
}

/** Counted from the first episode that is there: 3 to 14 are 3 to 12, and 13 and 14. */
export function groupConsecutiveEpisodes<Episode extends { episodeNumber: number }>(
  episodes: readonly Episode[],
  largestSize = PLOT_GROUP_SIZES.ten,
): EpisodeGroup<Episode>[] {
  const groups: EpisodeGroup<Episode>[] = []
  for (const episode of episodes.toSorted((a, b) => a.episodeNumber - b.episodeNumber)) {
    const { episodeNumber } = episode
    const open = groups.at(-1)
    if (open && open.episodes.length < largestSize && open.endEpisode + 1 === episodeNumber) {
      open.episodes.push(episode)
      open.endEpisode = episodeNumber
    } else {
      groups.push({
        index: groups.length,
        startEpisode: episodeNumber,
        endEpisode: episodeNumber,
        episodes: [episode],
      })
    }
  }
  return groups
}

/** 第003集 or 第001-010集. */
export const formatEpisodeRange = (start: number, end = start) => formatUnitRange(start, end, '集')
