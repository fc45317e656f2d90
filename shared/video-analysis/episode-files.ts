// Which episode each of several video files holds.
import { bareFileName } from '@shared/reference-library/episode-numbers'
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { extractEpisodeNumberFromVideoFileName } from './episode-number'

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

export function readEpisodeFiles(fileNames: readonly string[]): Map<string, EpisodeFile> {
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
