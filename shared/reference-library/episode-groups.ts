// The episodes of a show in runs of which plot blocks are made.
import { PLOT_GROUP_SIZES } from './plot-nodes'

export interface EpisodeGroup<Episode> {
  /** Among the groups, from 0. */
  index: number
  startEpisode: number
  endEpisode: number
  /** One to ten, with consecutive numbers. */
  episodes: Episode[]
}

/** Groups follow the episodes that are there: a gap begins a new one. They come in ascending order. */
export function buildContiguousEpisodeGroups<Episode extends { episodeNumber: number }>(
  episodes: readonly Episode[],
): EpisodeGroup<Episode>[] {
  const runs: Episode[][] = []
  for (const episode of episodes) {
    const run = runs.at(-1)
    const follows = run?.at(-1)?.episodeNumber === episode.episodeNumber - 1
    if (run && follows && run.length < PLOT_GROUP_SIZES.ten) run.push(episode)
    else runs.push([episode])
  }
  return runs.map((run, index) => {
    const startEpisode = run[0]?.episodeNumber ?? 0
    return { index, startEpisode, endEpisode: startEpisode + run.length - 1, episodes: run }
  })
}
