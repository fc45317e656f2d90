import { instantOf } from '@shared/knowledge/document-view'
import { buildContiguousEpisodeGroups, type EpisodeGroup } from '@shared/reference-library/episode-groups'
import { extractEpisodeNumberFromVideoFileName } from './episode-number'
import type { VideoAnalysisJob } from './types'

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
  duplicateEpisodeNumbers: number[]
  /** Those between the first and the last episode. */
  missingEpisodeNumbers: number[]
}

const lastChangeOf = ({ updatedAt, createdAt }: VideoAnalysisJob) => updatedAt || createdAt || ''

/** Newest first. */
export function compareJobRecency(a: VideoAnalysisJob, b: VideoAnalysisJob): number {
  return instantOf(lastChangeOf(b)) - instantOf(lastChangeOf(a)) || (a.jobId < b.jobId ? 1 : -1)
}

/** The newest result of each episode that the finished jobs hold. */
export function organizeVideoAnalysisEpisodes(jobs: readonly VideoAnalysisJob[]): VideoEpisodeOrganization {
  const byNumber = new Map<number, VideoAnalysisEpisode>()
  const unrecognized = new Set<string>()
  const duplicates = new Set<number>()
  for (const job of [...jobs].sort(compareJobRecency)) {
    const resultText = job.resultText?.trim()
    if (job.status !== 'succeeded' || !resultText) continue
    const { jobId, originalName: fileName, createdAt = '' } = job
    const episodeNumber = extractEpisodeNumberFromVideoFileName(fileName)
    if (!episodeNumber) unrecognized.add(fileName)
    else if (byNumber.has(episodeNumber)) duplicates.add(episodeNumber)
    else
      byNumber.set(episodeNumber, {
        episodeNumber,
        jobId,
        fileName,
        resultText,
        createdAt,
        updatedAt: lastChangeOf(job),
      })
  }
  const episodes = [...byNumber.values()].sort((a, b) => a.episodeNumber - b.episodeNumber)
  const first = episodes[0]?.episodeNumber ?? 0
  const last = episodes.at(-1)?.episodeNumber ?? 0
  return {
    episodes,
    groups: buildContiguousEpisodeGroups(episodes),
    unrecognizedFileNames: [...unrecognized],
    duplicateEpisodeNumbers: [...duplicates].sort((a, b) => a - b),
    missingEpisodeNumbers: Array.from({ length: last - first }, (_, offset) => first + offset).filter(
      (number) => !byNumber.has(number),
    ),
  }
}
