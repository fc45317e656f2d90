import { refusalIn } from '@shared/ai/refusal'
import { instantOf } from '@shared/knowledge/document-view'
import { buildContiguousEpisodeGroups, type EpisodeGroup } from '@shared/reference-library/episode-groups'
import { bareFileName } from '@shared/reference-library/episode-numbers'
import { toSimplified } from '@shared/text/script'
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { uniqueBy } from '@shared/values'
import { extractEpisodeNumberFromVideoFileName } from './episode-number'
import type { VideoAnalysisJob } from './types'

const LONGEST_EXCUSE = 300

const LEAD =
  /^(?:(?:(?:非常|很|十分)?(?:抱歉|对不起|不好意思)|由于[^，,。]{0,20}|作为[^，,。]{0,16}|我是[^，,。]{0,16}|我只能[^，,。]{0,12}|[您你]好)[，,。！!\s]+)+/
const SEE = '(?:直接|正常|进行|成功)*(?:观看|查看|看到|识别|读取|打开|播放|处理|分析|解析|访问)'
const THING = '(?:视频|文件|链接|附件|画面)'
const EXCUSES = [
  `^(?:目前|暂时)?我?(?:目前|暂时|还|并)*(?:(?:无法|不能|没法|未能)${SEE}|(?:没有?|未)(?:看到|收到|找到)|看不[到了])[^，,。！!\\n]{0,12}${THING}`,
  `^(?:[您你](?:上传|提供|发送)?的|这[个段]|该)?${THING}(?:文件|内容)?(?:目前|暂时)?(?:(?:无法|不能|未能)(?:被)?${SEE}|打不开|没有上传)`,
].map((source) => new RegExp(source))

/** A clause of its own: 但根据您提供的24张画面整理如下. What the model would do with pictures is no account of them. */
const FROM_PICTURES =
  /(?:^|[，,。！!\n])(?:但是?|不过|因此|所以|以下|现|我?只能?|我?仅)*(?:根据|依据|基于|从)(?:[您你](?:提供|上传|发来|给出)的)?[^，,。！!\n我您你]{0,16}(?:画面|截图|图片|字幕)(?![^，,。！!\n]*(?:无法|不能|看不))/

const SHORTEST_PLOT = 30

/** The model excuses itself for the video that it can't see, and then tells what the pictures out of it show. */
function tellsFromPictures(result: string): boolean {
  const [, ...told] = toSimplified(result).split(FROM_PICTURES)
  return told.join('').length >= SHORTEST_PLOT
}

/** A short result in which the model says that it has seen no video. It tells no plot. */
function hasSeenNothing(result: string): boolean {
  const words = toSimplified(result.trim()).replace(LEAD, '')
  return result.length <= LONGEST_EXCUSE && EXCUSES.some((excuse) => excuse.test(words))
}

// Which episode each of several video files holds.

interface EpisodeFile {
  episodeNumber?: number
  /** 0 for a whole episode, and 1 to 3 for 上, 中 and 下. */
  part: number
  /** 1 where the name tells none. */
  season: number
}

/** Browsers name a second download so: 灯船12 (1). */
const BRACKETED = /^(.*\d.*?)\s*[（(]\d{1,3}[)）]$/
const PART = /[\d集\s._（(-]([上中下])(?:集|部|半集?)?[)）]?$/
const SEASON = new RegExp(
  String.raw`第\s*(${UNIT_NUMBER_TOKEN_PATTERN})\s*季|(?:^|[^a-z])S(?:eason)?\s*(\d{1,2})(?!\d)`,
  'i',
)

const stemOf = (name: string) => name.replace(/\d+/g, '#')

/** The bracketed number is the copy's, unless only it tells the files apart, as from 归来2 (1) to 归来2 (12). */
function withoutCopyMark(name: string, names: readonly string[]): string {
  const [, base] = BRACKETED.exec(name) ?? []
  if (!base) return name
  const alike = names
    .map((other) => BRACKETED.exec(other)?.[1] ?? other)
    .filter((other) => stemOf(other) === stemOf(base))
  const isNumbering = new Set(alike).size === 1 && alike.length > 1 && !names.includes(base)
  return isNumbering ? name : base
}

function readEpisodeFiles(fileNames: readonly string[]): Map<string, EpisodeFile> {
  const names = [...new Set(fileNames.map(bareFileName))]
  return new Map(
    fileNames.map((fileName) => {
      const name = withoutCopyMark(bareFileName(fileName), names)
      const [, half = ''] = PART.exec(name) ?? []
      const [, chinese = '', english = ''] = SEASON.exec(name) ?? []
      const file = {
        episodeNumber: extractEpisodeNumberFromVideoFileName(`${name.replace(SEASON, ' ')}.mp4`),
        part: '上中下'.indexOf(half || '无') + 1,
        season: parseUnitNumberToken(chinese || english) ?? 1,
      }
      return [fileName, file]
    }),
  )
}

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
