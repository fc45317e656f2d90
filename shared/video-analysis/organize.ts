import { refusalIn } from '@shared/ai/refusal'
import { instantOf } from '@shared/knowledge/document-view'
import { buildContiguousEpisodeGroups, type EpisodeGroup } from '@shared/reference-library/episode-groups'
import { uniqueBy } from '@shared/values'
import { readEpisodeFiles } from './episode-files'
import type { VideoAnalysisJob } from './types'
import { hasSeenNothing, tellsFromPictures } from './unseen'

export interface VideoAnalysisEpisode {
  episodeNumber: number
  jobId: string
  fileName: string
  resultText: string
  createdAt: string
  updatedAt: string
}

export type VideoEpisodeGroup = EpisodeGroup<VideoAnalysisEpisode>

export interface VideoEpisodeOrganization {
  /** In ascending order, one for each number. */
  episodes: VideoAnalysisEpisode[]
  groups: VideoEpisodeGroup[]
  unrecognizedFileNames: string[]
  /** Videos of which the model has told no plot yet. */
  untoldFileNames: string[]
  /** Documents know an episode by its number alone. */
  otherSeasonFileNames: string[]
  duplicateEpisodeNumbers: number[]
  /** Those between the first and the last episode. */
  missingEpisodeNumbers: number[]
}

const lastChangeOf = ({ updatedAt, createdAt }: VideoAnalysisJob) => updatedAt || createdAt || ''

/** Newest first. */
export function compareJobRecency(a: VideoAnalysisJob, b: VideoAnalysisJob): number {
  return instantOf(lastChangeOf(b)) - instantOf(lastChangeOf(a)) || (a.jobId < b.jobId ? 1 : -1)
}

interface Found extends VideoAnalysisEpisode {
  part: number
}

/** The newest whole one, or the newest of each part in their order. */
function episodeOf([newest, ...older]: readonly Found[]): VideoAnalysisEpisode[] {
  if (!newest) return []
  const { part, ...episode } = newest
  if (part === 0) return [episode]
  const parts = uniqueBy(
    [newest, ...older].filter((found) => found.part > 0),
    (found) => found.part,
  )
  const inOrder = parts.sort((a, b) => a.part - b.part)
  return [{ ...episode, resultText: inOrder.map(({ resultText }) => resultText).join('\n\n') }]
}

const tellsPlot = (result: string) => tellsFromPictures(result) || (!refusalIn(result) && !hasSeenNothing(result))

/** The job has ended well, and its result only says that the model has seen or will tell nothing. */
export const isUntold = ({ status, resultText }: VideoAnalysisJob): boolean =>
  status === 'succeeded' && Boolean(resultText?.trim()) && !tellsPlot(resultText ?? '')

/** The newest result of each episode that the finished jobs hold. What a model has refused to tell is none. */
export function organizeVideoAnalysisEpisodes(jobs: readonly VideoAnalysisJob[]): VideoEpisodeOrganization {
  const finished = [...jobs].sort(compareJobRecency).flatMap((job) => {
    const resultText = job.resultText?.trim()
    return job.status === 'succeeded' && resultText && tellsPlot(resultText) ? { ...job, resultText } : []
  })
  const told = new Set(finished.map(({ originalName }) => originalName))
  const untold = jobs.filter((job) => isUntold(job) && !told.has(job.originalName))
  const files = readEpisodeFiles(finished.map(({ originalName }) => originalName))
  const firstSeason = Math.min(...[...files.values()].map(({ season }) => season))
  const found = new Map<number, Found[]>()
  const unrecognized = new Set<string>()
  const otherSeasons = new Set<string>()
  for (const job of finished) {
    const { jobId, originalName: fileName, resultText, createdAt = '' } = job
    const { episodeNumber, part = 0, season } = files.get(fileName) ?? {}
    if (!episodeNumber) unrecognized.add(fileName)
    else if (season !== firstSeason) otherSeasons.add(fileName)
    else {
      const episode = { episodeNumber, jobId, fileName, resultText, createdAt, updatedAt: lastChangeOf(job), part }
      found.set(episodeNumber, [...(found.get(episodeNumber) ?? []), episode])
    }
  }
  const isRepeated = (results: readonly Found[]) => new Set(results.map(({ part }) => part)).size < results.length
  const duplicates = [...found].flatMap(([number, results]) => (isRepeated(results) ? number : []))
  const episodes = [...found.values()].flatMap(episodeOf).sort((a, b) => a.episodeNumber - b.episodeNumber)
  const first = episodes[0]?.episodeNumber ?? 0
  const last = episodes.at(-1)?.episodeNumber ?? 0
  return {
    episodes,
    groups: buildContiguousEpisodeGroups(episodes),
    unrecognizedFileNames: [...unrecognized],
    untoldFileNames: [...new Set(untold.map(({ originalName }) => originalName))],
    otherSeasonFileNames: [...otherSeasons],
    duplicateEpisodeNumbers: duplicates.sort((a, b) => a - b),
    missingEpisodeNumbers: Array.from({ length: last - first }, (_, offset) => first + offset).filter(
      (number) => !found.has(number),
    ),
  }
}
